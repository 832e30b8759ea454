#pragma once

#include <cstdlib>
#include <filesystem>
#include <string>

#include "tests/support/await.h"
#include "tests/support/test_folder.h"

/// The desktop's programs that open documents and mails are scripts that note what they get, for one test.
class DesktopOpener {
public:
    explicit DesktopOpener(int exitCode = 0) {
        std::filesystem::create_directories(folder_.Native("bin"));
        AnswerWith(exitCode);
        unsetenv("XDG_CURRENT_DESKTOP");  // GNOME's programs are opened without them
        setenv("PATH", (folder_.Native("bin") + ":" + path_).c_str(), 1);
    }
    ~DesktopOpener() { setenv("PATH", path_.c_str(), 1); }

    void AnswerWith(int exitCode, const std::string& before = "true") const {
        const std::string asked = folder_.Native("asked");
        for (const std::string name : {"bin/xdg-open", "bin/xdg-email"}) {
            folder_.Write(name, "#!/bin/sh\nprintf '%s|' \"$@\" > '" + asked + ".new' && mv '" + asked + ".new' '" +
                                    asked + "'\n" + before + "\nexit " + std::to_string(exitCode) + "\n");
            std::filesystem::permissions(folder_.Native(name), std::filesystem::perms::owner_all);
        }
    }
    /// The arguments of the last call, each with a bar behind it.
    std::string Asked() const { return folder_.Read("asked"); }
    /// Awaits the call: the program goes on before a slow desktop has begun with it.
    std::string TakeAsked() const {
        std::string asked;
        Await([&] { return !(asked = Asked()).empty(); });
        std::filesystem::remove(folder_.Native("asked"));
        return asked;
    }

private:
    TestFolder folder_;
    const std::string path_ = getenv("PATH");
};
