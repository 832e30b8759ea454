#include "kernel/controls/spread/commands.h"

#include <algorithm>
#include <array>
#include <span>

#include "kernel/controls/spread/selection.h"
#include "platform/base/memory.h"
#include "platform/controls/edit.h"
#include "platform/shell/clipboard.h"

namespace {

/// The clipboard formats that the source has for a command, in its order.
class Formats {
public:
    Formats(Spread& spread, const QVSPREADRANGE& range, UINT command)
        : count_(spread.source.GetFormats(&spread.source, &range, formats_.data(), formats_.size(), command)) {}
    auto begin() const { return formats_.begin(); }
    auto end() const { return formats_.begin() + std::min<std::size_t>(count_, formats_.size()); }
    bool IsEmpty() const { return count_ == 0; }

private:
    std::array<UINT, 10> formats_{};
    DWORD count_;
};

LRESULT Do(Spread& spread, const QVSPREADRANGE& range, UINT command, const UINT* format = nullptr,
           void* data = nullptr) {
    return spread.source.DoCommand(&spread.source, &range, format, data, command);
}

void ShowChange(Spread& spread, DWORD redraw) {
    if (!redraw) return;
    InvalidateCell(spread, spread.currentRow, spread.currentColumn, redraw);
    PostMessage(spread.window, QVSPM_NOTIFY, QVSPN_COMMANDDONE, 0);
    PostMessage(spread.window, QVSPM_NOTIFY, QVSPN_CHANGED, 0);
}

class OpenedClipboard {
public:
    explicit OpenedClipboard(HWND owner) : isOpen_(OpenClipboard(owner) != FALSE) {}
    ~OpenedClipboard() {
        if (isOpen_) CloseClipboard();
    }
    OpenedClipboard(const OpenedClipboard&) = delete;
    OpenedClipboard& operator=(const OpenedClipboard&) = delete;
    explicit operator bool() const { return isOpen_; }

private:
    bool isOpen_;
};

bool Paste(Spread& spread, const QVSPREADRANGE& range, const Formats& formats, DWORD& redraw) {
    for (const UINT& format : formats) {
        const HANDLE block = GetClipboardData(format);
        if (!block) continue;
        QVSPREADPASTE data{GlobalLock(block), GlobalSize(block)};
        redraw = static_cast<DWORD>(Do(spread, range, WM_PASTE, &format, &data));
        GlobalUnlock(block);
        PostMessage(spread.window, QVSPM_NOTIFY, QVSPN_COMMANDDONE, 0);
        return true;
    }
    return false;
}

/// The source puts its best format first, so the clipboard gets it last.
bool Copy(Spread& spread, const QVSPREADRANGE& range, const Formats& formats, UINT command) {
    bool isEmptied = false, isCopied = false;
    for (auto format = formats.end(); format != formats.begin();) {
        --format;
        const auto block = reinterpret_cast<HGLOBAL>(Do(spread, range, command, &*format));
        if (!block) continue;
        if (!isEmptied) isEmptied = EmptyClipboard() != FALSE;
        if (SetClipboardData(*format, block))
            isCopied = true;
        else
            GlobalFree(block);
    }
    return isCopied;
}

}  // namespace

BOOL OnClipboardCommand(Spread& spread, UINT command) {
    const QVSPREADRANGE range = CurrentRange(spread);
    const Formats formats(spread, range, command);
    if (formats.IsEmpty()) return FALSE;
    DWORD redraw = 0;
    bool isDone = false;
    {
        const OpenedClipboard clipboard(spread.window);
        if (!clipboard) return FALSE;
        isDone = command == WM_PASTE ? Paste(spread, range, formats, redraw) : Copy(spread, range, formats, command);
        if (isDone && command == WM_CUT) redraw = static_cast<DWORD>(Do(spread, range, WM_CLEAR, &*formats.begin()));
    }
    ShowChange(spread, redraw);
    return isDone;
}

void OnEditingCommand(Spread& spread, UINT command) {
    const auto redraw = static_cast<DWORD>(Do(spread, CurrentRange(spread), command));
    if (command == WM_DESTROYCLIPBOARD)
        InvalidateCell(spread, spread.currentRow, spread.currentColumn, redraw);
    else
        ShowChange(spread, redraw);
}

DWORD AvailableCommands(Spread& spread) {
    DWORD commands = 0;
    if (spread.state == SpreadState::Editing) {
        DWORD start = 0, end = 0;
        SendMessage(spread.edit, EM_GETSEL, reinterpret_cast<WPARAM>(&start), &end);
        if (SendMessage(spread.edit, EM_CANUNDO, 0, 0)) commands |= QVSPCOMMAND_UNDO;
        if (start != end) commands |= QVSPCOMMAND_COPY | QVSPCOMMAND_CLEAR;
        if (IsClipboardFormatAvailable(CF_TEXT)) commands |= QVSPCOMMAND_PASTE;
        return commands;
    }
    static constexpr struct {
        UINT command;
        DWORD bit;
    } Asked[] = {{WM_UNDO, QVSPCOMMAND_UNDO},
                 {WM_CLEAR, QVSPCOMMAND_CLEAR},
                 {WM_COPY, QVSPCOMMAND_COPY},
                 {WM_CUT, QVSPCOMMAND_CUT}};
    const QVSPREADRANGE range = CurrentRange(spread);
    for (const auto& [command, bit] : Asked)
        if (!Formats(spread, range, command).IsEmpty()) commands |= bit;
    const Formats pasted(spread, range, WM_PASTE);
    if (std::any_of(pasted.begin(), pasted.end(), IsClipboardFormatAvailable)) commands |= QVSPCOMMAND_PASTE;
    return commands;
}

BOOL CanUndo(Spread& spread) {
    if (spread.state == SpreadState::Editing) return SendMessage(spread.edit, EM_CANUNDO, 0, 0) != 0;
    if (spread.state != SpreadState::Idle) return FALSE;
    const QVSPREADRANGE range = CurrentRange(spread);
    return spread.source.GetFormats(&spread.source, &range, nullptr, 0, WM_UNDO) != 0;
}

LRESULT Undo(Spread& spread) {
    if (spread.state == SpreadState::Editing) return SendMessage(spread.edit, EM_UNDO, 0, 0);
    const LRESULT redraw = Do(spread, CurrentRange(spread), WM_UNDO);
    InvalidateCell(spread, spread.currentRow, spread.currentColumn, static_cast<DWORD>(redraw));
    return redraw;
}

void OnContextMenu(Spread& spread) {
    const RECT cells = CellsArea(spread.geometry);
    const auto cell = CellRect(spread.geometry, spread.currentRow, spread.currentColumn);
    RECT place{};
    if (!cell || !IntersectRect(&place, &*cell, &cells)) place = cells;
    QVSPREADNMHDR record{{}, spread.currentRow, spread.currentColumn, place.left + 3, place.top + 3};
    Notify(spread, &record.header, QVSPN_CONTEXTMENU);
}
