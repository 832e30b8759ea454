#include "app/shell/frame/status_bar.h"

#include <algorithm>
#include <cstdarg>
#include <filesystem>
#include <memory>
#include <utility>

#include "app/background.h"
#include "app/conversion/list/pool_items.h"
#include "app/conversion/script/script_document.h"
#include "app/program_texts.h"
#include "app/shell/frame/frame.h"
#include "kernel/controls/done_bar.h"
#include "kernel/runtime/lang_windows.h"
#include "kernel/runtime/path.h"
#include "kernel/runtime/printf.h"
#include "kernel/ui/file_dialogs.h"
#include "kernel/ui/ui_cursors.h"
#include "kernel/ui/ui_resources.h"
#include "kernel/ui/window_tools.h"
#include "platform/base/clock.h"
#include "platform/base/slow_work.h"
#include "platform/base/text.h"
#include "platform/controls/tooltip.h"
#include "platform/screen/image_list.h"
#include "platform/window/dialog.h"

namespace {

constexpr char BarClass[] = "QvStatusBar";
constexpr UINT DiskIcon = 74;
constexpr int SmallestHeight = 21;
constexpr int IconSize = 16;
constexpr std::size_t LongestText = 339;
constexpr std::size_t LongestPart = 47;

constexpr UINT SB_DISKTOLD = WM_USER + 1;

struct Part {
    RECT place{};
    int width = 0;
    int fillWidth = 0;
    int image = -1;
    std::string text;
    COLORREF fill = 0;
};

struct DiskQuestion {
    HWND window = nullptr;  ///< is told when the rest is known
    std::string folder;
    std::string place;  ///< native
    char space[64]{};
};

struct Bar {
    HWND window = nullptr;
    HWND progress = nullptr;
    int height = 0;
    int progressLeft = 0;  ///< where the text begins while progress shows
    SIZE character{};
    RECT client{};
    RECT textPlace{};
    RECT progressTextPlace{};
    std::string text;
    std::string hint;
    bool showsProgress = false;
    int percentage = 0;
    Part disk;
    std::string diskPlace;                   ///< native
    std::shared_ptr<DiskQuestion> question;  ///< until it is answered
    bool asksAgain = false;                  ///< something has changed meanwhile
    HIMAGELIST images = nullptr;

