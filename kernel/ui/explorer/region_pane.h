#pragma once

#include <string>
#include <vector>

#include "kernel/ui/explorer/folder.h"
#include "kernel/ui/explorer/window.h"
#include "platform/controls/list_view.h"

class Explorer;

/// The regions of the one selected item, as the host knows them.
class ExplorerRegions {
public:
    explicit ExplorerRegions(Explorer& explorer) : explorer_(explorer) {}

    void Create();
    void Show(const _initexpwindow& state);
    void GetState(_initexpwindow* state) const;
    void Fill();
    void Clear();
    void FitFirstColumn() const;

    HWND Window() const { return window_; }
    LRESULT Hear(const NMHDR& header, LPARAM lParam);

private:
    struct Region {
        std::string texts[4];
        LONGLONG start, length;
    };

    void AddRow(int row, const Region& region) const;
    void ShowRows();
    void Sort();
    void SortByColumn(int column);
    void SelectAll() const;
    void HearKey(WORD key);
    UniqueList RecordsOf(const std::vector<int>& rows) const;
    int RowAt(POINT screen) const;
    void OpenMenu(POINT screen);
    void Open();
    void StartDrag(const NMLISTVIEW& notice, bool isRight);

    Explorer& explorer_;
    HWND window_ = nullptr;
    std::vector<Region> regions_;  ///< as they stand in the list
    LONG directions_[8]{};
    int sortColumn_ = 0;  ///< from 1
    int smallestName_ = 0;
};
