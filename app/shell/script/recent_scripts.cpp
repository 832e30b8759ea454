#include "app/shell/script/recent_scripts.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "app/command_ids.h"
#include "app/preferences.h"
#include "app/shell/script/commands.h"
#include "kernel/runtime/path.h"
#include "kernel/ui/ui_resources.h"
#include "platform/base/registry.h"
#include "platform/window/menu.h"

namespace {

constexpr LONG FirstPathId = 1000;  // each path is followed by its tag
constexpr DWORD PathTag = 400;
constexpr int BesidePath = 170;  ///< in the menu: the mark, the number, the shortcuts of other items, and margins

std::size_t Room() { return std::min<std::size_t>(preferences.recentScripts, MOST_RECENTSCRIPTS); }
LONG PathId(std::size_t index) { return FirstPathId + 2 * static_cast<LONG>(index); }

std::vector<std::string> ReadStored() {
    std::vector<std::string> stored;
    while (stored.size() < Room()) {
        char path[MAX_PATH_UTF8]{};
        DWORD tag = 0;
        QvGetMetricStringEx(program.settings, PathId(stored.size()), path, sizeof path, "", TRUE);
        QvGetMetricBinary(program.settings, PathId(stored.size()) + 1, &tag, sizeof tag);
        if (tag != PathTag || !*path) break;
        stored.push_back(TypedPath(ReadablePath(path)));  // as scripts are spelled once they are open
    }
    return stored;
}

bool Has(const std::vector<std::string>& paths, const std::string& path) {
    return std::ranges::find(paths, path) != paths.end();
}

/// Other programs that have ended since have stored scripts of their own, which follow the new ones of this one.
void TakeNewStored(RecentScripts& list) {
    auto& [scripts, known] = list;
    auto place = std::ranges::find_if(scripts, [&](const std::string& path) { return Has(known, path); });
    for (const std::string& path : ReadStored())
        if (!Has(known, path) && !Has(scripts, path)) place = scripts.insert(place, path) + 1;
    scripts.resize(std::min(scripts.size(), Room()));
}

/// One that is wider than the screen keeps its end, which tells two of one deep folder apart. That begins with a whole
/// folder, unless not even the last one fits.
std::string FittingPath(const std::string& path) {
    MONITORINFO monitor{.cbSize = sizeof monitor};
    GetMonitorInfo(MonitorFromWindow(program.frame, MONITOR_DEFAULTTONEAREST), &monitor);
    const LONG room = monitor.rcWork.right - monitor.rcWork.left - BesidePath;
    const HDC dc = GetDC(nullptr);
    const HGDIOBJ font = SelectObject(dc, QvGetUIFont(QVFONT_MENU));
    std::string end = path;
    QvCalcStringEllipsisFromEnd(dc, end.data(), static_cast<LONG>(end.size()) + 1, room);
    SelectObject(dc, font);
    ReleaseDC(nullptr, dc);
    end.resize(std::strlen(end.c_str()));
    const std::size_t folder = end.find('/');
    return end == path || folder == end.rfind('/') ? end : "..." + end.substr(folder);
}

/// They stand behind a separator of their own.
void FillMenu(const std::vector<std::string>& scripts) {
    const HMENU menu = program.frame ? GetMenu(program.frame) : nullptr;
    const HMENU popup = menu ? GetSubMenu(menu, 0) : nullptr;
    if (!popup) return;
    const auto last = [&] { return GetMenuItemCount(popup) - 1; };
    const auto isRecent = [](UINT id) {
        return id >= COMMAND_FIRSTRECENT && id < COMMAND_FIRSTRECENT + MOST_RECENTSCRIPTS;
    };
    const bool hadItems = isRecent(GetMenuItemID(popup, last()));
    while (isRecent(GetMenuItemID(popup, last()))) DeleteMenu(popup, static_cast<UINT>(last()), MF_BYPOSITION);
    if (hadItems) DeleteMenu(popup, static_cast<UINT>(last()), MF_BYPOSITION);
    if (!scripts.empty()) AppendMenu(popup, MF_SEPARATOR, 0, nullptr);
    for (std::size_t i = 0; i < scripts.size(); ++i)
        AppendMenu(popup, MF_STRING, COMMAND_FIRSTRECENT + i, ScriptMru_FormatItem(i + 1, scripts[i]).c_str());
}

}  // namespace

void ScriptMru_Load(RecentScripts& list) {
    list.paths.clear();
    if (!preferences.showsRecentScripts) return;
    list.paths = list.known = ReadStored();
    FillMenu(list.paths);
}

void ScriptMru_OnMenuOpens(const RecentScripts& list) { FillMenu(list.paths); }

void ScriptMru_Save(RecentScripts& list) {
    if (!preferences.showsRecentScripts) return;
    TakeNewStored(list);
    FillMenu(list.paths);  // the user may stay after all
    std::vector<QVMETRICVALUE> values;
    for (std::size_t i = 0; i < MOST_RECENTSCRIPTS; ++i) {  // also where an earlier, longer list stood
        const char* const path = i < list.paths.size() ? list.paths[i].c_str() : "";
        values.push_back({PathId(i), REG_SZ, path, lstrlen(path) + 1});
        if (*path) values.push_back({PathId(i) + 1, REG_BINARY, &PathTag, sizeof PathTag});
    }
    if (SUCCEEDED(QvSetMetrics(program.settings, values.data(), static_cast<LONG>(values.size()))))
        list.known = list.paths;
}

HRESULT ScriptMru_OpenItem(RecentScripts& list, std::size_t index) {
    if (!preferences.showsRecentScripts || index >= list.paths.size()) {
        QvBeep(0);
        return E_FAIL;
    }
    const std::string path = list.paths[index];
    const HRESULT hr = Script_AskAndOpen(path);
    if (FAILED(hr)) ScriptMru_Remove(list, path);
    return hr;
}

HRESULT ScriptMru_Remove(RecentScripts& list, const std::string& path) {
    if (std::erase(list.paths, path) == 0) return E_FAIL;
    FillMenu(list.paths);
    return S_OK;
}

void ScriptMru_Add(RecentScripts& list, const std::string& path) {
    if (!preferences.showsRecentScripts || Has(list.paths, path)) return;
    list.paths.insert(list.paths.begin(), path);
    list.paths.resize(std::min(list.paths.size(), Room()));
    FillMenu(list.paths);
}

std::string ScriptMru_FormatItem(std::size_t number, const std::string& path) {
    std::string text = '&' + std::to_string(number) + ' ';
    const char* const shown = preferences.showsFullRecentPaths ? path.c_str() : QvGetFileNamePtrA(path.c_str());
    for (const char letter : FittingPath(ReadablePath(shown))) text.append(letter == '&' ? 2 : 1, letter);
    return text;
}
