#include "app/preferences.h"

#include <algorithm>
#include <cstring>
#include <variant>

#include "kernel/runtime/path.h"
#include "platform/base/file.h"
#include "platform/base/module.h"
#include "platform/base/registry.h"
#include "platform/base/replacement_file.h"
#include "platform/base/slow_work.h"
#include "platform/base/sync.h"
#include "platform/base/text.h"
#include "platform/window/window.h"

Preferences preferences;

namespace {

constexpr DWORD RecordVersion = 100;
constexpr LONG LargestBand = 16384;
constexpr DWORD LongestRecentList = 9;
constexpr LONG VersionId = 10000;
constexpr LONG RunningMarkerId = 10017;
constexpr char OpenMarkName[] = "Tarvex.Open";
constexpr DWORD LongestTry = 3000;

using Path = char[MAX_PATH_UTF8];

/// For a grid.
LONG PathText(void*, LPSTR text, LONG length, void* field, LONG, UINT message) {
    auto& path = *static_cast<Path*>(field);
    if (message == WM_GETTEXT) {
        lstrcpyn(text, ReadablePath(path).c_str(), length);
        return lstrlen(text);
    }
    const std::string typed = TypedPath(text);
    if (typed == path || IsPathTooLong(typed)) return FALSE;
    Prefs_SetText(path, typed);
    return TRUE;
}

using Member = std::variant<Path Preferences::*, char (Preferences::*)[MAX_PATH], char (Preferences::*)[40],
                            LONG Preferences::*, DWORD Preferences::*, double Preferences::*>;

struct Field {
    LONG id;
    Member member;
    const char* label = nullptr;  ///< NULL for what no page of the preferences shows
    WORD kind = 0;                ///< how it is shown, where the member's type doesn't tell
    bool isHidden = false;        ///< always stored, and kept by a reset
};

const Field Fields[] = {
    {VersionId, &Preferences::version, nullptr, 0, true},
    {10002, &Preferences::resetAll, "Reset all settings on startup", QVVF_BOOLEAN},
    {10001, &Preferences::reserved, nullptr, 0, true},
    {RunningMarkerId, &Preferences::isRunning, nullptr, 0, true},
    {10003, &Preferences::hidesSplash},
    {10004, &Preferences::splashTime, "Min Splash Time (ms)"},
    {10013, &Preferences::usesMultiMonitor, "Use Multi Monitor API's", QVVF_BOOLEAN},
    {10014, &Preferences::usesScrollWindowEx, "Use ScrollWindowEx", QVVF_BOOLEAN},
    {10012, &Preferences::passesExceptions, "Pass on exceptions", QVVF_BOOLEAN},
    {10015, &Preferences::alwaysUsesClipboard, "Always use windows clipboard", QVVF_BOOLEAN},
    {10016, &Preferences::reopensLastScript},
    {10018, &Preferences::lastScript, "Last open project"},
    {10019, &Preferences::temporaryFolder, "Temporary folder"},
    {10020, &Preferences::webSite, "Main Web Site"},
    {10021, &Preferences::mediaFolder, "Media folder"},
    {10025, &Preferences::showsMainToolbar},
    {10026, &Preferences::showsStatusBar},
    {10027, &Preferences::showsSecondToolbar},
    {10028, &Preferences::listStyle, "Lists Style (0-2)"},
    {10029, &Preferences::showsToolbarText},
    {10030, &Preferences::scriptPaneWidth},
    {10031, &Preferences::scriptPaneHeight},
    {10022, &Preferences::showsRecentScripts, "Enable Recent Files Menu", QVVF_BOOLEAN},
    {10023, &Preferences::showsFullRecentPaths, "Show Full Paths for Recent Files", QVVF_BOOLEAN},
    {10024, &Preferences::recentScripts, "Maximum Recent Files in Menu"},
    {10037, &Preferences::languageTag, "Language Identifier"},
    {10038, &Preferences::languageIndex},
    {10032, &Preferences::skin, "Skin ID (0 to 9)"},
    {10033, &Preferences::skinOptions, "Skin Option Flags", QVVF_HEX},
    {10009, &Preferences::bottomDockHeight, "Height of Bottom dock"},
    {10006, &Preferences::leftDockWidth, "Width of left dock"},
    {10046, &Preferences::lastMediaFolder, "Last Open Dir"},
    {10047, &Preferences::lastMediaFilter, "Last Open Filter", QVVF_HEX},
    {10068, &Preferences::lastScriptFolder, "Last Script Dir"},
    {10054, &Preferences::outputFormat, "FILEIO Renderer"},
    {10055, &Preferences::outputTemplate, "FILEIO Renderer Template"},
    {10056, &Preferences::destinationFolder, "Default Output Directory"},
    {10065, &Preferences::appendedText, "Appended to file"},
    {10061, &Preferences::keepsFormat, "Pass Thru Processing", QVVF_BOOLEAN},
    {10062, &Preferences::usesSourceFolder, "Same source folder", QVVF_BOOLEAN},
    {10063, &Preferences::keepsNames, "No renaming files", QVVF_BOOLEAN},
    {10064, &Preferences::keepsSubFolders, "Preserve subfolders", QVVF_BOOLEAN},
    {10059, &Preferences::followsActivation},
    {10067, &Preferences::removesConverted},
    {10060, &Preferences::interleave, "Default Audio/Video Interleave"},
    {10057, &Preferences::normalPriority, "Normal Priority"},
    {10058, &Preferences::lowPriority, "Low Priority"},
    {10066, &Preferences::maximumFiles, "Maximum files allowed"},
};

/// Each begins a group, with an empty line before it.
constexpr LONG FirstOfGroups[] = {10004, 10019, 10022, 10032, 10046, 10060};

/// What the last script leaves behind belongs together.
constexpr LONG FieldsOfScript[] = {10018, 10054, 10055, 10056, 10061, 10062, 10063, 10064, 10065};

/// What the program stores besides the record, and a reset deletes.
struct StoredRange {
    LONG first, last;
    DWORD type;
};
constexpr StoredRange ResetRanges[] = {
    {100, 101, REG_BINARY}, {200, 201, REG_SZ}, {300, 399, REG_BINARY}, {1000, 1039, REG_SZ}, {1000, 1039, REG_BINARY},
};

template <typename T>
constexpr bool IsText = std::is_array_v<T>;
template <typename T>
constexpr DWORD StoredType = IsText<T>                    ? REG_SZ
                             : sizeof(T) == sizeof(DWORD) ? REG_DWORD
                                                          : REG_BINARY;

template <typename T>
bool IsSame(const T& a, const T& b) {
    if constexpr (IsText<T>)
        return std::strcmp(a, b) == 0;
    else
        return a == b;
}

/// Calls `use` with the field's value in the record and its value in the defaults.
template <typename Use>
void WithField(const Field& field, Preferences& record, Use use) {
    static const Preferences defaults;
    std::visit([&](auto member) { use(record.*member, defaults.*member); }, field.member);
}

void LoadField(const Field& field, Preferences& record) {
    WithField(field, record, [&](auto& value, const auto&) {
        using Value = std::remove_reference_t<decltype(value)>;
        if (QvDoesMetricExist(program.settings, field.id, StoredType<Value>) != S_OK) return;
        if constexpr (IsText<Value>) {
            QvGetMetricStringEx(program.settings, field.id, value, sizeof value, value, TRUE);
        } else if constexpr (StoredType<Value> == REG_DWORD) {
            value = static_cast<Value>(QvGetMetric(program.settings, field.id));
        } else {
            Value stored{};
            LONG size = 0;
            QvGetMetricBinaryEx(program.settings, field.id, &stored, sizeof stored, &size);
            if (size == sizeof stored) value = stored;
        }
    });
}

/// As the store held them when they were read or written last.
Preferences known;

bool IsOfScript(const Field& field) { return std::ranges::find(FieldsOfScript, field.id) != std::end(FieldsOfScript); }

/// Other programs that have ended since may have stored choices of their own, which stay.
bool IsToBeStored(const Field& field, const Preferences& record) {
    if (field.isHidden || IsOfScript(field)) return true;
    return !std::visit([&](auto member) { return IsSame(record.*member, known.*member); }, field.member);
}

/// What has its standard value isn't stored. The answer points into the record.
QVMETRICVALUE StoredField(const Field& field, Preferences& record) {
    QVMETRICVALUE stored{.id = field.id};
    WithField(field, record, [&](const auto& value, const auto& standard) {
        using Value = std::remove_cvref_t<decltype(value)>;
        stored.type = StoredType<Value>;
        stored.size = sizeof value;
        if constexpr (IsText<Value>) stored.size = lstrlen(value) + 1;
        if (!IsSame(value, standard) || field.isHidden) stored.data = &value;
    });
    return stored;
}

void Reset(Preferences& record) {
    for (const Field& field : Fields) {
        if (field.isHidden) continue;
        WithField(field, record,
                  [](auto& value, const auto& standard) { std::memcpy(&value, &standard, sizeof value); });
    }
    for (const StoredRange& range : ResetRanges)
        for (LONG id = range.first; id <= range.last; ++id) QvDeleteMetric(program.settings, id, range.type);
}

/// The mark of a window that is killed goes with it.
bool IsAnotherWindowOpen() {
    program.openMark.reset();
    program.openMark.reset(CreateEvent(nullptr, TRUE, FALSE, OpenMarkName));
    return program.openMark && GetLastError() == ERROR_ALREADY_EXISTS;
}

/// Empty or unusable folders become one that can hold files.
void MakeWritable(Path& folder) { Prefs_SetText(folder, TempDir_FindWritable(folder)); }

template <typename T>
constexpr WORD UsualKind = std::is_same_v<T, Path>     ? QVVF_CUSTOM
                           : IsText<T>                 ? QVVF_TEXT
                           : std::is_same_v<T, double> ? QVVF_DOUBLE
                           : std::is_signed_v<T>       ? QVVF_SIGNED
                                                       : QVVF_UNSIGNED;

}  // namespace

