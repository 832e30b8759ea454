#include <SDL.h>
#include <SDL_syswm.h>
#include <poll.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <optional>
#include <utility>

#include "platform/base/text.h"
#include "platform/screen/pixels.h"
#include "platform/window/backend.h"
#include "platform/window/backends/sdl/announcement.h"
#include "platform/window/backends/sdl/clipboard.h"
#include "platform/window/backends/sdl/cursors.h"
#include "platform/window/backends/sdl/file_drops.h"
#include "platform/window/backends/sdl/keyboard.h"
#include "platform/window/backends/sdl/pictures.h"
#include "platform/window/backends/sdl/pointer.h"
#include "platform/window/backends/sdl/session_manager.h"
#include "platform/window/backends/sdl/x11_screen.h"
#include "platform/window/backends/sdl/x11_window.h"
#include "platform/window/end_of_session.h"

// Real windows on a real desktop. SDL only fetches events here; the core waits by itself.

namespace {

SdlWindow& Of(NativeWindow& window) { return static_cast<SdlWindow&>(window); }

/// Who changes between two windows of ours is nowhere for a moment; only after this time he has left.
constexpr int FocusChangeMilliseconds = 40;
constexpr Uint32 FocusAnswerMilliseconds = 500;

using Kind = DesktopEvent::Kind;

/// Ends after everything that was made within it.
struct VideoSession {
    VideoSession() = default;
    ~VideoSession() { SDL_QuitSubSystem(SDL_INIT_VIDEO); }
    VideoSession(const VideoSession&) = delete;
    VideoSession& operator=(const VideoSession&) = delete;
};

/// SDL's connection to the X server, and the window's number there.
auto OnServer(SDL_Window* window) {
    SDL_SysWMinfo information{};
    SDL_VERSION(&information.version);
    SDL_GetWindowWMInfo(window, &information);
    return information.info.x11;
}

class SdlBackend : public DesktopBackend {
public:
    SdlBackend(x11::Display* display, int scale, std::unique_ptr<InputMethod> inputMethod)
        : display_(display), scale_(scale), keyboard_(std::move(inputMethod)) {
        x11::FollowMonitors(display_);
    }
    SdlBackend(const SdlBackend&) = delete;
    SdlBackend& operator=(const SdlBackend&) = delete;

    bool HasUser() const override { return true; }
    std::unique_ptr<NativeWindow> CreateNativeWindow(const NativeWindowRequest& request) override;
    void Show(NativeWindow& window, int command) override;
    void SetPlace(NativeWindow& window, const RECT& client) override;
    void ConfirmPlace(NativeWindow& window) override;
    void PreparePicture(NativeWindow& window, const Surface& surface) override {
        pictures_.Prepare(Of(window), surface);
    }
    void SetLimits(NativeWindow& window, SIZE minimum, SIZE maximum) override;
    void SetTitle(NativeWindow& window, const std::string& title) override {
        x11::SetTitle(display_, Of(window).id, TextFromOutside(title));  // it may name any file
    }
    void SetIcon(NativeWindow& window, HICON icon) override {
        if (const SurfaceHandle picture = PictureOfIcon(icon, scale_))
            SDL_SetWindowIcon(Of(window).window, picture.get());
    }
    void SetTopmost(NativeWindow& window, bool isTopmost) override {
        SDL_SetWindowAlwaysOnTop(Of(window).window, isTopmost ? SDL_TRUE : SDL_FALSE);
    }
    void SetShape(NativeWindow& window, const Region* shape) override;
    void Raise(NativeWindow& window, bool activate) override;
    void Present(NativeWindow& window, const Surface& surface, const Region& damage) override {
        if (!pictures_.Present(Of(window), surface, damage)) windowsToDraw_.push_back(Of(window).handle);
    }

