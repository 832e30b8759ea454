#pragma once

#include "platform/controls/control.h"
#include "platform/controls/list_items.h"
#include "platform/controls/scrolling.h"

// Internal to the controls: rows of items with one selected, as list boxes and the lists of combo boxes show them.

/// Before the text of an item: its indent and its picture, where items have some.
int RoomForPicture(const ListItems& items, int item);

class ListPane : public Control {
protected:
    struct Look {
        int rowPadding;   ///< above and below the text together
        int margin;       ///< around all rows
        int textLeft;     ///< from the edge of a row
        bool isFloating;  ///< rows have round corners
    };
    ListPane(HWND window, const Look& look, const ListItems& items) : Control(window), look_(look), items_(items) {}

    int RowHeight() const;
    int RowsInView() const;
    RECT PlaceOf(int item) const;
    /// -1 where none is.
    int ItemAt(POINT point) const;

    void ScrollTo(int first);
    void Turn(int wheelDelta);
    /// After items or the size have changed.
    void UpdateBar();
    /// Brings it into view. True when it wasn't selected before.
    bool Select(int item);
    /// Where a key leads from the selected item; -1 for keys that lead nowhere.
    int TargetOfKey(int key) const;
    void DrawPicture(HDC dc, int item, const RECT& row) const;
    void Paint() const;

    const Look look_;
    const ListItems& items_;
    int selected_ = -1;
    int first_ = 0;  ///< the topmost in view
    WheelNotches wheel_;
};
