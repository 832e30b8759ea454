#include "platform/shell/open_document.h"

#include <gio/gio.h>

#include <cctype>
#include <cstdlib>
#include <cstring>
#include <string>
#include <string_view>

#include "platform/base/file.h"
#include "platform/base/module.h"
#include "platform/base/thread.h"
#include "platform/base/wait.h"
#include "platform/window/backend.h"
#include "platform/window/core.h"

namespace {

constexpr INT_PTR Started = 33;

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
    return Result(code == 0 ? Started : SE_ERR_NOASSOC);
}

bool IsDesktop(const char* name) {
    const char* const desktop = std::getenv("XDG_CURRENT_DESKTOP");
    return desktop && std::strstr(desktop, name);
}

/// What KDE shows in a window that is open already, and on Wayland leaves behind ours: folders and pages.
const char* TypeInOpenWindow(const std::string& document) {
    if (!IsDesktop("KDE") || !std::getenv("WAYLAND_DISPLAY")) return nullptr;
    const DWORD attributes = GetFileAttributes(document.c_str());
    if (attributes != INVALID_FILE_ATTRIBUTES && (attributes & FILE_ATTRIBUTE_DIRECTORY)) return "inode/directory";
    return document.starts_with("http") || document.ends_with(".html") ? "text/html" : nullptr;
}

/// Only a new window comes to the front there.
constexpr char NewWindowOpener[] = R"sh(program=$(xdg-mime query default "$1")
program=${program%.desktop}
program=${program##*.}
case $program in
dolphin | firefox | firefox-esr) command -v $program >/dev/null && { $program --new-window "$0" & exit 0; } ;;
esac
exec xdg-open "$0")sh";

/// GNOME keeps a program that runs already behind our window, unless that program can say who has asked for it. The
/// desktop's own opener doesn't pass that on.
bool OpenInFront(const std::string& address) {
    if (!IsDesktop("GNOME")) return false;
    static const GType type = g_type_register_static_simple(
        G_TYPE_APP_LAUNCH_CONTEXT, "AnnouncedLaunch", sizeof(GAppLaunchContextClass),
        [](gpointer record, gpointer) {
            static_cast<GAppLaunchContextClass*>(record)->get_startup_notify_id = [](GAppLaunchContext*, GAppInfo*,
                                                                                     GList*) {
                const std::string announced = OnWindowThread([] { return Backend().AnnounceProgram(); });
                return announced.empty() ? nullptr : g_strdup(announced.c_str());
            };
        },
        sizeof(GAppLaunchContext), nullptr, GTypeFlags{});
    auto* const context = static_cast<GAppLaunchContext*>(g_object_new(type, nullptr));
    const bool isOpened = g_app_info_launch_default_for_uri(address.c_str(), context, nullptr);
    g_object_unref(context);
    return isOpened;
}

std::string AddressOf(const std::string& file) {
    char* const address = g_filename_to_uri(file.c_str(), nullptr, nullptr);
    const std::string result = address ? address : "";
    g_free(address);
    return result;
}

HINSTANCE Open(const std::string& document, const std::string& address, LPCSTR folder) {
    if (OpenInFront(address)) return Result(Started);
    if (const char* const type = TypeInOpenWindow(document))
        return Run("sh -c " + Quoted(NewWindowOpener) + ' ' + Quoted(document) + ' ' + type, folder, true);
    return Run("xdg-open " + Quoted(document), folder, true);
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
    if (IsAddress(document)) return Open(document, document, folder);

    const std::string full = FullPath(document);
    if (full.empty() || GetFileAttributes(full.c_str()) == INVALID_FILE_ATTRIBUTES) return Result(SE_ERR_FNF);
    if (full == ModulePath(nullptr)) return Run(Quoted(full) + ' ' + (parameters ? parameters : ""), folder, false);
    return Open(full, AddressOf(ToNativePath(full)), folder);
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
