#include "plugins/windowsmedia/licence_page.h"

#include <cstdio>
#include <mutex>
#include <set>

#include "platform/base/file.h"
#include "platform/base/sync.h"
#include "platform/shell/open_document.h"
#include "platform/window/window.h"

namespace {

bool IsWebAddress(const std::string& address) {
    return address.starts_with("http://") || address.starts_with("https://");
}

std::string Escaped(const std::string& text, std::string_view characters) {
    std::string escaped;
    for (const char c : text) {
        char code[8];
        std::snprintf(code, sizeof code, "%%%02x", static_cast<unsigned char>(c));
        escaped += characters.find(c) == std::string_view::npos ? std::string(1, c) : std::string(code);
    }
    return escaped;
}

}  // namespace

std::string LicencePageAddress(const std::string& address, const std::string& path) {
    const std::string file = path.find("://") == std::string::npos ? "file://" + ReadablePath(path) : path;
    return Escaped(address, "\"") + "&filename=" + Escaped(file, "\" #$%&\\+,;=@[]^{}") + "&embedded=false";
}

void ShowLicencePage(const std::string& address, const std::string& path) {
    static Lock lock;
    static std::set<std::string> shown;
    if (!IsWebAddress(address) || !HasDesktop()) return;
    {
        std::lock_guard guard(lock);
        if (!shown.insert(address).second) return;
    }
    ShellExecute(nullptr, "open", LicencePageAddress(address, path).c_str(), nullptr, nullptr, SW_SHOWNORMAL);
}
