#include "platform/shell/clipboard.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "platform/base/memory.h"
#include "platform/window/backend.h"
#include "platform/window/core.h"

namespace {

struct Clipboard {
    HWND opener = nullptr;
    bool isOpen = false;
    bool isChanged = false;  ///< since it was opened
    HWND owner = nullptr;
    std::map<UINT, UniqueGlobal<>> blocks;
    std::string text;            ///< what the desktop has got from us
    UniqueGlobal<> foreignText;  ///< what it gave us
};

Clipboard clipboard;

std::string ToDesktop(HANDLE block) {
    const auto* const start = static_cast<const char*>(block);
    std::string text(start, strnlen(start, GlobalSize(block)));
    std::erase(text, '\r');
    return text;
}

/// With the line ends of the program.
UniqueGlobal<> NewTextBlock(std::string_view text) {
    std::string lines;
    for (char character : text) {
        if (character == '\r') continue;
        if (character == '\n') lines += '\r';
        lines += character;
    }
    UniqueGlobal<> block(GlobalAlloc(GMEM_MOVEABLE, lines.size() + 1));
    if (block) std::memcpy(block.get(), lines.c_str(), lines.size() + 1);
    return block;
}

/// Whether nobody else has copied anything since. Some desktops report our own copies as news.
bool IsOurs() {
    return clipboard.isChanged || Backend().IsClipboardOurs() ||
           (!clipboard.text.empty() && Backend().ClipboardText() == clipboard.text);
}

}  // namespace

BOOL OpenClipboard(HWND window) {
    return OnWindowThread([&] {
        if (clipboard.isOpen && clipboard.opener != window && IsWindow(clipboard.opener)) return FALSE;
        clipboard.opener = window;
        clipboard.isOpen = true;
        return TRUE;
    });
}

BOOL CloseClipboard() {
    return OnWindowThread([] {
        if (!clipboard.isOpen) return FALSE;
        clipboard.isOpen = false;
        if (!clipboard.isChanged) return TRUE;
        const auto text = clipboard.blocks.find(CF_TEXT);
        clipboard.text = text == clipboard.blocks.end() ? std::string() : ToDesktop(text->second.get());
        Backend().SetClipboardText(clipboard.text);
        clipboard.isChanged = false;
        return TRUE;
    });
}

BOOL EmptyClipboard() {
    return OnWindowThread([] {
        if (!clipboard.isOpen) return FALSE;
        if (IsWindow(clipboard.owner)) SendMessage(clipboard.owner, WM_DESTROYCLIPBOARD, 0, 0);
        clipboard.owner = clipboard.opener;
        clipboard.blocks.clear();
        clipboard.isChanged = true;
        return TRUE;
    });
}

HANDLE SetClipboardData(UINT format, HANDLE block) {
    return OnWindowThread([&]() -> HANDLE {
        // Only who has emptied it may fill it: else two programs' data would mix.
        if (!clipboard.isOpen || !clipboard.isChanged || !block || GlobalSize(block) == 0) return nullptr;
        clipboard.blocks[format] = UniqueGlobal<>(block);
        return block;
    });
}

HANDLE GetClipboardData(UINT format) {
    return OnWindowThread([&]() -> HANDLE {
        if (!clipboard.isOpen) return nullptr;
        if (IsOurs()) {
            const auto found = clipboard.blocks.find(format);
            return found == clipboard.blocks.end() ? nullptr : found->second.get();
        }
        if (format != CF_TEXT) return nullptr;
        const std::string text = Backend().ClipboardText();
        clipboard.foreignText = text.empty() ? nullptr : NewTextBlock(text);
        return clipboard.foreignText.get();
    });
}

BOOL IsClipboardFormatAvailable(UINT format) {
    return OnWindowThread([&]() -> BOOL {
        if (IsOurs()) return clipboard.blocks.count(format) != 0;
        return format == CF_TEXT && !Backend().ClipboardText().empty();
    });
}

BOOL CopyTextToClipboard(HWND window, std::string_view text) {
    return OnWindowThread([&]() -> BOOL {
        if (!OpenClipboard(window)) return FALSE;
        EmptyClipboard();
        UniqueGlobal<> block = NewTextBlock(text);
        const BOOL isSet = block && SetClipboardData(CF_TEXT, block.get());
        if (isSet) block.release();
        CloseClipboard();
        return isSet;
    });
}
