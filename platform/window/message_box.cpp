/*
 * Shows a modal box with a text, an optional icon and one to three buttons, and returns the id of
 * the button that answers it. MessageBox goes to the window thread, has LayOutBox turn the text
 * and type flags into a DialogDescription, and runs it with BoxProc. BoxProc finds the BoxContent
 * through DWL_USER and hands messages to Begin, Answer and LookWhetherNeeded; the last two can end
 * the dialog. Where the backend has no user, the text is logged and the default button is the
 * answer.
 */
#include <algorithm>
#include <span>

#include "platform/base/system.h"
#include "platform/controls/button.h"
#include "platform/shell/clipboard.h"
#include "platform/window/backend.h"
#include "platform/window/dialog_record.h"
#include "platform/window/menu.h"
#include "platform/window/system_texts.h"

namespace {

struct BoxButton {
    int id;
    SystemText text;
};

// The spans point into static arrays, so they outlive the call and a type gives the same addresses
// each time, which LayOutBox relies on. MB_YESNO is the first two entries of YesNoCancel; MB_OK
// and unknown types get the first of OkCancel, so a span is never empty.
std::span<const BoxButton> ButtonsOf(UINT type) {
    constexpr BoxButton Ok{IDOK, SystemText::Ok}, Cancel{IDCANCEL, SystemText::Cancel},
        Abort{IDABORT, SystemText::Abort}, Retry{IDRETRY, SystemText::Retry}, Ignore{IDIGNORE, SystemText::Ignore},
        Yes{IDYES, SystemText::Yes}, No{IDNO, SystemText::No};
    static constexpr BoxButton OkCancel[]{Ok, Cancel}, AbortRetryIgnore[]{Abort, Retry, Ignore},
        YesNoCancel[]{Yes, No, Cancel}, RetryCancel[]{Retry, Cancel};
    switch (type & MB_TYPEMASK) {
        case MB_OKCANCEL:
            return OkCancel;
        case MB_ABORTRETRYIGNORE:
            return AbortRetryIgnore;
        case MB_YESNOCANCEL:
            return YesNoCancel;
        case MB_YESNO:
            return std::span(YesNoCancel).first(2);
        case MB_RETRYCANCEL:
            return RetryCancel;
        default:
            return std::span(OkCancel).first(1);
    }
}

// The flags count in steps of MB_DEFBUTTON2: MB_DEFBUTTON3 is 0x200 / 0x100 = index 2. A box with
// fewer buttons takes its last, so MB_OKCANCEL with MB_DEFBUTTON3 gets Cancel.
const BoxButton& DefaultButtonOf(UINT type) {
    const std::span<const BoxButton> buttons = ButtonsOf(type);
    return buttons[std::min<std::size_t>((type & MB_DEFMASK) / MB_DEFBUTTON2, buttons.size() - 1)];
}

UINT IconOf(UINT type) {
    switch (type & MB_ICONMASK) {
        case MB_ICONHAND:
            return IDI_HAND;
        case MB_ICONQUESTION:
            return IDI_QUESTION;
        case MB_ICONEXCLAMATION:
            return IDI_EXCLAMATION;
        case MB_ICONASTERISK:
            return IDI_ASTERISK;
        default:
            return 0;
    }
}

// ---- Looks

constexpr int Margin = 16;
constexpr int IconSize = 32, IconGap = 8;
constexpr int SmallestButton = 75, ButtonHeight = 23, ButtonGap = 6, ButtonPadding = 10;
constexpr int ButtonMargin = 12;
constexpr int SmallestWidth = 200;

SIZE MeasureText(LPCSTR text, int width, UINT format) {
    const HDC dc = GetDC(nullptr);
    const HGDIOBJ font = SelectObject(dc, GetStockObject(DEFAULT_GUI_FONT));
    RECT place{0, 0, width, 0};
    // DT_CALCRECT draws nothing and writes the needed size into place; left and top stay 0, so
    // right and bottom are width and height.
    DrawText(dc, text, -1, &place, DT_CALCRECT | DT_EXPANDTABS | format);
    SelectObject(dc, font);
    ReleaseDC(nullptr, dc);
    return {place.right, place.bottom};
}

/// Long texts get longer lines, so that the box keeps the shape of a card.
SIZE WrapText(LPCSTR text) {
    constexpr int Widths[] = {280, 360, 460, 600};
    // A width will do once the text is at most a third as high. A text 100 high at 280 fails,
    // since 300 > 280; if it is 80 high at 360, then 240 ends the search. At 600 the result stands
    // whatever its height.
    SIZE size{};
    for (const int width : Widths) {
        size = MeasureText(text, width, DT_WORDBREAK | DT_EDITCONTROL | DT_NOPREFIX);
        if (size.cy * 3 <= width) break;
    }
    return size;
}

/// All as wide as the longest needs.
int ButtonWidth(std::span<const BoxButton> buttons) {
    int width = SmallestButton;
    for (const BoxButton& button : buttons)
        width = std::max<int>(width, MeasureText(TextOf(button.text), 0, DT_SINGLELINE).cx + 2 * ButtonPadding);
    return width;
}

DialogDescription LayOutBox(LPCSTR text, LPCSTR caption, UINT type) {
    DialogDescription box;
    box.style = WS_POPUP | WS_CAPTION | WS_SYSMENU | DS_MODALFRAME;
    if (type & (MB_TOPMOST | MB_SYSTEMMODAL)) box.exStyle = WS_EX_TOPMOST;
    box.title = caption ? caption : TextOf(SystemText::Error);
    box.isInPixels = true;

    const UINT icon = IconOf(type);
    const SIZE size = WrapText(text);
    // With an icon the text begins at 16 + 32 + 8 = 56, without one at 16.
    const int textLeft = Margin + (icon ? IconSize + IconGap : 0);
    // A single line stands beside the middle of the icon.
    const int textTop = icon ? std::max(Margin, Margin + (IconSize - static_cast<int>(size.cy)) / 2) : Margin;
    const std::span<const BoxButton> buttons = ButtonsOf(type);
    const int buttonWidth = ButtonWidth(buttons);
    // No gap follows the last button: two of 75 make 2 * 81 - 6 = 156.
    const int row = static_cast<int>(buttons.size()) * (buttonWidth + ButtonGap) - ButtonGap;
    const int width =
        std::max<int>({textLeft + static_cast<int>(size.cx) + Margin, row + 2 * ButtonMargin, SmallestWidth});
    const int buttonTop = std::max<int>(textTop + size.cy, icon ? Margin + IconSize : 0) + Margin;
    box.place = {0, 0, width, buttonTop + ButtonHeight + ButtonMargin};

    if (icon)
        box.items.push_back({.style = WS_VISIBLE | SS_ICON,
                             .place = {Margin, Margin, IconSize, IconSize},
                             .id = -1,
                             .className = "Static",
                             .picture = icon});
    box.items.push_back({.style = WS_VISIBLE | SS_NOPREFIX,
                         .place = {textLeft, textTop, size.cx, size.cy},
                         .id = -1,
                         .className = "Static",
                         .text = text});
    int left = width - ButtonMargin - row;
    for (const BoxButton& button : buttons) {
        // Compared by address, which works because both calls of ButtonsOf lead to the same static
        // array.
        const bool isDefault = &button == &DefaultButtonOf(type);
        box.items.push_back({.style = WS_VISIBLE | WS_TABSTOP | (isDefault ? BS_DEFPUSHBUTTON : BS_PUSHBUTTON),
                             .place = {left, buttonTop, buttonWidth, ButtonHeight},
                             .id = button.id,
                             .className = "Button",
                             .text = TextOf(button.text)});
        left += buttonWidth + ButtonGap;
    }
    return box;
}

// ---- The box in use

constexpr UINT_PTR LookTimer = 1;
constexpr UINT LookInterval = 250;

struct BoxContent {
    LPCSTR text;
    UINT type;
    bool (*isNeeded)();

