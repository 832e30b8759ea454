#pragma once

#include <cstdlib>
#include <filesystem>
#include <string>

/// What a benchmark stores lies in a folder of its own, which is gone afterwards.
class TemporaryHome {
public:
    TemporaryHome() : folder_((std::filesystem::temp_directory_path() / "tarvex-bench-XXXXXX").string()) {
        if (!mkdtemp(folder_.data())) std::abort();
        setenv("TARVEX_HOME", folder_.c_str(), 1);
    }
    ~TemporaryHome() { std::filesystem::remove_all(folder_); }
    TemporaryHome(const TemporaryHome&) = delete;
    TemporaryHome& operator=(const TemporaryHome&) = delete;

private:
    std::string folder_;
};
