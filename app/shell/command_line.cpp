#include "app/shell/command_line.h"

#include <algorithm>
#include <span>

#include "app/conversion/list/open_list.h"
#include "app/preferences.h"
#include "app/shell/frame/frame.h"
#include "app/shell/script/commands.h"
#include "kernel/runtime/path.h"
#include "kernel/ui/error_box.h"
#include "platform/base/file.h"
#include "platform/base/text.h"
#include "platform/base/thread.h"
#include "platform/window/dialog.h"

namespace {

constexpr int DeepestResponseFile = 16;
constexpr LONGLONG LargestResponseFile = 64 << 20;

enum class Action { NoWindow, NoLogo, Logo, Open, ResponseFile };

struct Switch {
    const char* name;
    Action action;
    bool takesArgument;
};
constexpr Switch Switches[] = {
    {"NOWINDOW", Action::NoWindow, false},
    {"NOLOGO", Action::NoLogo, false},
    {"LOGO", Action::Logo, false},
    {"OPEN", Action::Open, true},
};

std::string mistake;  ///< where the first thing on a command line went wrong, as the user knows it

struct Item {
    Action action;
    std::string argument;
};

/// By the text behind its sign, up to a colon.
const Switch* FindSwitch(const std::string& text) {
    const std::string name = text.substr(0, text.find(':', 1));
    const auto* const known =
        std::ranges::find_if(Switches, [&](const Switch& row) { return EqualNoCase(name, row.name); });
    return known == std::end(Switches) ? nullptr : known;
}

/// An absolute path begins like a switch. A mistyped one is a path, too: then the message can name it.
bool IsAbsolutePath(const std::string& token) {
    if (!token.starts_with('/')) return false;
    const bool hasFolder = token.find('/', 1) != std::string::npos;
    return (hasFolder && !FindSwitch(token.substr(1))) || GetFileAttributes(token.c_str()) != INVALID_FILE_ATTRIBUTES;
}

bool IsSwitch(const std::string& token) {
    return token.starts_with('-') || (token.starts_with('/') && !IsAbsolutePath(token));
}

/// Takes the argument that stands behind a switch. False when there is none.
bool TakeArgument(std::span<const std::string> tokens, std::size_t& next, std::string* argument) {
    if (next >= tokens.size() || tokens[next].empty() || IsSwitch(tokens[next])) return false;
    *argument = tokens[next++];
    return true;
}

bool ParseSwitch(std::span<const std::string> tokens, std::size_t& next, const std::string& text, Item* item) {
    const Switch* const known = FindSwitch(text);
    if (!known) return false;
    const std::size_t colon = text.find(':', 1);
    item->action = known->action;
    if (colon != std::string::npos) item->argument = text.substr(colon + 1);
    if (!known->takesArgument) return colon == std::string::npos;
    return !item->argument.empty() || TakeArgument(tokens, next, &item->argument);
}

/// All or nothing: one mistake and no item counts.
HRESULT Parse(std::span<const std::string> tokens, std::vector<Item>* items) {
    items->clear();
    for (std::size_t next = 0; next < tokens.size();) {
        const std::string& token = tokens[next++];
        if (token.empty()) continue;  // a variable of a shell script that wasn't set
        Item item{Action::Open, token};
        bool isRight = true;
        if (token.starts_with('@')) {
            item = {Action::ResponseFile, token.substr(1)};
            isRight = !item.argument.empty() || TakeArgument(tokens, next, &item.argument);
        } else if (IsSwitch(token)) {
            item.argument.clear();
            isRight = ParseSwitch(tokens, next, token.substr(1), &item);
        }
        if (!isRight) {
            mistake = token;
            items->clear();
            return E_INVALIDARG;
        }
        items->push_back(std::move(item));
    }
    return S_OK;
}

/// Names that are there have come as paths of the program. All others are what somebody typed. The path is whole: the
/// current folder is another one while a plug-in loads.
std::string PathOf(const std::string& argument) {
    const bool isPath = !argument.starts_with('/') && GetFileAttributes(argument.c_str()) != INVALID_FILE_ATTRIBUTES;
    const std::string path = isPath ? argument : TypedPath(argument);
    const std::string whole = FullPath(path);
    return whole.empty() ? path : whole;
}

void ApplyDisplaySwitch(Action action) {
    if (action == Action::NoWindow) program.flags |= APP_NOWINDOW;
    if (action == Action::Logo) program.flags |= APP_SHOWSPLASH | APP_SPLASHCHOSEN;
    if (action == Action::NoLogo) program.flags = (program.flags & ~APP_SHOWSPLASH) | APP_SPLASHCHOSEN;
}

HRESULT Run(std::span<const std::string> tokens) {
    std::vector<Item> items;
    HRESULT hr = Parse(tokens, &items);
    if (FAILED(hr)) return hr;
    hr = S_FALSE;
    HRESULT failure = S_OK;
    OpenList files;
    for (const Item& item : items) {
        if (item.action == Action::Open) {
            OpenList_AddPath(files, PathOf(item.argument));
            hr = S_OK;
        } else if (item.action == Action::ResponseFile) {
            const std::string path = PathOf(item.argument);
            const HRESULT read = App_RunResponseFile(path);
            if (read == S_OK) hr = S_OK;
            if (FAILED(read) && SUCCEEDED(failure)) {
                failure = read;
                mistake = ReadablePath(path);
            }
        } else {
            ApplyDisplaySwitch(item.action);
        }
    }
    if (program.frameState && OpenList_HasMore(files))
        Pane_ShowWhenHidden(Frame_FindPaneById(program.frameState, PANE_FILES));
    OpenList_OpenAll(files);
    return FAILED(failure) ? failure : hr;
}

HRESULT ReadWholeFile(const std::string& path, std::string* text) {
    const UniqueFile file(CreateFile(path.c_str(), GENERIC_READ, FILE_SHARE_READ, nullptr, OPEN_EXISTING, 0, nullptr));
    if (!file) return QV_E_OPEN;
    const LONGLONG size = GetFileSize64(file.get());
    if (size < 0 || size > LargestResponseFile) return QV_E_READ;
    text->resize(static_cast<std::size_t>(size));
    DWORD read = 0;
    if (!ReadFile(file.get(), text->data(), static_cast<DWORD>(size), &read, nullptr)) return QV_E_READ;
    text->resize(read);
    *text = TextOfFile(*text);
    return S_OK;
}

}  // namespace

