#include "kernel/ui/custom_box.h"

#include <algorithm>
#include <vector>

#include "kernel/runtime/kernel_state.h"
#include "kernel/runtime/strings.h"
#include "kernel/ui/dialog_template.h"
#include "kernel/ui/ui_resources.h"
#include "kernel/ui/window_tools.h"
#include "platform/base/memory.h"
#include "platform/controls/static_control.h"
#include "platform/controls/styles.h"
#include "platform/window/menu.h"

namespace {

constexpr int IdDetailsButton = 200;
constexpr int IdDetails = 201;
constexpr int IdCheckBox = 300;
constexpr int IdIcon = 1001;
constexpr int IdButtonSize = 1002;
constexpr int IdText = 1003;

constexpr UINT StringDetails = 4306;
constexpr UINT StringDontShow = 4307;
constexpr UINT StringNoDetails = 4308;

struct Button {
    LONG id;
    UINT caption;
};
struct ButtonSet {
    UINT number;
    std::vector<Button> buttons;
    bool canCancel;
};

const ButtonSet& SetOf(UINT style) {
    constexpr Button Ok{IDOK, 4296}, Cancel{IDCANCEL, 4297}, Abort{IDABORT, 4298}, Retry{IDRETRY, 4299},
        Ignore{IDIGNORE, 4300}, Yes{IDYES, 4301}, No{IDNO, 4302}, YesToAll{QVIDYESTOALL, 4303},
        NoToAll{QVIDNOTOALL, 4304}, Delete{QVIDDELETE, 4305};
    static const ButtonSet sets[] = {
        {MB_OK, {Ok}, true},
        {MB_OKCANCEL, {Ok, Cancel}, true},
        {MB_ABORTRETRYIGNORE, {Abort, Retry, Ignore}, false},
        {MB_YESNOCANCEL, {Yes, No, Cancel}, true},
        {MB_YESNO, {Yes, No}, false},
        {MB_RETRYCANCEL, {Retry, Cancel}, true},
        {QVMSGBOX_YESALLNOCANCEL, {Yes, YesToAll, No, Cancel}, true},
        {QVMSGBOX_YESNODELETE, {Yes, No, Delete}, false},
        {QVMSGBOX_YESNONOALLCANCEL, {Yes, No, NoToAll, Cancel}, true},
    };
    const UINT number = style & MB_TYPEMASK;
    const auto* found =
        std::find_if(std::begin(sets), std::end(sets), [number](const ButtonSet& set) { return set.number == number; });
    return found == std::end(sets) ? sets[0] : *found;
}

std::size_t DefaultIndex(UINT style, const ButtonSet& set) {
    return std::min<std::size_t>((style & MB_DEFMASK) >> 8, set.buttons.size() - 1);
}

HICON IconOf(UINT style) {
    switch (style & MB_ICONMASK) {
        case MB_ICONHAND:
            return LoadIcon(nullptr, MAKEINTRESOURCE(IDI_HAND));
        case MB_ICONQUESTION:
            return LoadIcon(nullptr, MAKEINTRESOURCE(IDI_QUESTION));
        case MB_ICONEXCLAMATION:
            return LoadIcon(nullptr, MAKEINTRESOURCE(IDI_EXCLAMATION));
        case MB_ICONASTERISK:
            return LoadIcon(nullptr, MAKEINTRESOURCE(IDI_ASTERISK));
        default:
            return nullptr;
    }
}

SIZE TextSize(LPCSTR text) {
    SIZE size{};
    QvGetTextExtent(QvGetUIFont(QVFONT_UI), text, 0, &size);
    return size;
}

SIZE FontSize() { return *QvGetUIFontSize(QVFONT_UI); }

/// The room that a text needs when its lines are wrapped at `widest`, with a row to spare.
SIZE MeasureText(const std::string& text, LONG widest) {
    const SIZE font = FontSize();
    const HDC dc = GetDC(nullptr);
    const HGDIOBJ old = SelectObject(dc, QvGetUIFont(QVFONT_UI));
    const auto measure = [&](UINT format) {
        RECT place{0, 0, widest, 0};
        DrawText(dc, text.c_str(), -1, &place, DT_CALCRECT | DT_EXPANDTABS | DT_NOPREFIX | format);
        return SIZE{place.right, place.bottom};
    };
    const SIZE size{std::min(measure(0).cx + font.cx, widest), measure(DT_WORDBREAK | DT_EDITCONTROL).cy + font.cy};
    SelectObject(dc, old);
    ReleaseDC(nullptr, dc);
    return size;
}

RECT PlaceInDialog(HWND dialog, int id) {
    RECT place{};
    GetWindowRect(GetDlgItem(dialog, id), &place);
    MapWindowPoints(nullptr, dialog, reinterpret_cast<POINT*>(&place), 2);
    return place;
}

/// Everything that the layout decides, in client pixels.
struct Layout {
    LONG margin;
    SIZE button;
    SIZE text;
    SIZE client;  ///< without the details
    LONG textLeft;
    LONG buttonTop;
    LONG checkTop;
    LONG detailsHeight;
};

class BoxWindow {
public:
    BoxWindow(LPCSTR caption, CustomBox& box) : caption_(caption), box_(box), set_(SetOf(box.style)) {}

