#include <algorithm>

#include "platform/base/text.h"
#include "platform/controls/edit_window.h"
#include "platform/shell/clipboard.h"
#include "platform/window/core.h"
#include "platform/window/menu.h"
#include "platform/window/system_texts.h"

// The edit under the user's hands.

namespace {

constexpr UINT DragScrollMilliseconds = 50;

bool IsDown(int key) { return GetKeyState(key) < 0; }

void DragOn(Window& window) {
    if (const auto edit = RecordOf<Edit>(window.handle)) edit->FollowPointerOutside();
}

}  // namespace

// ---- Keyboard

/// In dialogs Return belongs to the default button, unless the edit was made to take it, or Ctrl is held.
LRESULT Edit::DialogCode(const MSG* message) const {
    const bool isReturn = message && message->wParam == VK_RETURN;
    const bool takesReturn = IsMultiline() && !IsReadOnly() && (Style() & ES_WANTRETURN || IsDown(VK_CONTROL));
    return DLGC_WANTCHARS | DLGC_WANTARROWS | DLGC_HASSETSEL | (isReturn && takesReturn ? DLGC_WANTMESSAGE : 0);
}

bool Edit::PressKey(int key) {
    const bool withShift = IsDown(VK_SHIFT), withControl = IsDown(VK_CONTROL);
    switch (key) {
        case VK_DELETE:
            if (withShift)
                Cut();
            else
                Erase(withControl ? text_.WordAfter(text_.Caret()) : text_.After(text_.Caret()));
            return true;
        case VK_INSERT:
            if (withShift) Paste();
            if (withControl) Copy();
            return true;
        default:
            break;
    }
    const bool isVertical = key == VK_UP || key == VK_DOWN || key == VK_PRIOR || key == VK_NEXT;
    if (!isVertical) columnX_.reset();
    const std::optional<std::size_t> target = TargetOfKey(key, withShift, withControl);
    if (target) MoveCaret(*target, withShift);
    return target.has_value();
}

std::optional<std::size_t> Edit::TargetOfKey(int key, bool extends, bool withControl) {
    const std::size_t caret = text_.Caret();
    const int line = lines_.LineOf(caret), page = std::max(LinesInView() - 1, 1);
    // Without Shift the first step only leaves the selection.
    const bool leaves = text_.HasSelection() && !extends && !withControl;
    switch (key) {
        case VK_LEFT:
            if (leaves) return text_.SelectionStart();
            return withControl ? text_.WordBefore(caret) : PlaceBeside(true).value_or(text_.Before(caret));
        case VK_RIGHT:
            if (leaves) return text_.SelectionEnd();
            return withControl ? text_.WordAfter(caret) : PlaceBeside(false).value_or(text_.After(caret));
        case VK_HOME:
            return withControl ? 0 : lines_[line].start;
        case VK_END:
            return withControl ? text_.Text().size() : EndOfLine(line);
        case VK_UP:
            return PlaceLinesAway(-1);
        case VK_DOWN:
            return PlaceLinesAway(1);
        case VK_PRIOR:
            return PlaceLinesAway(-page);
        case VK_NEXT:
            return PlaceLinesAway(page);
        default:
            return std::nullopt;
    }
}

/// Behind the last character of a wrapped line the caret would stand in the next one.
std::size_t Edit::EndOfLine(int line) const {
    const bool isWrapped = line + 1 < lines_.Count() && lines_[line].next == lines_[line].end;
    return isWrapped ? text_.Before(lines_[line].end) : lines_[line].end;
}

void Edit::PressCharacter(char32_t character) {
    constexpr char32_t CtrlA = 1, CtrlC = 3, CtrlV = 22, CtrlX = 24, CtrlY = 25, CtrlZ = 26, CtrlBackspace = 127;
    switch (character) {
        case CtrlA:
            SelectByMessage(0, -1);
            return;
        case CtrlC:
            Copy();
            return;
        case CtrlV:
            Paste();
            return;
        case CtrlX:
            Cut();
            return;
        case CtrlY:
            TakeBack(&EditText::Redo);
            return;
        case CtrlZ:
            TakeBack(IsDown(VK_SHIFT) ? &EditText::Redo : &EditText::Undo);
            return;
        case VK_BACK:
            Erase(text_.Before(text_.Caret()));
            return;
        case CtrlBackspace:
            Erase(text_.WordBefore(text_.Caret()));
            return;
        case '\r':
        case '\n':
            if (IsMultiline()) TypeText("\r\n");
            return;
        default:
            break;
    }
    if (character < ' ' && !(character == '\t' && IsMultiline())) return;
    char encoded[4];
    TypeText({encoded, EncodeCharacter(character, encoded)});
}

