#include "kernel/ui/explorer/toolbar_pane.h"

#include <span>

#include "kernel/runtime/kernel_state.h"
#include "kernel/ui/explorer/explorer.h"
#include "kernel/ui/window_tools.h"
#include "platform/window/menu.h"

namespace {

constexpr int ButtonSide = 24;  ///< so that the buttons and the address stand in one line

constexpr TBBUTTON Button(int image, UINT command, BYTE style = BTNS_BUTTON) {
    return {.iBitmap = image, .idCommand = static_cast<int>(command), .fsState = TBSTATE_ENABLED, .fsStyle = style};
}
constexpr TBBUTTON Separator{.fsState = TBSTATE_ENABLED, .fsStyle = BTNS_SEP};
constexpr TBBUTTON Up = Button(0, EXPCMD_UP), Refresh = Button(1, EXPCMD_REFRESH),
                   NewFolder = Button(2, EXPCMD_NEWFOLDER), Delete = Button(3, EXPCMD_DELETE),
                   AddFavorite = Button(4, EXPCMD_ADDFAVORITE), Preview = Button(5, EXPCMD_PREVIEW),
                   Stop = Button(6, EXPCMD_STOPPREVIEW), AutoPreview = Button(7, EXPCMD_AUTOPREVIEW, BTNS_CHECK),
                   Views = Button(8, EXPCMD_VIEWS, BTNS_DROPDOWN), OfHost = Button(9, EXPCMD_HOST);

constexpr TBBUTTON SetA[] = {Up,        Refresh, Separator, NewFolder,   Delete,    AddFavorite,
                             Separator, Preview, Stop,      AutoPreview, Separator, Views};
constexpr TBBUTTON SetB[] = {Up,      Refresh, Separator,   AddFavorite, Separator,
                             Preview, Stop,    AutoPreview, Separator,   Views};
constexpr TBBUTTON SetC[] = {Up,      Refresh, Separator,   NewFolder, Delete, AddFavorite, Separator,
                             Preview, Stop,    AutoPreview, Separator, OfHost, Separator,   Views};
constexpr TBBUTTON SetD[] = {Up, Refresh, Separator, NewFolder, Delete, Separator, Views};
constexpr TBBUTTON SetE[] = {Up, Refresh, Separator, NewFolder, Delete, AddFavorite, Separator, Views};

std::span<const TBBUTTON> UsualButtons(Explorer& explorer) {
    if (!explorer.AllowsRegions()) {
        const bool isSmall = !explorer.hasTopBand || explorer.AskValue(EXPMSG_SMALLTOOLBAR);
        return isSmall ? std::span<const TBBUTTON>(SetD) : SetE;
    }
    if (explorer.HasStyle(QVEXPS_BUTTONSA)) return SetA;
    return explorer.HasStyle(QVEXPS_BUTTONSB) ? std::span<const TBBUTTON>(SetB) : SetC;
}

}  // namespace

void ExplorerToolbar::MakeWindow() {
    window_ = QvCreateToolbarEmpty(KernelLanguage(), explorer_.window,
                                   WS_CHILD | WS_CLIPSIBLINGS | WS_CLIPCHILDREN | TBSTYLE_FLAT | TBSTYLE_TOOLTIPS |
                                       CCS_NODIVIDER | CCS_NOPARENTALIGN | CCS_NORESIZE | CCS_NOMOVEY,
                                   PaneToolbar);
    SendMessage(window_, TB_SETEXTENDEDSTYLE, 0, TBSTYLE_EX_DRAWDDARROWS);
    SendMessage(window_, TB_SETBUTTONSIZE, 0, MAKELPARAM(ButtonSide, ButtonSide));
}

void ExplorerToolbar::Fill(const TBBUTTON* buttons, int count) {
    const auto setImages = [this](UINT message, HIMAGELIST images) { SendMessage(window_, message, 0, images); };
    setImages(TB_SETIMAGELIST, normal_);
    setImages(TB_SETHOTIMAGELIST, hot_);
    setImages(TB_SETDISABLEDIMAGELIST, disabled_);
    if (buttons && count > 0) SendMessage(window_, TB_ADDBUTTONS, static_cast<WPARAM>(count), buttons);
    SendMessage(window_, TB_AUTOSIZE, 0, 0);
    QvGetToolbarSize(window_, &size_);
}

