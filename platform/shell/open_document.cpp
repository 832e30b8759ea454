#include "platform/shell/open_document.h"

#include <cctype>
#include <string>
#include <string_view>

#include "platform/base/file.h"
#include "platform/base/module.h"
#include "platform/base/thread.h"
#include "platform/base/wait.h"
#include "platform/window/core.h"

namespace {

HINSTANCE Result(INT_PTR value) { return reinterpret_cast<HINSTANCE>(value); }

std::string Quoted(std::string_view argument) {
    std::string quoted = "\"";
    for (const char c : argument) quoted.append(c == '"' ? 2 : 1, c);
    return quoted + '"';
}

bool IsAddress(std::string_view document) {
    for (const std::string_view scheme : {"http://", "https://", "mailto:"})
        if (document.starts_with(scheme)) return true;
    return false;
}

bool IsOwnProgram(const std::string& document) {
    char own[MAX_PATH]{};
    return GetModuleFileName(nullptr, own, sizeof own) && document == own;
}

/// The desktop's opener ends as soon as it has found a program, or says that there is none. Some stay until that
/// program ends.
constexpr DWORD AnswerTime = 1500, PatientAnswerTime = 6000;

HINSTANCE Run(std::string commandLine, LPCSTR folder, bool isOpener) {
    STARTUPINFO startup{sizeof startup};
    PROCESS_INFORMATION process{};
    if (!CreateProcess(nullptr, commandLine.data(), nullptr, nullptr, FALSE, 0, nullptr, folder, &startup, &process))
        return Result(isOpener ? SE_ERR_NOASSOC : SE_ERR_ACCESSDENIED);
    DWORD code = 0;
    const DWORD longest = IsWindowThread() ? AnswerTime : PatientAnswerTime;  // nobody looks at other threads
    if (isOpener && WaitForSingleObject(process.hProcess, longest) == WAIT_OBJECT_0)
        GetExitCodeProcess(process.hProcess, &code);
    CloseHandle(process.hThread);
    CloseHandle(process.hProcess);
    constexpr INT_PTR Started = 33;
    return Result(code == 0 ? Started : SE_ERR_NOASSOC);
}

/// For a part of an address: everything but plain letters and digits is escaped, so that none ends the part.
std::string Escaped(std::string_view text) {
    constexpr char Digits[] = "0123456789ABCDEF";
    std::string escaped;
    for (const char c : text) {
        const auto byte = static_cast<unsigned char>(c);
        if (std::isalnum(byte) || c == '@' || c == '.' || c == '-' || c == '_')
            escaped += c;
        else
            escaped.append({'%', Digits[byte >> 4], Digits[byte & 0x0F]});
    }
    return escaped;
}

}  // namespace

HINSTANCE ShellExecute(HWND, LPCSTR verb, LPCSTR document, LPCSTR parameters, LPCSTR folder, int) {
    const std::string_view wanted = verb ? verb : "open";
    if (!document || !*document || (wanted != "open" && wanted != "explore")) return Result(SE_ERR_NOASSOC);
    if (folder && !*folder) folder = nullptr;
    if (IsAddress(document)) return Run("xdg-open " + Quoted(document), folder, true);

    char full[MAX_PATH]{};
    const DWORD length = GetFullPathName(document, sizeof full, full, nullptr);
    if (length == 0 || length >= sizeof full || GetFileAttributes(full) == INVALID_FILE_ATTRIBUTES)
        return Result(SE_ERR_FNF);
    if (IsOwnProgram(full)) return Run(Quoted(full) + ' ' + (parameters ? parameters : ""), folder, false);
    return Run("xdg-open " + Quoted(full), folder, true);
}

bool ComposeMail(const std::string& recipient, const std::string& subject, const std::string& attachment) {
    std::string commandLine = "xdg-email";
    if (!attachment.empty()) {
        const std::string file = ToNativePath(attachment);
        if (file.empty() || GetFileAttributes(attachment.c_str()) == INVALID_FILE_ATTRIBUTES) return false;
        commandLine += " --attach " + Quoted(file);
    }
    std::string address = "mailto:" + Escaped(recipient);
    if (!subject.empty()) address += "?subject=" + Escaped(subject);
    return ShellSucceeded(Run(commandLine + ' ' + Quoted(address), nullptr, true));
}
