#pragma once

#include <vector>

#include "kernel/ui/explorer/folder.h"
#include "platform/controls/toolbar.h"

class Explorer;

/// The buttons at the right end of the top band. Their pictures are the host's.
class ExplorerToolbar {
public:
    explicit ExplorerToolbar(Explorer& explorer) : explorer_(explorer) {}

    void Create();
    void Show() const;
    /// Again, for another host that is told of its tips.
    void MakeAnew();
    void Detach() const;
    void Update() const;
    bool IsPreviewChecked() const;
    SIZE Size() const { return size_; }

    LRESULT Hear(const NMHDR& header, LPARAM lParam) const;

private:
    void MakeWindow();
    void Fill(const TBBUTTON* buttons, int count);
    bool CanBeFavorite(const _EXPITEM& item) const;

    Explorer& explorer_;
    HWND window_ = nullptr;
    HIMAGELIST normal_ = nullptr, hot_ = nullptr, disabled_ = nullptr;
    SIZE size_{};
};
