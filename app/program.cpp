#include "app/program.h"

#include "kernel/runtime/errors.h"
#include "kernel/runtime/printf.h"
#include "platform/base/locale.h"
#include "platform/base/time_units.h"
#include "platform/window/window.h"

Program program;
std::atomic<DWORD> changeWordA = 0;
std::atomic<DWORD> changeWordB = 0;

void NoteChange(DWORD wordA, DWORD wordB) {
    changeWordA |= wordA;
    changeWordB |= wordB;
    if (program.frame) PostMessage(program.frame, WM_NULL, 0, 0);
}

std::string FormatProgramText(LPCSTR format, ...) {
    char text[QVPRINTF_ROOM];
    va_list arguments;
    va_start(arguments, format);
    const LONG length = QvVPrintF(text, format, arguments);
    va_end(arguments);
    return {text, static_cast<std::size_t>(length)};  // as long as it is: the list keeps one for each file
}

std::string DateTimeText(const SYSTEMTIME& time) {
    char date[128]{}, clock[128]{};
    GetDateFormat(LOCALE_USER_DEFAULT, DATE_SHORTDATE, &time, nullptr, date, sizeof date);
    GetTimeFormat(LOCALE_USER_DEFAULT, TIME_NOSECONDS, &time, nullptr, clock, sizeof clock);
    return std::string(date) + ' ' + clock;
}

std::string LengthText(LONGLONG length) {
    const auto seconds = static_cast<DWORD>(length / UnitsPerSecond + (length % UnitsPerSecond >= UnitsPerSecond / 2));
    return FormatProgramText("%02u$:%02u$:%02u", seconds / 3600, seconds / 60 % 60, seconds % 60);
}

bool TakePendingError(HRESULT* hr) {
    const HRESULT pending = QvErrorHandler_GetLastError();
    if (FAILED(*hr) || pending == S_OK) return false;
    *hr = pending;
    return true;
}