void Edit::MoveCaret(std::size_t place, bool extends) {
    text_.Select(extends ? text_.Anchor() : place, place);
    Reveal();
    Redraw();
}

// ---- Mouse

void Edit::Press(POINT point, bool extends) {
    SetFocus(window_);
    if (!HasFocus()) return;
    const std::size_t place = PlaceAt(point);
    if (IsThirdPress(place)) {
        SelectAndDrag(text_.LineAt(place));
        return;
    }
    MoveCaret(place, extends);
    BeginDrag({text_.Anchor(), text_.Anchor()});
}

void Edit::PressTwice(POINT point) {
    SelectAndDrag(text_.WordAt(CharacterAt(point)));
    pressedTwice_ = GetMessageTime();
}

/// Soon after the second one, on the same word.
bool Edit::IsThirdPress(std::size_t place) const {
    return pressedTwice_ && GetMessageTime() - *pressedTwice_ <= static_cast<LONG>(GetDoubleClickTime()) &&
           place >= pressed_.first && place <= pressed_.second;
}

/// The text stays where it is under the pointer.
void Edit::SelectAndDrag(std::pair<std::size_t, std::size_t> part) {
    text_.Select(part.first, part.second);
    PlaceCaret();
    Redraw();
    BeginDrag(part);
}

void Edit::BeginDrag(std::pair<std::size_t, std::size_t> pressed) {
    columnX_.reset();
    pressedTwice_.reset();
    pressed_ = pressed;
    SetCapture(window_);
    isDragging_ = true;
}

void Edit::EndDrag() {
    isDragging_ = false;
    StopLayerTimer(*FindWindowRecord(window_), DragOn);
}

/// What was pressed, be it a word, stays selected.
void Edit::Drag(POINT point) {
    const std::size_t place = PlaceAt(point);
    const auto [first, last] = pressed_;
    text_.Select(place < first ? last : first, place < first ? place : std::max(place, last));
    Reveal();
    Redraw();
    const RECT client = Client();
    if (PtInRect(&client, point))
        StopLayerTimer(*FindWindowRecord(window_), DragOn);
    else
        StartLayerTimer(*FindWindowRecord(window_), DragOn, DragScrollMilliseconds);
}

void Edit::FollowPointerOutside() {
    if (!isDragging_) return;
    POINT point{};
    GetCursorPos(&point);
    ScreenToClient(window_, &point);
    Drag(point);
}

void Edit::ShowMenu(POINT screen) {
    struct Row {
        SystemText text;
        bool isUsable;
        UINT message;
        LPARAM lParam;
    };
    const bool isSelected = text_.HasSelection(), canWrite = !IsReadOnly();
    const Row rows[] = {{SystemText::Undo, canWrite && text_.CanUndo(), WM_UNDO},
                        {SystemText::Cut, canWrite && isSelected, WM_CUT},
                        {SystemText::Copy, isSelected, WM_COPY},
                        {SystemText::Paste, canWrite && IsClipboardFormatAvailable(CF_TEXT), WM_PASTE},
                        {SystemText::Delete, canWrite && isSelected, WM_CLEAR},
                        {SystemText::SelectAll, !text_.Text().empty(), EM_SETSEL, -1}};
    const HMENU menu = CreatePopupMenu();
    for (const Row& row : rows) {
        if (row.text == SystemText::Cut || row.text == SystemText::SelectAll)
            AppendMenu(menu, MF_SEPARATOR, 0, nullptr);
        AppendMenu(menu, row.isUsable ? MF_ENABLED : MF_GRAYED, row.message, TextOf(row.text));
    }

    if (screen.x == -1 && screen.y == -1) {  // by keyboard
        GetCaretPos(&screen);
        screen.y += LineHeight();
        ClientToScreen(window_, &screen);
    }
    const auto chosen = static_cast<UINT>(
        TrackPopupMenu(menu, TPM_RETURNCMD | TPM_NONOTIFY | TPM_RIGHTBUTTON, screen.x, screen.y, 0, window_, nullptr));
    DestroyMenu(menu);
    for (const Row& row : rows)
        if (row.message == chosen) SendMessage(window_, row.message, 0, row.lParam);
}
