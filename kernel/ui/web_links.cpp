#include "kernel/ui/web_links.h"

#include <string_view>

#include "kernel/runtime/registry.h"
#include "kernel/ui/ui_cursors.h"
#include "platform/base/text.h"
#include "platform/shell/open_document.h"

namespace {

constexpr int LongestText = 254;

std::string Limited(LPCSTR text) {
    char limited[LongestText + 1]{};
    lstrcpyn(limited, text ? text : "", sizeof limited);
    return limited;
}

HRESULT Compose(const std::string& recipient, LPCSTR subject, const std::string& attachment) {
    const HCURSOR cursor = SetCursor(QvGetUICursor(IDC_WAIT));
    const bool isOpen = ComposeMail(recipient, Limited(subject), attachment);
    SetCursor(cursor);
    return isOpen ? S_OK : E_FAIL;
}

/// An address on our site; empty while nobody has told where that is.
std::string OwnPage(UINT_PTR page) {
    constexpr const char* Queries[] = {"Place=News", "Place=FAQ", "Place=Support", "Place=Home", "Product=Pellward"};
    std::string site = SharedInformation(SHARED_WEBSITE);
    if (site.empty()) return {};
    if (!site.ends_with('/')) site += '/';
    return site + "info.asp?" + Queries[page - WEBPAGE_NEWS];
}

/// The shell would open files and programs as well.
bool IsAddress(std::string_view text) {
    return text.starts_with("http://") || text.starts_with("https://") || text.starts_with("mailto:");
}

}  // namespace

HRESULT Internet_MailFile(HWND, LPCSTR path, LPCSTR, LPCSTR subject) {
    return path && *path ? Compose("", subject, path) : E_FAIL;
}

HRESULT Internet_SendMail(HWND, LPCSTR subject, LPCSTR, LPCSTR recipientAddress) {
    constexpr std::string_view Prefix = "SMTP:";
    std::string address = Limited(recipientAddress);
    if (address.starts_with(Prefix)) address.erase(0, Prefix.size());
    return address.empty() ? E_FAIL : Compose(address, subject, "");
}

HRESULT Internet_SendFeedback(HWND owner, LPCSTR subject) {
    const std::string address = SharedInformation(SHARED_FEEDBACKADDRESS);
    return Internet_SendMail(owner, subject, address.c_str(), address.c_str());
}

HINSTANCE Internet_BrowseWebPage(HWND, UINT_PTR page) {
    std::string address;
    if (page >= WEBPAGE_NEWS && page <= WEBPAGE_ENCODER)
        address = OwnPage(page);
    else if (!IS_INTRESOURCE(reinterpret_cast<LPCSTR>(page)))
        address = reinterpret_cast<LPCSTR>(page);
    if (!IsAddress(address)) return reinterpret_cast<HINSTANCE>(SE_ERR_NOASSOC);
    return ShellExecute(nullptr, "open", address.c_str(), nullptr, nullptr, SW_HIDE);
}
