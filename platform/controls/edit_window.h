#pragma once

#include <optional>

#include "platform/controls/control.h"
#include "platform/controls/edit.h"
#include "platform/controls/edit_lines.h"
#include "platform/controls/edit_text.h"
#include "platform/controls/scrolling.h"

// Internal to the edit.

class Edit : public Control {
public:
    using Control::Control;
    LRESULT Handle(UINT message, WPARAM wParam, LPARAM lParam);
    /// Scrolls and selects on while the pointer is held beside the text.
    void FollowPointerOutside();

private:
    bool IsMultiline() const { return (Style() & ES_MULTILINE) != 0; }
    bool IsReadOnly() const { return (Style() & ES_READONLY) != 0; }
    bool Wraps() const { return IsMultiline() && !(Style() & (ES_AUTOHSCROLL | WS_HSCROLL)); }

    // The text.
    void SetText(LPCSTR text);
    LRESULT Selection(DWORD* start, DWORD* end) const;
    void SelectByMessage(int start, int end);
    std::string InOwnDigits(std::string_view text) const;
    /// As much of it as the user may put in.
    std::string Admitted(std::string_view text) const;
    void TypeText(std::string_view text);
    void Erase(std::size_t place);
    bool TakeBack(bool (EditText::*step)());
    void Copy() const;
    void Cut();
    void Paste();
    /// Brings lines and picture in line with a changed text, and tells the parent.
    void Changed(std::size_t from);

    // Keyboard and mouse.
    LRESULT DialogCode(const MSG* message) const;
    bool PressKey(int key);
    void PressCharacter(char32_t character);
    std::optional<std::size_t> TargetOfKey(int key, bool extends, bool withControl);
    /// Where an arrow leads in a line that has words from right to left.
    std::optional<std::size_t> PlaceBeside(bool isLeft) const;
    std::optional<std::size_t> PlaceLinesAway(int lines);
    std::size_t EndOfLine(int line) const;
    void MoveCaret(std::size_t place, bool extends);
    void Press(POINT point, bool extends);
    void PressTwice(POINT point);
    bool IsThirdPress(std::size_t place) const;
    void SelectAndDrag(std::pair<std::size_t, std::size_t> part);
    void BeginDrag(std::pair<std::size_t, std::size_t> pressed);
    void Drag(POINT point);
    void EndDrag();
    void ShowMenu(POINT screen);
    bool Turn(int wheelDelta);

    // Place.
    RECT TextArea() const;
    int LinesInView() const;
    std::string_view Line(const EditLine& line) const;
    int LeftOf(const EditLine& line, const LineRuler& ruler) const;
    POINT CornerOf(std::size_t place, const LineRuler& ruler) const;
    std::size_t PlaceAt(POINT point) const;
    std::size_t CharacterAt(POINT point) const;
    void BreakLines(std::size_t changed);
    int HiddenWidth() const;  ///< of the line with the caret
    void ScrollTo(int firstLine, int offset);
    void Reveal();
    void ShowOwnCaret() const;
    void PlaceCaret() const;

    // Painting.
    void RedrawAll() const;  ///< with the edge
    void Paint() const;
    void PaintLine(HDC dc, const LineRuler& ruler, const EditLine& line, int y) const;
    void PaintFrame(HRGN region) const;

    EditText text_;
    EditLines lines_;
    std::size_t limit_ = SIZE_MAX;
    bool hasBar_ = false;  ///< wants one when there is something to scroll

    int firstLine_ = 0;
    int offset_ = 0;              ///< pixels that are scrolled out on the left
    std::optional<int> columnX_;  ///< where Up and Down stay over shorter lines
    bool isDragging_ = false;
    std::pair<std::size_t, std::size_t> pressed_;  ///< the place or word where the selection began
    std::optional<LONG> pressedTwice_;             ///< when
    WheelNotches wheel_;
};
