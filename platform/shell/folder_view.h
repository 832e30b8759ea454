#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "platform/shell/folder_reading.h"
#include "platform/window/dialog_record.h"

// Internal to the shell side: the part of file and folder dialogs in which the user goes through folders.

bool IsInFolder(const std::string& path, const std::string& folder);
/// Ends with a backslash.
std::string WithBackslash(std::string folder);
std::string WithoutBackslash(std::string folder);  ///< that of a root stays
/// Where the name begins.
std::size_t NameStart(const std::string& path);

/// Its place is the dialog's concern.
void AddControl(DialogDescription* dialog, LPCSTR className, LPCSTR text, int id, DWORD style);

class FolderView {
public:
    static constexpr int List = 1120;
    static constexpr int LabelWidth = 81, Gap = 6, FieldHeight = 21, ButtonWidth = 75, ButtonHeight = 23;

    /// Adds its controls to a dialog; they come first in the order of Tab.
    static void Describe(DialogDescription* dialog);
    /// Nothing outside of `root` can be reached, unless that is empty.
    void Begin(HWND dialog, std::string root, std::function<void()> onChange);
    void LayOut(const RECT& area) const;

    /// Such as "*.wav". Without any, only folders show.
    void SetPatterns(std::vector<std::string> patterns);
    void GoTo(const std::string& folder);
    void GoUp();
    /// Goes into the selected folder; false when that is none.
    bool Enter();
    void OnCommand(int id, UINT code);
    /// Shows which files and disks have come or gone meanwhile. The dialog's timer calls it.
    void Look();

    const std::string& Folder() const { return folder_; }  ///< with a backslash
    /// A typed name or path, seen from here.
    std::string FullPath(const std::string& typed) const;
    std::vector<std::string> SelectedFiles() const;
    /// Folders are gone into one at a time, and never opened with files: no other may look chosen.
    void KeepOneFolder() const;
    std::optional<std::string> SelectedFolder() const;  ///< its path

private:
    void Read();
    void Insert(int item) const;
    void Show() const;
    void ShowChanges(const std::vector<FolderItem>& before) const;
    void ShowPlaces();
    HWND Item(int id) const { return GetDlgItem(dialog_, id); }

    HWND dialog_ = nullptr;
    std::string root_;
    std::function<void()> onChange_;
    std::string folder_;
    std::vector<std::string> patterns_;
    std::vector<FolderItem> entries_;
    FolderReading::Time changed_{};      ///< the folder, when it was read
    std::optional<FolderReading> look_;  ///< the latest, which may still go on
    std::vector<std::string> places_;    ///< in the list of places: the way to here, then the user's
    std::vector<std::string> userPlaces_;
};
