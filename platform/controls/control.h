#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "platform/controls/control_record.h"
#include "platform/screen/image_list.h"

// What controls have in common, the standard ones and those of modules alike.

/// A device context with a font, for measuring.
class FontContext {
public:
    FontContext(HWND window, HFONT font) : window_(window), dc_(GetDC(window)), previous_(SelectObject(dc_, font)) {}
    ~FontContext() {
        SelectObject(dc_, previous_);
        ReleaseDC(window_, dc_);
    }
    FontContext(const FontContext&) = delete;
    FontContext& operator=(const FontContext&) = delete;
    operator HDC() const { return dc_; }

private:
    HWND window_;
    HDC dc_;
    HGDIOBJ previous_;
};

int TextWidth(HDC dc, std::string_view text);
int TextHeight(HDC dc);  ///< of a line

class Control {
public:
    explicit Control(HWND window) : window_(window) {}
    Control(const Control&) = delete;
    Control& operator=(const Control&) = delete;

protected:
    ~Control() = default;

    /// Fonts, enabling and texts as all controls take them; the rest as all windows do.
    LRESULT HandleByDefault(UINT message, WPARAM wParam, LPARAM lParam);
    void TellParent(UINT code) const;

    /// The parent chooses the colours: it leaves them in the device context and answers the brush behind the control.
    HBRUSH AskColours(UINT message, HDC dc) const;
    /// The same for fields. What can't be written has a ground of its own, where the parent doesn't choose one.
    HBRUSH AskFieldColours(UINT message, HDC dc, bool canWrite = true) const;
    /// What shows around rounded corners.
    void FillBehind(HDC dc, const RECT& area) const;
    /// In the control's font. Mnemonics are underlined while Alt is held.
    void DrawLabel(HDC dc, RECT place, UINT format) const;
    int LineHeight() const;

    DWORD Style() const { return static_cast<DWORD>(GetWindowLong(window_, GWL_STYLE)); }
    bool IsEnabled() const { return IsWindowEnabled(window_) != FALSE; }
    bool HasFocus() const { return GetFocus() == window_; }
    RECT Client() const;
    void Redraw() const { InvalidateRect(window_, nullptr, FALSE); }

    const HWND window_;
    HFONT font_ = static_cast<HFONT>(GetStockObject(DEFAULT_GUI_FONT));
};

std::string TextOf(HWND window);

/// WM_NOTIFY with the record that begins with `header`. Gives back what the parent answers.
LRESULT NotifyParent(HWND control, UINT code, NMHDR& header);
LRESULT NotifyParent(HWND control, UINT code);
/// A mouse message that the control has no use for, at the same place of the parent.
LRESULT PassMouseToParent(HWND control, UINT message, WPARAM wParam, LPARAM lParam);

/// What is dragged along with the pointer, on the colour of the selection: a list of one picture.
HIMAGELIST PictureForDrag(HWND control, HFONT font, SIZE size, const std::function<void(HDC dc)>& draw);
