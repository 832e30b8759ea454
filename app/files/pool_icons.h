#pragma once

#include <map>
#include <memory>

#include "platform/screen/gdi.h"

/// The small system icons of the rows as strips for the grid: at rest, selected, and selected without the focus.
class PoolIcons {
public:
    static constexpr int Size = 16;

    HBITMAP Strip(int systemIcon);

private:
    struct DeleteBitmap {
        using pointer = HBITMAP;
        void operator()(HBITMAP bitmap) const { DeleteObject(bitmap); }
    };
    std::map<int, std::unique_ptr<void, DeleteBitmap>> strips_;
};
