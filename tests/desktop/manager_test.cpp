#include <X11/Xatom.h>
#include <X11/Xlib.h>
#include <X11/extensions/Xdamage.h>
#include <X11/extensions/Xrandr.h>
#undef Bool
#undef None

#include <gtest/gtest.h>

#include "platform/base/clock.h"
#include "platform/window/window.h"
#include "tests/desktop/desktop.h"
#include "tests/support/child.h"
#include "tests/support/clips.h"
#include "tests/support/test_folder.h"

namespace {

/// Begins when a file is there.
int HideAndShow(const std::vector<std::string>& arguments) {
    const WNDCLASS description{.lpfnWndProc = DefWindowProc, .lpszClassName = "Hider"};
    RegisterClass(&description);
    const HWND window = CreateWindowEx(0, "Hider", "hider", WS_OVERLAPPEDWINDOW | WS_VISIBLE, 100, 100, 300, 200,
                                       nullptr, nullptr, nullptr, nullptr);
    while (!std::filesystem::exists(arguments[0])) Sleep(10);
    for (int i = 0; i < 20; ++i) {
        Sleep(100);
        ShowWindow(window, i % 2 ? SW_SHOW : SW_HIDE);
    }
    return 0;
}

const ChildRole hider("hider", HideAndShow);

constexpr int WidthOfNewMonitor = 400;

/// Ends when it is told of the new monitor.
LRESULT AwaitMonitor(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    MONITORINFO monitor{.cbSize = sizeof(MONITORINFO)};
    GetMonitorInfo(MonitorFromPoint({0, 0}, MONITOR_DEFAULTTONEAREST), &monitor);
    if (message == WM_DISPLAYCHANGE && monitor.rcWork.right == WidthOfNewMonitor) PostQuitMessage(0);
    return DefWindowProc(window, message, wParam, lParam);
}

int RunWindow(LPCSTR title, WNDPROC procedure, DWORD state = 0) {
    const WNDCLASS description{.lpfnWndProc = procedure, .lpszClassName = "Watcher"};
    RegisterClass(&description);
    CreateWindowEx(0, "Watcher", title, WS_OVERLAPPEDWINDOW | WS_VISIBLE | state, 100, 100, 300, 200, nullptr, nullptr,
                   nullptr, nullptr);
    MSG message{};
    while (GetMessage(&message, nullptr, 0, 0) > 0) DispatchMessage(&message);
    return static_cast<int>(message.wParam);
}

const ChildRole watcher("watcher", [](const std::vector<std::string>&) { return RunWindow("watcher", AwaitMonitor); });

/// Comes back when it has been hidden, and ends.
LRESULT ComeBack(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_SIZE && wParam == SIZE_MINIMIZED) PostMessage(window, WM_USER, 0, 0);
    if (message == WM_USER) {
        ShowWindow(window, SW_RESTORE);
        PostQuitMessage(0);
    }
    return DefWindowProc(window, message, wParam, lParam);
}

const ChildRole hidden("hidden", [](const std::vector<std::string>&) { return RunWindow("hidden", ComeBack); });

/// Ends when it comes back from the task bar, with 0 when it is maximised then.
LRESULT AwaitReturn(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    static bool wasMinimised = false;
    if (message == WM_SIZE && wParam == SIZE_MINIMIZED) {
        wasMinimised = true;
        SetWindowText(window, "minimised");
    } else if (message == WM_SIZE && wasMinimised) {
        PostQuitMessage(wParam == SIZE_MAXIMIZED ? 0 : 1);
    }
    return DefWindowProc(window, message, wParam, lParam);
}

const ChildRole maximised("maximised", [](const std::vector<std::string>&) {
    return RunWindow("maximised", AwaitReturn, WS_MAXIMIZE);
});

/// Ends when it is maximised.
LRESULT AwaitSize(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_SIZE && wParam == SIZE_MAXIMIZED) PostQuitMessage(0);
    return DefWindowProc(window, message, wParam, lParam);
}

