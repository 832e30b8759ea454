#pragma once

#include <functional>

#include "platform/controls/list_pane.h"
#include "platform/window/opening_press.h"

// Internal to the combo box: its open list, a popup of the class "ComboLBox". It holds the mouse while it is open and
// never takes the focus, so the combo box hands the keys on.

class DropList : public ListPane {
public:
    struct Request {
        HWND comboBox;
        const ListItems& items;
        HFONT font;
        int selected;
        int height;                    ///< of the open list, at most
        std::function<void(int)> end;  ///< with the item that was picked, or -1. It closes the list
    };
    static HWND Open(const Request& request);

    explicit DropList(HWND window);
    LRESULT Handle(UINT message, WPARAM wParam, LPARAM lParam);

    int Selected() const { return selected_; }
    void Mark(int item) { Select(item); }
    /// False for keys that mean nothing to a list.
    bool PressKey(int key);
    void TurnWheel(int delta) { Turn(delta); }

private:
    void Press(POINT client, bool isLeft);
    void Release(POINT client);
    void ScrollByHand(POINT screen);

    HWND comboBox_;
    std::function<void(int)> end_;
    bool isScrolling_ = false;
    OpeningPress openingPress_;
};
