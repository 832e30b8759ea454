#include "kernel/fileio/plugin_registry.h"

#include <algorithm>
#include <cstring>

#include "kernel/kernel.h"
#include "kernel/runtime/path.h"
#include "kernel/runtime/registry.h"
#include "platform/base/text.h"
#include "platform/com/com.h"

namespace {

constexpr char CacheKey[] = "Software\\Quorvane\\File Format Cache";
constexpr DWORD NameRoom = 64;
constexpr DWORD LoadAtStartFlag = 1;

constexpr const char* ExtensionValues[] = {"ExtReader", "ExtRenderer", "ExtEditor", "ExtNetReader"};
constexpr const char* ClassValues[] = {"Reader", "Renderer", "Editor", "NetReader"};

// These come under ids that never load, or have a fixed place among the readers.
constexpr CLSID NeverRead[] = {{0xFBBDA1DC, 0x3D4B, 0x11D4, {0x8B, 0x33, 0x00, 0xAA, 0x00, 0x6B, 0xA2, 0xBA}},
                               {0xB50802D8, 0x9917, 0x11D3, {0x8A, 0xB7, 0x00, 0xAA, 0x00, 0x6B, 0xA2, 0xBA}}};
constexpr CLSID FirstReader{0x2611DA5E, 0xFE84, 0x11D3, {0x8B, 0x09, 0x00, 0xAA, 0x00, 0x6B, 0xA2, 0xBA}};
constexpr CLSID FrontReaders[] = {{0xBB9E52AD, 0xA6A5, 0x11D3, {0x8C, 0xCB, 0x00, 0xAA, 0x00, 0x6B, 0xA2, 0xBA}},
                                  {0xC6D72CA1, 0xC847, 0x11D3, {0xA4, 0x84, 0x00, 0xAA, 0x00, 0x6B, 0xA2, 0xBA}}};
constexpr CLSID NextToLastReader{0xF009FBF0, 0xB1A6, 0x11D3, {0xBB, 0x34, 0x00, 0xAA, 0x00, 0x6B, 0xA2, 0xBA}};
constexpr CLSID LastReader{0xDDDB20E0, 0x9EAE, 0x11D3, {0xBB, 0x2E, 0x00, 0xAA, 0x00, 0x6B, 0xA2, 0xBA}};

class Key {
public:
    Key(HKEY parent, const std::string& path) : key_(OpenKey(parent, path)) {}
    explicit operator bool() const { return key_ != nullptr; }
    HKEY get() const { return key_.get(); }

    bool ReadText(const char* name, std::string* text, DWORD room = MAX_PATH) const {
        char buffer[MAX_PATH + 1] = "";
        DWORD type = 0, size = room;
        if (RegQueryValueEx(key_.get(), name, nullptr, &type, reinterpret_cast<BYTE*>(buffer), &size) !=
                ERROR_SUCCESS ||
            type != REG_SZ)
            return false;
        buffer[size] = 0;
        *text = buffer;
        return text->size() < room;
    }
    bool ReadNumber(const char* name, DWORD* number) const {
        DWORD type = 0, size = sizeof *number;
        return RegQueryValueEx(key_.get(), name, nullptr, &type, reinterpret_cast<BYTE*>(number), &size) ==
                   ERROR_SUCCESS &&
               type == REG_DWORD && size == sizeof *number;
    }

private:
    UniqueKey key_;
};

CLSID ReadGuid(const std::string& text) {
    CLSID clsid{};
    CLSIDFromString(ToWide(text).c_str(), &clsid);
    return clsid;
}

/// False when anything in the entry is missing or from another time, file or language.
bool ReadFormatCache(PlugInRecord& record, const std::string& keyName) {
    const Key key(HKEY_CURRENT_USER, std::string(CacheKey) + '\\' + keyName);
    DWORD fileTime = 0, language = 0;
    if (!key || !key.ReadNumber("ModTime", &fileTime) || fileTime != record.fileTime ||
        !key.ReadNumber("LangID", &language) || language != QvLang_GetLangID(KernelLanguage()))
        return false;
    record.hasTypeName = key.ReadText("DialogName", &record.typeName);
    bool isValid = record.hasTypeName;
    for (const PlugInPart part : AllParts) {
        if (!record.Offers(part)) continue;
        const auto i = static_cast<std::size_t>(part);
        PlugInClass& offered = record[part];
        offered.hasExtensions = key.ReadText(ExtensionValues[i], &offered.extensions);
        isValid &= offered.hasExtensions;
        if (std::string id; key.ReadText(ClassValues[i], &id)) offered.clsid = ReadGuid(id);
    }
    return isValid;
}

std::unique_ptr<PlugInRecord> ReadPlugIn(HKEY plugIns, const std::string& keyName) {
    const Key key(plugIns, keyName);
    auto record = std::make_unique<PlugInRecord>();
    if (!key || !key.ReadText("", &record->name, NameRoom)) return nullptr;
    record->clsid = ReadGuid(keyName);
    for (const CLSID& never : NeverRead)
        if (IsSameFamily(record->clsid, never)) return nullptr;
    key.ReadNumber("Access", &record->access);
    key.ReadNumber("StreamType", &record->streamType);
    record->path = LoadText(key.get(), "Path");
    if (!QvDoesFileExist(record->path.c_str())) return nullptr;
    record->fileTime = QvDosGetDateTime(record->path.c_str());
    DWORD flags = 0;
    key.ReadNumber("Flags", &flags);
    record->isCacheStale = !ReadFormatCache(*record, keyName);
    record->loadAtStart = flags & LoadAtStartFlag || record->isCacheStale || IsSameFamily(record->clsid, LastReader);
    return record;
}

/// An earlier plug-in of the same class that is still in the running leaves no place for this one.
bool IsDuplicate(const PlugInRecords& records, std::size_t position, PlugInPart part) {
    const PlugInRecord& record = *records[position];
    const bool wholeId = part == PlugInPart::Renderer;
    if (!wholeId && record.isCacheStale) return false;
    for (std::size_t i = position; i-- > 0;) {
        const PlugInRecord& earlier = *records[i];
        if (wholeId ? earlier.clsid != record.clsid : !IsSameFamily(earlier.clsid, record.clsid)) continue;
        return earlier.Offers(part) && earlier[part].state != PlugInClass::State::Excluded;
    }
    return false;
}

void OrderReaders(PlugInList& readers) {
    PlugInList front, rest;
    PlugInRecord *first = nullptr, *nextToLast = nullptr, *last = nullptr;
    for (PlugInRecord* reader : readers) {
        const auto is = [reader](REFCLSID clsid) { return IsSameFamily(reader->clsid, clsid); };
        if (is(FirstReader))
            first = reader;
        else if (is(NextToLastReader))
            nextToLast = reader;
        else if (is(LastReader))
            last = reader;
        else if (is(FrontReaders[0]) || is(FrontReaders[1]))
            front.insert(front.begin(), reader);
        else
            rest.push_back(reader);
    }
    readers.clear();
    if (first) readers.push_back(first);
    readers.insert(readers.end(), front.begin(), front.end());
    readers.insert(readers.end(), rest.begin(), rest.end());
    if (nextToLast) readers.push_back(nextToLast);
    if (last) readers.push_back(last);
}

}  // namespace

