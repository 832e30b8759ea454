#include "kernel/ui/msgbox.h"

#include <cstdarg>
#include <cstring>
#include <string>

#include "kernel/runtime/kernel_state.h"
#include "kernel/runtime/lang_record.h"
#include "kernel/runtime/printf.h"
#include "kernel/runtime/strings.h"
#include "kernel/ui/custom_box.h"
#include "platform/base/text.h"
#include "platform/base/thread.h"
#include "platform/controls/edit.h"
#include "platform/window/dialog.h"

namespace {

constexpr std::size_t CaptionRoom = 128;

struct ApplicationData {
    DWORD ownerThread = 0;
    HINSTANCE instance = nullptr;
    HWND owner = nullptr;
    QVMSGBOXHOOK hook = nullptr;
    void* hookData = nullptr;
    char caption[CaptionRoom] = "";
};
ApplicationData application;

HWND ResolveOwner(HWND owner) {
    if (owner == QVMSGBOX_NOOWNER) return nullptr;
    if (owner) return owner;
    return application.owner ? GetLastActivePopup(application.owner) : nullptr;
}

/// Formats only texts that can hold something to replace.
std::string Format(LPCSTR format, va_list arguments) {
    if (!format) return {};
    if (!std::strpbrk(format, "%$")) return format;
    char text[QVPRINTF_ROOM * 4];
    FormatTextV(text, sizeof text, format, arguments);
    return text;
}

/// A string resource, or the compiled-in text.
std::string TextOfId(HQVLANG lang, UINT id) {
    std::string text;
    if (LoadStringResource(lang, id, &text) && !text.empty()) return text;
    LPCSTR compiledIn = QvGetString2(lang, id);
    return compiledIn ? compiledIn : "";
}

LONG AskHook(HWND owner, LPCSTR text, LPCSTR caption, UINT style) {
    return application.hook ? application.hook(application.hookData, owner, text, caption, style) : -1;
}

LONG ShowBox(HWND owner, LPCSTR text, LPCSTR caption, UINT type, bool (*isNeeded)()) {
    owner = ResolveOwner(owner);
    const LONG answer = AskHook(owner, text, caption, type);
    if (answer != -1) return answer;
    return MessageBox(owner, text, caption ? caption : application.caption, type, isNeeded);
}

LONG AnswerWithoutUser(void* log, HWND, LPCSTR text, LPCSTR, UINT style) {
    if (GetCurrentThreadId() != application.ownerThread) return 0;
    reinterpret_cast<QVMSGBOXLOG>(log)(text);
    return DefaultAnswer(style);
}

LONG ShowCustomBox(HWND owner, CustomBox& box) {
    std::string hookText = box.text;
    if (box.HasDetails()) hookText += "/r/n-----DETAILS START-----/r/n" + box.details + "/r/n-----DETAILS END-----";
    owner = ResolveOwner(owner);
    const LONG answer = AskHook(owner, hookText.c_str(), application.caption, box.style);
    return answer != -1 ? answer : RunCustomBox(application.instance, owner, application.caption, box);
}

LONG SetText(HWND window, const std::string& text) {
    return SetWindowText(window, text.c_str()) ? static_cast<LONG>(text.size()) : 0;
}

}  // namespace

BOOL QvMsgBoxSetAppData(HINSTANCE instance, HWND owner, LPCSTR caption) {
    application = {};
    application.ownerThread = GetCurrentThreadId();
    application.instance = instance;
    application.owner = owner;
    lstrcpyn(application.caption, caption ? caption : "", sizeof application.caption);
    return TRUE;
}

BOOL QvMsgBoxSetHook(QVMSGBOXHOOK hook, void* data) {
    if (GetCurrentThreadId() != application.ownerThread) return FALSE;
    application.hook = hook;
    application.hookData = data;
    return TRUE;
}

