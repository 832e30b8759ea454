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
#include "platform/controls/control_record.h"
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
    explicit Bar(HWND own) : window(own) {}
    LRESULT Handle(UINT message, WPARAM wParam, LPARAM lParam);

    void Create();
    void CreateProgressBar();
    void LayOut();
    void Repaint(const RECT* place = nullptr) const { InvalidateRect(window, place, FALSE); }
    void Paint() const;
    void DrawPart(HDC dc, const Part& part) const;

    void ShowProgress(bool shows);
    void SetProgress(LONG done, LONG item, LONG count);
    void SetText(std::string& shown, LPCSTR wanted) const;
    void SetPart(LONG fill, COLORREF colour, const char* shown);
    void UpdateDisk();
    void ShowDisk();
    void TellDisk(NMTTDISPINFO& notice);

    const HWND window;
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
    std::string tip;
    HIMAGELIST images = nullptr;

    const RECT& TextPlace() const { return showsProgress ? progressTextPlace : textPlace; }
    const std::string& ShownText() const { return showsProgress || hint.empty() ? text : hint; }
};

/// NULL without a frame.
std::shared_ptr<Bar> FrameBar() { return program.frameState ? RecordOf<Bar>(program.frameState->statusBar) : nullptr; }

std::string ProgressCaption(LONG percentage, LONG item, LONG count) {
    return FormatProgramText("$d %% ($d of $d)", percentage, item, count);
}

SIZE Extent(const std::string& text) {
    SIZE size{};
    QvGetTextExtent(QvGetUIFont(QVFONT_UI), text.c_str(), static_cast<int>(text.size()), &size);
    return size;
}

