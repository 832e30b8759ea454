#include "app/shell/toolbars/toolbars.h"

#include "app/program.h"
#include "app/shell/frame/frame.h"
#include "kernel/ui/window_tools.h"

namespace {

constexpr DWORD Style = WS_CHILD | WS_VISIBLE | WS_CLIPSIBLINGS | WS_CLIPCHILDREN | TBSTYLE_LIST | TBSTYLE_FLAT |
                        TBSTYLE_TOOLTIPS | CCS_NODIVIDER | CCS_NOPARENTALIGN | CCS_NORESIZE;

void Add(HWND toolbar, const ToolbarButton& button) {
    TBBUTTON record{.iBitmap = button.image,
                    .idCommand = static_cast<int>(button.command),
                    .fsState = TBSTATE_ENABLED,
                    .fsStyle = button.command ? BTNS_BUTTON : BTNS_SEP,
                    .iString = -1};
    if (button.showsLabel) record.fsStyle |= BTNS_SHOWTEXT;
    if (button.label) record.iString = reinterpret_cast<INT_PTR>(ProgramText(button.label));
    SendMessage(toolbar, TB_ADDBUTTONS, 1, &record);
}

}  // namespace

HWND Toolbar_Create(HWND parent, int id, std::span<const ToolbarButton> buttons) {
    const HWND toolbar = QvCreateToolbarEmpty(program.language, parent, Style, id);
    if (!toolbar) return nullptr;
    SendMessage(toolbar, TB_SETEXTENDEDSTYLE, 0, TBSTYLE_EX_DRAWDDARROWS | TBSTYLE_EX_MIXEDBUTTONS);
    Toolbar_TakePictures(toolbar);
    for (const ToolbarButton& button : buttons) Add(toolbar, button);
    return toolbar;
}

void Toolbar_TakePictures(HWND toolbar) {
    const GlyphStrip& images = program.frameState->skin.mainButtons;
    SendMessage(toolbar, TB_SETDISABLEDIMAGELIST, 0, images.disabled);
    SendMessage(toolbar, TB_SETHOTIMAGELIST, 0, images.hot);
    SendMessage(toolbar, TB_SETIMAGELIST, 0, images.normal);
}

SIZE Toolbar_GetSize(HWND toolbar) {
    SIZE size{};
    const auto count = SendMessage(toolbar, TB_BUTTONCOUNT, 0, 0);
    for (LRESULT i = 0; i < count; ++i) {
        RECT place{};
        SendMessage(toolbar, TB_GETITEMRECT, static_cast<WPARAM>(i), &place);
        size = {place.right, place.bottom};
    }
    return size;
}

void Toolbar_Enable(HWND toolbar, UINT command, bool enable) { SendMessage(toolbar, TB_ENABLEBUTTON, command, enable); }

bool DoubleClickGuard::IsSecondClick() {
    const auto now = static_cast<DWORD>(GetMessageTime());
    const bool isSecond = first_ && now - *first_ <= GetDoubleClickTime();
    if (!isSecond) first_ = now;
    return isSecond;
}
