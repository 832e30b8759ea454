#pragma once

#include <vector>

#include "app/files/pool_columns.h"
#include "app/files/pool_icons.h"
#include "app/files/pool_view.h"

/// The files with all that is known of them: a grid with a row for each. The grid selects rows; here the selection and
/// the current row belong to the files, wherever these go.
class PoolGridView {
public:
    explicit PoolGridView(const PoolViewEvents& events) : events_(events) {}
    PoolGridView(const PoolGridView&) = delete;
    PoolGridView& operator=(const PoolGridView&) = delete;

    void Load();  ///< before the window is there
    void Save();
    void Create(HWND parent, int id);
    HWND Window() const { return grid_; }

    /// The rows come, go and move as the items have. Where the current one is gone, its neighbour is it.
    void Refresh();
    std::vector<ConversionItem*> Selection() const;
    ConversionItem* Current() const;
    void Select(const std::vector<ConversionItem*>& items, const ConversionItem* current);

    LRESULT OnNotify(const NMHDR* header);
    void ToggleColumn(UINT command);
    void FitColumns();
    void ToggleLines();
    /// Ticks what is shown.
    void MarkMenu(HMENU menu) const;

private:
    static PoolGridView& Of(QVSPREADSOURCE* source) { return *static_cast<PoolGridView*>(source->client[0]); }
    QVSPREADCELL* Cell(QVSPREADSOURCE* source, DWORD row, DWORD place);

    LRESULT Send(UINT message, WPARAM wParam = 0, const void* lParam = nullptr) const {
        return SendMessage(grid_, message, wParam, lParam);
    }
    ConversionItem* ItemAt(DWORD row) const;
    DWORD CurrentRow() const;
    /// The rows in any order.
    void SelectRows(std::vector<DWORD> rows, DWORD current, DWORD anchor, DWORD top) const;
    void SelectAll() const;

    void SortBy(int column);
    void ShowSort() const;
    void ApplyColumns();
    void HideColumn(DWORD place);
    void MoveColumn(DWORD from, DWORD to);
    void DropRows(DWORD row) const;

    const PoolViewEvents& events_;
    HWND grid_ = nullptr;
    std::vector<DWORD> rows_;  ///< the cookies of the items, as the grid shows them
    PoolColumnSet columns_;
    PoolIcons icons_;
    bool hasLines_ = false;
    bool hadLines_ = false;  ///< when that was stored or read last
};