    static INT_PTR Procedure(HWND dialog, UINT message, WPARAM wParam, LPARAM lParam) {
        if (message == WM_INITDIALOG) {
            SetWindowLong(dialog, DWL_USER, lParam);
            return reinterpret_cast<BoxWindow*>(lParam)->OnInit(dialog);
        }
        auto* self = reinterpret_cast<BoxWindow*>(GetWindowLong(dialog, DWL_USER));
        if (message != WM_COMMAND || !self) return FALSE;
        self->OnCommand(LOWORD(wParam));
        return TRUE;
    }

private:
    BOOL OnInit(HWND dialog) {
        dialog_ = dialog;
        SetWindowText(dialog, caption_);
        const HICON icon = IconOf(box_.style);
        SendDlgItemMessage(dialog, IdIcon, STM_SETICON, reinterpret_cast<WPARAM>(icon), 0);
        ShowWindow(GetDlgItem(dialog, IdIcon), icon ? SW_SHOWNA : SW_HIDE);
        ShowWindow(GetDlgItem(dialog, IdButtonSize), SW_HIDE);

        const Layout layout = Measure(icon != nullptr);
        SetClientSize(layout.client);
        PlaceText(layout);
        if (box_.HasCheckBox()) MakeCheckBox(layout);
        MakeButtons(layout);
        if (box_.HasDetails()) MakeDetails(layout);
        if (!set_.canCancel) EnableMenuItem(GetSystemMenu(dialog, FALSE), SC_CLOSE, MF_BYCOMMAND | MF_GRAYED);
        QvWndCenter(dialog, nullptr, nullptr, QVCENTER_PARENT | QVCENTER_ONETHIRD);
        const LONG defaultId = DefaultAnswer(box_.style);
        SendMessage(dialog, DM_SETDEFID, static_cast<WPARAM>(defaultId), 0);
        SetFocus(GetDlgItem(dialog, defaultId));
        return FALSE;
    }

    void OnCommand(int id) {
        if (id == IdDetailsButton) {
            ToggleDetails();
            return;
        }
        const bool isButton = std::any_of(set_.buttons.begin(), set_.buttons.end(),
                                          [id](const Button& button) { return button.id == id; });
        if (!isButton && (id != IDCANCEL || !set_.canCancel)) return;
        if (box_.HasCheckBox()) *box_.checked = IsDlgButtonChecked(dialog_, IdCheckBox) != 0;
        // A box with OK alone means OK however it is closed.
        EndDialog(dialog_, isButton ? id : set_.buttons.size() == 1 ? IDOK : IDCANCEL);
    }

    std::string CheckText() const { return box_.checkText.empty() ? KernelText(StringDontShow) : box_.checkText; }
    LONG ButtonCount() const { return static_cast<LONG>(set_.buttons.size()) + box_.HasDetails(); }

