#include "platform/controls/property_sheet.h"

#include <algorithm>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "platform/base/resource.h"
#include "platform/controls/button.h"
#include "platform/controls/control.h"
#include "platform/controls/tab_control.h"
#include "platform/window/dialog_record.h"
#include "platform/window/system_texts.h"

namespace {

constexpr int TabsId = 0x3020, ApplyId = 0x3021, BackId = 0x3023, NextId = 0x3024, FinishId = 0x3025;
constexpr int Margin = 12, ButtonGap = 6, ButtonHeight = 23, SmallestButton = 75, ButtonPadding = 10;
constexpr char RecordProperty[] = "PropertySheet";

std::string TextOrResource(HINSTANCE module, LPCSTR text) {
    if (!IS_INTRESOURCE(text)) return text;
    char loaded[256] = "";
    if (text) LoadString(module, static_cast<UINT>(reinterpret_cast<UINT_PTR>(text)), loaded, sizeof loaded);
    return loaded;
}

struct Page {
    PROPSHEETPAGE given{};
    DialogDescription dialog;
    HWND window = nullptr;  ///< made when the page is first shown
};

/// Pages are children, whatever their template says.
bool ReadPage(const PROPSHEETPAGE& given, Page* page) {
    const DLGTEMPLATE* const bytes =
        given.dwFlags & PSP_DLGINDIRECT ? given.pResource : FindTemplate(given.hInstance, given.pszTemplate);
    if (!bytes || !ReadDialogTemplate(bytes, &page->dialog)) return false;
    page->given = given;
    DialogDescription& dialog = page->dialog;
    dialog.style &= ~(WS_POPUP | WS_CAPTION | WS_SYSMENU | WS_THICKFRAME | WS_VISIBLE | DS_MODALFRAME);
    dialog.style |= WS_CHILD | DS_CONTROL;
    dialog.exStyle = 0;
    dialog.place.left = dialog.place.top = 0;
    if (given.dwFlags & PSP_USETITLE) dialog.title = TextOrResource(given.hInstance, given.pszTitle);
    return true;
}

/// What a sheet tells its pages may end it, so each call holds on to the record.
class Sheet : public std::enable_shared_from_this<Sheet> {
public:
    explicit Sheet(const PROPSHEETHEADER& header);
    bool HasPages() const { return !pages_.empty(); }
    DialogDescription Describe() const;
    static INT_PTR Procedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam);

private:
    bool IsWizard() const { return (flags_ & PSH_WIZARD) != 0; }
    bool IsModeless() const { return (flags_ & PSH_MODELESS) != 0; }
    HWND Item(int id) const { return GetDlgItem(window_, id); }
    int Count() const { return static_cast<int>(pages_.size()); }
    Page& At(int page) { return *pages_[static_cast<std::size_t>(page)]; }

    INT_PTR Handle(UINT message, WPARAM wParam, LPARAM lParam);
    void Begin(HWND window);
    void LayOut();
    std::vector<int> ButtonIds() const;

    /// What the page answers; 0 for one that isn't made yet.
    LRESULT Tell(int page, UINT code, LPARAM parameter = 0);
    HWND Make(int page);
    /// The one that it names by the number of its template, or -1.
    int PageByTemplate(LRESULT id) const;
    /// The page that agrees to be shown, from `page` on, or -1.
    int Activate(int page);
    /// False when the page in front doesn't let go.
    bool Show(int page);
    void Turn(bool backwards);

    bool Apply(bool closes);
    void End(bool isDone);
    void Press(int id);
    void Step(UINT code, int page);
    void SetWizardButtons(LPARAM buttons);

    DWORD flags_;
    std::string caption_;
    std::vector<std::unique_ptr<Page>> pages_;
    int start_ = 0;
    HWND window_ = nullptr;
    int current_ = -1;
    bool hasEnded_ = false;
};

Sheet::Sheet(const PROPSHEETHEADER& header)
    : flags_(header.dwFlags), caption_(TextOrResource(header.hInstance, header.pszCaption)) {
    for (UINT i = 0; i < header.nPages; ++i) {
        if (i == header.nStartPage) start_ = Count();
        auto page = std::make_unique<Page>();
        if (ReadPage(header.ppsp[i], page.get())) pages_.push_back(std::move(page));
    }
    start_ = std::clamp(start_, 0, std::max(Count() - 1, 0));
}

// ---- Looks

std::vector<int> Sheet::ButtonIds() const {
    if (IsWizard()) return {BackId, NextId, IDCANCEL};
    if (flags_ & PSH_NOAPPLYNOW) return {IDOK, IDCANCEL};
    return {IDOK, IDCANCEL, ApplyId};
}

