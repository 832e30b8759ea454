#pragma once

#include <string>
#include <vector>

#include "platform/base/types.h"

// Internal to the controls: the items of a list box or a combo box.

struct ListEntry {
    std::string text;
    LPARAM value = 0;
    int image = 0;
    int selectedImage = 0;
    int indent = 0;
};

class ListItems {
public:
    int Count() const { return static_cast<int>(items_.size()); }
    bool Has(int place) const { return place >= 0 && place < Count(); }
    const std::string& TextOf(int place) const { return items_[static_cast<std::size_t>(place)].text; }

    /// The place that it got.
    int Add(LPCSTR text, bool isSorted);
    /// Behind the last one where there is no such place.
    int Insert(int place, LPCSTR text);
    bool Remove(int place);
    void Clear() { items_.clear(); }
    /// The next one behind `after`, all the way around, with this text in any case; -1 when there is none.
    int Find(LPCSTR text, int after) const;

    /// The length of the text, which `out` takes if it isn't null. -1 for no item.
    LRESULT CopyText(int place, LPSTR out) const;
    /// Any pointer-sized value. -1 for no item.
    LRESULT ValueOf(int place) const { return Has(place) ? items_[static_cast<std::size_t>(place)].value : -1; }
    bool SetValue(int place, LPARAM value);

    const ListEntry& At(int place) const { return items_[static_cast<std::size_t>(place)]; }
    ListEntry& At(int place) { return items_[static_cast<std::size_t>(place)]; }
    /// Where the items have pictures. It belongs to the program.
    HIMAGELIST images = nullptr;

private:
    std::vector<ListEntry> items_;
};