const ChildRole growing("growing", [](const std::vector<std::string>&) { return RunWindow("growing", AwaitSize); });

/// Opens another window when the user turns to another program.
LRESULT Interrupt(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_ACTIVATEAPP && !wParam) PostMessage(window, WM_USER, 0, 0);
    if (message == WM_USER)
        CreateWindowEx(0, "Watcher", "box", WS_OVERLAPPEDWINDOW | WS_VISIBLE, 500, 100, 300, 200, nullptr, nullptr,
                       nullptr, nullptr);
    return DefWindowProc(window, message, wParam, lParam);
}

const ChildRole interrupter("interrupter",
                            [](const std::vector<std::string>&) { return RunWindow("interrupter", Interrupt); });

/// Its window is sized from everywhere in it. Ends when that has its first size again.
LRESULT AwaitFirstSize(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    static LPARAM first = 0;
    static bool wasSized = false;
    if (message == WM_NCHITTEST) return HTBOTTOMRIGHT;
    if (message == WM_SIZE && !first) first = lParam;
    if (message == WM_SIZE && lParam != first) wasSized = true;
    if (message == WM_SIZE && lParam == first && wasSized) PostQuitMessage(0);
    return DefWindowProc(window, message, wParam, lParam);
}

/// With each key it paints itself again, and only a small mark looks otherwise.
LRESULT PaintMark(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    static bool isBlack = false;
    const RECT most{0, 0, 250, 200}, mark{10, 10, 20, 20};
    if (message == WM_KEYDOWN) {
        isBlack = !isBlack;
        InvalidateRect(window, &most, FALSE);
    }
    if (message != WM_PAINT) return DefWindowProc(window, message, wParam, lParam);
    PAINTSTRUCT paint;
    const HDC dc = BeginPaint(window, &paint);
    FillRect(dc, &most, static_cast<HBRUSH>(GetStockObject(WHITE_BRUSH)));
    FillRect(dc, &mark, static_cast<HBRUSH>(GetStockObject(isBlack ? BLACK_BRUSH : GRAY_BRUSH)));
    EndPaint(window, &paint);
    return 0;
}

const ChildRole painter("painter", [](const std::vector<std::string>&) { return RunWindow("painter", PaintMark); });

const ChildRole sized("sized", [](const std::vector<std::string>&) { return RunWindow("sized", AwaitFirstSize); });

/// All windows then wait for the test to show them.
Display* TakeManagersPlace(Desktop& desktop) {
    desktop.EndManager();
    Display* const display = XOpenDisplay(nullptr);
    if (!display) return nullptr;
    XSelectInput(display, DefaultRootWindow(display), SubstructureRedirectMask);
    XSync(display, False);
    return display;
}

}  // namespace

TEST(Desktop, TheWindowComesThoughItsManagerHasLostIt) {
    Desktop desktop;
    Display* const display = TakeManagersPlace(desktop);
    ASSERT_TRUE(display);

    const Running program("./tarvex");
    const auto isAsked = [&] {
        XEvent request;
        return XCheckTypedEvent(display, MapRequest, &request) != 0;
    };
    EXPECT_TRUE(Await(isAsked));
    XCloseDisplay(display);
    EXPECT_TRUE(Await([] { return Desktop::CountWindows(ProgramTitle) == 1; }));
}