/// Places follow when the fonts are known.
DialogDescription Sheet::Describe() const {
    DialogDescription sheet;
    sheet.style = WS_POPUP | WS_CAPTION | WS_SYSMENU | DS_MODALFRAME;
    sheet.title = caption_;
    sheet.isInPixels = true;
    const auto add = [&](const char* className, int id, DWORD style, const char* text = "") {
        sheet.items.push_back({.style = WS_VISIBLE | style, .id = id, .className = className, .text = text});
    };
    const auto addButton = [&](int id, SystemText text, DWORD style = 0) {
        add("Button", id, WS_TABSTOP | style, TextOf(text));
    };
    if (IsWizard()) {
        addButton(BackId, SystemText::Back);
        addButton(NextId, SystemText::Next, BS_DEFPUSHBUTTON);
        addButton(FinishId, SystemText::Finish);
    } else {
        addButton(IDOK, SystemText::Ok, BS_DEFPUSHBUTTON);
    }
    addButton(IDCANCEL, SystemText::Cancel);
    if (!IsWizard() && !(flags_ & PSH_NOAPPLYNOW)) addButton(ApplyId, SystemText::Apply, WS_DISABLED);
    if (!IsWizard()) add(WC_TABCONTROL, TabsId, WS_TABSTOP | WS_CLIPSIBLINGS);
    return sheet;
}

void Sheet::LayOut() {
    SIZE page{};
    for (const auto& each : pages_) {
        const SIZE size = SizeOf(each->dialog);
        page = {std::max(page.cx, size.cx), std::max(page.cy, size.cy)};
    }
    const std::vector<int> buttons = ButtonIds();
    LONG buttonWidth = SmallestButton;
    const auto font = reinterpret_cast<HFONT>(SendMessage(window_, WM_GETFONT, 0, 0));
    for (const int id : {IDOK, IDCANCEL, ApplyId, BackId, NextId, FinishId})
        if (Item(id))
            buttonWidth = std::max<LONG>(buttonWidth,
                                         TextWidth(FontContext(window_, font), TextOf(Item(id))) + 2 * ButtonPadding);
    const LONG row = static_cast<LONG>(buttons.size()) * (buttonWidth + ButtonGap) - ButtonGap;
    page.cx = std::max(page.cx, row);

    RECT area{Margin, Margin, Margin + page.cx, Margin + page.cy};
    if (const HWND tabs = Item(TabsId)) {
        TabCtrl_AdjustRect(tabs, TRUE, &area);
        OffsetRect(&area, Margin - area.left, Margin - area.top);
        MoveWindow(tabs, area.left, area.top, area.right - area.left, area.bottom - area.top, FALSE);
    }
    const LONG width = area.right + Margin, top = area.bottom + Margin;
    LONG left = area.right - row;
    for (const int id : buttons) {
        MoveWindow(Item(id), left, top, buttonWidth, ButtonHeight, FALSE);
        if (id == NextId) MoveWindow(Item(FinishId), left, top, buttonWidth, ButtonHeight, FALSE);
        left += buttonWidth + ButtonGap;
    }
    RECT frame{0, 0, width, top + ButtonHeight + Margin};
    AdjustWindowRectEx(&frame, static_cast<DWORD>(GetWindowLong(window_, GWL_STYLE)), FALSE,
                       static_cast<DWORD>(GetWindowLong(window_, GWL_EXSTYLE)));
    SetWindowPos(window_, nullptr, 0, 0, frame.right - frame.left, frame.bottom - frame.top,
                 SWP_NOMOVE | SWP_NOZORDER | SWP_NOACTIVATE);
}

// ---- Pages

LRESULT Sheet::Tell(int page, UINT code, LPARAM parameter) {
    if (!At(page).window) return 0;
    PSHNOTIFY notice{.hdr = {window_, 0, code}, .lParam = parameter};
    return SendMessage(At(page).window, WM_NOTIFY, 0, &notice);
}

HWND Sheet::Make(int page) {
    Page& made = At(page);
    if (made.window) return made.window;
    const Window* const dialog = MakeDialog(made.dialog, made.given.hInstance, window_, made.given.pfnDlgProc,
                                            reinterpret_cast<LPARAM>(&made.given));
    if (!dialog || dialog->isDestroyed) return nullptr;
    made.window = dialog->handle;
    RECT area{};
    GetClientRect(window_, &area);
    const HWND tabs = Item(TabsId);
    if (tabs) {
        GetWindowRect(tabs, &area);
        MapWindowPoints(nullptr, window_, reinterpret_cast<POINT*>(&area), 2);
        TabCtrl_AdjustRect(tabs, FALSE, &area);
    } else {
        area = {Margin, Margin, area.right - Margin, Margin + SizeOf(made.dialog).cy};
    }
    // Over the tabs' window, and for the keyboard before the buttons.
    SetWindowPos(made.window, HWND_TOP, area.left, area.top, area.right - area.left, area.bottom - area.top,
                 SWP_NOACTIVATE);
    return made.window;
}

