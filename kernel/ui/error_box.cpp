#include "kernel/ui/error_box.h"

#include "kernel/ui/msgbox.h"

LONG QvErrorHandler_MsgBox(HWND owner, UINT style, LPCSTR operation, HRESULT hr, LPCSTR argument, BOOL warning) {
    if (hr == QV_E_CANCELLED) return IDOK;
    std::string message = warning ? "Warning: " : "";
    message += QvErrorHandler_GetErrorMessage(operation, hr, argument);
    const std::string lines = TakeErrorDetails();
    style &= ~QVMSGBOX_DETAILS;
    if (!lines.empty()) style |= QVMSGBOX_DETAILS;
    return QvMsgBox_Custom(owner, style, lines.empty() ? nullptr : lines.c_str(), "%s", message.c_str());
}
