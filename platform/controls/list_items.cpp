#include "platform/controls/list_items.h"

#include <algorithm>

#include "platform/base/text.h"

int ListItems::Add(LPCSTR text, bool isSorted) {
    const auto comesBefore = [](LPCSTR added, const ListEntry& item) { return lstrcmpi(added, item.text.c_str()) < 0; };
    const auto before = isSorted ? std::upper_bound(items_.begin(), items_.end(), text, comesBefore) : items_.end();
    const auto added = items_.insert(before, {text});
    return static_cast<int>(added - items_.begin());
}

int ListItems::Insert(int place, LPCSTR text) {
    if (place < 0 || place > Count()) place = Count();
    items_.insert(items_.begin() + place, {text});
    return place;
}

bool ListItems::Remove(int place) {
    if (!Has(place)) return false;
    items_.erase(items_.begin() + place);
    return true;
}

int ListItems::Find(LPCSTR text, int after) const {
    for (int i = 1; i <= Count(); ++i) {
        const int place = (std::max(after, -1) + i) % Count();
        if (EqualNoCase(TextOf(place), text)) return place;
    }
    return -1;
}

LRESULT ListItems::CopyText(int place, LPSTR out) const {
    if (!Has(place)) return -1;
    if (out) lstrcpy(out, TextOf(place).c_str());
    return static_cast<LRESULT>(TextOf(place).size());
}

bool ListItems::SetValue(int place, LPARAM value) {
    if (Has(place)) items_[static_cast<std::size_t>(place)].value = value;
    return Has(place);
}