TEST(Desktop, AWindowOnAHiddenWorkspaceHoldsUpNothing) {
    Desktop desktop;
    Display* const display = TakeManagersPlace(desktop);
    ASSERT_TRUE(display);

    Running program(ChildCommandLine("hidden"));
    XEvent request;
    ASSERT_TRUE(Await([&] { return XCheckTypedEvent(display, MapRequest, &request) != 0; }));
    const Window window = request.xmaprequest.window;
    const long workspace = 1;
    XChangeProperty(display, window, XInternAtom(display, "_NET_WM_DESKTOP", False), XA_CARDINAL, 32, PropModeReplace,
                    reinterpret_cast<const unsigned char*>(&workspace), 1);
    XSync(display, False);
    Sleep(1000);  // the workspace is shown later, and left again
    XMapWindow(display, window);
    XUnmapWindow(display, window);
    XSync(display, False);
    EXPECT_TRUE(program.AwaitEnd());
    XCloseDisplay(display);
}

TEST(Desktop, AMaximisedWindowTellsItsManagerWhereItReturnsToAndComesBackFromTheTaskBarAsItWas) {
    Desktop desktop;
    Display* const display = TakeManagersPlace(desktop);
    ASSERT_TRUE(display);
    Running program(ChildCommandLine("maximised"));
    XEvent request;
    ASSERT_TRUE(Await([&] { return XCheckTypedEvent(display, MapRequest, &request) != 0; }));
    const Window window = request.xmaprequest.window;
    const std::string id = std::to_string(window);
    EXPECT_EQ(Output("xprop -id " + id + " _NET_WM_STATE"),
              "_NET_WM_STATE(ATOM) = _NET_WM_STATE_MAXIMIZED_HORZ, _NET_WM_STATE_MAXIMIZED_VERT\n");
    XWindowAttributes place{};
    XGetWindowAttributes(display, window, &place);
    EXPECT_LE(place.width, 300);

    // In the order of Xfce and KDE.
    const auto tellState = [&](bool isMinimised) {
        const Atom states[] = {XInternAtom(display, "_NET_WM_STATE_MAXIMIZED_HORZ", False),
                               XInternAtom(display, "_NET_WM_STATE_MAXIMIZED_VERT", False),
                               XInternAtom(display, "_NET_WM_STATE_HIDDEN", False)};
        XChangeProperty(display, window, XInternAtom(display, "_NET_WM_STATE", False), XA_ATOM, 32, PropModeReplace,
                        reinterpret_cast<const unsigned char*>(states), isMinimised ? 3 : 2);
    };
    XMoveResizeWindow(display, window, 0, 30, 1280, 930);
    XMapWindow(display, window);
    XSync(display, False);
    ASSERT_TRUE(Await([&] { return Desktop::CountWindows("^maximised$") == 1; }));
    XUnmapWindow(display, window);
    tellState(true);
    XSync(display, False);
    ASSERT_TRUE(Await([&] { return Output("xprop -id " + id + " WM_NAME") == "WM_NAME(STRING) = \"minimised\"\n"; }));
    tellState(false);
    XMapWindow(display, window);
    XSync(display, False);
    EXPECT_TRUE(program.AwaitEnd());
    EXPECT_EQ(program.ExitCode(), 0);
    XCloseDisplay(display);
}

/// Or it would come up as large as that on the next day, with no other size to return to.
TEST(Desktop, AFullScreenWindowCountsAsMaximised) {
    const Desktop desktop;
    Running program(ChildCommandLine("growing"));
    ASSERT_TRUE(Desktop::AwaitWindow("^growing$"));
    Display* const display = XOpenDisplay(nullptr);
    ASSERT_TRUE(display);
    XEvent request{};
    request.xclient.type = ClientMessage;
    request.xclient.window = std::stoul(Output("xdotool getactivewindow"));
    request.xclient.message_type = XInternAtom(display, "_NET_WM_STATE", False);
    request.xclient.format = 32;
    request.xclient.data.l[0] = 1;  // to be added
    request.xclient.data.l[1] = static_cast<long>(XInternAtom(display, "_NET_WM_STATE_FULLSCREEN", False));
    XSendEvent(display, DefaultRootWindow(display), False, SubstructureRedirectMask, &request);
    XCloseDisplay(display);
    EXPECT_TRUE(program.AwaitEnd());
}