bool IsSameFamily(REFCLSID a, REFCLSID b) { return std::memcmp(&a, &b, 10) == 0; }

bool PlugInFilter::Passes(REFCLSID clsid) const {
    if (!isGiven) return true;
    const bool isListed = std::any_of(classes.begin(), classes.end(),
                                      [&clsid](const CLSID& listed) { return IsSameFamily(listed, clsid); });
    return isListed == ((mode & 1) != 0);
}

PlugInRecords ReadRegisteredPlugIns() {
    PlugInRecords records;
    const Key plugIns(HKEY_LOCAL_MACHINE, PlugInRegistryKey);
    for (const std::string& id : ClassKeysIn(plugIns.get()))
        if (auto record = ReadPlugIn(plugIns.get(), id)) records.push_back(std::move(record));
    return records;
}

PlugInList BuildOrderedList(const PlugInRecords& records, PlugInPart part, const PlugInFilter& filter) {
    PlugInList list;
    for (std::size_t i = 0; i < records.size(); ++i) {
        PlugInRecord& record = *records[i];
        record[part].state = PlugInClass::State::Excluded;
        if (!record.Offers(part) || !filter.Passes(record.clsid) || IsDuplicate(records, i, part)) continue;
        record[part].state = PlugInClass::State::NotTried;
        list.push_back(&record);
    }
    if (part == PlugInPart::Reader) OrderReaders(list);
    for (std::size_t i = 0; i < list.size(); ++i) (*list[i])[part].index = static_cast<LONG>(i);
    return list;
}

void WriteFormatCache(PlugInRecord& record) {
    if (record.isCacheWritten) return;
    record.isCacheWritten = true;
    if (!record.isCacheStale) return;
    const UniqueKey key = CreateKey(HKEY_CURRENT_USER, std::string(CacheKey) + '\\' + BracedGuid(record.clsid));
    if (!key) return;
    StoreNumber(key.get(), "LangID", QvLang_GetLangID(KernelLanguage()));
    StoreNumber(key.get(), "ModTime", record.fileTime);
    if (record.hasTypeName) StoreText(key.get(), "DialogName", record.typeName);
    for (const PlugInPart part : AllParts) {
        const PlugInClass& offered = record[part];
        if (!record.Offers(part) || !offered.hasExtensions) continue;
        const auto i = static_cast<std::size_t>(part);
        StoreText(key.get(), ExtensionValues[i], offered.extensions);
        if (offered.clsid.Data1) StoreText(key.get(), ClassValues[i], BracedGuid(offered.clsid));
    }
}
