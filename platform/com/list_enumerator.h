/*
 * Keeps a list and an index into it; entries are converted by GiveOut only as they are handed out,
 * and the list itself never changes.
 */
#pragma once

#include <algorithm>
#include <vector>

#include "platform/com/object.h"

// For lists of interfaces: the copy adds a reference and Detach leaves it to the caller, while the
// list keeps its own.
template <typename T>
T* GiveOut(const ComPtr<T>& item) {
    return ComPtr(item).Detach();
}

/// Hands out a fixed list piece by piece. What an entry is for the caller says GiveOut, which stands beside its class.
template <typename Interface, typename Entry, typename Item>
class ListEnumerator final : public ComObject<Interface> {
public:
    explicit ListEnumerator(std::vector<Item> items, std::size_t next = 0) : items_(std::move(items)), next_(next) {}

    HRESULT Next(ULONG count, Entry* entries, ULONG* fetched) override {
        if (fetched) *fetched = 0;
        if (!entries) return E_POINTER;
        ULONG given = 0;
        for (; given < count && next_ < items_.size(); ++given, ++next_) entries[given] = GiveOut(items_[next_]);
        if (fetched) *fetched = given;
        return given == count ? S_OK : S_FALSE;
    }
    HRESULT Skip(ULONG count) override {
        const std::size_t left = items_.size() - next_;
        // Stops at the end, so that next_ doesn't pass it: with 2 left, Skip(5) moves by 2 and
        // answers S_FALSE.
        next_ += std::min<std::size_t>(count, left);
        return count <= left ? S_OK : S_FALSE;
    }
    HRESULT Reset() override {
        next_ = 0;
        return S_OK;
    }
    // The clone copies the list, starts at the same index and then moves independently.
    HRESULT Clone(Interface** enumerator) override {
        if (!enumerator) return E_POINTER;
        *enumerator = new ListEnumerator(items_, next_);
        return S_OK;
    }

private:
    const std::vector<Item> items_;
    std::size_t next_;
};
