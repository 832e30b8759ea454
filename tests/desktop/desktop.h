#pragma once

#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <memory>
#include <string>

#include "tests/support/await.h"

// The real program on a screen that nobody sees, used with keys and mouse from outside.

/// What a command prints.
inline std::string Output(const std::string& command) {
    std::string output;
    FILE* const pipe = popen(command.c_str(), "r");
    char buffer[65536];
    while (const std::size_t read = std::fread(buffer, 1, sizeof buffer, pipe)) output.append(buffer, read);
    pclose(pipe);
    return output;
}

/// A process that ends with the test.
class Running {
public:
    explicit Running(const std::string& command) {
        const std::string line = "exec " + command;
        const char* const arguments[] = {"sh", "-c", line.c_str(), nullptr};
        if (posix_spawn(&id_, "/bin/sh", nullptr, nullptr, const_cast<char**>(arguments), environ) != 0) id_ = -1;
    }
    ~Running() {
        if (id_ > 0) {
            kill(id_, SIGKILL);
            waitpid(id_, nullptr, 0);
        }
    }
    Running(const Running&) = delete;
    Running& operator=(const Running&) = delete;

    pid_t Id() const { return id_; }
    void Signal(int signal) const { kill(id_, signal); }
    /// The exit code, 128 + the signal that ended it, or -1 while it runs.
    int ExitCode() {
        int status = 0;
        if (id_ <= 0) return exitCode_;
        if (waitpid(id_, &status, WNOHANG) != id_) return -1;
        id_ = 0;
        return exitCode_ = WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
    }
    bool AwaitEnd() {
        return Await([&] { return ExitCode() != -1; });
    }

private:
    pid_t id_ = -1;
    int exitCode_ = -1;
};

constexpr char ProgramTitle[] = "^Quorvane Tarvex - ", BoxTitle[] = "^Quorvane Tarvex$";

/// A screen with a small window manager. Programs started while it lives show themselves there,
/// and find no arrangement and no films of an earlier test.
class Desktop {
public:
    /// The server chooses a number that nobody else has, and tells it when it can be asked. It may not begin anew when
    /// its first question has been answered: that would end the window manager. Nor may it repeat a key whose release
    /// comes late.
    explicit Desktop(const std::string& screen = "1280x960x24") {
        static int count = 0;
        const std::string home = home_ + "/desktop-" + std::to_string(++count);
        std::filesystem::create_directories(home + "/documents");
        setenv("TARVEX_HOME", home.c_str(), 1);

        int ends[2]{};
        if (pipe(ends) != 0) return;
        server_ = std::make_unique<Running>("Xvfb -displayfd " + std::to_string(ends[1]) + " -screen 0 " + screen +
                                            " -nolisten tcp -noreset -r >/dev/null 2>&1");
        close(ends[1]);
        FILE* const told = fdopen(ends[0], "r");
        int number = 0;
        if (std::fscanf(told, "%d\n", &number) != 1) std::fputs("There is no screen to test on.\n", stderr);
        std::fclose(told);
        setenv("DISPLAY", (":" + std::to_string(number)).c_str(), 1);
        setenv("SDL_VIDEODRIVER", "wayland", 1);  // as some people have it for other programs
        manager_ = std::make_unique<Running>("openbox >/dev/null 2>&1");
        // What it is asked before it has begun is lost.
        Await([] { return std::system("xdotool get_desktop >/dev/null 2>&1") == 0; });
    }
    ~Desktop() {
        manager_.reset();
        unsetenv("DISPLAY");
        setenv("TARVEX_HOME", home_.c_str(), 1);
    }

    void EndManager() { manager_.reset(); }

    /// Until the window is there and has the keyboard.
    static bool AwaitWindow(const std::string& title) {
        const std::string search = "window=$(xdotool search --onlyvisible --name '" + title + "' | head -n 1); ";
        const std::string isActive = "test \"$(xdotool getactivewindow)\" = \"$window\"";
        const std::string ask = "exec 2>/dev/null; " + search + "test \"$window\" && { " + isActive +
                                " || { xdotool windowactivate $window; false; }; }";
        return Await([&] { return std::system(ask.c_str()) == 0; });
    }
    static void Keys(const std::string& keys) { std::system(("xdotool key --delay 50 " + keys).c_str()); }
    /// How many of the program's windows are to be seen, boxes included.
    static int CountWindows(const std::string& title) {
        return std::atoi(Output("xdotool search --onlyvisible --name '" + title + "' 2>/dev/null | wc -l").c_str());
    }
    /// Points are those of the window with the keyboard.
    static void MoveMouse(int x, int y) {
        std::system(
            ("xdotool mousemove --window $(xdotool getactivewindow) " + std::to_string(x) + ' ' + std::to_string(y))
                .c_str());
    }
    static void Click(int x, int y) {
        MoveMouse(x, y);
        std::system("xdotool click 1");
    }
    /// The pixels of a part of that window.
    static std::string Pixels(int x, int y, int width, int height) {
        const std::string area =
            std::to_string(width) + 'x' + std::to_string(height) + '+' + std::to_string(x) + '+' + std::to_string(y);
        return Output("import -window $(xdotool getactivewindow) -crop " + area + " -depth 8 rgb:- 2>/dev/null");
    }
    static bool HasDarkPixels(const std::string& pixels) {
        return std::any_of(pixels.begin(), pixels.end(),
                           [](char value) { return static_cast<unsigned char>(value) < 128; });
    }
    /// Until the program's list has so many rows, with names on white.
    static bool AwaitFilms(int count) {
        return AwaitWindow(ProgramTitle) && Await([&] {
                   const std::string row = Pixels(60, 65 + 18 * count, 80, 12);
                   return HasDarkPixels(row) && row.find('\xFF') != std::string::npos;
               });
    }
    /// Until the program converts nothing any more: the buttons that stop it are light grey.
    static bool AwaitRest() {
        return AwaitWindow(ProgramTitle) && Await([] {
                   const std::string buttons = Pixels(346, 28, 60, 24);
                   return !buttons.empty() && !HasDarkPixels(buttons);
               });
    }
    static void SavePicture(const std::string& name) {
        std::system(("mkdir -p pictures && import -window root 'pictures/" + name + ".png' 2>/dev/null").c_str());
    }

private:
    const std::string home_ = getenv("TARVEX_HOME");
    std::unique_ptr<Running> server_;
    std::unique_ptr<Running> manager_;
};