void ExplorerToolbar::Create() {
    MakeWindow();
    const std::span<const TBBUTTON> usual = UsualButtons(explorer_);
    EXPTOOLBARSETUP setup{};
    setup.code = QVEXPN_TOOLBARSETUP;
    setup.buttons = usual.data();
    setup.buttonCount = static_cast<LONG>(usual.size());
    explorer_.Tell(setup);
    normal_ = setup.normal;
    hot_ = setup.hot;
    disabled_ = setup.disabled;
    Fill(setup.buttons, setup.buttonCount);
}

void ExplorerToolbar::Show() const {
    SendMessage(window_, TB_CHECKBUTTON, EXPCMD_AUTOPREVIEW, explorer_.previewsItself);
    ShowWindow(window_, explorer_.hasTopBand ? SW_SHOW : SW_HIDE);
}

void ExplorerToolbar::Detach() const {
    for (const UINT message : {TB_SETIMAGELIST, TB_SETHOTIMAGELIST, TB_SETDISABLEDIMAGELIST})
        SendMessage(window_, message, 0, 0);
}

void ExplorerToolbar::MakeAnew() {
    std::vector<TBBUTTON> buttons(static_cast<std::size_t>(SendMessage(window_, TB_BUTTONCOUNT, 0, 0)));
    for (std::size_t i = 0; i < buttons.size(); ++i) SendMessage(window_, TB_GETBUTTON, i, &buttons[i]);
    Detach();
    DestroyWindow(window_);
    MakeWindow();
    Fill(buttons.data(), static_cast<int>(buttons.size()));
    ShowWindow(window_, explorer_.hasTopBand ? SW_SHOW : SW_HIDE);
}

bool ExplorerToolbar::IsPreviewChecked() const {
    return SendMessage(window_, TB_ISBUTTONCHECKED, EXPCMD_AUTOPREVIEW, 0) != 0;
}

bool ExplorerToolbar::CanBeFavorite(const _EXPITEM& item) const {
    _EXPMSG message{.code = EXPMSG_CANBEFAVORITE,
                    .index = static_cast<LONG_PTR>(item.flags),
                    .value = reinterpret_cast<LONG_PTR>(item.data)};
    return explorer_.Ask(message) == 0 && message.value;
}

void ExplorerToolbar::Update() const {
    bool deletes = false, makesFolders = false, addsFavorite = false;
    const std::shared_ptr<Folder> folder = explorer_.tree.Selected();
    const _EXPITEM* const own = folder ? folder->Own() : nullptr;
    std::vector<ItemPlace> places;
    if (own && explorer_.HasFocusIn(PaneList))
        places = explorer_.list.Selected();
    else if (own && explorer_.HasFocusIn(PaneTree))
        places = {PlaceOf(folder)};
    if (own && (explorer_.HasFocusIn(PaneList) || explorer_.HasFocusIn(PaneTree)))
        makesFolders = !(own->flags & EXPF_NONEWFOLDER);
    for (const ItemPlace& place : places) {
        const _EXPITEM* const item = place.Item();
        if (!item) continue;
        deletes |= !(item->flags & EXPF_NODELETE);
        if (!addsFavorite) addsFavorite = CanBeFavorite(*item);
        if (deletes && addsFavorite) break;
    }
    const auto set = [this](UINT command, bool isEnabled) {
        SendMessage(window_, TB_SETSTATE, command, isEnabled ? TBSTATE_ENABLED : TBSTATE_INDETERMINATE);
    };
    set(EXPCMD_DELETE, deletes);
    set(EXPCMD_NEWFOLDER, makesFolders);
    set(EXPCMD_ADDFAVORITE, addsFavorite);
}

LRESULT ExplorerToolbar::Hear(const NMHDR& header, LPARAM lParam) const {
    if (header.code != TBN_DROPDOWN) return 0;
    TPMPARAMS menu{.cbSize = sizeof menu, .rcExclude = reinterpret_cast<const NMTOOLBAR*>(lParam)->rcButton};
    MapWindowPoints(window_, nullptr, reinterpret_cast<POINT*>(&menu.rcExclude), 2);
    return explorer_.Notify(
        QVEXPN_VIEWMENU,
        {.x = menu.rcExclude.left, .y = menu.rcExclude.bottom, .data = reinterpret_cast<LONG_PTR>(&menu)});
}
