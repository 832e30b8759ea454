#pragma once

#include <initializer_list>
#include <optional>
#include <span>
#include <vector>

#include "platform/base/types.h"

/// How a movie is to be compressed, in the form in which templates store it: named values in named groups, with the
/// highest byte of each number first.
class SettingsAtoms {
public:
    /// The groups that a value lies in, then its own name.
    using Path = std::initializer_list<DWORD>;

    /// Nothing for what is damaged.
    static std::optional<SettingsAtoms> Parse(std::span<const BYTE> data);
    std::vector<BYTE> Bytes() const;

    bool Has(Path path) const { return Find(path) != nullptr; }
    /// Empty when there is none.
    std::span<const BYTE> Data(Path path) const;
    /// A number of `bytes` bytes in the data of a value.
    DWORD Number(Path path, std::size_t place, std::size_t bytes, DWORD otherwise) const;
    /// Makes the groups, too, where they are missing.
    void SetData(Path path, std::vector<BYTE> data);
    void SetNumber(Path path, std::size_t bytes, DWORD number);
    void Remove(Path path);

private:
    struct Atom {
        DWORD type = 0;
        DWORD id = 1;
        std::vector<BYTE> data;
        std::vector<Atom> atoms;  ///< in place of data
    };
    static bool ParseInto(Atom& parent, std::span<const BYTE> data, std::size_t count, int depth);
    static void Write(const Atom& atom, std::vector<BYTE>& out);
    const Atom* Find(Path path) const;

    Atom root_;
};

/// Puts numbers behind each other, the highest byte first.
class NumberBytes {
public:
    NumberBytes& Add(std::size_t bytes, DWORD number) {
        while (bytes-- > 0) data_.push_back(static_cast<BYTE>(bytes < 4 ? number >> 8 * bytes : 0));
        return *this;
    }
    std::vector<BYTE> Take() { return std::move(data_); }

private:
    std::vector<BYTE> data_;
};
