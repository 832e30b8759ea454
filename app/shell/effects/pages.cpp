#include "app/shell/effects/pages.h"

#include <algorithm>
#include <vector>

#include "app/program.h"
#include "app/shell/effects/guard.h"
#include "kernel/controls/tab_control.h"
#include "kernel/ui/ui_cursors.h"
#include "kernel/ui/ui_resources.h"
#include "kernel/ui/window_tools.h"
#include "platform/base/text.h"
#include "platform/com/com.h"
#include "platform/window/dialog.h"

namespace {

constexpr char SiteClass[] = "QV.PropPageSite";
// What the window of a page remembers: who shows it, and its own procedure.
constexpr char OwnerName[] = "QV.FxPages";
constexpr char ProcedureName[] = "QV.FxPageProcedure";

void RegisterSiteClass() {
    const WNDCLASS description{.lpfnWndProc = DefWindowProc,
                               .hInstance = program.instance,
                               .hCursor = QvGetUICursor(IDC_ARROW),
                               .hbrBackground = reinterpret_cast<HBRUSH>(COLOR_BTNFACE + 1),
                               .lpszClassName = SiteClass};
    QvRegisterClass(&description);  // refused from the second time on
}

}  // namespace

void FxPages::Load(IQvFilterWrapper& effect) {
    Release();
    FxPageInfo* pages = nullptr;
    int count = 0;
    const HRESULT hr = AskEffect([&] { return effect.GetPropertyPages(&pages, &count); });
    pages_ =
        hr == S_OK && pages ? std::span(pages, static_cast<std::size_t>(std::max(count, 0))) : std::span<FxPageInfo>();
}

void FxPages::Create(HWND parent) {
    RegisterSiteClass();
    site_ = CreateWindowEx(WS_EX_CONTROLPARENT, SiteClass, "", WS_CHILD | WS_CLIPSIBLINGS | WS_CLIPCHILDREN, 0, 0, 0, 0,
                           parent, ChildId(SiteId), program.instance, nullptr);
    const std::size_t count = std::min(pages_.size(), MostTabs);
    std::vector<BYTE> record(sizeof(tQVTABS) + MostTabs * sizeof(tQVTABITEM));
    auto& tabs = *reinterpret_cast<tQVTABS*>(record.data());
    tabs = {static_cast<DWORD>(record.size()), static_cast<DWORD>(count), QVTABS_TIPS, {}};
    for (std::size_t i = 0; i < count; ++i) {
        const LPCWSTR title = pages_[i].information.pszTitle;
        lstrcpyn(tabs.items[i].text, title ? FromWide(title).c_str() : "", sizeof tabs.items[i].text);
        tabs.items[i].data = static_cast<int>(i);
    }
    tabs_ = CreateWindowEx(WS_EX_NOPARENTNOTIFY, QVTABCONTROL_CLASS, "",
                           WS_CHILD | WS_GROUP | WS_TABSTOP | (HasTabs() ? WS_VISIBLE : 0), 0, 0, 0, 0, parent,
                           ChildId(TabsId), program.instance, &tabs);
    SendMessage(tabs_, WM_SETFONT, reinterpret_cast<WPARAM>(QvGetUIFont(QVFONT_UI)), FALSE);
    Activate(0);
}

