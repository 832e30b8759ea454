#pragma once

#include <initializer_list>
#include <optional>
#include <string>
#include <vector>

#include "platform/base/file.h"
#include "platform/media/mpeg/file_window.h"

/// A part of a movie, which can hold others.
struct Atom {
    DWORD type = 0;
    std::int64_t begin = 0;  ///< of what it holds
    std::int64_t end = 0;
};

/// Tables begin with four bytes of flags and the number of their rows.
constexpr int TableHeader = 8;

/// The bytes that stand for a number in a movie.
std::vector<BYTE> StoredNumber(std::uint64_t number, std::size_t bytes);

/// The atoms of a file. What isn't there, or can't be read, is as if it was zero: FFmpeg judges damaged files.
class Atoms {
public:
    explicit Atoms(const std::string& path);

    const std::string& Path() const { return path_; }
    std::uint64_t Number(std::int64_t place, std::size_t bytes = 4);
    std::vector<BYTE> Bytes(std::int64_t begin, std::int64_t end);
    /// Up to the first one of a type, if that is given: live recordings go on with thousands of others.
    std::vector<Atom> In(const Atom& parent, DWORD wanted = 0);
    std::optional<Atom> Find(Atom parent, std::initializer_list<DWORD> path);
    Atom Whole() const { return {.begin = 0, .end = end_}; }
    /// Those of the movie's tracks, in their order.
    std::vector<Atom> Tracks();
    /// How the samples of a track are coded. There are several where clips were joined.
    std::vector<Atom> Codings(const Atom& track);
    /// Of a coding of sound.
    std::optional<Atom> FindInSound(const Atom& coding, DWORD type);

private:
    std::span<const BYTE> At(std::int64_t place, std::size_t wanted);

    const std::string path_;
    const UniqueFile file_;
    FileWindow window_;
    const std::int64_t end_;
};
