#pragma once

#include <string>
#include <vector>

#include "platform/base/types.h"

// Internal to the SDL backend.

union _XEvent;

/// Files that other programs drop on our windows. SDL names those of this computer; the X server tells the rest, and
/// earlier than SDL.
class FileDrops {
public:
    void Note(const _XEvent& event);
    void Add(const char* file) { files_.push_back(file); }

    /// Of the drop that has just ended: native paths, and addresses of what lies nowhere here.
    std::vector<std::string> TakeFiles();
    /// Where they were let go, in pixels. Only the X server tells.
    POINT Place() const { return place_; }

private:
    POINT place_{};
    std::vector<std::string> files_;
};
