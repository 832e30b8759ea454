#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "app/conversion/job/file_stamp.h"

// The films that this run of the program has made. What somebody has changed since isn't ours any more. For any thread.

/// What a film is made of. Memory cards have files of the same path one after the other.
struct FilmSource {
    std::string path;
    FileState state;
    bool operator==(const FilmSource&) const = default;
};

/// A film, or a file that belongs to one, has just come to a folder.
void NoteFinished(const std::string& folder, const std::string& name, const FilmSource& source);
/// Whether the file that lies at a path now is one of the source's.
bool IsFinishedFrom(const FilmSource& source, const FileStamp& file, const std::string& path);
/// Where the source's have come to.
std::vector<std::string> FinishedPaths(const FilmSource& source);
/// Whether one has come there since a moment of MonotonicNanoseconds.
bool IsFinishedSince(std::int64_t moment, const std::string& path);
