#pragma once

#include <cstdint>

// How resources lie in a file. The container is a section of a module or, for language modules, the whole file.
// Numbers are little-endian, and all offsets count from the start of the container.

constexpr char ResourceSectionName[] = ".resources";
constexpr std::uint64_t ResourceMagic = 0x3143525358565254;  ///< "TRVXSRC1"

struct ResourceFileHeader {
    std::uint64_t magic;
    std::uint32_t size;  ///< of the whole container
    std::uint32_t count;
};
static_assert(sizeof(ResourceFileHeader) == 16);

/// The entries follow the header in the order of the sources: the first language is the one found by default.
struct ResourceFileEntry {
    std::uint32_t type;  ///< a number below 0x10000, or ResourceNameBit and the offset of a terminated text
    std::uint32_t name;
    std::uint32_t language;
    std::uint32_t offset;  ///< a multiple of 4
    std::uint32_t size;
};
static_assert(sizeof(ResourceFileEntry) == 20);

constexpr std::uint32_t ResourceNameBit = 0x80000000;

/// What a version resource begins with. Pairs of terminated texts follow, name and value; an empty name ends them.
struct VersionBlock {
    std::uint32_t signature;
    std::uint32_t structureVersion;
    std::uint32_t fileVersion[2];  ///< major and minor, build and revision: the greater one in the upper half
    std::uint32_t productVersion[2];
    std::uint32_t flagsMask;
    std::uint32_t flags;
    std::uint32_t system;
    std::uint32_t fileType;
    std::uint32_t fileSubtype;
    std::uint32_t date[2];
    std::uint32_t size;  ///< of the whole block; the 52 bytes before it are the fixed part
    std::uint16_t language;
    std::uint16_t codePage;
};
static_assert(sizeof(VersionBlock) == 60);

constexpr std::uint32_t VersionSignature = 0xFEEF04BD;
constexpr std::uint16_t VersionCodePage = 65001;