std::vector<_qvviewfield> Prefs_ViewFields() {
    std::vector<_qvviewfield> rows;
    Preferences record;
    for (const Field& field : Fields) {
        if (!field.label) continue;
        if (std::ranges::find(FirstOfGroups, field.id) != std::end(FirstOfGroups))
            rows.push_back({.label = "", .type = QVVF_TEXT | QVVF_READONLY});
        WithField(field, record, [&](const auto& value, const auto&) {
            const auto offset = reinterpret_cast<const char*>(&value) - reinterpret_cast<const char*>(&record);
            const WORD kind = field.kind ? field.kind : UsualKind<std::remove_cvref_t<decltype(value)>>;
            rows.push_back({field.label, static_cast<DWORD>(offset), sizeof value, kind,
                            kind == QVVF_CUSTOM ? PathText : nullptr});
        });
    }
    return rows;
}

bool Prefs_IsResetWanted() { return GetAsyncKeyState(VK_SHIFT) < 0 && GetAsyncKeyState(VK_CONTROL) < 0; }

void Prefs_Load(Preferences* record) {
    *record = {};
    record->version = 0;
    for (const Field& field : Fields) LoadField(field, *record);
    known = *record;
    // A second window opens the last script, too: the first one still runs, and hasn't failed.
    if (!program.IsWithoutWindow() && IsAnotherWindowOpen()) record->isRunning = FALSE;
    if (record->resetAll || Prefs_IsResetWanted() || record->version != RecordVersion) Reset(*record);
    Prefs_Validate(record);
    if (!program.IsWithoutWindow()) QvSetMetric(program.settings, RunningMarkerId, TRUE);
}

