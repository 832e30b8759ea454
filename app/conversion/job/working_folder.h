#pragma once

#include <memory>
#include <string>

#include "platform/base/file.h"

/// Where a job writes: an empty folder beside its destination, out of which the finished files are moved. A note in
/// the program's data folder says what is there, so that even a killed program leaves nothing half done.
class WorkingFolder {
public:
    WorkingFolder();
    ~WorkingFolder();  ///< discards what wasn't delivered
    WorkingFolder(const WorkingFolder&) = delete;
    WorkingFolder& operator=(const WorkingFolder&) = delete;

    /// Settles the film's name and makes the folder, and the one that the film belongs to. Where the volume refuses the
    /// name, the film gets a similar one.
    HRESULT Create(const std::string& destination, const std::string& source);
    /// What the writer gets: the film's name inside the folder.
    std::string WritePath() const;
    std::string Path() const;  ///< with a backslash; what is in it when the film is delivered goes along
    bool IsOnFatDisk() const;
    /// Moves the finished files to their places. `output` is the film, or the first file when the writer made others.
    /// After a failure old and new files stay where they are, and the next start of the program tries again.
    HRESULT Deliver(std::string* output);
    /// Removes the folder and everything in it.
    void Discard();

private:
    HRESULT CreateAt(const std::string& path, const std::string& source);

    struct Job;
    std::unique_ptr<Job> job_;

    friend void RecoverWorkingFolders();
};

/// Finishes or removes what earlier runs of the program have left. It may wait for disks: not on the main thread.
void RecoverWorkingFolders();
