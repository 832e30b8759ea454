#pragma once

#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <string>
#include <thread>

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

/// Asks again and again until the answer is yes. Only a test that fails waits to the end: however busy the machine is,
/// the program gets there earlier.
template <typename Question>
bool Await(Question question) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(5);
    while (!question()) {
        if (std::chrono::steady_clock::now() > end) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    }
    return true;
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

/// A screen with a small window manager. Programs started while it lives show themselves there.
class Desktop {
public:
    /// The server chooses a number that nobody else has, and tells it when it can be asked.
    Desktop() {
        int ends[2]{};
        if (pipe(ends) != 0) return;
        server_ = std::make_unique<Running>("Xvfb -displayfd " + std::to_string(ends[1]) +
                                            " -screen 0 1280x960x24 -nolisten tcp >/dev/null 2>&1");
        close(ends[1]);
        FILE* const told = fdopen(ends[0], "r");
        int number = 0;
        if (std::fscanf(told, "%d\n", &number) != 1) std::fputs("There is no screen to test on.\n", stderr);
        std::fclose(told);
        setenv("DISPLAY", (":" + std::to_string(number)).c_str(), 1);
        unsetenv("WAYLAND_DISPLAY");
        setenv("SDL_VIDEODRIVER", "x11", 1);
        manager_ = std::make_unique<Running>("openbox >/dev/null 2>&1");
        // What it is asked before it has begun is lost.
        Await([] { return std::system("xdotool get_desktop >/dev/null 2>&1") == 0; });
    }
    ~Desktop() {
        manager_.reset();
        unsetenv("DISPLAY");
    }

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
    static void SavePicture(const std::string& name) {
        std::system(("mkdir -p pictures && import -window root 'pictures/" + name + ".png' 2>/dev/null").c_str());
    }

private:
    std::unique_ptr<Running> server_;
    std::unique_ptr<Running> manager_;
};
