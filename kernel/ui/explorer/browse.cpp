#include "kernel/ui/explorer/browse.h"

#include <memory>
#include <utility>

#include "kernel/ui/explorer/explorer.h"
#include "platform/base/thread.h"
#include "platform/com/com.h"

void ExplorerBrowse::Start(const std::string& path) {
    Stop();
    if (isInStep_) return;  // the last thread still waits for an answer
    isStopped_ = isDone_ = false;
    walk_ = explorer_.tree.StartWalk(path, true, true);
    auto errand = std::make_unique<Errand>(explorer_.window, explorer_.storage);
    thread_ = CreateThread(nullptr, 0, Run, errand.get(), 0, nullptr);
    if (!thread_) return;
    errand.release();
    EnableWindow(explorer_.window, FALSE);
}

DWORD ExplorerBrowse::Run(void* context) {
    const std::unique_ptr<Errand> errand(static_cast<Errand*>(context));
    const bool isReady = SUCCEEDED(CoInitialize(nullptr));
    FolderListing listing;
    while (SendMessage(errand->window, EXPLORER_BROWSESTEP, 0, &listing)) listing.Run(errand->storage.Get());
    if (isReady) CoUninitialize();
    return 0;
}

BOOL ExplorerBrowse::Step(FolderListing* listing) {
    isAsking_ = false;
    isInStep_ = true;
    const BOOL goesOn = TakeStep(listing);
    isInStep_ = false;
    return goesOn;
}

BOOL ExplorerBrowse::TakeStep(FolderListing* listing) {
    if (listing->folder) explorer_.tree.EndListing(*listing);
    *listing = {};
    const std::shared_ptr<Folder> next = isStopped_ ? nullptr : explorer_.tree.GoOn(walk_);
    if (next) {
        *listing = explorer_.tree.BeginListing(next);
        return isAsking_ = true;
    }
    walk_ = {};
    isDone_ = true;
    if (!isStopped_) SendMessage(explorer_.window, EXPLORER_BROWSEDONE, 0, 0);
    return FALSE;
}

void ExplorerBrowse::Stop() {
    isStopped_ = true;
    if (!thread_) return;
    if (!isInStep_) WaitServingMessages(thread_, INFINITE);
    CloseHandle(std::exchange(thread_, nullptr));
}
