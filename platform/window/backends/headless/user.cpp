#include <sys/stat.h>

#include <algorithm>
#include <utility>

#include "platform/base/clock.h"
#include "platform/base/text.h"
#include "platform/screen/pixels.h"
#include "platform/window/backends/headless/headless_backend.h"
#include "platform/window/core.h"
#include "platform/window/headless.h"
#include "platform/window/top_level.h"

namespace {

using Kind = DesktopEvent::Kind;

HeadlessBackend* desktop = nullptr;
DWORD userTime = 0;

constexpr DWORD PauseBetweenClicks = 1000;
constexpr DWORD PauseInDoubleClick = 100;

/// For what has no key of its own on the keyboard that this user has.
constexpr int NoKey = 0xE7;

void Do(std::function<std::optional<DesktopEvent>()> makeEvent) { desktop->Add({.makeEvent = std::move(makeEvent)}); }

void Do(DesktopEvent event) {
    Do([event] { return event; });
}

void PressAfter(DWORD pause, int button, bool isByFinger = false) {
    Do([=] {
        userTime += pause;
        return DesktopEvent{.kind = Kind::ButtonDown,
                            .time = userTime,
                            .point = desktop->PointerPosition(),
                            .button = button,
                            .isByFinger = isByFinger};
    });
}

/// What a key types with the modifiers that are held.
std::string TextOfKey(int key) {
    const auto isHeld = [](int modifier) { return desktop->IsKeyDownNow(modifier); };
    if (isHeld(VK_CONTROL) || isHeld(VK_MENU)) return {};
    if (key >= 'A' && key <= 'Z') return {static_cast<char>(isHeld(VK_SHIFT) ? key : key - 'A' + 'a')};
    if ((key >= '0' && key <= '9' && !isHeld(VK_SHIFT)) || key == VK_SPACE) return {static_cast<char>(key)};
    if (key >= VK_NUMPAD0 && key <= VK_NUMPAD9) return {static_cast<char>(key - VK_NUMPAD0 + '0')};
    return {};
}

int KeyOfCharacter(char32_t character) {
    if ((character >= 'a' && character <= 'z') || (character >= 'A' && character <= 'Z'))
        return static_cast<int>(character & ~0x20u);
    if ((character >= '0' && character <= '9') || character == ' ') return static_cast<int>(character);
    switch (character) {
        case '.':
            return VK_OEM_PERIOD;
        case ',':
            return VK_OEM_COMMA;
        case '-':
            return VK_OEM_MINUS;
        default:
            return NoKey;
    }
}

Window* FindShown(HWND window) {
    Window* record = FindWindowRecord(window);
    return record && TopLevelOf(*record).surface ? record : nullptr;
}

HeadlessWindow& NativeOf(HWND window) { return static_cast<HeadlessWindow&>(*FindWindowRecord(window)->native); }

DesktopEvent PlacedAt(HWND window, const RECT& client) {
    NativeOf(window).normalPlace.reset();
    NativeOf(window).place = client;
    return {.kind = Kind::Placed, .window = window, .client = client};
}

}  // namespace