/// Some window managers give the keyboard to every new window that doesn't refuse it.
TEST(Desktop, ABoxLeavesTheKeyboardToTheProgramThatIsInUse) {
    const Desktop desktop;
    const Running program(ChildCommandLine("interrupter"));
    ASSERT_TRUE(Desktop::AwaitWindow("^interrupter$"));
    const Running other(ChildCommandLine("watcher"));
    EXPECT_TRUE(Await(
        [] { return Output("xprop -name box _NET_WM_USER_TIME 2>/dev/null") == "_NET_WM_USER_TIME(CARDINAL) = 0\n"; }));
}

TEST(Desktop, AProgramOutlivesARequestThatTheServerRefuses) {
    Desktop desktop;
    desktop.EndManager();
    const TestFolder folder;
    Running program(ChildCommandLine("hider", '"' + folder.Native("begin") + '"'));
    std::string window;
    ASSERT_TRUE(Await([&] { return !(window = Output("xdotool search --name '^hider$' 2>/dev/null")).empty(); }));
    Display* const display = XOpenDisplay(nullptr);
    ASSERT_TRUE(display);
    // In a frame that isn't shown, as on another workspace, no window can be given the keyboard.
    const Window frame = XCreateSimpleWindow(display, DefaultRootWindow(display), 0, 0, 300, 200, 0, 0, 0);
    XReparentWindow(display, std::stoul(window), frame, 0, 0);
    XSync(display, False);
    folder.Write("begin", "");
    EXPECT_TRUE(program.AwaitEnd());
    EXPECT_EQ(program.ExitCode(), 0);
    XCloseDisplay(display);
}

TEST(Desktop, AWindowWhoseSizeIsKeptByItsManagerFillsIt) {
    Desktop desktop;
    desktop.EndManager();
    Running program(ChildCommandLine("sized"));
    ASSERT_TRUE(Await([] { return Desktop::CountWindows("^sized$") == 1; }));
    Display* const display = XOpenDisplay(nullptr);
    ASSERT_TRUE(display);
    XSelectInput(display, DefaultRootWindow(display), SubstructureRedirectMask);  // and does nothing that it's asked
    XSync(display, False);
    std::system("xdotool mousemove 250 200 mousedown 1 sleep 0.1 mousemove 300 250 sleep 0.1 mouseup 1");
    EXPECT_TRUE(program.AwaitEnd());
    XCloseDisplay(display);
}

TEST(Desktop, MenusAndDialogsLeaveTheKeyboardToTheirWindowAlsoWithoutAManager) {
    Desktop desktop;
    desktop.EndManager();
    const Running program("./tarvex");
    const auto owner = [] { return Output("xdotool getwindowfocus -f getwindowname 2>/dev/null"); };
    const auto hasKeyboard = [&] { return owner().starts_with("Quorvane Tarvex - "); };
    ASSERT_TRUE(Await(hasKeyboard));
    const auto countWindows = [] { return Output("xdotool search --onlyvisible --class '^tarvex$' | wc -l"); };
    Desktop::Keys("alt+f");
    EXPECT_TRUE(Await([&] { return countWindows() == "2\n"; }));
    EXPECT_TRUE(Await(hasKeyboard));
    Desktop::Keys("Escape Escape");
    EXPECT_TRUE(Await([&] { return countWindows() == "1\n"; }));
    Desktop::Keys("ctrl+m");
    EXPECT_TRUE(Await([] { return Desktop::CountWindows("^Add Media$") == 1; }));
    EXPECT_TRUE(Await([] {
        Desktop::Keys("Escape");  // again, where the dialog wasn't ready for it
        return Desktop::CountWindows("^Add Media$") == 0;
    }));
    EXPECT_TRUE(Await(hasKeyboard));
}

