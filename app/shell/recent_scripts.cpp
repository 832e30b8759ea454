#include "app/shell/recent_scripts.h"

#include <algorithm>
#include <vector>

#include "app/command_ids.h"
#include "app/preferences.h"
#include "app/shell/script_commands.h"
#include "kernel/runtime/path.h"
#include "platform/base/registry.h"
#include "platform/base/text.h"
#include "platform/window/menu.h"

namespace {

constexpr LONG FirstPathId = 1000;  // each path is followed by its tag
constexpr DWORD PathTag = 400;
constexpr std::size_t LongestItem = 270;

std::vector<std::string> scripts;

std::size_t Room() { return std::min<std::size_t>(preferences.recentScripts, MOST_RECENTSCRIPTS); }
LONG PathId(std::size_t index) { return FirstPathId + 2 * static_cast<LONG>(index); }

/// They stand behind a separator of their own.
void FillMenu() {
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

void ScriptMru_Load() {
    scripts.clear();
    if (!preferences.showsRecentScripts) return;
    while (scripts.size() < Room()) {
        char path[MAX_PATH]{};
        DWORD tag = 0;
        QvGetMetricStringEx(program.settings, PathId(scripts.size()), path, sizeof path, "", TRUE);
        QvGetMetricBinary(program.settings, PathId(scripts.size()) + 1, &tag, sizeof tag);
        if (tag != PathTag || !*path) break;
        scripts.push_back(TypedPath(ReadablePath(path)));  // as scripts are spelled once they are open
    }
    FillMenu();
}

void ScriptMru_Save() {
    if (!preferences.showsRecentScripts) return;
    std::vector<QVMETRICVALUE> values;
    for (std::size_t i = 0; i < Room(); ++i) {
        const char* const path = i < scripts.size() ? scripts[i].c_str() : "";
        values.push_back({PathId(i), REG_SZ, path, lstrlen(path) + 1});
        if (*path) values.push_back({PathId(i) + 1, REG_BINARY, &PathTag, sizeof PathTag});
    }
    QvSetMetrics(program.settings, values.data(), static_cast<LONG>(values.size()));
}

HRESULT ScriptMru_OpenItem(std::size_t index) {
    if (!preferences.showsRecentScripts || index >= scripts.size()) {
        QvBeep(0);
        return E_FAIL;
    }
    const std::string path = scripts[index];
    const HRESULT hr = Script_AskAndOpen(path);
    if (FAILED(hr)) ScriptMru_Remove(path);
    return hr;
}

HRESULT ScriptMru_Remove(const std::string& path) {
    if (std::erase(scripts, path) == 0) return E_FAIL;
    FillMenu();
    return S_OK;
}

void ScriptMru_Add(const std::string& path) {
    if (!preferences.showsRecentScripts || std::ranges::find(scripts, path) != scripts.end()) return;
    scripts.insert(scripts.begin(), path);
    scripts.resize(std::min(scripts.size(), Room()));
    FillMenu();
}

std::string ScriptMru_FormatItem(std::size_t number, const std::string& path) {
    std::string text = '&' + std::to_string(number) + ' ';
    for (const char letter : ReadablePath(preferences.showsFullRecentPaths ? path : QvGetFileNamePtrA(path.c_str())))
        text.append(letter == '&' ? 2 : 1, letter);
    text.resize(CutAtCharacter(text, LongestItem));
    return text;
}