namespace user {

void StartHeadless(bool hasUser, int screenWidth, int screenHeight) {
    FreezeClock({.wYear = 2026, .wMonth = 12, .wDay = 22, .wHour = 18, .wMinute = 40});
    auto backend = std::make_unique<HeadlessBackend>(hasUser, SIZE{screenWidth, screenHeight});
    desktop = backend.get();
    UseBackend(std::move(backend));
}

void MoveTo(POINT screen) { Do({.kind = Kind::PointerMove, .point = screen}); }

void MoveTo(HWND window, int x, int y) {
    Do([=]() -> std::optional<DesktopEvent> {
        POINT point{x, y};
        if (!ClientToScreen(window, &point)) return std::nullopt;
        return DesktopEvent{.kind = Kind::PointerMove, .point = point};
    });
}

void Press(int button) { PressAfter(PauseBetweenClicks, button); }

void Release(int button) {
    Do([=] {
        return DesktopEvent{
            .kind = Kind::ButtonUp, .time = userTime, .point = desktop->PointerPosition(), .button = button};
    });
}

void Click(HWND window, int x, int y) {
    MoveTo(window, x, y);
    Press();
    Release();
}

void DoubleClick(HWND window, int x, int y) {
    Click(window, x, y);
    PressAfter(PauseInDoubleClick, VK_LBUTTON);
    Release();
}

void Tap(HWND window, int x, int y) {
    MoveTo(window, x, y);
    PressAfter(PauseInDoubleClick, VK_LBUTTON, true);
    Release();
}

void RightClick(HWND window, int x, int y) {
    MoveTo(window, x, y);
    Press(VK_RBUTTON);
    Release(VK_RBUTTON);
}

void Drag(HWND window, POINT from, POINT to) {
    MoveTo(window, from.x, from.y);
    Press();
    MoveTo(window, (from.x + to.x) / 2, (from.y + to.y) / 2);
    MoveTo(window, to.x, to.y);
    Release();
}

void Wheel(int notches, bool isSideways) {
    Do([=] {
        return DesktopEvent{.kind = Kind::Wheel,
                            .point = desktop->PointerPosition(),
                            .wheel = notches * WHEEL_DELTA,
                            .isSideways = isSideways};
    });
}

void KeyDown(int key) {
    Do([=] {
        return DesktopEvent{
            .kind = Kind::KeyDown, .key = key, .repeated = desktop->IsKeyDownNow(key), .text = TextOfKey(key)};
    });
}

void KeyUp(int key) { Do({.kind = Kind::KeyUp, .key = key}); }

void Key(int key, std::vector<int> held) {
    for (int modifier : held) KeyDown(modifier);
    KeyDown(key);
    KeyUp(key);
    std::ranges::reverse(held);
    for (int modifier : held) KeyUp(modifier);
}

void Type(const std::string& text) {
    for (const char* next = text.c_str(); *next;) {
        int length = 0;
        const int key = KeyOfCharacter(DecodeCharacter(next, &length));
        Do({.kind = Kind::KeyDown, .key = key, .text = std::string(next, static_cast<std::size_t>(length))});
        KeyUp(key);
        next += length;
    }
}

void DropFiles(HWND window, int x, int y, const std::vector<std::string>& nativePaths) {
    Do([=]() -> std::optional<DesktopEvent> {
        POINT point{x, y};
        if (!ClientToScreen(window, &point)) return std::nullopt;
        return DesktopEvent{.kind = Kind::FilesDropped, .point = point, .files = nativePaths};
    });
}

void HoldPointerElsewhere(HWND window, int x, int y) {
    Then([=] {
        POINT point{x, y};
        if (ClientToScreen(window, &point)) desktop->HoldPointerElsewhere(point);
    });
}

void MinimiseWindow(HWND window) { Do({.kind = Kind::Minimised, .window = window}); }
void CloseWindow(HWND window) { Do({.kind = Kind::CloseRequested, .window = window}); }

void BringBackWindow(HWND window) {
    Do([=] {
        const HeadlessWindow& native = NativeOf(window);
        return DesktopEvent{
            .kind = native.normalPlace ? Kind::Maximised : Kind::Placed, .window = window, .client = native.place};
    });
}

void UnmaximiseWindow(HWND window) {
    Do([=] {  // by then it has the place that the desktop finds, below a title bar of any height
        constexpr int TitleBar = 30;
        NativeOf(window).place = desktop->Monitors().front().work;
        NativeOf(window).place.top += TitleBar;
        return DesktopEvent{.kind = Kind::Maximised, .window = window, .client = NativeOf(window).place};
    });
    Do([=] {
        const HeadlessWindow& native = NativeOf(window);
        return PlacedAt(window, native.normalPlace.value_or(native.place));
    });
}

void PlaceWindow(HWND window, const RECT& client) {
    Do([=] { return PlacedAt(window, client); });
}

void CopyElsewhere(const std::string& text) {
    Then([text] { desktop->CopyElsewhere(text); });
}

void LeaveProgram() { Do({.kind = Kind::Deactivated}); }

void ReturnTo(HWND window) { Do({.kind = Kind::Activated, .window = window}); }

void Wait(unsigned milliseconds) {
    constexpr unsigned Step = 10;  // so that each timer gets all its ticks
    for (unsigned passed = 0; passed < milliseconds; passed += Step)
        Then([step = std::min(milliseconds - passed, Step)] {
            userTime += step;
            AdvanceClock(step);
        });
}

void Then(std::function<void()> look) { desktop->Add({.look = std::move(look)}); }

void ServeMessages() {
    MSG message;
    do {
        while (PeekMessage(&message, nullptr, 0, 0, PM_REMOVE)) {
            if (message.message == WM_QUIT) {
                PostQuitMessage(static_cast<int>(message.wParam));
                return;
            }
            TranslateMessage(&message);
            DispatchMessage(&message);
        }
    } while (desktop->ActWhenIdle());
}

void PassTime(unsigned milliseconds) {
    Wait(milliseconds);
    ServeMessages();
}

HWND FrontWindow() { return desktop->Front(); }

std::uint32_t PixelAt(HWND window, int x, int y) {
    const Window* record = FindShown(window);
    if (!record) return 0;
    Surface& surface = *TopLevelOf(*record).surface;
    POINT point{x, y};
    ClientToScreen(window, &point);
    const RECT area = SurfaceArea(TopLevelOf(*record));
    point = {point.x - area.left, point.y - area.top};
    if (point.x < 0 || point.y < 0 || point.x >= surface.Width() || point.y >= surface.Height()) return 0;
    return surface.Row(point.y)[point.x];
}

void SavePicture(HWND window, const std::string& name) {
    const Window* record = FindShown(window);
    if (!record) return;
    Surface& source = *TopLevelOf(*record).surface;
    const RECT area = SurfaceArea(TopLevelOf(*record));
    const RECT frame =
        Common(Moved(FrameOnScreen(*record), -area.left, -area.top), {0, 0, source.Width(), source.Height()});
    if (IsEmpty(frame)) return;
    Surface picture(frame.right - frame.left, frame.bottom - frame.top);
    for (int y = frame.top; y < frame.bottom; ++y)
        std::copy(source.Row(y) + frame.left, source.Row(y) + frame.right, picture.Row(y - frame.top));
    mkdir("pictures", 0777);
    WriteSurfacePng(picture, ("pictures/" + name + ".png").c_str());
}

std::vector<std::string> LoggedBoxes() { return LoggedBoxTexts(); }

}  // namespace user
