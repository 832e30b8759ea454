#include "app/grid_rows.h"

#include <algorithm>

#include "kernel/controls/spread/spread.h"

std::vector<DWORD> Grid_SelectedRows(HWND grid) {
    const auto count = static_cast<DWORD>(SendMessage(grid, QVSPM_GETROWCOUNT, 0, 0));
    std::vector<QVSPREADRANGE> ranges(static_cast<std::size_t>(SendMessage(grid, QVSPM_GETRANGECOUNT, 0, 0)));
    SendMessage(grid, QVSPM_GETRANGES, ranges.size(), ranges.data());
    std::vector<DWORD> rows;
    for (const QVSPREADRANGE& range : ranges) {
        const bool isAll = range.firstRow == QVSPREAD_ALL || range.secondRow == QVSPREAD_ALL;
        const DWORD first = isAll ? 0 : std::min(range.firstRow, range.secondRow);
        const DWORD last = isAll ? QVSPREAD_ALL : std::max(range.firstRow, range.secondRow);
        for (DWORD row = first; row <= last && row < count; ++row) rows.push_back(row);
    }
    std::ranges::sort(rows);
    rows.erase(std::unique(rows.begin(), rows.end()), rows.end());
    return rows;
}