/// Older versions of GNOME overlook the first report of a picture that comes while they show the one before. And
/// screens that are far away take long for each picture.
TEST(Desktop, WhatHasChangedIsDrawnAloneAndReportedOnceMore) {
    const Desktop desktop;
    const Running program(ChildCommandLine("painter"));
    ASSERT_TRUE(Desktop::AwaitWindow("^painter$"));
    Sleep(500);  // the first pictures are over
    Display* const display = XOpenDisplay(nullptr);
    int firstEvent = 0, firstError = 0;
    ASSERT_TRUE(XDamageQueryExtension(display, &firstEvent, &firstError));
    const Window window = std::stoul(Output("xdotool getactivewindow"));
    XDamageCreate(display, window, XDamageReportRawRectangles);
    XSync(display, True);  // the server begins with the whole window
    Desktop::Keys("a");
    for (int report = 0; report < 2; ++report) {
        XEvent event;
        ASSERT_TRUE(Await([&] { return XCheckTypedEvent(display, firstEvent + XDamageNotify, &event) != False; }));
        const XRectangle& drawn = reinterpret_cast<const XDamageNotifyEvent&>(event).area;
        EXPECT_EQ(drawn.width * drawn.height, 100);
    }
    XCloseDisplay(display);
}

TEST(Desktop, AMonitorThatGetsAnotherSizeIsNoticed) {
    const Desktop desktop;
    Running program(ChildCommandLine("watcher"));
    ASSERT_TRUE(Desktop::AwaitWindow("^watcher$"));
    Display* const display = XOpenDisplay(nullptr);
    XRRMonitorInfo* const monitor = XRRAllocateMonitor(display, 0);
    monitor->name = XInternAtom(display, "new", False);
    monitor->primary = True;
    monitor->width = WidthOfNewMonitor;
    monitor->height = 960;
    XRRSetMonitor(display, DefaultRootWindow(display), monitor);
    XRRFreeMonitors(monitor);
    const long workArea[] = {0, 0, 1280, 960};  // which window managers then tell anew
    XChangeProperty(display, DefaultRootWindow(display), XInternAtom(display, "_NET_WORKAREA", False), XA_CARDINAL, 32,
                    PropModeReplace, reinterpret_cast<const unsigned char*>(workArea), 4);
    XCloseDisplay(display);
    EXPECT_TRUE(program.AwaitEnd());
}

TEST(Desktop, AWindowMayBecomeLargerThanTheScreenThatItBeganOn) {
    const Desktop desktop;
    const Running program(ChildCommandLine("watcher"));
    ASSERT_TRUE(Desktop::AwaitWindow("^watcher$"));
    std::system("xdotool getactivewindow windowsize 1500 1100");
    EXPECT_TRUE(Await(
        [] { return Output("xdotool getactivewindow getwindowgeometry").find("1500x1100") != std::string::npos; }));
}

/// Many desktops keep what a program that has ended had copied, if it leaves that to them.
TEST(Desktop, WhatWasCopiedOutlivesTheProgram) {
    const Desktop desktop;
    Display* const display = XOpenDisplay(nullptr);
    ASSERT_TRUE(display);
    const auto atom = [&](const char* name) { return XInternAtom(display, name, False); };
    const Window keeper = XCreateSimpleWindow(display, DefaultRootWindow(display), 0, 0, 1, 1, 0, 0, 0);
    XSetSelectionOwner(display, atom("CLIPBOARD_MANAGER"), keeper, CurrentTime);
    XSync(display, False);

    const Running program("./tarvex");
    ASSERT_TRUE(Desktop::AwaitWindow(ProgramTitle));
    Desktop::Keys("ctrl+o");
    ASSERT_TRUE(Desktop::AwaitWindow("^Open"));
    Desktop::Keys("f i l m ctrl+a ctrl+c Escape");
    ASSERT_TRUE(Desktop::AwaitWindow(ProgramTitle));
    Desktop::Keys("alt+F4");
    XEvent event;
    ASSERT_TRUE(Await([&] { return XCheckTypedEvent(display, SelectionRequest, &event) != 0; }));
    EXPECT_EQ(event.xselectionrequest.target, atom("SAVE_TARGETS"));

    const Atom wanted[] = {atom("UTF8_STRING"), atom("KEPT")};
    XChangeProperty(display, keeper, atom("WANTED"), atom("ATOM_PAIR"), 32, PropModeReplace,
                    reinterpret_cast<const unsigned char*>(wanted), 2);
    XConvertSelection(display, atom("CLIPBOARD"), atom("MULTIPLE"), atom("WANTED"), keeper, CurrentTime);
    ASSERT_TRUE(Await([&] { return XCheckTypedEvent(display, SelectionNotify, &event) != 0; }));
    EXPECT_EQ(event.xselection.property, atom("WANTED"));
    EXPECT_EQ(Output("xprop -id " + std::to_string(keeper) + " KEPT"), "KEPT(UTF8_STRING) = \"film\"\n");
    XCloseDisplay(display);
}

