#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/controls/label_edit.h"
#include "platform/controls/list_layout.h"
#include "platform/controls/list_view.h"
#include "platform/controls/scrolling.h"
#include "platform/controls/typed_search.h"
#include "platform/window/core.h"

// Internal to the list view.

class ColumnHeader;

struct ListItem {
    std::string text;
    std::vector<std::string> details;  ///< of the columns behind the name
    bool isTextAsked = false;          ///< of the parent, each time
    int image = 0;
    LPARAM value = 0;
    UINT state = 0;
    int textWidth = -1;        ///< not measured yet
    bool wasSelected = false;  ///< before the rubber band came
};

/// The record of one list view. Whatever it tells its parent may change the items or end the window before the call
/// returns, so nothing is kept over a notification but indexes that are looked up again.
class ListView {
public:
    explicit ListView(HWND window) : window_(window) {}
    LRESULT Handle(UINT message, WPARAM wParam, LPARAM lParam);
    /// Scrolls while the pointer is beside the list with a rubber band.
    void FollowBandOutside();

private:
    static constexpr int LabelMargin = 3;   ///< around icon and name
    static constexpr int DetailMargin = 6;  ///< before and behind the other texts of a row

    /// A button that is down over the list.
    struct Press {
        UINT button = 0;  ///< WM_LBUTTONDOWN or WM_RBUTTONDOWN
        POINT point{};
        const ListItem* item = nullptr;
        bool isChoiceOpen = false;  ///< the item was selected: the release tells a drag from a new choice
        bool asksForEdit = false;
    };
    /// Its corners lie on the scrolled content.
    struct RubberBand {
        POINT start{};
        POINT end{};
    };

    // Items.
    int Count() const { return static_cast<int>(items_.size()); }
    ListItem* Find(int index) { return index >= 0 && index < Count() ? items_[std::size_t(index)].get() : nullptr; }
    int IndexOf(const ListItem* item) const;
    int Insert(const LVITEM& description);
    void Change(int index, const LVITEM& change);
    bool Get(LVITEM& item);
    bool Remove(int index);
    void RemoveAll();
    void Sort(PFNLVCOMPARE compare, LPARAM sort);
    int FindNext(int start, UINT states) const;
    int FindValue(int start, LPARAM value) const;
    std::string TextOf(int index);
    int ImageOf(int index);

    // Selection and focus.
    void SetState(int index, UINT state, UINT mask);
    void DeselectOutside(int first, int last);
    /// As users choose: alone, with Shift all from the last choice on, with Ctrl besides the others.
    void Choose(int index, bool withShift, bool withControl);
    bool HasFocus() const;

    // Columns of the rows with details.
    /// Null while they don't show.
    std::shared_ptr<ColumnHeader> Header() const;
    std::shared_ptr<ColumnHeader> Columns() const;
    int InsertColumn(int place, const LVCOLUMN& description);
    bool RemoveColumn(int column);
    bool SetColumnWidth(int column, int width);
    std::string DetailOf(int index, int column);
    void SetDetail(int index, int column, LPCSTR text);
    void HearHeader(const NMHDR& header);
    void UpdateHeader();

    // Place.
    DWORD View() const;
    HIMAGELIST Images() const { return View() == LVS_ICON ? largeImages_ : images_; }
    bool SelectsRows() const { return (extendedStyle_ & LVS_EX_FULLROWSELECT) != 0; }
    bool IsDrawnByOwner() const { return View() == LVS_REPORT && HasStyle(LVS_OWNERDRAWFIXED); }
    int RowHeight();
    ListLayout LayOutView();
    void PlaceHeader();
    void PlaceEdit();
    RECT PlaceOfColumn(int index, int column);
    const ListLayout& Layout();
    void ForgetLayout();
    void MeasureItems();
    SIZE IconSize() const;
    int WidthOfText(const std::string& text) const;
    RECT PartOf(int index, int part);
    int HitTest(POINT point, UINT* flags = nullptr);
    void Redraw(int index);
    int LineBar() const;
    void ScrollTo(int line);
    void ScrollSidewaysTo(int x);
    void ScrollByBar(int bar, int code);
    void Reveal(int index);

    // Mouse and keyboard.
    void PressButton(UINT button, WPARAM keys, POINT point);
    void MovePointer(WPARAM keys, POINT point);
    /// True when the parent has taken care of it.
    bool ReleaseButton(UINT button, WPARAM keys, POINT point);
    void ForgetPress();
    void BeginDrag();
    void StretchBand(POINT point, bool toggles);
    RECT BandInView() const;
    void PressKey(int key, LPARAM keyData);
    int TargetOfKey(int key, int focus);
    void TypeCharacter(char32_t character);
    bool WantsKey(const MSG* message) const;

    // In-place edit.
    HWND EditLabel(int index);
    void EndEdit(const char* text);

    // Painting.
    void Paint();
    void PaintItem(HDC dc, int index, bool asksParent);
    void DrawItem(HDC dc, int index, const RECT& place, COLORREF ground, COLORREF text);
    void DrawDetails(HDC dc, int index, COLORREF text);
    void LetOwnerDraw(HDC dc, int index);
    HIMAGELIST CreateDragImage(int index, POINT* corner);

    // What the parent hears.
    LRESULT Notify(NMHDR& header, UINT code) const;
    LRESULT Notify(UINT code) const;
    LRESULT NotifyOfItem(UINT code, int index, POINT point = {});

    Window& Record() const;
    bool HasStyle(DWORD style) const { return (GetWindowLong(window_, GWL_STYLE) & style) != 0; }

    const HWND window_;
    HFONT font_ = static_cast<HFONT>(GetStockObject(DEFAULT_GUI_FONT));
    HIMAGELIST images_ = nullptr;
    HIMAGELIST largeImages_ = nullptr;
    HWND header_ = nullptr;
    DWORD extendedStyle_ = 0;
    std::vector<std::unique_ptr<ListItem>> items_;
    const ListItem* focused_ = nullptr;
    const ListItem* anchor_ = nullptr;  ///< where Shift selects from
    int selectedCount_ = 0;

    ListLayout layout_;
    bool isLayoutOld_ = true;
    int widestText_ = 0;
    int chosenColumnWidth_ = LVSCW_AUTOSIZE;
    int scrolledX_ = 0;     ///< of rows with details
    int ownRowHeight_ = 0;  ///< of rows that the program draws; 0 until it was asked
    WheelNotches wheel_;

    std::optional<Press> press_;
    std::optional<RubberBand> band_;
    TypedSearch search_;
    LabelEdit edit_;
    const ListItem* editedItem_ = nullptr;
};
