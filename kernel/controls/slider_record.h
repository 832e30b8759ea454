#pragma once

#include <array>
#include <optional>

#include "kernel/controls/focus_caret.h"
#include "kernel/controls/slider.h"
#include "kernel/controls/slider_scale.h"
#include "platform/controls/control_record.h"

// What Fader, Spinner and Trackbar are made of: mouse, keys and wheel that move values along a line.

// Styles of all three.
constexpr DWORD QVSLS_VERTICAL = 0x0001;
constexpr DWORD QVSLS_NOCLICKFOCUS = 0x0008;  ///< not of the Spinner
constexpr DWORD QVSLS_TAPER = 0x0080;

/// What both forms are made from.
struct SliderSetup {
    DWORD style = 0;
    RECT area{};
    HWND window = nullptr;  ///< the slider's own, or its host's
    HWND owner = nullptr;   ///< who is told, where that isn't the parent
    int id = 0;
    void* userData = nullptr;
    bool isWindowless = false;

    static SliderSetup Of(HWND window, const CREATESTRUCT& create);
};

/// Parts that can be held are the scroll codes of what they do: SB_LINEUP to SB_PAGEDOWN, and SB_THUMBTRACK.
constexpr int NoSliderPart = -1;
constexpr UINT_PTR SliderTimer = 42;  ///< of a window, or of the host

/// Pictures for the thumb, in place of the usual look. They stay their owner's.
struct SliderThumb {
    HBITMAP image = nullptr;
    HBITMAP mask = nullptr;
    SIZE size{};

    static SliderThumb Of(HBITMAP image, HBITMAP mask);
    /// The thumbs of a pair lie side by side in one picture.
    void Draw(HDC dc, const RECT& place, POINT from = {}) const;
};

/// A pointer that moves less than this after a pause wants to be precise. It stays so more easily than it begins.
struct SliderCreep {
    LONG reach;
    DWORD pause;

    static constexpr SliderCreep Begins() { return {6, 30}; }
    static constexpr SliderCreep Stays() { return {8, 10}; }
    bool Reaches(POINT from, POINT to) const {
        const RECT area{from.x - reach, from.y - reach, from.x + reach, from.y + reach};
        return PtInRect(&area, to) != FALSE;
    }
};

class Slider {
public:
    virtual ~Slider() = default;
    Slider(const Slider&) = delete;
    Slider& operator=(const Slider&) = delete;

    /// Nothing: what every window does with the message.
    virtual std::optional<LRESULT> Handle(UINT message, WPARAM wParam, LPARAM lParam);
    virtual LRESULT DialogCode() const;
    void Move(const RECT& area);
    virtual void Draw(HDC dc) const = 0;
    void DrawWithGround(HDC dc) const;
    void PlaceCaret();
    void EndCaret() { caret_.End(); }

    bool IsHeld() const { return part_ != NoSliderPart && IsWindow(window_); }
    int SetId(int id) { return id_ = id; }
    /// Carries out a scroll code. The position then.
    LONG StepTo(int code, LONG line, LONG page);

protected:
    /// `notices`: the style that asks for WM_COMMAND.
    Slider(const SliderSetup& setup, DWORD notices);
    // What each kind has of its own.
    virtual void LayOut() = 0;
    virtual int HitTest(POINT point) const = 0;
    virtual RECT GripOf(std::size_t thumb) const = 0;  ///< what is dragged
    virtual SliderLine Line() const = 0;               ///< what it is dragged along
    virtual SliderStepping Stepping() const = 0;
    virtual int CodeOfArrow(WPARAM key) const = 0;
    virtual void CallScrollProcedure(int code) = 0;

    // Where most do the same.
    virtual SliderScale::Curve Curve() const;
    virtual LRESULT HandlePrivate(UINT message, WPARAM wParam, LPARAM lParam);
    virtual LONG SetPosition(LONG value, bool paints);
    virtual void Redraw() const;
    virtual bool IsValuePerPixel() const;
    virtual bool IsSlow(POINT pointer, DWORD elapsed, DWORD pause) const;
    virtual void ChooseThumb(POINT) {}
    virtual void AcceptPress();
    virtual void PressBeside() {}
    virtual void TellStart();  ///< the value that a press began with, or came back to
    virtual void FinishPress() {}
    virtual void Cancel();
    virtual void GoHome();
    virtual void Step(int code) { Tell(code); }
    virtual void BeginKey(LPARAM) {}
    virtual void TakeOtherKey(WPARAM key, LPARAM data);
    virtual void OnWheel(WPARAM wParam, LPARAM lParam);

