#pragma once

#include "platform/com/list_enumerator.h"

/// The lists that a chain hands out. Unlike others they call it a success when anything came.
template <typename Interface, typename Entry, typename Item>
class ChainEnumerator : public ComObject<Interface> {
public:
    explicit ChainEnumerator(std::vector<Item> items) : items_(std::move(items)) {}

    HRESULT Next(ULONG count, Entry* entries, ULONG* fetched) override {
        if (!entries || (!fetched && count != 1)) return E_POINTER;
        ULONG given = 0;
        for (; given < count && next_ < items_.size(); ++given) entries[given] = GiveOut(items_[next_++]);
        if (fetched) *fetched = given;
        return given > 0 ? S_OK : S_FALSE;
    }
    HRESULT Skip(ULONG count) override {
        if (count > items_.size() - next_) return S_FALSE;
        next_ += count;
        return S_OK;
    }
    HRESULT Reset() override {
        next_ = 0;
        return S_OK;
    }
    HRESULT Clone(Interface**) override { return E_NOTIMPL; }

private:
    const std::vector<Item> items_;
    std::size_t next_ = 0;
};
