#pragma once

#include <vector>

#include "kernel/ui/explorer/folder.h"
#include "platform/screen/image_list.h"

class Explorer;

/// What a drag begins with.
struct DragStart {
    std::vector<ItemPlace> items;
    HWND from;
    bool isRight;
    POINT start;  ///< on the screen
    HIMAGELIST image;
    POINT hotspot;
};

/// Items on their way, with the mouse: over folders of this window, or out to the host. Hosts may also drag something
/// of theirs over the window.
class ExplorerDrag {
public:
    explicit ExplorerDrag(Explorer& explorer) : explorer_(explorer) {}
    ~ExplorerDrag();

    bool IsOn() const { return isOn_; }
    void Start(const DragStart& start);
    /// Of what only the host can take. It may refuse.
    void StartForHost(UniqueList records, HWND from, bool isRight, POINT start);
    void Move(POINT screen);
    void Release(POINT screen, bool isRight);
    void PressOther(POINT screen);
    void Cancel();
    /// Shift or Ctrl has changed what a drop would do.
    void LookAgain();

    /// The cursor to show, for a host that drags over the window; 0 when it has left.
    UINT HearHost(tQVLIST* records, POINT client);
    void DropFromHost(tQVLIST* records, POINT client, bool isExtended);
    void MarkRow(int row);
    void MarkFolder(HTREEITEM item);

private:
    /// What lies under the pointer. Outside of tree and list there is no pane.
    struct Target {
        HWND pane = nullptr;
        ItemPlace item;
        int row = -1;
        HTREEITEM folder = nullptr;
    };
    Target TargetAt(POINT screen) const;
    void ReadKeys();
    bool MayDrop(const ItemPlace& target, tQVLIST* records);
    bool Judge(const ItemPlace& target, tQVLIST* records);
    void ShowMark(const Target& target);
    void ShowCursor(UINT cursor);
    UINT CursorOver(const Target& target, tQVLIST* records);
    void DropOn(const Target& target, tQVLIST* records, bool isInside, DWORD_PTR flag);
    void Reorder(POINT screen);
    int LineAt(POINT screen, int* rowsBelow) const;
    void DrawLine(int y);
    void End();
    bool IsOverWindow(POINT screen) const;
    tQVLIST* OfHost() const { return hosts_.get(); }

    Explorer& explorer_;
    bool isOn_ = false;
    bool isForHost_ = false;  ///< nothing in this window takes it
    bool isRight_ = false;
    bool isReordering_ = false;
    bool isInside_ = true;
    DWORD flags_ = 0;
    UniqueList own_, hosts_;
    HIMAGELIST image_ = nullptr;
    HCURSOR oldCursor_ = nullptr;
    UINT cursor_ = 0;
    int line_ = -1;
};
