#include "kernel/fxchain/plugin_list.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "kernel/fxchain/plugin_scan.h"
#include "kernel/kernel.h"
#include "kernel/runtime/kernel_state.h"
#include "kernel/runtime/path.h"
#include "kernel/runtime/registry.h"
#include "kernel/ui/msgbox.h"
#include "platform/base/module.h"
#include "platform/base/sync.h"
#include "platform/base/text.h"
#include "platform/base/thread.h"
#include "platform/com/com.h"
#include "platform/window/dialog.h"

namespace {

using Node = tQVPLUGIN_LIST_NODE;

constexpr char CacheKey[] = "Software\\Quorvane\\Tarvex\\5.0\\DXCache";
constexpr char FiltersKey[] = "filter";
constexpr char CategoryKey[] = "CLSID\\{083863F1-70DE-11d0-BD40-00A0C911CE86}\\Instance";
constexpr DWORD CacheVersion = 3;
constexpr DWORD CrashMarker = 0xDEADBEEF;
constexpr const char* TrackSums[] = {"CheckSumAM1Track", "CheckSumDX5Track"};

// ---- What is registered, in a few bytes

/// The sums of all class ids, word by word.
using Fingerprint = std::array<DWORD, 4>;

Fingerprint FingerprintOf(const char* path) {
    Fingerprint sums{};
    for (const std::string& id : ClassKeysIn(OpenKey(HKEY_CLASSES_ROOT, path).get())) {
        CLSID clsid{};
        Fingerprint words{};
        CLSIDFromString(ToWide(id).c_str(), &clsid);
        std::memcpy(words.data(), &clsid, sizeof clsid);
        for (std::size_t word = 0; word < words.size(); ++word) sums[word] += words[word];
    }
    return sums;
}

struct Fingerprints {
    Fingerprint filters;
    Fingerprint category;
    bool operator==(const Fingerprints&) const = default;