int Sheet::PageByTemplate(LRESULT id) const {
    const auto found = std::ranges::find_if(pages_, [&](const auto& page) {
        return !(page->given.dwFlags & PSP_DLGINDIRECT) && reinterpret_cast<LRESULT>(page->given.pszTemplate) == id;
    });
    return found == pages_.end() ? -1 : static_cast<int>(found - pages_.begin());
}

int Sheet::Activate(int page) {
    for (int tries = 0; tries < Count() && page >= 0 && page < Count(); ++tries) {
        if (!Make(page)) return -1;
        const LRESULT answer = Tell(page, PSN_SETACTIVE);
        if (!IsWindow(window_)) return -1;
        if (!answer) return page;
        page = answer == -1 ? page + 1 : PageByTemplate(answer);
    }
    return -1;
}

bool Sheet::Show(int page) {
    if (page == current_ || page < 0 || page >= Count()) return true;
    const int before = current_;
    const bool isLetGo = before < 0 || !Tell(before, PSN_KILLACTIVE);
    if (!IsWindow(window_)) return false;
    int shown = isLetGo ? Activate(page) : before;
    if (!IsWindow(window_)) return false;
    if (shown < 0) {
        shown = before;
        if (before >= 0) Tell(before, PSN_SETACTIVE);
    }
    if (const HWND tabs = Item(TabsId)) TabCtrl_SetCurSel(tabs, shown);
    if (shown == before || shown < 0) return isLetGo;

    current_ = shown;
    const HWND focus = GetFocus();
    const bool movesFocus = !focus || before < 0 || IsChild(At(before).window, focus);
    ShowWindow(At(shown).window, SW_SHOW);
    if (movesFocus) {
        const HWND first = GetNextDlgTabItem(At(shown).window, nullptr, FALSE);
        MoveFocusInDialog(first ? first : Item(IsWizard() ? NextId : TabsId));
    }
    if (before >= 0) ShowWindow(At(before).window, SW_HIDE);
    return true;
}

void Sheet::Turn(bool backwards) {
    if (!IsWizard() && !hasEnded_) Show((current_ + (backwards ? Count() - 1 : 1)) % Count());
}

// ---- Buttons

bool Sheet::Apply(bool closes) {
    if (current_ >= 0 && Tell(current_, PSN_KILLACTIVE)) return false;
    for (int page = 0; page < Count(); ++page) {
        if (!IsWindow(window_)) return false;
        const LRESULT answer = Tell(page, PSN_APPLY, closes);
        if (answer == PSNRET_NOERROR) continue;
        if (answer == PSNRET_INVALID) Show(page);
        return false;
    }
    if (!IsWindow(window_)) return false;
    if (closes) return true;
    Tell(current_, PSN_SETACTIVE);  // it may show now what it has made of the input
    if (GetFocus() == Item(ApplyId)) MoveFocusInDialog(Item(IDOK));
    EnableWindow(Item(ApplyId), FALSE);
    return true;
}

void Sheet::End(bool isDone) {
    hasEnded_ = true;
    if (IsModeless())
        PostMessage(window_, WM_NULL, 0, 0);  // whoever runs it looks at it again
    else
        EndDialog(window_, isDone);
}

void Sheet::Step(UINT code, int page) {
    const LRESULT answer = Tell(current_, code);
    if (answer == -1 || !IsWindow(window_)) return;
    Show(answer ? PageByTemplate(answer) : page);
}

void Sheet::Press(int id) {
    if (hasEnded_) return;
    switch (id) {
        case IDOK:
            if (Apply(true)) End(true);
            break;
        case ApplyId:
            Apply(false);
            break;
        case BackId:
            Step(PSN_WIZBACK, current_ - 1);
            break;
        case NextId:
            Step(PSN_WIZNEXT, current_ + 1);
            break;
        case FinishId:
            if (!Tell(current_, PSN_KILLACTIVE) && IsWindow(window_) && !Tell(current_, PSN_WIZFINISH)) End(true);
            break;
        case IDCANCEL:
            for (int page = 0; page < Count() && IsWindow(window_); ++page) Tell(page, PSN_RESET, TRUE);
            if (IsWindow(window_)) End(false);
            break;
        default:
            break;
    }
}

