#include "kernel/ui/about_box.h"

#include <algorithm>
#include <cstring>

#include "kernel/controls/static_control.h"
#include "kernel/runtime/file_version.h"
#include "kernel/runtime/kernel_state.h"
#include "kernel/runtime/path.h"
#include "kernel/runtime/printf.h"
#include "kernel/runtime/results.h"
#include "kernel/runtime/strings.h"
#include "kernel/ui/info_sheet.h"
#include "kernel/ui/msgbox.h"
#include "kernel/ui/system_text.h"
#include "kernel/ui/ui_resources.h"
#include "kernel/ui/web_links.h"
#include "platform/base/text.h"
#include "platform/controls/edit.h"
#include "platform/screen/draw_dib.h"

namespace {

constexpr UINT GeneralPage = 100, ComputerPage = 101, PerformancePage = 102, PatentsPage = 105, SurroundPage = 107,
               DiscNamesPage = 108, PlayersPage = 111, SkinPage = 112, PlugInPage = 113, CopyrightsPage = 114;
constexpr UINT PlugInPicture = 106;

constexpr int SkinTitle = 1000, SkinAuthor = 1001, SkinCopyright = 1002, SkinAbout = 1003;
constexpr int PictureMark = 1004, Name = 1005, Version = 1006, Copyright = 1007, LegalNotice = 1011, Comments = 1012,
              ComputerText = 1013, WebLink = 1014, SecondWebLink = 1015;
constexpr POINT PictureOffset{8, 13};  ///< from the control that marks its place

constexpr UINT LegalText = 4188;  ///< goes on in the next text
constexpr UINT TitleText = 4190;

UINT lastPage = 0;

void SetText(HWND page, int control, LPCSTR text) { SetDlgItemText(page, control, text ? text : ""); }

/// The pictures of resources are packed, too.
BITMAPINFOHEADER* PictureOf(const QVABOUTBOXINFO& info) {
    if (info.picture) return info.picture;
    DWORD size = 0;
    return static_cast<BITMAPINFOHEADER*>(
        QvLoadResourceCustom(KernelLanguage(), MAKEINTRESOURCE(PlugInPicture), RT_BITMAP, &size));
}

void FillGeneral(HWND page, const QVABOUTBOXINFO& info) {
    QvSetEditCtrlFont(page, nullptr);
    SendDlgItemMessage(page, Name, WM_SETFONT, reinterpret_cast<WPARAM>(QvGetUIFont(QVFONT_HEADING)), FALSE);
    SetText(page, Name, info.name);
    SetText(page, Version, info.version);
    SetText(page, Copyright, info.copyright);
    SetText(page, Comments, info.comments);
    const auto showLink = [&](int control, LPCSTR text, UINT_PTR target) {
        SetText(page, control, text);
        ShowWindow(GetDlgItem(page, control), text && target ? SW_SHOW : SW_HIDE);
    };
    showLink(WebLink, info.webText, info.webPage);
    showLink(SecondWebLink, info.secondWebText, info.secondWebPage);
    ShowWindow(GetDlgItem(page, PictureMark), SW_HIDE);
    const std::string notice = std::string(KernelText(LegalText)) + ' ' + KernelText(LegalText + 1);
    SetText(page, LegalNotice, notice.c_str());
}

void PaintPicture(HWND page, BITMAPINFOHEADER* picture) {
    PAINTSTRUCT paint;
    const HDC dc = BeginPaint(page, &paint);
    if (picture) {
        POINT corner = PictureOffset;
        MapWindowPoints(GetDlgItem(page, PictureMark), page, &corner, 1);
        const HDRAWDIB context = DrawDibOpen();
        DrawDibDraw(context, dc, corner.x, corner.y, picture->biWidth, picture->biHeight, picture, nullptr, 0, 0,
                    picture->biWidth, picture->biHeight, 0);
        DrawDibClose(context);
    }
    EndPaint(page, &paint);
}

InfoPage MakeGeneral(const QVABOUTBOXINFO& info, UINT dialog) {
    const auto handle = [&info](HWND page, UINT message, WPARAM, LPARAM lParam) {
        if (message == WM_PAINT) {
            PaintPicture(page, PictureOf(info));
            return true;
        }
        if (message != WM_NOTIFY) return false;
        const auto& notice = *reinterpret_cast<const NMHDR*>(lParam);
        const bool isSecond = notice.idFrom == SecondWebLink;
        if ((notice.idFrom != WebLink && !isSecond) || static_cast<int>(notice.code) != QVSTN_CLICK) return false;
        Internet_BrowseWebPage(page, isSecond ? info.secondWebPage : info.webPage);
        return true;
    };
    return {.dialog = dialog, .fill = [&info](HWND page) { FillGeneral(page, info); }, .handle = handle};
}

void FillComputer(HWND page, const QVABOUTBOXINFO& info) {
    const bool isShift = GetKeyState(VK_SHIFT) < 0;
    SendDlgItemMessage(page, ComputerText, WM_SETFONT, reinterpret_cast<WPARAM>(QvGetUIFont(QVFONT_FIXED)), FALSE);
    SetText(page, ComputerText, SystemInformationText(info.computerText, isShift).c_str());
    PostMessage(GetDlgItem(page, ComputerText), EM_SETSEL, 0, 0);  // the focus selects it all
}

void FillSkin(HWND page, const QVABOUTBOXINFO& info) {
    SetText(page, SkinTitle, info.skinTitle);
    SetText(page, SkinAuthor, info.skinAuthor);
    SetText(page, SkinCopyright, info.skinCopyright);
    SetText(page, SkinAbout, info.skinAbout);
}

std::vector<InfoPage> MakePages(const QVABOUTBOXINFO& info) {
    const DWORD wanted = info.pages ? info.pages : QVABOUT_GENERAL | QVABOUT_COMPUTER | QVABOUT_PERFORMANCE;
    const std::pair<DWORD, InfoPage> all[] = {
        {QVABOUT_GENERAL, MakeGeneral(info, GeneralPage)},
        {QVABOUT_PLUGIN, MakeGeneral(info, PlugInPage)},
        {QVABOUT_COMPUTER, {.dialog = ComputerPage, .fill = [&info](HWND page) { FillComputer(page, info); }}},
        {QVABOUT_PERFORMANCE, {.dialog = PerformancePage}},
        {QVABOUT_SURROUND, {.dialog = SurroundPage}},
        {QVABOUT_DISCNAMES, {.dialog = DiscNamesPage}},
        {QVABOUT_PLAYERS, {.dialog = PlayersPage}},
        {QVABOUT_COPYRIGHTS, {.dialog = CopyrightsPage}},
        {QVABOUT_SKIN, {.dialog = SkinPage, .fill = [&info](HWND page) { FillSkin(page, info); }, .keepsCancel = true}},
        {QVABOUT_PATENTS, {.dialog = PatentsPage}},
    };
    std::vector<InfoPage> pages;
    for (const auto& [flag, page] : all)
        if (wanted & flag) pages.push_back(page);
    return pages;
}

UINT PageOfMode(DWORD mode) {
    constexpr UINT Pages[] = {GeneralPage, ComputerPage, PerformancePage};
    return mode >= 1 && mode <= std::size(Pages) ? Pages[mode - 1] : 0;
}

}  // namespace

int QvAboutBox(HWND owner, const QVABOUTBOXINFO* given, unsigned long size) {
    if (!given) return 0;
    QVABOUTBOXINFO info{};
    std::memcpy(&info, given, std::min<std::size_t>(size, sizeof info));
    const std::vector<InfoPage> pages = MakePages(info);
    const UINT start = PageOfMode(info.mode);
    if (start && std::ranges::find(pages, start, &InfoPage::dialog) == pages.end()) return 0;
    const std::string title = Formatted(KernelText(TitleText), info.name ? info.name : "");
    lastPage = RunInfoSheet(owner, title.c_str(), pages, start ? start : lastPage);
    return 0;
}

HRESULT QvVersion_GetString(LPCSTR file, LPCSTR key, LPSTR out, unsigned max) {
    const FileVersion version(file);
    const char* const text = version.Data().empty() ? nullptr : version.Text(key);
    if (!text) return QV_E_NOTFOUND;
    lstrcpyn(out, text, static_cast<int>(max));
    return S_OK;
}