    static Fingerprints Now() { return {FingerprintOf(FiltersKey), FingerprintOf(CategoryKey)}; }
};

// ---- The cache

std::vector<BYTE> ReadBinary(HKEY key, LPCSTR name) {
    std::vector<BYTE> data(sizeof(Fingerprint) + 1);
    DWORD type = REG_NONE, size = static_cast<DWORD>(data.size());
    const bool isRead = RegQueryValueEx(key, name, nullptr, &type, data.data(), &size) == ERROR_SUCCESS;
    data.resize(isRead && type == REG_BINARY ? size : 0);
    return data;
}

Fingerprint ReadFingerprint(HKEY key, LPCSTR name) {
    Fingerprint sums{};
    const std::vector<BYTE> data = ReadBinary(key, name);
    if (data.size() == sizeof sums) std::memcpy(sums.data(), data.data(), sizeof sums);
    return sums;
}

struct CacheState {
    bool isCurrent = false;       ///< nothing was installed or removed since
    bool isTrackTested = false;   ///< and the track test came to its end
    bool hasCrashMarker = false;  ///< the last one didn't
};

CacheState CheckCache(HKEY key, const Fingerprints& now) {
    DWORD version = 0;
    const std::vector<BYTE> stored = ReadBinary(key, "Version");
    if (stored.size() == sizeof version) std::memcpy(&version, stored.data(), sizeof version);
    CacheState state;
    state.isCurrent = version >= CacheVersion &&
                      now == Fingerprints{ReadFingerprint(key, "CheckSumAM1"), ReadFingerprint(key, "CheckSumDX5")};
    for (const char* name : TrackSums) state.hasCrashMarker |= ReadBinary(key, name).size() == sizeof CrashMarker;
    state.isTrackTested =
        state.isCurrent && now == Fingerprints{ReadFingerprint(key, TrackSums[0]), ReadFingerprint(key, TrackSums[1])};
    return state;
}

DWORD ReadFlags(HKEY key) {
    DWORD flags = 0, type = REG_NONE, size = sizeof flags;
    const bool isValid =
        RegQueryValueEx(key, "Flags", nullptr, &type, reinterpret_cast<BYTE*>(&flags), &size) == ERROR_SUCCESS &&
        type == REG_DWORD && size == sizeof flags;
    return isValid ? flags : QVPLUGIN_FOUND;
}

bool ReadName(HKEY key, LPCSTR subKey, char (&name)[64]) {
    LONG size = 0;
    if (RegQueryValue(key, subKey, nullptr, &size) != ERROR_SUCCESS || size <= 0) return false;
    std::string text(static_cast<std::size_t>(size), '\0');
    if (RegQueryValue(key, subKey, text.data(), &size) != ERROR_SUCCESS) return false;
    lstrcpyn(name, text.c_str(), sizeof name);
    return true;
}

Node* ReadCache(HKEY cache) {
    Node* list = nullptr;
    for (const std::string& id : ClassKeysIn(cache)) {
        const UniqueKey key = OpenKey(cache, id);
        char name[64];
        CLSID clsid{};
        if (!key || CLSIDFromString(ToWide(id).c_str(), &clsid) != S_OK || !ReadName(cache, id.c_str(), name)) continue;
        const DWORD flags = ReadFlags(key.get());
        if ((flags & QVPLUGIN_FOUND) == QVPLUGIN_FOUND)
            list = NewPlugInNode(clsid, name, flags | IgnoredClasses(clsid), list);
    }
    return list;
}

/// All values in one step: nobody reads half a cache, and a name that was given meanwhile isn't lost between two.
void WriteCache(const Node* list, const Fingerprints& now, bool isTrackTested) {
    QvRegDeleteKey(HKEY_LOCAL_MACHINE, CacheKey);
    const UniqueKey cache = CreateKey(HKEY_LOCAL_MACHINE, CacheKey);
    if (!cache) return;
    std::vector<UniqueKey> keys;
    std::vector<RegistryValue> values;
    const auto add = [&](HKEY key, const char* name, DWORD type, const void* data, std::size_t size) {
        values.push_back({key, name, type, std::string(static_cast<const char*>(data), size)});
    };
    for (; list; list = list->next) {
        keys.push_back(CreateKey(cache.get(), BracedGuid(list->clsid)));
        if (!keys.back()) return;
        add(keys.back().get(), "", REG_SZ, list->name, std::strlen(list->name) + 1);
        add(keys.back().get(), "Flags", REG_DWORD, &list->flags, sizeof list->flags);
    }
    add(cache.get(), "Version", REG_BINARY, &CacheVersion, sizeof CacheVersion);
    add(cache.get(), "CheckSumAM1", REG_BINARY, now.filters.data(), sizeof now.filters);
    add(cache.get(), "CheckSumDX5", REG_BINARY, now.category.data(), sizeof now.category);
    const std::pair<const char*, const Fingerprint&> tracks[] = {{TrackSums[0], now.filters},
                                                                 {TrackSums[1], now.category}};
    for (const auto& [name, sums] : tracks)
        add(cache.get(), name, REG_BINARY, isTrackTested ? static_cast<const void*>(sums.data()) : &CrashMarker,
            isTrackTested ? sizeof sums : sizeof CrashMarker);
    RegSetValues(values);
    RegFlushKey(cache.get());
}

// ---- Scans

/// The scanning process that somebody waits for, and the event that ends the wait.
struct RunningSearch {
    HANDLE process = nullptr;
    HANDLE done = nullptr;
};
Lock searchLock;
RunningSearch search;

void NoteSearch(const RunningSearch& running) {
    std::lock_guard guard(searchLock);
    search = running;
}

/// An effect that ends its process takes only the scanning one along.
void ScanInOtherProcess(LONG progress) {
    constexpr char EventName[] = "Quorvane_Grovel_Event";
    constexpr DWORD BeforeSplashCloses = 10'000, Longest = 240'000;
    const UniqueHandle done(CreateEvent(nullptr, TRUE, FALSE, EventName));
    if (done) ResetEvent(done.get());  // the process of the scan before may still be ending, and keeps its event alive
    std::string command = "RunDLL32.exe \"" + ModulePath(KernelModule()) + "\",_QvPlugIn_Grovel@16 " +
                          std::to_string(progress) + ' ' + EventName;
    STARTUPINFO startup{.cb = sizeof startup};
    PROCESS_INFORMATION process{};
    if (!CreateProcess(nullptr, command.data(), nullptr, nullptr, FALSE, 0, nullptr, nullptr, &startup, &process))
        return;
    const UniqueHandle child(process.hProcess), thread(process.hThread);
    const HANDLE ends[] = {child.get(), done.get()};
    const DWORD count = done ? 2 : 1;
    NoteSearch({child.get(), done.get()});
    if (WaitForMultipleObjects(count, ends, FALSE, BeforeSplashCloses) == WAIT_TIMEOUT) {
        if (SplashWindow()) SendMessage(SplashWindow(), WM_CLOSE, 0, 0);
        WaitForMultipleObjects(count, ends, FALSE, Longest);
    }
    NoteSearch({});
}

bool MayTestAgain() {
    return QvMsgBox(ScanWindow(), MB_YESNO | MB_ICONEXCLAMATION,
                    "Plug-In enumeration crashed the last time it was attempted. Do you want to try again?") == IDYES;
}

Node* ScanHere(Node* list, const CacheState& cache, const Fingerprints& now, DWORD flags, LONG progress) {
    const bool usesCache = !(flags & QVPLUGINLIST_NOCACHE);
    if (progress != 0 && !IsRunnerProcess()) QvPlugIn_MiniProg_Create(KernelLanguage(), progress);
    if (!cache.isCurrent || flags & QVPLUGINLIST_SCAN) {
        list = DiscoverPlugIns(list);
        if (!(flags & QVPLUGINLIST_NOSYNTHESIZERTEST)) QvPlugIn_UpdateDXiFlags(list);
        if (usesCache) WriteCache(list, now, false);
    }
    const bool wantsTest = !(flags & QVPLUGINLIST_NOTRACKTEST);
    if (wantsTest && !cache.isTrackTested && (!usesCache || !cache.hasCrashMarker || MayTestAgain()))
        QvPlugIn_UpdateTrackFlags(list, usesCache);
    if (wantsTest && usesCache) WriteCache(list, now, true);
    QvPlugIn_MiniProg_Destroy();
    return list;
}

// ---- The program's own effects

struct KnownEffect {
    const char* name;
    bool hasTrackInterface;
    CLSID clsid;
};
constexpr CLSID OwnEffect(DWORD first) {
    return {first, 0xC7A6, 0x4C79, {0x9C, 0xBA, 0x00, 0xAA, 0x00, 0x6B, 0xA2, 0xBA}};
}
constexpr KnownEffect OwnEffects[] = {
    {"Quorvane Channel Converter", false, OwnEffect(0x236EEB1C)},
    {"Quorvane Auto Trim-Crop", false, OwnEffect(0x236EEB2C)},
    {"Quorvane DC Offset", true, OwnEffect(0x236EEBCC)},
    {"Quorvane Normalize", false, OwnEffect(0x236EEBDC)},
    {"Quorvane Resample", false, OwnEffect(0x236EEBEC)},
    {"Quorvane Bit Depth", false, OwnEffect(0x236EEBFC)},
};

/// Names that the user gave, by class. The effects don't register as others do, so that every scan misses them.
using GivenNames = std::vector<std::pair<CLSID, std::string>>;

Node* AddOwnEffects(Node* list, const GivenNames& given, DWORD flags) {
    std::set<std::string> modules;
    for (const KnownEffect& effect : OwnEffects) {
        if (QvPlugIn_FindNode(list, effect.clsid)) continue;
        const std::string key = "CLSID\\" + BracedGuid(effect.clsid);
        char name[64];
        const bool isRegistered = ReadName(HKEY_CLASSES_ROOT, key.c_str(), name);
        if (!isRegistered) lstrcpyn(name, effect.name, sizeof name);
        for (const auto& [clsid, own] : given)
            if (clsid == effect.clsid) lstrcpyn(name, own.c_str(), sizeof name);
        const std::string path = isRegistered ? LoadText(HKEY_CLASSES_ROOT, key + "\\InprocServer32", "") : "";
        const bool isInstalled = QvDoesFileExist(path.c_str());
        if (isInstalled) modules.insert(path);
        if (!isInstalled && flags & QVPLUGINLIST_INSTALLEDONLY) continue;
        list =
            NewPlugInNode(effect.clsid, name, QVPLUGIN_FOUND | (effect.hasTrackInterface ? QVPLUGIN_TRACK : 0), list);
    }
    if (flags & QVPLUGINLIST_REGISTERAGAIN)
        for (const std::string& module : modules) QvSelfRegister_Register(module.c_str(), FALSE);
    return list;
}

/// Without what the caller doesn't want, and in the order of the names.
Node* Finish(Node* list, DWORD flags, LONG* count) {
    const DWORD unwanted = QVPLUGIN_REMOVED | QVPLUGIN_IGNORED | (flags & QVPLUGIN_CLASSES);
    std::vector<Node*> nodes;
    GivenNames given;
    while (list) {
        Node* node = std::exchange(list, list->next);
        if (node->flags & unwanted) {
            given.emplace_back(node->clsid, node->name);
            std::free(node);
        } else {
            nodes.push_back(node);
        }
    }
    for (Node* node : nodes) node->next = std::exchange(list, node);
    if (flags & QVPLUGINLIST_OWNEFFECTS) list = AddOwnEffects(list, given, flags);
    nodes.clear();
    for (Node* node = list; node; node = node->next) nodes.push_back(node);
    std::stable_sort(nodes.begin(), nodes.end(),
                     [](const Node* a, const Node* b) { return lstrcmpi(a->name, b->name) < 0; });
    list = nullptr;
    for (auto node = nodes.rbegin(); node != nodes.rend(); ++node) {
        (*node)->next = std::exchange(list, *node);
        (*node)->index = static_cast<LONG>(nodes.rend() - node) - 1;
    }
    if (count) *count = static_cast<LONG>(nodes.size());
    return list;
}

UniqueKey OpenPlugIn(REFCLSID clsid) {
    const UniqueKey cache = OpenKey(HKEY_LOCAL_MACHINE, CacheKey);
    return cache ? CreateKey(cache.get(), BracedGuid(clsid)) : nullptr;
}

}  // namespace