    const RECT& TextPlace() const { return showsProgress ? progressTextPlace : textPlace; }
    const std::string& ShownText() const { return showsProgress || hint.empty() ? text : hint; }
};
Bar bar;

std::string ProgressCaption(LONG percentage, LONG item, LONG count) {
    return FormatProgramText("$d %% ($d of $d)", percentage, item, count);
}

SIZE Extent(const std::string& text) {
    SIZE size{};
    QvGetTextExtent(QvGetUIFont(QVFONT_UI), text.c_str(), static_cast<int>(text.size()), &size);
    return size;
}

void Repaint(const RECT* place = nullptr) {
    if (bar.window) InvalidateRect(bar.window, place, FALSE);
}

void Layout() {
    if (!bar.window) return;
    GetClientRect(bar.window, &bar.client);
    bar.character = *QvGetUIFontSize(QVFONT_UI);
    const RECT& client = bar.client;
    RECT text{client.left + 1, client.top + 1, client.right - 1, client.top + 1 + bar.character.cy + 5};
    bar.disk.place = {std::max(text.left, text.right - bar.disk.width), text.top + 1, text.right, text.bottom + 3};
    Tooltip_SetToolRect(program.frameState, bar.window, 0, bar.disk.place);
    text.right = std::max(text.left, bar.disk.place.left - 3);
    bar.textPlace = bar.progressTextPlace = text;
    bar.progressTextPlace.left = bar.progressLeft;
    Repaint();
}

/// The folder itself, or the one in which it will be made.
std::filesystem::path ExistingPart(std::filesystem::path folder) {
    FileIdentity there;
    while (folder.has_relative_path() && !GetFileIdentity(folder.c_str(), &there)) folder = folder.parent_path();
    return folder;
}

/// The folder where the disk begins that another one lies on.
std::string DiskOf(std::filesystem::path place) {
    FileIdentity own, above;
    GetFileIdentity(place.c_str(), &own);
    while (place.has_relative_path() && GetFileIdentity(place.parent_path().c_str(), &above) &&
           above.device == own.device)
        place = place.parent_path();
    return place;
}

/// Where the next result goes.
std::string NextFolder() {
    const OutputSettings& output = program.script->output;
    const MediaFileRecord* next = nullptr;
    if (output.usesSourceFolder)
        for (const auto& item : MediaPool_Items())
            if (item->record && (!next || item->record->order == 1)) next = item->record;
    return next ? next->path.substr(0, next->path.rfind('\\') + 1) : output.destinationFolder;
}

void AskDisk(DiskQuestion& question) {
    const std::filesystem::path folder = ExistingPart(ReadablePath(question.folder));
    question.place = DiskOf(folder);
    // Network folders of the desktop lie on one disk together, which knows no space of its own.
    QvFormatDiskFreeSpace(TypedPath((folder / "").native()).c_str(), question.space);
    PostMessage(question.window, SB_DISKTOLD, 0, 0);
}

void ShowDisk() {
    const std::shared_ptr<DiskQuestion> answered = std::move(bar.question);
    bar.diskPlace = answered->place;
    bar.disk.image = 0;
    StatusBar_FormatPart(0, 0, 0, "%s", answered->space);
    bar.disk.width = Extent(bar.disk.text).cx + 40;
    Layout();
    if (std::exchange(bar.asksAgain, false)) StatusBar_UpdateDiskFree();
}

void TellDisk(NMTTDISPINFO& tip) {
    static std::string text;
    text = FormatProgramText("Free space on %s", bar.diskPlace.c_str());
    tip.lpszText = text.data();
}

void CreateProgressBar(HWND window) {
    const int height = std::min(static_cast<int>(Extent("X").cy) + 6, bar.height);
    bar.progressLeft = Extent(ProgressCaption(100, 999999, 999999)).cx + 2;
    bar.progress = CreateWindowEx(WS_EX_STATICEDGE | WS_EX_NOPARENTNOTIFY, QVDONEBAR_CLASS, "", WS_CHILD | WS_BORDER, 2,
                                  (bar.height - height) / 2 + 2, bar.progressLeft, height, window, ChildId(-1),
                                  program.instance, nullptr);
    SendMessage(bar.progress, WM_SETFONT, reinterpret_cast<WPARAM>(QvGetUIFont(QVFONT_UI)), FALSE);
    SendMessage(bar.progress, QVDBM_SETRANGE, FALSE, 100);
    bar.progressLeft += 4;
}

void OnCreate(HWND window) {
    bar.window = window;
    bar.height = StatusBar_DefaultHeight();
    bar.images = ImageList_Create(IconSize, IconSize, ILC_COLOR24 | ILC_MASK, 6, 4);
    if (const auto icon = static_cast<HICON>(
            QvLoadImage(program.language, MAKEINTRESOURCE(DiskIcon), IMAGE_ICON, IconSize, IconSize, 0)))
        ImageList_AddIcon(bar.images, icon);
    CreateProgressBar(window);
    bar.disk.width = Extent(ProgramText(TEXT_WIDESTDISKSPACE)).cx + 24;
}

/// Opaque text does all of the painting: nothing is erased first.
void Fill(HDC dc, const RECT& place) { ExtTextOut(dc, 0, 0, ETO_OPAQUE, &place, nullptr, 0, nullptr); }

void DrawPart(HDC dc, const Part& part) {
    RECT place = part.place;
    place.right += 2;
    DrawEdge(dc, &place, BDR_SUNKENOUTER, BF_RECT | BF_ADJUST);
    const int x = place.left + 2, y = place.top + 2;
    const auto length = static_cast<UINT>(part.text.size());
    if (part.fillWidth > 0) {
        const RECT filled{place.left, place.top, place.left + part.fillWidth, place.bottom};
        const COLORREF textColour = SetTextColor(dc, GetSysColor(COLOR_WINDOWTEXT));
        const COLORREF background = SetBkColor(dc, part.fill);
        ExtTextOut(dc, x, y, ETO_OPAQUE | ETO_CLIPPED, &filled, part.text.c_str(), length, nullptr);
        SetTextColor(dc, textColour);
        SetBkColor(dc, background);
        place.left = filled.right;
    }
    const int shift = part.image >= 0 ? bar.height : 0;
    ExtTextOut(dc, x + shift, y, ETO_OPAQUE | ETO_CLIPPED, &place, part.text.c_str(), length, nullptr);
    if (part.image >= 0) ImageList_Draw(bar.images, part.image, dc, x, place.top, ILD_TRANSPARENT);
}

void Paint(HWND window) {
    PAINTSTRUCT paint;
    const HDC dc = BeginPaint(window, &paint);
    SelectObject(dc, QvGetUIFont(QVFONT_UI));
    SetTextColor(dc, GetSysColor(COLOR_BTNTEXT));
    SetBkColor(dc, GetSysColor(COLOR_BTNFACE));
    const RECT& client = bar.client;
    const RECT& text = bar.TextPlace();
    Fill(dc, {client.left, text.bottom, client.right, client.bottom});
    Fill(dc, {client.left, client.top, client.right, client.top + 2});
    Fill(dc, {client.left, client.top, text.left, client.bottom});
    Fill(dc, text);
    RECT line{text.left + bar.character.cx / 2, text.top + 4, text.right, text.bottom};
    DrawText(dc, bar.ShownText().c_str(), -1, &line, DT_SINGLELINE | DT_NOPREFIX | DT_END_ELLIPSIS);
    Fill(dc, {text.right, client.top, bar.disk.place.left, client.bottom});
    DrawPart(dc, bar.disk);
    if (!bar.showsProgress) {
        RECT edge{text.left, text.top + 1, text.right, text.bottom + 3};
        DrawEdge(dc, &edge, BDR_SUNKENOUTER, BF_RECT | BF_ADJUST);
    }
    EndPaint(window, &paint);
}

LRESULT BarWndProc(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    switch (message) {
        case WM_CREATE:
            OnCreate(window);
            return 0;
        case WM_DESTROY:
            Tooltip_DeleteTool(program.frameState, window, 0, false);
            ImageList_Destroy(bar.images);
            bar = {};
            return 0;
        case WM_SIZE:
            Layout();
            return 0;
        case WM_PAINT:
            Paint(window);
            return 0;
        case WM_ERASEBKGND:
            return 0;
        case WM_NOTIFY:
            if (auto* const tip = reinterpret_cast<NMTTDISPINFO*>(lParam); tip->hdr.code == TTN_NEEDTEXT)
                TellDisk(*tip);
            return 0;
        case SB_DISKTOLD:
            ShowDisk();
            return 0;
        case WM_COMMAND:
            if (LOWORD(wParam) == IDCANCEL && bar.showsProgress) BgOp_CancelAll();
            return 0;
        default:
            return DefWindowProc(window, message, wParam, lParam);
    }
}

void SetBarText(std::string& shown, LPCSTR text) {
    shown = text ? text : "";
    shown.resize(CutAtCharacter(shown, LongestText));
    Repaint(&bar.TextPlace());
}

}  // namespace