    Layout Measure(bool hasIcon) const {
        const RECT icon = PlaceInDialog(dialog_, IdIcon), smallest = PlaceInDialog(dialog_, IdButtonSize),
                   text = PlaceInDialog(dialog_, IdText);
        const SIZE font = FontSize();
        RECT client{};
        GetClientRect(dialog_, &client);
        const LONG screenWidth = GetSystemMetrics(SM_CXSCREEN), screenHeight = GetSystemMetrics(SM_CYSCREEN);

        Layout layout{};
        layout.margin = icon.left;
        const LONG iconWidth = hasIcon ? icon.right - icon.left + layout.margin : 0;
        layout.textLeft = layout.margin + iconWidth;

        layout.button = {smallest.right - smallest.left, smallest.bottom - smallest.top};
        const auto widen = [&](LPCSTR caption) {
            layout.button.cx = std::max(layout.button.cx, TextSize(caption).cx + font.cx);
        };
        for (const Button& button : set_.buttons) widen(KernelText(button.caption));
        if (box_.HasDetails())
            for (const UINT caption : {StringDetails, StringNoDetails}) widen(KernelText(caption));

        const LONG widest = screenWidth * 3 / 8 - iconWidth;
        const LONG highest = box_.HasDetails() ? screenHeight * 3 / 8 : screenHeight * 3 / 4;
        layout.text = MeasureText(box_.text, widest);
        if (box_.HasCheckBox())
            layout.text.cx = std::max(layout.text.cx, TextSize(CheckText().c_str()).cx + 3 * font.cx);
        layout.text.cx = std::clamp(layout.text.cx, std::min(text.right - text.left, widest), widest);
        layout.text.cy = std::clamp(layout.text.cy, text.bottom - text.top, highest);

        const LONG buttons = ButtonCount() * (layout.button.cx + font.cx) - font.cx;
        const LONG inner = std::max({client.right - 2 * layout.margin, layout.text.cx, buttons});
        LONG width = std::max(std::min(inner, widest) + iconWidth, buttons) + 2 * layout.margin;
        if (box_.HasDetails()) width = std::max(width, screenWidth * 3 / 8);
        LONG height = client.bottom + layout.text.cy - (text.bottom - text.top);
        if (box_.HasCheckBox()) {
            layout.checkTop = text.top + layout.text.cy + layout.margin / 2;
            height += font.cy + layout.margin;
        }
        layout.client = {width, height};
        layout.buttonTop = height - layout.margin - layout.button.cy;
        layout.detailsHeight = std::clamp<LONG>(height, screenHeight / 4, screenHeight * 3 / 8);
        return layout;
    }

    void SetClientSize(SIZE client) {
        RECT window{}, inner{};
        GetWindowRect(dialog_, &window);
        GetClientRect(dialog_, &inner);
        SetWindowPos(dialog_, nullptr, 0, 0, window.right - window.left + client.cx - inner.right,
                     window.bottom - window.top + client.cy - inner.bottom, SWP_NOMOVE | SWP_NOZORDER | SWP_NOACTIVATE);
    }

    void PlaceText(const Layout& layout) {
        const HWND text = GetDlgItem(dialog_, IdText);
        SetFont(text);
        SetWindowText(text, box_.text.c_str());
        MoveWindow(text, layout.textLeft, PlaceInDialog(dialog_, IdText).top, layout.text.cx, layout.text.cy, FALSE);
    }

    HWND MakeControl(DWORD exStyle, LPCSTR className, LPCSTR text, DWORD style, const RECT& place, LONG id) {
        const HWND control =
            CreateWindowEx(exStyle, className, text, WS_CHILD | WS_VISIBLE | style, place.left, place.top,
                           place.right - place.left, place.bottom - place.top, dialog_, ChildId(id),
                           reinterpret_cast<HINSTANCE>(GetWindowLong(dialog_, GWL_HINSTANCE)), nullptr);
        SetFont(control);
        return control;
    }

    static void SetFont(HWND control) {
        SendMessage(control, WM_SETFONT, reinterpret_cast<WPARAM>(QvGetUIFont(QVFONT_UI)), FALSE);
    }

    void MakeButtons(const Layout& layout) {
        const LONG step = layout.button.cx + FontSize().cx;
        const LONG row = ButtonCount() * step - FontSize().cx;
        LONG left = box_.HasCheckBox() ? layout.client.cx - layout.margin - row : (layout.client.cx - row) / 2;
        const std::size_t defaultIndex = DefaultIndex(box_.style, set_);
        const auto make = [&](LPCSTR caption, LONG id, DWORD style) {
            const RECT place{left, layout.buttonTop, left + layout.button.cx, layout.buttonTop + layout.button.cy};
            MakeControl(0, "Button", caption, WS_TABSTOP | style, place, id);
            left += step;
        };
        for (std::size_t i = 0; i < set_.buttons.size(); ++i)
            make(KernelText(set_.buttons[i].caption), set_.buttons[i].id,
                 (i == 0 ? WS_GROUP : 0) | (i == defaultIndex ? BS_DEFPUSHBUTTON : 0));
        if (box_.HasDetails()) make(KernelText(StringDetails), IdDetailsButton, 0);
    }

