#pragma once

#include "platform/window/window.h"

// Mail and web pages, by the user's own programs.

// Pages of our web site.
constexpr UINT_PTR WEBPAGE_NEWS = 101;
constexpr UINT_PTR WEBPAGE_FAQ = 102;
constexpr UINT_PTR WEBPAGE_SUPPORT = 103;
constexpr UINT_PTR WEBPAGE_HOME = 104;
constexpr UINT_PTR WEBPAGE_ENCODER = 105;

extern "C" {
/// The mail opens for the user to complete. E_FAIL without a mail program. The file keeps its own name.
HRESULT Internet_MailFile(HWND owner, LPCSTR path, LPCSTR fileName, LPCSTR subject);
HRESULT Internet_SendMail(HWND owner, LPCSTR subject, LPCSTR recipientName, LPCSTR recipientAddress);
HRESULT Internet_SendFeedback(HWND owner, LPCSTR subject);
/// One of the pages above, or the address of a web page (a text). Results up to 32 are errors.
HINSTANCE Internet_BrowseWebPage(HWND window, UINT_PTR page);
}
