#pragma once

#include <string>
#include <vector>

#include "kernel/controls/tab_control.h"
#include "kernel/controls/tab_strip.h"
#include "platform/controls/control.h"

struct TabItem {
    std::string text;
    int data = 0;
    int checkValue = 0;
};

class TabBar : public Control {
public:
    explicit TabBar(HWND window) : Control(window) {}
    ~TabBar();
    LRESULT Handle(UINT message, WPARAM wParam, LPARAM lParam);

private:
    enum class Mode { Idle, ScrollButton, DragPending, Drag, Click };
    static constexpr std::size_t None = static_cast<std::size_t>(-1);

    LRESULT Create(const tQVTABS* tabs);
    LRESULT HandlePrivate(UINT message, WPARAM wParam, LPARAM lParam);
    LRESULT SetTabs(const tQVTABS* tabs);
    LRESULT GetTabs(tQVTABS* tabs) const;
    LRESULT GetText(std::size_t index, LPSTR text) const;
    LRESULT SetText(std::size_t index, LPCSTR text);
    LRESULT Select(std::size_t index);
    void LayOut();
    void Repaint() const;

    std::size_t TabAt(POINT point) const;
    std::size_t CheckBoxAt(POINT point) const;
    LRESULT GapAt(POINT point) const;
    LRESULT ShowGap(int gap);

    void OnKeyDown(WPARAM key);
    std::size_t TabOfKey(WPARAM key) const;
    void Press(POINT point);
    bool PressScrollButton(POINT point);
    void ScrollBy(int tabs);
    void OnMouseMove(POINT point);
    void FollowScrollButton(POINT point);
    void BeginDrag();
    void DragTab(POINT point);
    void MoveTab(std::size_t from, std::size_t to);
    void Release();
    void CancelMouse();
    Mode EndMouse();
    void TellSelected() const;
    void ShowTip(const MSG& message);
    void Tell(int code, std::size_t index, int value) const;

    void Paint();
    LRESULT EraseGround(HDC dc) const;
    bool OfferGround(HDC dc, const RECT& area) const;
    void DrawStrip(HDC dc) const;
    void DrawButtons(HDC dc) const;
    void DrawTab(HDC dc, std::size_t index) const;
    void DrawBody(HDC dc, const RECT& tab, bool isSelected) const;
    void DrawCaption(HDC dc, std::size_t index) const;
    void DrawTornEdges(HDC dc, std::size_t index) const;
    void DrawPageEdge(HDC dc, LONG from, LONG to) const;

    bool IsUpward() const { return (style_ & QVTCS_UPWARD) != 0; }
    bool IsAlternate() const { return (style_ & QVTCS_ALTERNATESHAPE) != 0; }
    HFONT MeasuringFont() const;

    DWORD style_ = 0;
    std::vector<TabItem> tabs_;
    std::size_t capacity_ = 0;
    std::size_t current_ = None;
    bool canReorder_ = false;
    bool hasCheckBoxes_ = false;
    bool hasTips_ = false;
    HWND tip_ = nullptr;  ///< of the button that leads to more tabs
    bool defers_ = false;
    bool isShowingDue_ = false;  ///< of the current tab, once there is room
    int gap_ = -1;
    COLORREF fill_ = 0;
    TabStrip strip_;
    HIMAGELIST transitions_ = nullptr;

    Mode mode_ = Mode::Idle;
    POINT press_{};
    int pressedStep_ = 0;  ///< of the scroll button that is held
    bool isOverButton_ = false;
    std::size_t dragOrigin_ = None;
    LONG grabLeft_ = 0, grabRight_ = 0;
    HWND focusBefore_ = nullptr;
};

/// The edges between tabs, as TabControl_GenerateTransitions makes them.
HIMAGELIST MakeTabTransitions(bool isAlternate, bool isUpward, SIZE cell);