std::vector<std::string> CommandLine_Split(const std::string& text) {
    std::vector<std::string> tokens;
    std::string token;
    bool isInside = false, isQuoted = false;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const char c = text[i];
        const bool isSpace = c == ' ' || (c >= '\t' && c <= '\r');
        if (c == '"' && isQuoted && i + 1 < text.size() && text[i + 1] == '"') {
            token += text[++i];
        } else if (c == '"') {
            isQuoted = !isQuoted;
            isInside = true;
        } else if (isSpace && !isQuoted) {
            if (isInside) tokens.push_back(std::exchange(token, {}));
            isInside = false;
        } else {
            token += c;
            isInside = true;
        }
    }
    if (isInside) tokens.push_back(token);
    return tokens;
}

std::string App_ReadDisplaySwitches() {
    const std::vector<std::string> tokens = CommandLine_Split(GetCommandLine());
    std::vector<Item> items;
    if (tokens.size() < 2) return {};
    if (FAILED(Parse(std::span(tokens).subspan(1), &items))) return mistake;
    for (const Item& item : items) ApplyDisplaySwitch(item.action);
    return {};
}

void App_LeaveFolderOfFiles() {
    const std::vector<std::string> tokens = CommandLine_Split(GetCommandLine());
    std::vector<Item> items;
    if (tokens.size() < 2 || FAILED(Parse(std::span(tokens).subspan(1), &items))) return;
    // Somebody's relative names, and those in response files, still need the folder.
    const auto isWholePath = [](const Item& item) {
        return item.action == Action::Open && item.argument.starts_with("C:\\");
    };
    if (std::ranges::all_of(items, isWholePath)) SetCurrentDirectory(HomeFolder().c_str());
}

HRESULT App_RunCommandString(const std::string& text, bool skipsFirst) {
    const std::vector<std::string> tokens = CommandLine_Split(text);
    const std::size_t first = skipsFirst ? 1 : 0;
    return tokens.size() > first ? Run(std::span(tokens).subspan(first)) : S_FALSE;
}

HRESULT App_RunResponseFile(const std::string& path) {
    static std::vector<FileIdentity> reading;  // a file that names itself would never end
    if (path.empty()) return E_INVALIDARG;
    FileIdentity identity;
    if (!GetFileIdentity(path.c_str(), &identity)) return QV_E_OPEN;
    if (reading.size() >= DeepestResponseFile || std::find(reading.begin(), reading.end(), identity) != reading.end())
        return E_INVALIDARG;
    std::string text;
    if (const HRESULT hr = ReadWholeFile(path, &text); FAILED(hr)) return hr;
    reading.push_back(identity);
    const HRESULT hr = App_RunCommandString(text, false);
    reading.pop_back();
    return hr;
}

void Frame_RunStartupCommandLine() {
    HRESULT hr = App_RunCommandString(GetCommandLine(), true);
    if (hr == S_FALSE && preferences.reopensLastScript && *preferences.lastScript) {
        Script_LoadFromPath(preferences.lastScript);
        return;
    }
    const bool isPending = TakePendingError(&hr);
    if (FAILED(hr) && !program.IsWithoutWindow())
        QvErrorHandler_MsgBox(program.frame, MB_ICONEXCLAMATION, "The program can't follow '%s' on its command line.",
                              hr, mistake.c_str(), isPending);
}