    void SetPointer(HCURSOR cursor) override { cursors_.Show(cursor, scale_); }
    POINT PointerPosition() override { return pointer_.Place(); }
    bool MovePointer(POINT point) override { return pointer_.Move(point); }
    void GrabPointer(NativeWindow* window) override { pointer_.Grab(window != nullptr); }
    bool IsPointerOutside() override {
        SDL_PumpEvents();
        return !SDL_GetMouseFocus();
    }
    bool IsKeyDownNow(int key) override {
        const bool isButton = key == VK_LBUTTON || key == VK_RBUTTON || key == VK_MBUTTON;
        return isButton ? SdlPointer::IsButtonDownNow(key) : SdlKeyboard::IsDownNow(display_, key);
    }

    void SetTextPlace(const RECT& area) override { keyboard_.SetTextPlace(Scaled(area, scale_)); }
    void EndComposing() override { keyboard_.EndComposing(); }
    void AllowScreenSaver(bool allow) override { allow ? SDL_EnableScreenSaver() : SDL_DisableScreenSaver(); }
    std::vector<MonitorRecord> Monitors() override;
    int Scale() override { return scale_; }
    UINT DoubleClickTime() override { return doubleClickTime_; }
    bool ReadScreen(const RECT& area, Surface& picture) override;

    std::string AnnounceProgram() override { return AnnounceOtherProgram(); }

    std::string ClipboardText() override { return clipboard_.Text(); }
    void SetClipboardText(const std::string& text) override { clipboard_.SetText(text); }
    bool IsClipboardOurs() override { return clipboard_.IsOurs(); }

    std::vector<DesktopEvent> TakeEvents() override;
    std::optional<std::chrono::milliseconds> LongestSleep() override { return pictures_.TimeToNextReport(); }
    int EventDescriptor() override { return ConnectionNumber(display_); }

private:
    VideoSession session_;

    void Take(const SDL_Event& event, std::vector<DesktopEvent>& events);
    void TakeWindowEvent(const SDL_WindowEvent& event, std::vector<DesktopEvent>& events);
    void TakeDrop(const SDL_DropEvent& event, std::vector<DesktopEvent>& events);
    void NotePlace(const SdlWindow& window);
    void NoteState(x11::WindowId window);
    void AddPlaces(std::vector<DesktopEvent>& events);
    void AddLeaving(std::vector<DesktopEvent>& events);

    bool IsOldNews(HWND focused);
    void ShowRestored(SdlWindow& window);
    void ShowMaximised(SdlWindow& window);
    RECT PlaceOf(SDL_Window* window) const;
    static bool IsOldPlace(SdlWindow& window, const RECT& place);
    void NoteServerEvent(const SDL_SysWMmsg& message, std::vector<DesktopEvent>& events);
    RECT ToUnits(const RECT& r) const { return {r.left / scale_, r.top / scale_, r.right / scale_, r.bottom / scale_}; }
    RECT ToUnits(const SDL_Rect& r) const { return ToUnits(RECT{r.x, r.y, r.x + r.w, r.y + r.h}); }