Node* QvPlugIn_CreateList(LONG* count, DWORD flags, LONG progress) {
    const Fingerprints now = Fingerprints::Now();
    CacheState state;
    Node* list = nullptr;
    if (!(flags & QVPLUGINLIST_NOCACHE))
        if (const UniqueKey cache = OpenKey(HKEY_LOCAL_MACHINE, CacheKey)) {
            state = CheckCache(cache.get(), now);
            list = ReadCache(cache.get());
        }
    const bool wantsTest = !(flags & QVPLUGINLIST_NOTRACKTEST);
    const bool needsScan = !state.isCurrent || (wantsTest && !state.isTrackTested) || flags & QVPLUGINLIST_SCAN;
    if (needsScan && flags & QVPLUGINLIST_INPROCESS) {
        list = ScanHere(list, state, now, flags, progress);
    } else if (needsScan) {
        ScanInOtherProcess(progress);
        QvPlugIn_FreeList(list);
        list = ReadCache(OpenKey(HKEY_LOCAL_MACHINE, CacheKey).get());
    }
    return Finish(list, flags, count);
}

void* QvPlugIn_FreeList(Node* list) {
    while (list) std::free(std::exchange(list, list->next));
    return nullptr;
}

Node* QvPlugIn_FindNode(Node* list, GUID clsid) {
    while (list && list->clsid != clsid) list = list->next;
    return list;
}

