#pragma once

#include <optional>
#include <utility>

#include "platform/window/window.h"

/// The press that opens a popup may go on and choose the entry on which it ends. A short one was a click, from which
/// the hand has slipped.
class OpeningPress {
public:
    /// The message that is handled now opens it.
    void Begin() { since_ = GetMessageTime(); }
    /// Another press is on.
    void Forget() { since_.reset(); }
    /// The button comes up. True when that chooses nothing.
    bool EndsAsClick() {
        const std::optional<LONG> since = std::exchange(since_, std::nullopt);
        return since && GetMessageTime() - *since < static_cast<LONG>(GetDoubleClickTime());
    }

private:
    std::optional<LONG> since_;
};