void Bar::LayOut() {
    GetClientRect(window, &client);
    character = *QvGetUIFontSize(QVFONT_UI);
    RECT line{client.left + 1, client.top + 1, client.right - 1, client.top + 1 + character.cy + 5};
    disk.place = {std::max(line.left, line.right - disk.width), line.top + 1, line.right, line.bottom + 3};
    Tooltip_SetToolRect(program.frameState, window, 0, disk.place);
    line.right = std::max(line.left, disk.place.left - 3);
    textPlace = progressTextPlace = line;
    progressTextPlace.left = progressLeft;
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

/// Where the film that is being written goes, or else the next one.
std::string NextFolder() {
    const OutputSettings& output = program.script->output;
    if (!output.usesSourceFolder) return output.destinationFolder;
    const MediaFileRecord* next = nullptr;
    for (const auto& item : MediaPool_Items()) {
        if (!item->record) continue;
        if (item->IsRunning()) return FolderPart(item->record->path);
        if (!next || item->record->order == 1) next = item->record;
    }
    return next ? FolderPart(next->path) : output.destinationFolder;
}

void AskDisk(DiskQuestion& question) {
    const std::filesystem::path folder = ExistingPart(ReadablePath(question.folder));
    question.place = DiskOf(folder);
    // Network folders of the desktop lie on one disk together, which knows no space of its own.
    QvFormatDiskFreeSpace(FromNativePath((folder / "").native()).c_str(), question.space);
    PostMessage(question.window, SB_DISKTOLD, 0, 0);
}

void Bar::UpdateDisk() {
    asksAgain = question != nullptr;
    if (asksAgain) return;
    question = std::make_shared<DiskQuestion>(window, NextFolder());
    StartSlowWork([asked = question] { AskDisk(*asked); });
}

void Bar::ShowDisk() {
    const std::shared_ptr<DiskQuestion> answered = std::move(question);
    diskPlace = answered->place;
    disk.image = 0;
    SetPart(0, 0, answered->space);
    disk.width = Extent(disk.text).cx + 40;
    LayOut();
    if (std::exchange(asksAgain, false)) StatusBar_UpdateDiskFree();
}

void Bar::TellDisk(NMTTDISPINFO& notice) {
    tip = FormatProgramText("Free space on %s", diskPlace.c_str());
    notice.lpszText = tip.data();
}

void Bar::CreateProgressBar() {
    const int barHeight = std::min(static_cast<int>(Extent("X").cy) + 6, height);
    progressLeft = Extent(ProgressCaption(100, 999999, 999999)).cx + 2;
    progress = CreateWindowEx(WS_EX_STATICEDGE | WS_EX_NOPARENTNOTIFY, QVDONEBAR_CLASS, "", WS_CHILD | WS_BORDER, 2,
                              (height - barHeight) / 2 + 2, progressLeft, barHeight, window, ChildId(-1),
                              program.instance, nullptr);
    SendMessage(progress, WM_SETFONT, reinterpret_cast<WPARAM>(QvGetUIFont(QVFONT_UI)), FALSE);
    SendMessage(progress, QVDBM_SETRANGE, FALSE, 100);
    progressLeft += 4;
}

void Bar::Create() {
    height = StatusBar_DefaultHeight();
    images = ImageList_Create(IconSize, IconSize, ILC_COLOR24 | ILC_MASK, 6, 4);
    if (const auto icon = static_cast<HICON>(
            QvLoadImage(program.language, MAKEINTRESOURCE(DiskIcon), IMAGE_ICON, IconSize, IconSize, 0)))
        ImageList_AddIcon(images, icon);
    CreateProgressBar();
    disk.width = Extent(ProgramText(TEXT_WIDESTDISKSPACE)).cx + 24;
}

/// Opaque text does all of the painting: nothing is erased first.
void Fill(HDC dc, const RECT& place) { ExtTextOut(dc, 0, 0, ETO_OPAQUE, &place, nullptr, 0, nullptr); }

void Bar::DrawPart(HDC dc, const Part& part) const {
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
    const int shift = part.image >= 0 ? height : 0;
    ExtTextOut(dc, x + shift, y, ETO_OPAQUE | ETO_CLIPPED, &place, part.text.c_str(), length, nullptr);
    if (part.image >= 0) ImageList_Draw(images, part.image, dc, x, place.top, ILD_TRANSPARENT);
}

void Bar::Paint() const {
    PAINTSTRUCT paint;
    const HDC dc = BeginPaint(window, &paint);
    SelectObject(dc, QvGetUIFont(QVFONT_UI));
    SetTextColor(dc, GetSysColor(COLOR_BTNTEXT));
    SetBkColor(dc, GetSysColor(COLOR_BTNFACE));
    const RECT& place = TextPlace();
    Fill(dc, {client.left, place.bottom, client.right, client.bottom});
    Fill(dc, {client.left, client.top, client.right, client.top + 2});
    Fill(dc, {client.left, client.top, place.left, client.bottom});
    Fill(dc, place);
    RECT line{place.left + character.cx / 2, place.top + 4, place.right, place.bottom};
    DrawText(dc, ShownText().c_str(), -1, &line, DT_SINGLELINE | DT_NOPREFIX | DT_END_ELLIPSIS);
    Fill(dc, {place.right, client.top, disk.place.left, client.bottom});
    DrawPart(dc, disk);
    if (!showsProgress) {
        RECT edge{place.left, place.top + 1, place.right, place.bottom + 3};
        DrawEdge(dc, &edge, BDR_SUNKENOUTER, BF_RECT | BF_ADJUST);
    }
    EndPaint(window, &paint);
}

void Bar::ShowProgress(bool shows) {
    if (shows == showsProgress) return;
    showsProgress = shows;
    ShowWindow(progress, shows ? SW_SHOWNA : SW_HIDE);
    if (shows) BringWindowToTop(progress);
    if (!shows) SendMessage(progress, QVDBM_SETPOSITION, FALSE, percentage = 0);
    Repaint();
}

void Bar::SetProgress(LONG done, LONG item, LONG count) {
    if (done != percentage) SendMessage(progress, QVDBM_SETPOSITION, FALSE, percentage = done);
    SetWindowText(progress, ProgressCaption(done, item, count).c_str());
}

void Bar::SetText(std::string& shown, LPCSTR wanted) const {
    shown = wanted ? wanted : "";
    shown.resize(CutAtCharacter(shown, LongestText));
    Repaint(&TextPlace());
}

void Bar::SetPart(LONG fill, COLORREF colour, const char* shown) {
    disk.text.assign(shown, CutAtCharacter(shown, LongestPart));
    disk.fill = colour;
    disk.fillWidth = MulDiv(fill, disk.width, 100);
    Repaint(&disk.place);
}

LRESULT Bar::Handle(UINT message, WPARAM wParam, LPARAM lParam) {
    switch (message) {
        case WM_CREATE:
            Create();
            return 0;
        case WM_DESTROY:
            Tooltip_DeleteTool(program.frameState, window, 0, false);
            ImageList_Destroy(images);
            return 0;
        case WM_SIZE:
            LayOut();
            return 0;
        case WM_PAINT:
            Paint();
            return 0;
        case WM_ERASEBKGND:
            return 0;
        case WM_NOTIFY:
            if (auto* const notice = reinterpret_cast<NMTTDISPINFO*>(lParam); notice->hdr.code == TTN_NEEDTEXT)
                TellDisk(*notice);
            return 0;
        case SB_DISKTOLD:
            ShowDisk();
            return 0;
        case WM_COMMAND:
            if (LOWORD(wParam) == IDCANCEL && showsProgress) BgOp_CancelAll();
            return 0;
        default:
            return DefWindowProc(window, message, wParam, lParam);
    }
}

}  // namespace

HWND StatusBar_Create(HWND frame, int id) {
    WNDCLASS description{};
    if (!GetClassInfo(program.instance, BarClass, &description)) {
        description = {.style = CS_DBLCLKS,
                       .lpfnWndProc = ControlProcedure<Bar>,
                       .cbWndExtra = sizeof(void*),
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
    const auto bar = FrameBar();
    if (!bar) return;
    bar->ShowProgress(show != FALSE);
    bar->SetText(bar->text, text);
}

void StatusBar_SetProgress(LONG percentage, LONG item, LONG count) {
    if (const auto bar = FrameBar()) bar->SetProgress(percentage, item, count);
}

void StatusBar_SetHint(LPCSTR hint) {
    if (const auto bar = FrameBar()) bar->SetText(bar->hint, hint);
}

void StatusBar_UpdateDiskFree() {
    if (const auto bar = FrameBar(); bar && program.script) bar->UpdateDisk();
}

void StatusBar_FormatPart(int part, LONG fill, COLORREF colour, LPCSTR format, ...) {
    const auto bar = FrameBar();
    if (part != 0 || !bar) return;
    char text[QVPRINTF_ROOM];
    va_list arguments;
    va_start(arguments, format);
    QvVPrintF(text, format, arguments);
    va_end(arguments);
    bar->SetPart(fill, colour, text);
}