void Sheet::SetWizardButtons(LPARAM buttons) {
    const bool isLast = buttons & PSWIZB_FINISH;
    const int onward = isLast ? FinishId : NextId, other = isLast ? NextId : FinishId;
    const HWND focus = GetFocus();
    EnableWindow(Item(BackId), (buttons & PSWIZB_BACK) != 0);
    EnableWindow(Item(onward), (buttons & (PSWIZB_NEXT | PSWIZB_FINISH)) != 0);
    ShowWindow(Item(onward), SW_SHOW);
    if (focus == Item(other) || (focus == Item(BackId) && !(buttons & PSWIZB_BACK))) SetFocus(Item(onward));
    ShowWindow(Item(other), SW_HIDE);
    SendMessage(window_, DM_SETDEFID, static_cast<WPARAM>(onward), 0);
}

// ---- The dialog

void Sheet::Begin(HWND window) {
    window_ = window;
    SetProp(window, RecordProperty, new std::shared_ptr<Sheet>(shared_from_this()));
    FindWindowRecord(window)->dialog->turnPage = [window](bool backwards) {
        if (const auto* const sheet = static_cast<std::shared_ptr<Sheet>*>(GetProp(window, RecordProperty)))
            std::shared_ptr(*sheet)->Turn(backwards);
    };
    if (const HWND tabs = Item(TabsId))
        for (int page = 0; page < Count(); ++page) {
            const TCITEM tab{.mask = TCIF_TEXT, .pszText = At(page).dialog.title.data()};
            TabCtrl_InsertItem(tabs, page, &tab);
        }
    else
        SetWizardButtons(PSWIZB_NEXT);
    LayOut();
    PlaceOverOwner(window);
    Show(start_);
}

INT_PTR Sheet::Handle(UINT message, WPARAM wParam, LPARAM lParam) {
    const auto answer = [&](LONG_PTR result) {
        SetWindowLong(window_, DWL_MSGRESULT, result);
        return TRUE;
    };
    switch (message) {
        case WM_COMMAND:
            Press(LOWORD(wParam));
            return TRUE;
        case WM_NOTIFY: {
            const auto& header = *reinterpret_cast<const NMHDR*>(lParam);
            if (header.idFrom == TabsId && header.code == TCN_SELCHANGE) Show(TabCtrl_GetCurSel(header.hwndFrom));
            return TRUE;
        }
        case PSM_SETCURSEL:
            return answer(Show(static_cast<int>(wParam)));
        case PSM_CHANGED:
            EnableWindow(Item(ApplyId), TRUE);
            return answer(0);
        case PSM_SETWIZBUTTONS:
            if (IsWizard()) SetWizardButtons(lParam);
            return answer(0);
        case PSM_ISDIALOGMESSAGE: {
            const BOOL isDone = IsDialogMessage(window_, reinterpret_cast<MSG*>(lParam));
            return IsWindow(window_) ? answer(isDone) : TRUE;
        }
        case PSM_GETCURRENTPAGEHWND:
            return answer(hasEnded_ || current_ < 0 ? 0 : reinterpret_cast<LONG_PTR>(At(current_).window));
        default:
            return FALSE;
    }
}

INT_PTR Sheet::Procedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_INITDIALOG) {
        (*reinterpret_cast<const std::shared_ptr<Sheet>*>(lParam))->Begin(window);
        return FALSE;
    }
    auto* const kept = static_cast<std::shared_ptr<Sheet>*>(GetProp(window, RecordProperty));
    if (!kept) return FALSE;
    if (message != WM_NCDESTROY) return std::shared_ptr(*kept)->Handle(message, wParam, lParam);
    RemoveProp(window, RecordProperty);
    delete kept;
    return FALSE;
}

}  // namespace

INT_PTR PropertySheet(const PROPSHEETHEADER* header) {
    return OnWindowThread([&]() -> INT_PTR {
        const auto sheet = std::make_shared<Sheet>(*header);
        if (!sheet->HasPages()) return -1;
        const auto parameter = reinterpret_cast<LPARAM>(&sheet);
        if (!(header->dwFlags & PSH_MODELESS))
            return RunDialog(sheet->Describe(), header->hInstance, header->hwndParent, Sheet::Procedure, parameter);
        const Window* const window =
            MakeDialog(sheet->Describe(), header->hInstance, header->hwndParent, Sheet::Procedure, parameter);
        if (!window || window->isDestroyed) return -1;
        ShowWindow(window->handle, SW_SHOWNORMAL);
        return reinterpret_cast<INT_PTR>(window->handle);
    });
}
