#pragma once

#include <string>
#include <vector>

#include "platform/base/file.h"

/// A file in the program's data folder that tells the next run what a job was doing when this one was killed. Nobody
/// else opens it while the job lives.
///
/// It holds records of a letter, a text and a NUL, each of which replaces an earlier one. One that was cut by a power
/// failure has no NUL and doesn't count.
///
/// The films may go to another disk than the notes: when that one is full, they come out all the same, and only what a
/// kill leaves is left for good.
class JobNote {
public:
    static constexpr int MostJobs = 10000;

    struct Record {
        char letter;
        std::string text;
    };

    static std::string Folder();  ///< with a backslash
    /// Those of earlier runs, and of jobs that live.
    static std::vector<std::string> Paths();

    void Create();
    /// False for that of a job that lives, or has ended just now.
    bool Open(const std::string& path);
    int Number() const { return number_; }  ///< no two jobs that live have the same

    void Write(char letter, const std::string& text);
    /// Brings it to its disk before what it tells of happens.
    void Flush();
    std::vector<Record> Read() const;

    /// There is nothing left to do.
    void Drop();
    /// The rest is for the next start.
    void Leave() { file_.reset(); }

private:
    int number_ = 0;
    std::string path_;
    UniqueFile file_;
};
