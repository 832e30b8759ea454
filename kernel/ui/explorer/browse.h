#pragma once

#include <string>

#include "kernel/ui/explorer/tree_pane.h"

class Explorer;

/// The way to the folder that the window opens with. A storage may take long for it, so it is asked on a thread of its
/// own; all else stays on the window's thread, which the other comes to for each step.
class ExplorerBrowse {
public:
    explicit ExplorerBrowse(Explorer& explorer) : explorer_(explorer) {}

    bool IsRunning() const { return thread_ && !isDone_; }
    /// The storage is at work on the other thread. Nobody else asks it meanwhile: it needs no locks.
    bool IsAsking() const { return isAsking_; }
    void Start(const std::string& path);
    /// For the end of the window: returns when the storage has. A host may want it from a notice that a step brings:
    /// then the thread ends after that step.
    void Stop();
    /// Of the thread, by message: takes what the storage has said and says what to ask next. FALSE when that is all.
    BOOL Step(FolderListing* listing);

private:
    struct Errand {
        HWND window;
        ComPtr<IExpStorage> storage;
    };
    static DWORD Run(void* errand);
    BOOL TakeStep(FolderListing* listing);

    Explorer& explorer_;
    HANDLE thread_ = nullptr;
    bool isDone_ = false;
    bool isAsking_ = false;
    bool isStopped_ = false;
    bool isInStep_ = false;
    TreeWalk walk_;
};

constexpr UINT EXPLORER_BROWSESTEP = WM_APP + 1;  ///< lParam: a FolderListing
constexpr UINT EXPLORER_BROWSEDONE = WM_APP + 2;
