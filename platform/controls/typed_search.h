#pragma once

#include <functional>
#include <string>

#include "platform/base/types.h"

// Internal to the controls: finding items by typing how they begin.

class TypedSearch {
public:
    /// Whether the next character belongs to what was typed.
    bool IsRunning() const;
    void End() { typed_.clear(); }
    /// The item to go to from `current`, or -1. One character again and again goes from match to match.
    int Type(char32_t character, int current, int count, const std::function<std::string(int)>& textOf);

private:
    std::string typed_;
    DWORD lastTime_ = 0;
};

/// The first item from `start` on, all the way around, that begins so, whatever its case; -1 when there is none.
int FindItemByStart(const std::string& text, int start, int count, const std::function<std::string(int)>& textOf);