    x11::Display* const display_;  ///< SDL's connection
    const int scale_;
    /// People with slow hands choose more than usual. What desktops begin with is a little less, and nobody's choice.
    const UINT doubleClickTime_ = std::max(DesktopBackend::DoubleClickTime(),
                                           static_cast<UINT>(std::max(0, x11::DoubleClickTime(display_).value_or(0))));
    SdlPictures pictures_{display_, scale_};
    SdlKeyboard keyboard_;
    SdlPointer pointer_{display_, scale_};
    SdlClipboard clipboard_{display_};
    FileDrops drops_;
    CursorSet cursors_;
    bool hasLostFocus_ = false;
    bool isBehind_ = false;  ///< the user has turned to another program
    HWND awaitedFocus_ = nullptr;
    Uint32 awaitedUntil_ = 0;
    std::vector<Uint32> movedWindows_;  ///< SDL's numbers: a window may end before its place is told
    std::vector<HWND> windowsToDraw_;   ///< once more, since they had another size
};

// ---- Windows

std::unique_ptr<NativeWindow> SdlBackend::CreateNativeWindow(const NativeWindowRequest& request) {
    Uint32 flags = SDL_WINDOW_HIDDEN | SDL_WINDOW_ALLOW_HIGHDPI;
    if (!request.decorated) flags |= SDL_WINDOW_BORDERLESS;
    if (request.resizable) flags |= SDL_WINDOW_RESIZABLE;
    if (request.topmost) flags |= SDL_WINDOW_ALWAYS_ON_TOP;
    if (!request.inTaskList) flags |= SDL_WINDOW_SKIP_TASKBAR;
    // Menus and tips are none of the window manager's business: it would give them the keyboard.
    SDL_SetHint(SDL_HINT_X11_FORCE_OVERRIDE_REDIRECT, request.isMenuOrTip ? "1" : "0");

    const RECT& area = request.client;
    SDL_Window* const made = SDL_CreateWindow(request.title.c_str(), area.left * scale_, area.top * scale_,
                                              std::max<int>((area.right - area.left) * scale_, 1),
                                              std::max<int>((area.bottom - area.top) * scale_, 1), flags);
    if (!made) return nullptr;
    auto window = std::make_unique<SdlWindow>(made, OnServer(made).window, request.window);
    window->isResizable = request.resizable;
    window->isMenuOrTip = request.isMenuOrTip;
    window->requestedPlaces.push_back(area);

    x11::ShareColours(display_, window->id);
    pointer_.TakeFingers(*window);
    if (request.isMenuOrTip)
        x11::AnnounceMenu(display_, window->id);
    else
        x11::PositionByClientArea(display_, window->id);
    if (request.isDialog) x11::AnnounceDialog(display_, window->id, request.resizable);
    if (request.owner) x11::SetOwner(display_, window->id, Of(*request.owner).id);
    return window;
}

void SdlBackend::Show(NativeWindow& window, int command) {
    SDL_Window* target = Of(window).window;
    switch (command) {
        case SW_HIDE:
            if (SDL_GetWindowFlags(target) & SDL_WINDOW_SHOWN) Of(window).isHidden = true;
            SDL_HideWindow(target);
            break;
        case SW_MINIMIZE:
            SDL_MinimizeWindow(target);
            break;
        case SW_MAXIMIZE:
            ShowMaximised(Of(window));
            break;
        case SW_RESTORE:
            if (std::exchange(Of(window).isMaximised, false)) x11::AskForMaximised(display_, Of(window).id, false);
            if (x11::Map(display_, Of(window).id)) SDL_RestoreWindow(target);
            break;
        default:
            ShowRestored(Of(window));
            break;
    }
}

/// SDL gives the keyboard to every window that it shows where the window manager isn't one of today's.
void SdlBackend::ShowRestored(SdlWindow& window) {
    const bool wasMinimised = !window.isHidden && SDL_GetWindowFlags(window.window) & SDL_WINDOW_HIDDEN;
    const x11::WindowId holder = x11::KeyboardHolder(display_);
    if (isBehind_ && !window.isMenuOrTip) x11::LeaveKeyboard(display_, window.id);
    if (x11::Map(display_, window.id)) SDL_ShowWindow(window.window);
    window.isHidden = false;
    if (wasMinimised) NotePlace(window);  // SDL has no event for what the program itself brings back
    if (window.isMenuOrTip) x11::HandKeyboardBack(display_, window.id, holder);
}

void SdlBackend::ShowMaximised(SdlWindow& window) {
    if (window.isHidden)
        x11::AnnounceMaximised(display_, window.id);
    else
        x11::AskForMaximised(display_, window.id, true);
    window.isMaximised = true;
    ShowRestored(window);
}

/// The desktop tells late of every place that we ask for. Only the last one still holds then.
bool SdlBackend::IsOldPlace(SdlWindow& window, const RECT& place) {
    std::vector<RECT>& requested = window.requestedPlaces;
    const auto found = std::ranges::find_if(requested, [&](const RECT& other) { return EqualRect(&other, &place); });
    const bool isOld = found != requested.end() && found + 1 != requested.end();
    requested.erase(requested.begin(), isOld ? found + 1 : requested.end());
    return isOld;
}

void SdlBackend::SetPlace(NativeWindow& window, const RECT& client) {
    if (Of(window).isMaximised && !Of(window).isHidden && x11::HasManager(display_)) return;
    Of(window).requestedPlaces.push_back(client);
    const RECT area = Scaled(
        {client.left, client.top, std::max(client.right, client.left + 1), std::max(client.bottom, client.top + 1)},
        scale_);
    const SIZE size{area.right - area.left, area.bottom - area.top};
    if (!Of(window).isResizable) x11::SetLimits(display_, Of(window).id, size, size);
    x11::Place(display_, Of(window).id, area);
}

/// Desktops keep the size of a window that fills half the screen, and SDL has no event for what stays as it is.
void SdlBackend::ConfirmPlace(NativeWindow& window) {
    SdlWindow& own = Of(window);
    if (own.requestedPlaces.empty()) return;
    const RECT wanted = own.requestedPlaces.back();
    const Uint32 end = SDL_GetTicks() + SizeAnswerMilliseconds;
    for (RECT now = PlaceOf(own.window); !EqualRect(&now, &wanted); now = PlaceOf(own.window)) {
        if (SDL_TICKS_PASSED(SDL_GetTicks(), end)) {
            own.requestedPlaces.clear();
            NotePlace(own);
            windowsToDraw_.push_back(own.handle);
            return;
        }
        SDL_Delay(10);
        SDL_PumpEvents();
    }
}

void SdlBackend::SetLimits(NativeWindow& window, SIZE minimum, SIZE maximum) {
    const SIZE least{minimum.cx * scale_, minimum.cy * scale_}, most{maximum.cx * scale_, maximum.cy * scale_};
    x11::SetLimits(display_, Of(window).id, least, most);
}

void SdlBackend::SetShape(NativeWindow& window, const Region* shape) {
    std::vector<RECT> rectangles;
    if (shape)
        for (const RECT& r : shape->Rectangles()) rectangles.push_back(Scaled(r, scale_));
    x11::SetShape(display_, Of(window).id, shape ? &rectangles : nullptr);
}

void SdlBackend::Raise(NativeWindow& window, bool activate) {
    if (!activate) {
        SDL_FlashWindow(Of(window).window, SDL_FLASH_UNTIL_FOCUSED);
        return;
    }
    awaitedFocus_ = Of(window).handle;
    awaitedUntil_ = SDL_GetTicks() + FocusAnswerMilliseconds;
    SDL_RaiseWindow(Of(window).window);
    x11::GiveKeyboard(display_, Of(window).id);
}

/// Until the window that we raised has the keyboard, the desktop still tells of earlier changes.
bool SdlBackend::IsOldNews(HWND focused) {
    if (awaitedFocus_ && focused != awaitedFocus_ && !SDL_TICKS_PASSED(SDL_GetTicks(), awaitedUntil_)) return true;
    awaitedFocus_ = nullptr;
    return false;
}

// ---- Screens

std::vector<MonitorRecord> SdlBackend::Monitors() {
    std::vector<MonitorRecord> monitors;
    for (const x11::Monitor& told : x11::Monitors(display_))
        monitors.push_back({ToUnits(told.area), ToUnits(told.work), told.isPrimary, told.name});
    if (!monitors.empty()) return monitors;
    for (int i = 0; i < SDL_GetNumVideoDisplays(); ++i) {
        SDL_Rect area{}, work{};
        SDL_GetDisplayBounds(i, &area);
        SDL_GetDisplayUsableBounds(i, &work);
        const char* name = SDL_GetDisplayName(i);
        monitors.push_back({.area = ToUnits(area), .work = ToUnits(work), .primary = i == 0, .name = name ? name : ""});
    }
    return monitors;
}

bool SdlBackend::ReadScreen(const RECT& area, Surface& picture) {
    const std::vector<std::uint32_t> pixels = x11::ReadScreen(display_, Scaled(area, scale_));
    std::ranges::copy(pixels, picture.Pixels());
    return !pixels.empty();
}

// ---- Events

RECT SdlBackend::PlaceOf(SDL_Window* window) const {
    SDL_Rect area{};
    SDL_GetWindowPosition(window, &area.x, &area.y);
    SDL_GetWindowSize(window, &area.w, &area.h);
    return ToUnits(area);
}

void SdlBackend::NoteServerEvent(const SDL_SysWMmsg& message, std::vector<DesktopEvent>& events) {
    const XEvent& event = message.msg.x11.event;
    keyboard_.Note(event, events);
    pointer_.Note(event, events);
    if (x11::IsMonitorChange(event)) events.push_back({.kind = Kind::MonitorsChanged});
    if (const std::optional<x11::WindowId> window = x11::WindowWithNewState(event)) NoteState(*window);
    drops_.Note(event);
    clipboard_.Note(event);
}

std::vector<DesktopEvent> SdlBackend::TakeEvents() {
    pictures_.ReportAgain();
    std::vector<DesktopEvent> events;
    SDL_Event event;
    while (SDL_PollEvent(&event)) Take(event, events);
    keyboard_.AddTexts(events);
    if (hasLostFocus_) AddLeaving(events);
    AddPlaces(events);
    for (const HWND window : std::exchange(windowsToDraw_, {}))
        events.push_back({.kind = Kind::Exposed, .window = window});
    return events;
}

void SdlBackend::AddLeaving(std::vector<DesktopEvent>& events) {
    pollfd connection{EventDescriptor(), POLLIN, 0};
    SDL_Event event;
    const Uint32 end = SDL_GetTicks() + FocusChangeMilliseconds;
    for (Uint32 now = SDL_GetTicks(); hasLostFocus_ && !SDL_TICKS_PASSED(now, end); now = SDL_GetTicks()) {
        poll(&connection, 1, static_cast<int>(end - now));
        while (SDL_PollEvent(&event)) Take(event, events);
    }
    if (!std::exchange(hasLostFocus_, false)) return;
    isBehind_ = true;
    events.push_back({.kind = Kind::Deactivated});
}

/// Only the last place of a window counts, and the events that follow happened there.
void SdlBackend::AddPlaces(std::vector<DesktopEvent>& events) {
    for (const Uint32 number : std::exchange(movedWindows_, {})) {
        SdlWindow* const window = SdlWindow::Find(number);
        if (!window || window->isHidden) continue;
        const bool isMinimised = SDL_GetWindowFlags(window->window) & SDL_WINDOW_HIDDEN;
        const Kind kind = isMinimised ? Kind::Minimised : window->isMaximised ? Kind::Maximised : Kind::Placed;
        const RECT place = PlaceOf(window->window);
        if (kind == Kind::Placed && IsOldPlace(*window, place)) continue;
        if (kind == Kind::Maximised) window->requestedPlaces.clear();
        events.insert(events.begin(), {.kind = kind, .window = window->handle, .client = place});
    }
}

void SdlBackend::NotePlace(const SdlWindow& window) {
    const Uint32 number = window.Number();
    if (std::ranges::find(movedWindows_, number) == movedWindows_.end()) movedWindows_.push_back(number);
}

void SdlBackend::NoteState(x11::WindowId id) {
    SdlWindow* const window = SdlWindow::OnServer(id);
    if (!window) return;
    const bool isMaximised = x11::IsMaximised(display_, id);
    if (std::exchange(window->isMaximised, isMaximised) != isMaximised) NotePlace(*window);
}

void SdlBackend::Take(const SDL_Event& event, std::vector<DesktopEvent>& events) {
    switch (event.type) {
        case SDL_WINDOWEVENT:
            TakeWindowEvent(event.window, events);
            break;
        case SDL_SYSWMEVENT:
            NoteServerEvent(*event.syswm.msg, events);
            break;
        case SDL_MOUSEMOTION:
            pointer_.TakeMove(event.motion, events);
            break;
        case SDL_MOUSEBUTTONDOWN:
        case SDL_MOUSEBUTTONUP:
            pointer_.TakeButton(event.button, events);
            break;
        case SDL_MOUSEWHEEL:
            pointer_.TakeWheel(event.wheel, events);
            break;
        case SDL_KEYDOWN:
        case SDL_KEYUP:
            keyboard_.TakeKey(event.key, events);
            break;
        case SDL_TEXTINPUT:
            keyboard_.TakeText(event.text.text, events);
            break;
        case SDL_DROPFILE:
            drops_.Add(event.drop.file);
            SDL_free(event.drop.file);
            break;
        case SDL_DROPCOMPLETE:
            TakeDrop(event.drop, events);
            break;
        case SDL_DISPLAYEVENT:
            events.push_back({.kind = Kind::MonitorsChanged});
            break;
        default:
            break;
    }
}

void SdlBackend::TakeWindowEvent(const SDL_WindowEvent& event, std::vector<DesktopEvent>& events) {
    const SdlWindow* window = SdlWindow::Find(event.windowID);
    if (!window) return;
    switch (event.event) {
        case SDL_WINDOWEVENT_MOVED:
        case SDL_WINDOWEVENT_SIZE_CHANGED:
        case SDL_WINDOWEVENT_MINIMIZED:
        case SDL_WINDOWEVENT_MAXIMIZED:
        case SDL_WINDOWEVENT_RESTORED:
            NotePlace(*window);
            events.push_back({.kind = Kind::Exposed, .window = window->handle});
            break;
        case SDL_WINDOWEVENT_SHOWN:
        case SDL_WINDOWEVENT_EXPOSED:
            events.push_back({.kind = Kind::Exposed, .window = window->handle});
            break;
        case SDL_WINDOWEVENT_FOCUS_GAINED:
            hasLostFocus_ = false;
            isBehind_ = false;
            pointer_.KeepGrab();
            if (!IsOldNews(window->handle)) events.push_back({.kind = Kind::Activated, .window = window->handle});
            break;
        case SDL_WINDOWEVENT_LEAVE:
            events.push_back({.kind = Kind::PointerLeft});
            break;
        case SDL_WINDOWEVENT_FOCUS_LOST:
            hasLostFocus_ = true;
            break;
        case SDL_WINDOWEVENT_CLOSE:
            events.push_back({.kind = Kind::CloseRequested, .window = window->handle});
            break;
        default:
            break;
    }
}

void SdlBackend::TakeDrop(const SDL_DropEvent& event, std::vector<DesktopEvent>& events) {
    std::vector<std::string> files = drops_.TakeFiles();
    if (files.empty()) return;
    // The list of files may take a while to come, and the pointer has gone on.
    const POINT dropped{drops_.Place().x / scale_, drops_.Place().y / scale_};
    events.push_back({.kind = Kind::FilesDropped,
                      .window = SdlWindow::HandleOf(event.windowID),
                      .point = dropped,
                      .files = std::move(files)});
}

/// An X server starts anew when its last program has ended, and for that moment turns the next one away.
bool OpenDisplay() {
    constexpr Uint32 LongestRestart = 1000;
    const Uint32 end = SDL_GetTicks() + LongestRestart;
    while (SDL_InitSubSystem(SDL_INIT_VIDEO) != 0) {
        if (SDL_TICKS_PASSED(SDL_GetTicks(), end)) return false;
        SDL_Delay(20);
    }
    return true;
}

bool OpenVideo(bool hasInputMethod) {
    // Without an address SDL doesn't offer the keys to the input method once more.
    constexpr char Address[] = "IBUS_ADDRESS";
    const char* const told = std::getenv(Address);
    const std::string address = told ? told : "";
    if (hasInputMethod) setenv(Address, "none", true);
    const bool isOpen = OpenDisplay();
    if (hasInputMethod && told) setenv(Address, address.c_str(), true);
    if (hasInputMethod && !told) unsetenv(Address);
    return isOpen;
}

/// How many pixels of the screen a pixel of the program takes on each side. What lies between two sizes takes the
/// larger one from the middle on where the tallest dialogs still have room, and from three quarters on everywhere.
int ChosenScale(x11::Display* display) {
    constexpr int UnitsPerInch = 96, HeightForDialogs = 600;
    const int resolution = x11::TextResolution(display), nearest = (resolution + UnitsPerInch / 2) / UnitsPerInch;
    SDL_Rect screen{};
    SDL_GetDisplayBounds(0, &screen);
    const bool hasRoom = nearest * HeightForDialogs <= screen.h;
    return std::max(1, hasRoom ? nearest : (resolution + UnitsPerInch / 4) / UnitsPerInch);
}

/// SDL tells its connection only by a window.
x11::Display* ServerConnection() {
    SDL_Window* const window = SDL_CreateWindow("", 0, 0, 1, 1, SDL_WINDOW_HIDDEN);
    x11::Display* const display = OnServer(window).display;
    SDL_DestroyWindow(window);
    return display;
}

}  // namespace