HWND StatusBar_Create(HWND frame, int id) {
    WNDCLASS description{};
    if (!GetClassInfo(program.instance, BarClass, &description)) {
        description = {.style = CS_DBLCLKS,
                       .lpfnWndProc = BarWndProc,
                       .hInstance = program.instance,
                       .hCursor = QvGetUICursor(IDC_ARROW),
                       .hbrBackground = reinterpret_cast<HBRUSH>(COLOR_BTNFACE + 1),
                       .lpszClassName = BarClass};
        if (!QvRegisterClass(&description)) return nullptr;
    }
    return CreateWindowEx(WS_EX_NOPARENTNOTIFY, BarClass, "", WS_CHILD | WS_VISIBLE | WS_CLIPSIBLINGS | WS_CLIPCHILDREN,
                          0, 0, 0, 0, frame, ChildId(id), program.instance, nullptr);
}

void StatusBar_Destroy(HWND window) {
    if (window) DestroyWindow(window);
    QvUnregisterClass(BarClass, program.instance);
}

int StatusBar_DefaultHeight() { return std::max(static_cast<int>(QvGetUIFontSize(QVFONT_UI)->cy) + 9, SmallestHeight); }

void StatusBar_ShowProgress(BOOL show, LPCSTR text) {
    const bool shows = show != FALSE;
    if (shows != bar.showsProgress && bar.window) {
        bar.showsProgress = shows;
        ShowWindow(bar.progress, shows ? SW_SHOWNA : SW_HIDE);
        if (shows) BringWindowToTop(bar.progress);
        if (!shows) SendMessage(bar.progress, QVDBM_SETPOSITION, FALSE, bar.percentage = 0);
        Repaint();
    }
    SetBarText(bar.text, text);
}

void StatusBar_SetProgress(LONG percentage, LONG item, LONG count) {
    if (!bar.progress) return;
    if (percentage != bar.percentage) SendMessage(bar.progress, QVDBM_SETPOSITION, FALSE, bar.percentage = percentage);
    SetWindowText(bar.progress, ProgressCaption(percentage, item, count).c_str());
}

void StatusBar_SetHint(LPCSTR hint) { SetBarText(bar.hint, hint); }

void StatusBar_UpdateDiskFree() {
    if (!program.script || !bar.window) return;
    bar.asksAgain = bar.question != nullptr;
    if (bar.asksAgain) return;
    bar.question = std::make_shared<DiskQuestion>(bar.window, NextFolder());
    StartSlowWork([question = bar.question] { AskDisk(*question); });
}

void StatusBar_FormatPart(int part, LONG fill, COLORREF colour, LPCSTR format, ...) {
    if (part != 0) return;
    char text[QVPRINTF_ROOM];
    va_list arguments;
    va_start(arguments, format);
    QvVPrintF(text, format, arguments);
    va_end(arguments);
    bar.disk.text.assign(text, CutAtCharacter(text, LongestPart));
    bar.disk.fill = colour;
    bar.disk.fillWidth = MulDiv(fill, bar.disk.width, 100);
    Repaint(&bar.disk.place);
}
