#pragma once

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

#include "platform/base/file.h"

/// An empty folder for one test, gone afterwards.
class TestFolder {
public:
    TestFolder() : native_(std::string(getenv("TARVEX_HOME")) + "/test-XXXXXX") {
        if (!mkdtemp(native_.data())) std::abort();
    }
    ~TestFolder() {
        std::error_code ignored;
        std::filesystem::remove_all(native_, ignored);
    }
    TestFolder(const TestFolder&) = delete;
    TestFolder& operator=(const TestFolder&) = delete;

    std::string Native(const std::string& name = "") const { return name.empty() ? native_ : native_ + '/' + name; }
    /// The C:\... path of a name in this folder.
    std::string Path(const std::string& name = "") const {
        return name.empty() ? FromNativePath(native_) : FromNativePath(native_) + '\\' + name;
    }
    void Write(const std::string& name, const std::string& contents) const {
        std::ofstream(Native(name), std::ios::binary) << contents;
    }
    std::string Read(const std::string& name) const {
        std::ifstream file(Native(name), std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    bool Has(const std::string& name) const {
        return std::filesystem::exists(std::filesystem::symlink_status(Native(name)));
    }

private:
    std::string native_;
};