std::unique_ptr<DesktopBackend> CreateSdlBackend() {
    if (!std::getenv("DISPLAY")) return nullptr;
    // X11 alone, since only there windows have positions: some people choose Wayland for whatever uses SDL.
    SDL_SetHintWithPriority(SDL_HINT_VIDEODRIVER, "x11", SDL_HINT_OVERRIDE);
    SDL_SetHint(SDL_HINT_APP_NAME, "Tarvex");
    SDL_SetHint(SDL_HINT_NO_SIGNAL_HANDLERS, "1");
    SDL_SetHint(SDL_HINT_VIDEO_ALLOW_SCREENSAVER, "1");
    SDL_SetHint(SDL_HINT_VIDEO_X11_NET_WM_BYPASS_COMPOSITOR, "0");
    SDL_SetHint(SDL_HINT_MOUSE_FOCUS_CLICKTHROUGH, "1");         // the press that activates a window counts
    SDL_SetHint(SDL_HINT_WINDOW_NO_ACTIVATION_WHEN_SHOWN, "1");  // the core raises what the user is to see
    SDL_SetHint(SDL_HINT_FRAMEBUFFER_ACCELERATION, "0");
    // SDL 3 would take clicks from each mouse and from the pointer: some counted twice, and without place and time.
    SDL_SetHint("SDL_VIDEO_X11_XINPUT2", "0");
    SDL_SetHint(SDL_HINT_IME_INTERNAL_EDITING, "1");  // input methods themselves show what is being composed
    std::unique_ptr<InputMethod> inputMethod = InputMethod::Find();
    if (!OpenVideo(inputMethod != nullptr)) return nullptr;
    SDL_EventState(SDL_SYSWMEVENT, SDL_ENABLE);
    WatchForEndOfSession();
    WatchForEndOfTerminal();
    FollowSessionManager();
    x11::HandleErrors(EndWithoutDisplay);
    const x11::OwnConnection server = x11::Connect();  // SDL tells its own only by a window
    if (!server) return nullptr;
    x11::KnowDecorations(server.get());
    if (const std::optional<unsigned long> visual = x11::VisualOfDeepScreen(server.get()))
        SDL_SetHint(SDL_HINT_VIDEO_X11_WINDOW_VISUALID, std::to_string(*visual).c_str());
    return std::make_unique<SdlBackend>(ServerConnection(), ChosenScale(server.get()), std::move(inputMethod));
}
