#pragma once

#include <array>
#include <string>
#include <vector>

#include "app/conversion/list/pool_items.h"
#include "kernel/controls/spread/spread.h"

/// A column as it is until the user changes it.
struct PoolColumnInfo {
    UINT command;  ///< shows and hides it
    short width;   ///< in eighths of an average character
    bool isLeft;
    int place;  ///< from 1
};
extern const std::array<PoolColumnInfo, POOLCOLUMN_COUNT> PoolColumns;

/// Which columns the list shows, where and how wide. Hidden ones keep their width.
class PoolColumnSet {
public:
    PoolColumnSet();

    void Load();
    /// Only what was changed since: other windows may have stored columns of their own, which stay.
    void Save();

    const std::vector<_spreadcol>& Visible() const { return visible_; }
    int ColumnAt(DWORD place) const;  ///< POOLCOLUMN_NONE where there is none
    DWORD PlaceOf(int column) const;  ///< QVSPREAD_ALL while it is hidden
    bool CanHide() const;             ///< one column stays
    void Hide(DWORD place);
    void Show(int column);
    /// For the grid, which writes widths and places back.
    QVSPREADLAYOUT Layout();

private:
    void Reset();
    void ReadStored();

    std::string titles_;  ///< each ended by a NUL
    std::array<_spreadcol, POOLCOLUMN_COUNT> all_{};
    std::vector<_spreadcol> visible_;
    std::vector<_spreadcol> known_;  ///< what was visible when they were stored or read last
};
