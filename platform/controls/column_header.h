#pragma once

#include <string>
#include <vector>

#include "platform/controls/control.h"
#include "platform/controls/header.h"

// Internal to the list view: the header over its columns, a child of the class "SysHeader32".

struct HeaderColumn {
    std::string text;
    int format = 0;  ///< LVCFMT_LEFT or LVCFMT_RIGHT
    int width = 0;
};

class ColumnHeader : public Control {
public:
    using Control::Control;
    LRESULT Handle(UINT message, WPARAM wParam, LPARAM lParam);

    int Height() const;
    int Count() const { return static_cast<int>(columns_.size()); }
    bool Has(int column) const { return column >= 0 && column < Count(); }
    const HeaderColumn& At(int column) const { return columns_[static_cast<std::size_t>(column)]; }
    int TotalWidth() const;
    /// From the left edge of the header.
    RECT PlaceOf(int column) const;

    int Insert(int place, HeaderColumn column);
    void Remove(int column);
    void SetWidth(int column, int width);
    const std::vector<int>& Order() const { return order_; }  ///< from left to right
    bool SetOrder(std::vector<int> order);
    void Allow(bool clicks, bool moves);
    void SetHot(int column);

private:
    enum class Hold { None, Column, Divider, Moving };

    int ColumnAt(POINT point) const;
    /// The column whose right edge is under the pointer, or -1.
    int DividerAt(POINT point) const;
    int DropPlaceAt(int x) const;
    void Press(POINT point);
    void Move(POINT point);
    void Release(POINT point);
    void Tell(UINT code, int column) const;
    void Paint() const;

    std::vector<HeaderColumn> columns_;
    std::vector<int> order_;
    bool takesClicks_ = true, takesMoves_ = false;
    Hold hold_ = Hold::None;
    int held_ = -1;
    int hot_ = -1;
    POINT press_{};
    int grab_ = 0;        ///< from the pointer to the edge that follows it
    int dropPlace_ = -1;  ///< among the columns from left to right
};

// What the list view is told.
constexpr UINT HDN_ITEMCHANGED = static_cast<UINT>(-301);  ///< widths or order
constexpr UINT HDN_ITEMCLICK = static_cast<UINT>(-302);
constexpr UINT HDN_DIVIDERDBLCLICK = static_cast<UINT>(-305);
struct NMHEADER {
    NMHDR hdr;
    int iItem;
};