void Prefs_Validate(Preferences* record) {
    // Some players may read neither the program's folder nor /tmp, and the last results may have been moved away.
    if (!TempDir_IsWritable(record->temporaryFolder)) {
        Prefs_SetText(record->temporaryFolder, DocumentsFolder());
        MakeWritable(record->temporaryFolder);
    }
    MakeWritable(record->mediaFolder);
    record->version = RecordVersion;
    record->showsRecentScripts = record->showsRecentScripts != FALSE;
    record->showsFullRecentPaths = record->showsFullRecentPaths != FALSE;
    record->recentScripts = std::clamp<DWORD>(record->recentScripts, 1, LongestRecentList);
    record->reopensLastScript = record->reopensLastScript != FALSE;
    for (LONG* band : {&record->leftDockWidth, &record->secondBandSize, &record->bottomDockHeight})
        *band = std::clamp<LONG>(*band, 0, LargestBand);
    if (record->skin >= 100) record->skin = record->skin % 100 / 10;
    record->skin = std::min<DWORD>(record->skin, 9);
    // The last run ended without saving: its script may be what ended it.
    if (record->isRunning) record->lastScript[0] = 0;
    record->isRunning = FALSE;
}

bool Prefs_Save(Preferences* record) {
    record->isRunning = FALSE;
    record->reserved = 0;
    std::vector<QVMETRICVALUE> values;
    for (const Field& field : Fields)
        if (IsToBeStored(field, *record)) values.push_back(StoredField(field, *record));
    if (FAILED(QvSetMetrics(program.settings, values.data(), static_cast<LONG>(values.size())))) return false;
    known = *record;
    return true;
}

bool Prefs_SaveScriptFields(Preferences* record) {
    std::vector<QVMETRICVALUE> values;
    for (const Field& field : Fields)  // nothing is read without its version
        if (field.id == VersionId || IsOfScript(field)) values.push_back(StoredField(field, *record));
    return SUCCEEDED(QvSetMetrics(program.settings, values.data(), static_cast<LONG>(values.size())));
}

/// The file that is tried has no name yet: a kill leaves nothing of it. The program's start waits for the answer.
bool TempDir_IsWritable(const std::string& folder) {
    const auto tryFile = [folder] {
        const ReplacementFile file(folder + "\\try");
        // Mounted cloud folders bring an empty file back after it was deleted.
        if (file) WriteFile(file.get(), "try", 3, nullptr, nullptr);
        return static_cast<bool>(file);
    };
    return !folder.empty() && AskSlowDisk(LongestTry, tryFile).value_or(false);
}

std::string TempDir_FindWritable(const std::string& folder) {
    for (const std::string& place : {folder, FolderPart(ModulePath(nullptr))})
        if (TempDir_IsWritable(place)) return place;
    return TempFolder();
}
