#include "platform/shell/help.h"

#include <charconv>
#include <filesystem>
#include <fstream>
#include <string_view>
#include <utility>

#include "platform/base/file.h"
#include "platform/controls/tooltip.h"
#include "platform/shell/open_document.h"
#include "platform/window/core.h"
#include "platform/window/dialog.h"

namespace {

constexpr LPARAM WidestText = 300;
constexpr int Distance = 4;  ///< between a control and the text below it

HWND shownText = nullptr;

bool OpenPage(const std::string& book, const std::string& name) {
    if (book.empty()) return false;
    std::string page = book + '\\' + name + ".html";
    if (GetFileAttributes(page.c_str()) == INVALID_FILE_ATTRIBUTES) page = book + "\\index.html";
    // Some browsers may read the documentation of packages only, to which the program's folder has links.
    std::error_code error;
    const std::filesystem::path real = std::filesystem::canonical(ToNativePath(page), error);
    if (!error) page = FromNativePath(real.string());
    return ShellSucceeded(ShellExecute(nullptr, nullptr, page.c_str(), nullptr, nullptr, 0));
}

std::string FindText(const std::string& book, DWORD wanted) {
    if (book.empty() || !wanted) return {};
    std::ifstream texts(ToNativePath(book + "\\popups.txt"));
    for (std::string line; std::getline(texts, line);) {
        DWORD number = 0;
        const auto [end, error] = std::from_chars(line.data(), line.data() + line.size(), number);
        if (error == std::errc() && number == wanted && *end == '\t') return end + 1;
    }
    return {};
}

/// At the pointer, or below what has the keyboard when the pointer is elsewhere.
POINT PlaceFor(HWND window) {
    RECT place{};
    POINT pointer{};
    GetCursorPos(&pointer);
    GetWindowRect(window, &place);
    if (!window || PtInRect(&place, pointer)) return {pointer.x, pointer.y + 20};
    if (GetFocus()) GetWindowRect(GetFocus(), &place);
    return {place.left, place.bottom + Distance};
}

bool IsPress(UINT message) {
    switch (message) {
        case WM_LBUTTONDOWN:
        case WM_RBUTTONDOWN:
        case WM_MBUTTONDOWN:
        case WM_NCLBUTTONDOWN:
        case WM_NCRBUTTONDOWN:
        case WM_NCMBUTTONDOWN:
            return true;
        default:
            return false;
    }
}

/// What ends the text stays in the queue for its own window, except Esc.
void RunUntilNextAct(HWND tip) {
    const HWND active = GetActiveWindow();
    while (IsWindow(tip) && IsWindowVisible(tip) && GetActiveWindow() == active) {
        MSG message;
        if (!PeekMessage(&message, nullptr, 0, 0, PM_NOREMOVE)) {
            WaitMessage();
            continue;
        }
        const bool isKey = message.message == WM_KEYDOWN || message.message == WM_SYSKEYDOWN;
        const bool isEscape = isKey && message.wParam == VK_ESCAPE;
        if (message.message == WM_QUIT || IsPress(message.message) || (isKey && !isEscape)) return;
        if (!PeekMessage(&message, nullptr, message.message, message.message, PM_REMOVE)) continue;
        if (isEscape) return;
        TranslateMessage(&message);
        DispatchMessage(&message);
    }
}

void CloseText() {
    if (shownText) DestroyWindow(std::exchange(shownText, nullptr));
}

bool ShowText(HWND window, const std::string& text) {
    CloseText();
    if (text.empty()) return false;
    const HWND owner = GetAncestor(window ? window : GetFocus(), GA_ROOT);
    const HWND tip = CreateWindowEx(WS_EX_TOPMOST, TOOLTIPS_CLASS, nullptr, WS_POPUP | TTS_ALWAYSTIP, 0, 0, 0, 0, owner,
                                    nullptr, nullptr, nullptr);
    if (!tip) return false;
    shownText = tip;
    TOOLINFO tool{.cbSize = sizeof tool, .uFlags = TTF_TRACK | TTF_ABSOLUTE, .hwnd = owner};
    tool.lpszText = const_cast<LPSTR>(text.c_str());
    const POINT place = PlaceFor(window);
    SendMessage(tip, TTM_SETMAXTIPWIDTH, 0, WidestText);
    SendMessage(tip, TTM_ADDTOOL, 0, &tool);
    SendMessage(tip, TTM_TRACKPOSITION, 0, MAKELPARAM(place.x, place.y));
    SendMessage(tip, TTM_TRACKACTIVATE, TRUE, &tool);
    RunUntilNextAct(tip);
    if (shownText == tip) CloseText();
    return true;
}

DWORD NumberForControl(HWND control, const DWORD* pairs) {
    const auto id = static_cast<DWORD>(GetDlgCtrlID(control));
    for (; pairs && pairs[0]; pairs += 2)
        if (pairs[0] == id) return pairs[1];
    return 0;
}

}  // namespace

std::string HelpBook(const std::string& helpFile) {
    std::string folder = helpFile.substr(0, helpFile.find("::"));  // a page inside the file may follow
    if (!folder.ends_with(".hlp") && !folder.ends_with(".chm")) return {};
    folder.resize(folder.size() - 4);
    return IsFolder(folder) ? folder : std::string();
}

BOOL WinHelp(HWND window, LPCSTR file, UINT command, DWORD_PTR data) {
    const std::string book = HelpBook(file ? file : "");
    switch (command) {
        case HELP_CONTEXT:
            return OpenPage(book, std::to_string(data));
        case HELP_QUIT:
            return OnWindowThread([]() -> BOOL {
                CloseText();
                return TRUE;
            });
        case HELP_CONTEXTPOPUP:
            return OnWindowThread([&]() -> BOOL { return ShowText(window, FindText(book, static_cast<DWORD>(data))); });
        case HELP_WM_HELP:
            return WinHelp(window, file, HELP_CONTEXTPOPUP,
                           NumberForControl(window, reinterpret_cast<const DWORD*>(data)));
        default:
            return FALSE;
    }
}

BOOL HtmlHelp(HWND caller, LPCSTR file, UINT command, DWORD_PTR data) {
    const std::string book = HelpBook(file ? file : "");
    switch (command) {
        case HH_DISPLAY_TOPIC:
            return OpenPage(book, "index");
        case HH_HELP_CONTEXT:
            return OpenPage(book, std::to_string(data));
        case HH_DISPLAY_TEXT_POPUP:
            return WinHelp(caller, file, HELP_CONTEXTPOPUP, reinterpret_cast<const HH_POPUP*>(data)->idString);
        default:
            return FALSE;
    }
}
