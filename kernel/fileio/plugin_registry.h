#pragma once

#include <array>
#include <memory>
#include <string>
#include <vector>

#include "kernel/fileio/contract/host.h"

// Which format plug-ins are registered, what each offers, and in which order they are asked.

inline constexpr char PlugInRegistryKey[] = "Software\\Quorvane\\File Formats 2";

enum class PlugInPart { Reader, Renderer, Editor, NetReader };
inline constexpr std::array AllParts{PlugInPart::Reader, PlugInPart::Renderer, PlugInPart::Editor,
                                     PlugInPart::NetReader};
constexpr DWORD AccessBit(PlugInPart part) {
    constexpr DWORD Bits[] = {QVACCESS_READER, QVACCESS_RENDERER, QVACCESS_EDITOR, QVACCESS_NETREADER};
    return Bits[static_cast<int>(part)];
}

struct PlugInClass {
    enum class State { NotTried, Loaded, Excluded };
    CLSID clsid{};
    LONG index = -1;  ///< its place in the ordered list
    ComPtr<IUnknown> object;
    State state = State::NotTried;
    bool hasExtensions = false;
    std::string extensions;
};

struct PlugInRecord {
    CLSID clsid{};
    std::string name;
    std::string path;
    DWORD fileTime = 0;
    DWORD access = 0;
    DWORD streamType = 0;
    bool loadAtStart = false;

    HMODULE module = nullptr;
    ComPtr<IClassFactory> factory;
    std::array<PlugInClass, 4> classes;
    bool hasTypeName = false;
    std::string typeName;

    bool isCacheStale = false;
    bool isCacheWritten = false;

    PlugInClass& operator[](PlugInPart part) { return classes[static_cast<std::size_t>(part)]; }
    const PlugInClass& operator[](PlugInPart part) const { return classes[static_cast<std::size_t>(part)]; }
    bool Offers(PlugInPart part) const { return access & AccessBit(part); }
};

using PlugInRecords = std::vector<std::unique_ptr<PlugInRecord>>;
using PlugInList = std::vector<PlugInRecord*>;

/// Class ids count as equal when their first 10 bytes are.
bool IsSameFamily(REFCLSID a, REFCLSID b);

struct PlugInFilter {
    DWORD mode = 0;  ///< bit 0: only the listed ones, else all but them
    std::vector<CLSID> classes;
    bool isGiven = false;

    bool Passes(REFCLSID clsid) const;
};

PlugInRecords ReadRegisteredPlugIns();
/// Takes the parts out of the running that the filter or an earlier plug-in of the same class excludes.
PlugInList BuildOrderedList(const PlugInRecords& records, PlugInPart part, const PlugInFilter& filter);
/// Remembers what the classes of a plug-in said, so that the next start needn't load it.
void WriteFormatCache(PlugInRecord& record);
