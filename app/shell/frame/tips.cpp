#include "app/shell/frame/frame.h"
#include "platform/controls/tooltip.h"

namespace {

void Send(const FrameState& frame, UINT message, HWND window, UINT_PTR id, UINT flags, const RECT& area) {
    const TOOLINFO tool{.cbSize = sizeof(TOOLINFO),
                        .uFlags = flags,
                        .hwnd = window,
                        .uId = id,
                        .rect = area,
                        .hinst = program.instance,
                        .lpszText = LPSTR_TEXTCALLBACK};
    SendMessage(frame.tips, message, 0, &tool);
}

}  // namespace

void Tooltip_AddTool(const FrameState* frame, HWND window, UINT_PTR id, bool isIdWindow) {
    Send(*frame, TTM_ADDTOOL, window, id, isIdWindow ? TTF_IDISHWND : 0, {});
}

void Tooltip_DeleteTool(const FrameState* frame, HWND window, UINT_PTR id, bool isIdWindow) {
    Send(*frame, TTM_DELTOOL, window, id, isIdWindow ? TTF_IDISHWND : 0, {});
}

void Tooltip_SetToolRect(const FrameState* frame, HWND window, UINT_PTR id, const RECT& area) {
    Send(*frame, TTM_NEWTOOLRECT, window, id, 0, area);
}

void Tooltip_Relay(const FrameState& frame, const MSG& message) {
    if (frame.tips) SendMessage(frame.tips, TTM_RELAYEVENT, 0, &message);
}