    void MakeCheckBox(const Layout& layout) {
        const RECT place{layout.margin, layout.checkTop, layout.client.cx - layout.margin,
                         layout.checkTop + FontSize().cy + 2};
        MakeControl(0, "Button", CheckText().c_str(), WS_TABSTOP | WS_GROUP | BS_AUTOCHECKBOX, place, IdCheckBox);
        CheckDlgButton(dialog_, IdCheckBox, *box_.checked ? 1 : 0);
    }

    /// Below the window's edge until somebody asks for it.
    void MakeDetails(const Layout& layout) {
        closed_ = layout.client;
        open_ = {closed_.cx, closed_.cy + layout.detailsHeight + 2 * layout.margin};
        const RECT place{layout.margin, closed_.cy + layout.margin, closed_.cx - layout.margin,
                         open_.cy - layout.margin};
        const HWND edit =
            MakeControl(WS_EX_CLIENTEDGE, "Edit", box_.details.c_str(),
                        WS_TABSTOP | WS_VSCROLL | ES_MULTILINE | ES_AUTOVSCROLL | ES_READONLY, place, IdDetails);
        EnableWindow(edit, FALSE);
    }

    void ToggleDetails() {
        isOpen_ = !isOpen_;
        SetClientSize(isOpen_ ? open_ : closed_);
        EnableWindow(GetDlgItem(dialog_, IdDetails), isOpen_);
        SetDlgItemText(dialog_, IdDetailsButton, KernelText(isOpen_ ? StringNoDetails : StringDetails));
        KeepOnDesktop();
    }

    void KeepOnDesktop() {
        RECT place{};
        GetWindowRect(dialog_, &place);
        QvForceRectOntoDesktop(&place, 0, 0);
        SetWindowPos(dialog_, nullptr, place.left, place.top, 0, 0, SWP_NOSIZE | SWP_NOZORDER | SWP_NOACTIVATE);
    }

    LPCSTR caption_;
    CustomBox& box_;
    const ButtonSet& set_;
    HWND dialog_ = nullptr;
    SIZE closed_{};
    SIZE open_{};
    bool isOpen_ = false;
};

}  // namespace

LONG DefaultAnswer(UINT style) {
    const ButtonSet& set = SetOf(style);
    return set.buttons[DefaultIndex(style, set)].id;
}

LONG RunCustomBox(HINSTANCE module, HWND owner, LPCSTR caption, CustomBox& box) {
    const auto ordinal = [](WORD number) { return MAKEINTRESOURCE(number); };
    constexpr DWORD Child = WS_CHILD | WS_VISIBLE;
    const QVDLGTEMPLATEITEM items[] = {
        {Child | SS_ICON, 0, 6, 6, 21, 20, IdIcon, ordinal(QVDLGCLASS_STATIC), nullptr},
        {Child | SS_NOPREFIX, 0, 31, 6, 70, 19, IdText, ordinal(QVDLGCLASS_STATIC), nullptr},
        {Child | BS_DEFPUSHBUTTON, 0, 39, 35, 30, 14, IdButtonSize, ordinal(QVDLGCLASS_BUTTON), nullptr}};
    constexpr DWORD Style = WS_POPUP | WS_CAPTION | WS_SYSMENU | DS_MODALFRAME | DS_SETFONT;
    const QVDLGTEMPLATEHEADER header{Style, 0, 3, 0, 0, 107, 55, 0, 0, "", 8, nullptr};
    DLGTEMPLATE* dialog = QvCreateDialogTemplate(KernelLanguage(), &header, items);
    if (!dialog) return 0;
    BoxWindow window(caption, box);
    const INT_PTR answer =
        DialogBoxIndirectParam(module, dialog, owner, BoxWindow::Procedure, reinterpret_cast<LPARAM>(&window));
    GlobalFree(dialog);
    return static_cast<LONG>(answer);
}
