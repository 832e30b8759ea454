#include "platform/media/quicktime/atoms.h"

#include <algorithm>

#include "platform/media/ffmpeg/ffmpeg.h"
#include "platform/media/quicktime/codes.h"

namespace {
constexpr std::int64_t MostBytes = 1 << 28;  ///< of one table
}

std::vector<BYTE> StoredNumber(std::uint64_t number, std::size_t bytes) {
    std::vector<BYTE> stored(bytes);
    for (auto byte = stored.rbegin(); byte != stored.rend(); ++byte, number >>= 8) *byte = static_cast<BYTE>(number);
    return stored;
}

Atoms::Atoms(const std::string& path)
    : path_(path),
      file_(CreateFile(path.c_str(), GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE, nullptr,
                       OPEN_EXISTING, 0, nullptr)),
      window_(file_.get()),
      end_(file_ ? GetFileSize64(file_.get()) : 0) {}

std::span<const BYTE> Atoms::At(std::int64_t place, std::size_t wanted) try {
    return window_.At(place, wanted);
} catch (const MediaFailure&) {
    return {};
}

std::uint64_t Atoms::Number(std::int64_t place, std::size_t bytes) {
    const std::span<const BYTE> data = At(place, bytes);
    std::uint64_t number = 0;
    if (data.size() < bytes) return number;
    for (const BYTE byte : data.first(bytes)) number = number << 8 | byte;
    return number;
}

std::vector<BYTE> Atoms::Bytes(std::int64_t begin, std::int64_t end) {
    if (begin > end || end - begin > MostBytes) return {};
    std::vector<BYTE> bytes(static_cast<std::size_t>(end - begin));
    for (auto to = bytes.begin(); to != bytes.end();) {
        const std::span<const BYTE> data = At(end - (bytes.end() - to), 1);
        if (data.empty()) break;
        to = std::copy_n(data.begin(), std::min(std::ssize(data), bytes.end() - to), to);
    }
    return bytes;
}

std::vector<Atom> Atoms::In(const Atom& parent, DWORD wanted) {
    std::vector<Atom> atoms;
    for (std::int64_t place = parent.begin; parent.end - place >= 8;) {
        std::int64_t size = static_cast<std::int64_t>(Number(place)), header = 8;
        if (size == 1) {
            size = static_cast<std::int64_t>(Number(place + 8, 8));
            header = 16;
        }
        if (size < header || size > parent.end - place) break;
        atoms.push_back({static_cast<DWORD>(Number(place + 4)), place + header, place + size});
        if (atoms.back().type == wanted) break;
        place += size;
    }
    return atoms;
}

std::optional<Atom> Atoms::Find(Atom parent, std::initializer_list<DWORD> path) {
    for (const DWORD type : path) {
        const std::vector<Atom> atoms = In(parent, type);
        if (atoms.empty() || atoms.back().type != type) return {};
        parent = atoms.back();
    }
    return parent;
}

std::vector<Atom> Atoms::Tracks() {
    const std::optional<Atom> header = Find(Whole(), {MovieCode("moov")});
    std::vector<Atom> tracks = header ? In(*header) : std::vector<Atom>();
    std::erase_if(tracks, [](const Atom& atom) { return atom.type != MovieCode("trak"); });
    return tracks;
}

std::vector<Atom> Atoms::Codings(const Atom& track) {
    const std::optional<Atom> table =
        Find(track, {MovieCode("mdia"), MovieCode("minf"), MovieCode("stbl"), MovieCode("stsd")});
    return table ? In({.begin = table->begin + TableHeader, .end = table->end}) : std::vector<Atom>();
}

std::optional<Atom> Atoms::FindInSound(const Atom& coding, DWORD type) {
    // Each version has more fields before the atoms.
    constexpr int fields[] = {28, 44, 64};
    const std::uint64_t version = Number(coding.begin + 8, 2);
    if (version >= std::size(fields)) return {};
    return Find({.begin = coding.begin + fields[version], .end = coding.end}, {type});
}