BOOL QvMsgBoxSetNoUIHook(QVMSGBOXLOG log) { return QvMsgBoxSetHook(AnswerWithoutUser, reinterpret_cast<void*>(log)); }

LONG QvMessageBox(HWND owner, LPCSTR text, LPCSTR caption, UINT type) {
    return ShowBox(owner, text, caption, type, nullptr);
}

LONG QvMsgBox(HWND owner, UINT type, LPCSTR format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const std::string text = Format(format, arguments);
    va_end(arguments);
    return QvMessageBox(owner, text.c_str(), nullptr, type);
}

LONG QvMsgBoxWhile(bool (*isNeeded)(), HWND owner, UINT type, LPCSTR format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const std::string text = Format(format, arguments);
    va_end(arguments);
    return ShowBox(owner, text.c_str(), nullptr, type, isNeeded);
}

LONG QvMsgBoxId(HQVLANG lang, HWND owner, UINT type, UINT id, ...) {
    va_list arguments;
    va_start(arguments, id);
    const std::string text = Format(TextOfId(lang, id).c_str(), arguments);
    va_end(arguments);
    return QvMessageBox(owner, text.c_str(), nullptr, type);
}

LONG QvMsgBox_Custom(HWND owner, UINT style, LPCSTR details, LPCSTR format, ...) {
    CustomBox box{style & ~QVMSGBOX_CHECKBOX, "", details ? details : "", "", nullptr};
    if (box.HasDetails() && !details) return 0;
    va_list arguments;
    va_start(arguments, format);
    box.text = Format(format, arguments);
    va_end(arguments);
    return ShowCustomBox(owner, box);
}

LONG QvMsgBox_CustomEx(HWND owner, UINT style, LPCSTR details, LPCSTR checkText, BOOL* checked, LPCSTR format, ...) {
    CustomBox box{style, "", details ? details : "", checkText ? checkText : "", checked};
    if ((box.HasDetails() && !details) || (box.HasCheckBox() && !checked)) return 0;
    va_list arguments;
    va_start(arguments, format);
    box.text = Format(format, arguments);
    va_end(arguments);
    return ShowCustomBox(owner, box);
}

LONG QvSetWindowText(HWND window, LPCSTR format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const std::string text = Format(format, arguments);
    va_end(arguments);
    return SetText(window, text);
}

LONG QvSetWindowTextId(HQVLANG lang, HWND window, UINT id, ...) {
    va_list arguments;
    va_start(arguments, id);
    const std::string text = Format(TextOfId(lang, id).c_str(), arguments);
    va_end(arguments);
    return SetText(window, text);
}

LONG QvSetDlgItemText(HWND dialog, int item, LPCSTR format, ...) {
    if (!format) return 0;
    va_list arguments;
    va_start(arguments, format);
    const std::string text = Format(format, arguments);
    va_end(arguments);
    return SetText(GetDlgItem(dialog, item), text);
}

LONG QvSetDlgItemTextId(HQVLANG lang, HWND dialog, int item, UINT id, ...) {
    va_list arguments;
    va_start(arguments, id);
    const std::string text = Format(TextOfId(lang, id).c_str(), arguments);
    va_end(arguments);
    return SetText(GetDlgItem(dialog, item), text);
}

LONG QvMEditPrintF(HWND edit, LPCSTR format, ...) {
    if (!format) {
        SetWindowText(edit, "");
        return 0;
    }
    const std::size_t marks = std::strspn(format, "~");  // "~" leaves the line open
    char text[QVPRINTF_ROOM];
    va_list arguments;
    va_start(arguments, format);
    const LONG length = FormatTextV(text, sizeof text, format + marks, arguments);
    va_end(arguments);
    const auto append = [edit](LPCSTR added) {
        SendMessage(edit, EM_SETSEL, static_cast<WPARAM>(-1), -1);
        SendMessage(edit, EM_REPLACESEL, FALSE, added);
    };
    append(text);
    if (marks == 0) append("\r\n");
    return length;
}
