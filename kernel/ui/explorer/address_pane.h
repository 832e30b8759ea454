#pragma once

#include <string>
#include <vector>

#include "kernel/ui/explorer/folder.h"

class Explorer;

/// Where the window is: the folders from the top down to the selected one, in a box that also takes typed paths.
class ExplorerAddress {
public:
    explicit ExplorerAddress(Explorer& explorer) : explorer_(explorer) {}

    void Create();
    void Show() const;
    void Show(const std::shared_ptr<Folder>& folder);
    void ShowEntry(int entry);

    HWND Window() const { return window_; }
    int Height() const { return height_; }
    bool HasFocus() const;
    void CloseList() const;
    void GoToText();

    LRESULT Hear(const NMHDR& header, LPARAM lParam);
    void HearCommand(UINT code);

private:
    void Add(const std::shared_ptr<Folder>& folder, int depth);
    void Insert(const _EXPITEM& item, int depth, std::string treePath);

    Explorer& explorer_;
    HWND window_ = nullptr;
    int height_ = 0;
    std::shared_ptr<Folder> shown_;
    std::vector<std::string> paths_;  ///< of the entries
    int shownEntry_ = -1;
};