    /// Who can only agree may also do it by closing. Who must choose can't close.
    int AnswerToClosing() const {
        // MB_OK gives IDOK, MB_YESNOCANCEL gives IDCANCEL, and MB_YESNO gives 0, which Begin and
        // Answer take as no way to close.
        const std::span<const BoxButton> buttons = ButtonsOf(type);
        if (buttons.size() == 1) return buttons[0].id;
        return std::ranges::find(buttons, IDCANCEL, &BoxButton::id) == buttons.end() ? 0 : IDCANCEL;
    }
};

void Begin(HWND box, const BoxContent& content) {
    if (!content.AnswerToClosing()) EnableMenuItem(GetSystemMenu(box, FALSE), SC_CLOSE, MF_BYCOMMAND | MF_GRAYED);
    if (content.isNeeded) SetTimer(box, LookTimer, LookInterval, nullptr);
    PlaceOverOwner(box);
    MessageBeep(content.type & MB_ICONMASK);
    SetFocus(GetDlgItem(box, DefaultButtonOf(content.type).id));
}

void Answer(HWND box, const BoxContent& content, int id) {
    // In a dialog IDCANCEL also stands for Escape and the close button, so it is translated first:
    // a box with OK alone answers IDOK, one with Yes and No stays open.
    const int answer = id == IDCANCEL ? content.AnswerToClosing() : id;
    if (answer && GetDlgItem(box, answer)) EndDialog(box, answer);
}

/// What has come to lie over the box is read first.
void LookWhetherNeeded(HWND box, const BoxContent& content) {
    // The timer is set only if isNeeded was given, so the pointer is not null here. While the box
    // is disabled the question waits for the next tick. The result 0 is no button's id and tells
    // the caller that nobody answered.
    if (IsWindowEnabled(box) && !content.isNeeded()) EndDialog(box, 0);
}

INT_PTR BoxProc(HWND box, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_INITDIALOG) SetWindowLong(box, DWL_USER, lParam);
    // Null until WM_INITDIALOG has stored it, so the default case, which earlier messages reach,
    // must not use it.
    const auto* const content = reinterpret_cast<const BoxContent*>(GetWindowLong(box, DWL_USER));
    switch (message) {
        case WM_INITDIALOG:
            Begin(box, *content);
            // FALSE keeps the focus that Begin has set; TRUE would let the dialog choose the
            // control itself.
            return FALSE;
        case WM_COMMAND:
            Answer(box, *content, LOWORD(wParam));
            return TRUE;
        case WM_TIMER:
            LookWhetherNeeded(box, *content);
            return TRUE;
        case WM_COPY:
            CopyTextToClipboard(box, content->text);
            return TRUE;
        default:
            return FALSE;
    }
}

}  // namespace

int MessageBox(HWND owner, LPCSTR text, LPCSTR caption, UINT type, bool (*isNeeded)()) {
    return OnWindowThread([&] {
        // BoxProc works with a pointer to this local, so it must live until RunDialog returns.
        const BoxContent content{text ? text : "", type, isNeeded};
        if (!Backend().HasUser()) {
            LogBox(caption && *caption ? std::string(caption) + ": " + content.text : content.text);
            return DefaultButtonOf(type).id;
        }
        const HWND parent = IsWindow(owner) ? owner : nullptr;
        return static_cast<int>(RunDialog(LayOutBox(content.text, caption, type), nullptr, parent, BoxProc,
                                          reinterpret_cast<LPARAM>(&content)));
    });
}

BOOL MessageBeep(UINT type) {
    switch (type & MB_ICONMASK) {
        case MB_ICONEXCLAMATION:
            return sndPlaySound("SystemExclamation", 0);
        case MB_ICONASTERISK:
            return sndPlaySound("SystemAsterisk", 0);
        case MB_ICONQUESTION:
            return sndPlaySound("SystemQuestion", 0);
        default:
            return sndPlaySound("SystemDefault", 0);
    }
}