void QvPlugIn_EndSearch() {
    constexpr DWORD LongestEnd = 1000;
    std::lock_guard guard(searchLock);
    if (!search.process || !TerminateProcess(search.process, 0)) return;
    // A network share that hangs holds also a killed process until it answers again.
    if (WaitForSingleObject(search.process, LongestEnd) == WAIT_TIMEOUT) SetEvent(search.done);
    // That was no crash: the next search asks nobody. It passes over the effect that was being made.
    const UniqueKey cache = OpenKey(HKEY_LOCAL_MACHINE, CacheKey);
    for (const char* name : TrackSums) RegDeleteValue(cache.get(), name);
}

HRESULT QvPlugIn_Rename(GUID clsid, LPCSTR name) {
    const UniqueKey key = OpenPlugIn(clsid);
    return name && key && StoreText(key.get(), "", name) == ERROR_SUCCESS ? S_OK : E_FAIL;
}

HRESULT QvPlugIn_Ignore(GUID clsid, BOOL set, DWORD mask) {
    const UniqueKey key = OpenPlugIn(clsid);
    if (!key) return E_FAIL;
    const DWORD classes = mask & QVPLUGIN_CLASSES, flags = ReadFlags(key.get());
    const DWORD changed = set ? flags | classes : flags & ~classes;
    return StoreNumber(key.get(), "Flags", changed) == ERROR_SUCCESS ? S_OK : E_FAIL;
}

HRESULT QvPlugIn_SetFlags(GUID clsid, DWORD flags, BOOL flush) {
    const UniqueKey key = OpenPlugIn(clsid);
    if (!key || StoreNumber(key.get(), "Flags", flags) != ERROR_SUCCESS) return E_FAIL;
    return !flush || RegFlushKey(key.get()) == ERROR_SUCCESS ? S_OK : E_FAIL;
}