/// KDE's file manager gives no text beside the files on Wayland.
TEST(Desktop, FilesThatWereCopiedCanBePastedAsNames) {
    const TestFolder folder;
    MakeClip(folder.Native("a film.mpg"), "-f lavfi -i sine=duration=1 -c:a mp2 -f mpeg");
    const std::string list = "file://" + folder.Native("a%20film.mpg") + "\r\n";
    const Desktop desktop;
    const Running program("./tarvex");
    ASSERT_TRUE(Desktop::AwaitWindow(ProgramTitle));
    Display* const display = XOpenDisplay(nullptr);
    ASSERT_TRUE(display);
    const auto atom = [&](const char* name) { return XInternAtom(display, name, False); };
    const Window manager = XCreateSimpleWindow(display, DefaultRootWindow(display), 0, 0, 1, 1, 0, 0, 0);
    XSetSelectionOwner(display, atom("CLIPBOARD"), manager, CurrentTime);
    XSync(display, False);

    // Later releases of SDL ask which forms there are, as soon as something is copied.
    const auto gives = [&](const char* form, const std::string& text) {
        XEvent event;
        if (!XCheckTypedEvent(display, SelectionRequest, &event)) return false;
        const XSelectionRequestEvent asked = event.xselectionrequest;
        const Atom given = atom(form);
        const bool isGiven = asked.target == given, isQuestion = asked.target == atom("TARGETS");
        const auto set = [&](Atom type, int bits, const void* data, std::size_t count) {
            XChangeProperty(display, asked.requestor, asked.property, type, bits, PropModeReplace,
                            static_cast<const unsigned char*>(data), static_cast<int>(count));
        };
        if (isGiven) set(given, 8, text.data(), text.size());
        if (isQuestion) set(XA_ATOM, 32, &given, 1);
        event.xselection = {SelectionNotify,
                            0,
                            True,
                            display,
                            asked.requestor,
                            asked.selection,
                            asked.target,
                            isGiven || isQuestion ? asked.property : 0,
                            asked.time};
        XSendEvent(display, asked.requestor, False, NoEventMask, &event);
        XFlush(display);
        return isGiven;
    };
    Desktop::Keys("ctrl+m");
    ASSERT_TRUE(Await([&] { return !gives("UTF8_STRING", "a text") && Desktop::CountWindows("^Add Media$") == 1; }));
    ASSERT_TRUE(Desktop::AwaitWindow("^Add Media$"));
    Desktop::Keys("ctrl+v");
    ASSERT_TRUE(Await([&] { return gives("UTF8_STRING", "a text"); }));  // which mustn't come again
    Desktop::Keys("ctrl+a ctrl+v Return");
    ASSERT_TRUE(Await([&] { return gives("text/uri-list", list); }));
    EXPECT_TRUE(Desktop::AwaitFilms(1));
    XCloseDisplay(display);
}
