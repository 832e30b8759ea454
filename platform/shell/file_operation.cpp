#include "platform/shell/file_operation.h"

#include <gio/gio.h>

#include <atomic>
#include <filesystem>
#include <functional>

#include "platform/base/file.h"
#include "platform/base/thread.h"
#include "platform/controls/styles.h"
#include "platform/shell/copy_task.h"
#include "platform/window/core.h"
#include "platform/window/dialog_record.h"
#include "platform/window/menu_items.h"
#include "platform/window/system_texts.h"

namespace {

constexpr DWORD TimeBeforeProgress = 500;
constexpr UINT LookTimer = 1, LookInterval = 100;
constexpr UINT WorkDone = WM_APP;
constexpr int NameLabel = 100;

std::string NameOf(const std::string& path) { return path.substr(path.rfind('\\') + 1); }

void Tell(HWND owner, SystemText text, const std::string& path) {
    MessageBox(owner, TextOf(text, NameOf(path)).c_str(), TextOf(SystemText::Error), MB_ICONEXCLAMATION);
}

bool Ask(HWND owner, SystemText text, const std::string& name) {
    std::string title = WithoutMnemonic(TextOf(SystemText::Delete));
    title.resize(std::min(title.find('\b'), title.size()));
    return MessageBox(owner, TextOf(text, name).c_str(), title.c_str(), MB_YESNO | MB_ICONQUESTION | MB_DEFBUTTON2) ==
           IDYES;
}

/// Work on a thread of its own, whose window comes only when it takes long.
struct Work {
    std::function<void()> run;
    CopyTask task;
    HANDLE thread = nullptr;
    std::atomic<HWND> window = nullptr;
    std::atomic<bool> isDone = false;
};

DWORD RunWork(void* context) {
    auto& work = *static_cast<Work*>(context);
    work.run();
    work.isDone = true;
    if (const HWND window = work.window) PostMessage(window, WorkDone, 0, 0);
    return 0;
}

INT_PTR ProgressProcedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_INITDIALOG) {
        SetWindowLong(window, DWL_USER, lParam);
        reinterpret_cast<Work*>(lParam)->window = window;
        SetTimer(window, LookTimer, LookInterval, nullptr);
        PlaceOverOwner(window);
    }
    auto* const work = reinterpret_cast<Work*>(GetWindowLong(window, DWL_USER));
    if (!work) return FALSE;
    if (message == WM_COMMAND && LOWORD(wParam) == IDCANCEL) work->task.Cancel();
    if (message == WM_INITDIALOG || message == WM_TIMER)
        SetDlgItemText(window, NameLabel, TextOf(SystemText::Copying, FromNativePath(work->task.Current())).c_str());
    if ((message == WM_INITDIALOG || message == WorkDone) && work->isDone) EndDialog(window, 0);
    return message == WM_INITDIALOG;
}

void ShowProgress(HWND owner, Work& work) {
    DialogDescription dialog;
    dialog.style = WS_POPUP | WS_CAPTION | DS_MODALFRAME;
    dialog.title = WithoutMnemonic(TextOf(SystemText::Copy));
    dialog.title.resize(std::min(dialog.title.find('\b'), dialog.title.size()));
    dialog.isInPixels = true;
    dialog.place = {0, 0, 380, 84};
    dialog.items = {
        {.style = WS_VISIBLE | SS_NOPREFIX, .place = {12, 14, 356, 16}, .id = NameLabel, .className = "Static"},
        {.style = WS_VISIBLE | WS_TABSTOP,
         .place = {293, 49, 75, 23},
         .id = IDCANCEL,
         .className = "Button",
         .text = TextOf(SystemText::Cancel)}};
    RunDialog(dialog, nullptr, owner, ProgressProcedure, reinterpret_cast<LPARAM>(&work));
}

/// False when it didn't come to its end.
bool RunWithProgress(HWND owner, Work& work) {
    work.thread = CreateThread(nullptr, 0, RunWork, &work, 0, nullptr);
    if (!work.thread) return false;
    if (WaitServingMessages(work.thread, TimeBeforeProgress) == WAIT_TIMEOUT) ShowProgress(owner, work);
    WaitServingMessages(work.thread, INFINITE);
    CloseHandle(work.thread);
    return !work.task.IsCancelled();
}

bool Transfer(HWND owner, const std::vector<std::string>& paths, const std::string& folder, bool moves) {
    const std::string target = ToNativePath(folder);
    std::string failed;
    Work work;
    work.run = [&] {
        for (const std::string& path : paths) {
            if (work.task.IsCancelled()) return;
            const std::string from = ToNativePath(path, PathUse::ExactName);
            const bool isDone = !from.empty() && (moves ? work.task.Move(from, target) : work.task.Copy(from, target));
            if (!isDone && failed.empty()) failed = path;
        }
    };
    const bool isThrough = !target.empty() && RunWithProgress(owner, work);
    if (isThrough && !failed.empty()) Tell(owner, moves ? SystemText::CantMove : SystemText::CantCopy, failed);
    return isThrough && failed.empty();
}

bool MoveToTrash(const std::string& native) {
    GFile* const file = g_file_new_for_path(native.c_str());
    const bool isGone = g_file_trash(file, nullptr, nullptr);
    g_object_unref(file);
    return isGone;
}

}  // namespace

bool CopyFiles(HWND owner, const std::vector<std::string>& paths, const std::string& folder) {
    return OnWindowThread([&] { return Transfer(owner, paths, folder, false); });
}

bool MoveFiles(HWND owner, const std::vector<std::string>& paths, const std::string& folder) {
    return OnWindowThread([&] { return Transfer(owner, paths, folder, true); });
}

bool DeleteFiles(HWND owner, const std::vector<std::string>& paths, bool isUnasked) {
    if (paths.empty()) return false;
    const bool isOne = paths.size() == 1;
    if (!isUnasked && !Ask(owner, isOne ? SystemText::TrashFile : SystemText::TrashFiles,
                           isOne ? NameOf(paths[0]) : std::to_string(paths.size())))
        return false;
    bool isAnyGone = false;
    for (const std::string& path : paths) {
        const std::string native = ToNativePath(path, PathUse::ExactName);
        if (native.empty()) continue;
        bool isGone = MoveToTrash(native);
        if (!isGone) {
            if (!AskDeleteForGood(owner, NameOf(path))) break;  // else there would be a question for each of them
            std::error_code error;
            std::filesystem::remove_all(native, error);
            isGone = !error;
            if (!isGone) Tell(owner, SystemText::CantDelete, path);
        }
        isAnyGone |= isGone;
    }
    return isAnyGone;
}

bool AskDeleteForGood(HWND owner, const std::string& name) { return Ask(owner, SystemText::DeleteForGood, name); }

bool RenameFile(HWND owner, const std::string& from, const std::string& to) {
    const bool isInFolder = from.substr(0, from.rfind('\\')) == to.substr(0, to.rfind('\\'));
    if (isInFolder && MoveFile(from.c_str(), to.c_str())) return true;
    Tell(owner, SystemText::CantRename, from);
    return false;
}