void FxPages::Activate(int index) {
    Release();
    current_ = index;
    if (index < 0 || static_cast<std::size_t>(index) >= pages_.size()) return;
    FxPageInfo& record = pages_[static_cast<std::size_t>(index)];
    const SIZE size = Size();
    const RECT place{0, 0, size.cx, size.cy};
    ComPtr<IPropertyPage> page;
    const HRESULT hr = AskEffect([&] {
        const auto site = ComPtr<PageSite>::Adopt(new PageSite);
        HRESULT result =
            CoCreateInstance(record.classId, nullptr, CLSCTX_INPROC_SERVER, IID_IPropertyPage, page.OutVoid());
        if (SUCCEEDED(result)) result = page->SetPageSite(site.Get());
        if (SUCCEEDED(result)) result = page->SetObjects(1, &record.plugIn);
        if (SUCCEEDED(result)) result = page->Activate(site_, &place, FALSE);
        if (SUCCEEDED(result)) page->Show(SW_SHOW);  // some have shown themselves already, and refuse
        return result;
    });
    if (hr == GuardedFault) page.Detach();  // nobody knows what state it is in
    if (SUCCEEDED(hr)) {
        page_ = page.Detach();
        GuardWindow();
    }
    SendMessage(tabs_, QVTCM_SETCURRENT, static_cast<WPARAM>(index), 0);
    ShowWindow(site_, page_ ? SW_SHOWNA : SW_HIDE);
}

/// The page's messages come straight from the message loop, past all guarded calls.
void FxPages::GuardWindow() {
    const HWND window = GetWindow(site_, GW_CHILD);
    if (!window) return;
    SetProp(window, OwnerName, reinterpret_cast<HANDLE>(this));
    const LONG_PTR own = SetWindowLong(window, GWL_WNDPROC, reinterpret_cast<LONG_PTR>(&FxPages::PageProcedure));
    SetProp(window, ProcedureName, reinterpret_cast<HANDLE>(own));
}

LRESULT FxPages::PageProcedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    const auto own = reinterpret_cast<WNDPROC>(GetProp(window, ProcedureName));
    LRESULT answer = 0;
    const HRESULT hr = guarded(FxGuard, [&] {
        answer = CallWindowProc(own, window, message, wParam, lParam);
        return S_OK;
    });
    if (hr != GuardedFault) return answer;
    // Nothing of the page runs again, not even to paint it behind the message.
    SetWindowLong(window, GWL_WNDPROC, reinterpret_cast<LONG_PTR>(&DefWindowProc));
    if (auto* const owner = reinterpret_cast<FxPages*>(GetProp(window, OwnerName))) {
        owner->page_ = nullptr;
        ShowWindow(owner->site_, SW_HIDE);
    }
    TellOfFault();
    return 0;
}

void FxPages::Release() {
    IPropertyPage* const page = std::exchange(page_, nullptr);
    if (!page) return;
    AskEffect([page] {
        page->Deactivate();
        page->SetObjects(0, nullptr);
        page->SetPageSite(nullptr);
        page->Release();
        return S_OK;
    });
}

void FxPages::TakeTyped() const {
    const HWND focus = GetFocus();
    if (!focus || !IsChild(site_, focus)) return;
    SetFocus(nullptr);
    SetFocus(focus);
}

void FxPages::Refresh() {
    const FxPageInfo* const record = Shown();
    if (!record) return;
    IUnknown* object = record->plugIn;
    if (AskEffect([&] { return page_->SetObjects(1, &object); }) == GuardedFault) page_ = nullptr;
}

SIZE FxPages::Size() const {
    SIZE largest{};
    for (const FxPageInfo& page : pages_)
        largest = {std::max(largest.cx, page.information.size.cx), std::max(largest.cy, page.information.size.cy)};
    return largest;
}

const FxPageInfo* FxPages::Shown() const { return page_ ? &pages_[static_cast<std::size_t>(current_)] : nullptr; }

HRESULT FxPages::ShowHelp(LPCWSTR folder) const {
    return AskEffect([&] { return page_->Help(folder); });
}

/// A page never gets larger than it wants to be.
void FxPages::Place(const RECT& site, const RECT& tabs) const {
    PlaceWindow(site_, site);
    PlaceWindow(tabs_, tabs);
    if (!page_) return;
    SIZE largest = Size();
    if (site.bottom - site.top < largest.cy) largest.cx += GetSystemMetrics(SM_CXVSCROLL);  // the page gets one
    const RECT place{0, 0, std::min(site.right - site.left, largest.cx), std::min(site.bottom - site.top, largest.cy)};
    AskEffect([&] { return page_->Move(&place); });
}