    /// False when that has ended the window.
    bool Tell(int code);
    void TellOwner(WORD code) const;
    LRESULT TellOwner(NMHDR* record, int code) const;
    /// To the owner as scroll bars do it.
    LRESULT SendScroll(int code, LONG value) const;
    HWND Target() const { return owner_ ? owner_ : GetParent(window_); }

    void UpdateRange(bool paints);
    bool IsDragged() const { return part_ == SB_THUMBTRACK; }
    bool ShowsPressed(int part) const { return part_ == part && isOverPart_; }
    bool IsSelected(std::size_t thumb) const { return (selection_ >> thumb & 1) != 0; }
    bool IsVertical() const { return (style_ & QVSLS_VERTICAL) != 0; }
    LONG Along(POINT point) const { return IsVertical() ? point.y : point.x; }
    RECT Grip() const { return GripOf(active_); }
    void DrawFocus(HDC dc) const;
    LONG Active() const { return values_[active_]; }
    LONG ActiveAtPress() const { return press_.values[active_]; }
    void SetSelected(LONG value);
    void OnKeyDown(WPARAM key, LPARAM data);
    void EndPress();
    void RestorePress();

    DWORD style_;
    const DWORD notices_;
    HWND window_;
    HWND owner_;
    int id_;
    void* userData_;
    const bool isWindowless_;
    bool isDisabled_;
    bool hasFocus_ = false;
    RECT area_;

    SliderScale scale_;
    LONG home_ = 50;
    // One thumb, or a pair that moves alone or together.
    std::array<LONG, 2> values_{50, 50};
    DWORD selection_ = 1;
    std::size_t active_ = 0;
    LONG_PTR ownersValue_ = GetSysColor(COLOR_BTNFACE);

private:
    struct Press {
        std::array<LONG, 2> values{};
        LONG grab = 0;  ///< from the pointer to the pixel of the value
        POINT last{};
        DWORD lastTime = 0;
        bool isFine = false;
        std::optional<LONG> told;
    };

    void TakeFocus();
    void LoseFocus();
    void BeginPress(POINT point);
    void Grab(POINT point);
    void Release();
    void OnMouseMove(POINT pointer, WPARAM keys);
    void Drag(POINT pointer, WPARAM keys);
    void HoldPointer(POINT pointer, LONG value);
    void DragTo(LONG value);
    void ShowWhetherOver(POINT pointer);
    void Repeat();
    std::optional<int> CodeOfKey(WPARAM key) const;

    int part_ = NoSliderPart;
    bool isOverPart_ = false;
    bool isMovingPointer_ = false;
    Press press_;
    FocusCaret caret_;
};

/// The form with a window of its own.
template <typename Instance>
class SliderWindow {
public:
    explicit SliderWindow(HWND window) : window_(window) {}

    LRESULT Handle(UINT message, WPARAM wParam, LPARAM lParam) {
        if (message == WM_CREATE) {
            instance_.emplace(SliderSetup::Of(window_, *reinterpret_cast<const CREATESTRUCT*>(lParam)));
            return 0;
        }
        if (!instance_) return DefWindowProc(window_, message, wParam, lParam);
        switch (message) {
            case WM_SIZE: {
                RECT client{};
                GetClientRect(window_, &client);
                instance_->Move(client);
                return 0;
            }
            case WM_PAINT: {
                PAINTSTRUCT paint;
                instance_->DrawWithGround(BeginPaint(window_, &paint));
                instance_->PlaceCaret();
                EndPaint(window_, &paint);
                return 0;
            }
            case WM_ERASEBKGND:
                return 0;
            case WM_GETDLGCODE:
                return instance_->DialogCode();
            default:
                break;
        }
        const std::optional<LRESULT> answer = instance_->Handle(message, wParam, lParam);
        return answer ? *answer : DefWindowProc(window_, message, wParam, lParam);
    }

    /// None before WM_CREATE.
    Instance* Get() { return instance_ ? &*instance_ : nullptr; }

private:
    const HWND window_;
    std::optional<Instance> instance_;
};

inline int SliderWheelDelta(WPARAM wParam) { return static_cast<short>(HIWORD(wParam)); }

/// The same from outside, for an owner's answer to a scroll message.
LONG StepSliderWindow(HWND slider, int code, LONG line, LONG page, SliderStepping stepping);

/// A message to the form that has no window.
template <typename Instance>
LRESULT HandleWindowless(Instance* instance, UINT message, WPARAM wParam, LPARAM lParam) {
    if (!instance) return 0;
    if (message != WM_ERASEBKGND) return instance->Handle(message, wParam, lParam).value_or(0);
    instance->DrawWithGround(reinterpret_cast<HDC>(wParam));
    return 0;
}
