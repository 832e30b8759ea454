#pragma once

#include <array>
#include <mutex>
#include <utility>

#include "platform/base/sync.h"
#include "platform/window/window.h"

/// By WM_COMMAND, with the notice's code in the high word. The first two: the type of the input or output was set.
constexpr WORD EFFECTNOTICE_INPUTTYPE = 0;
constexpr WORD EFFECTNOTICE_OUTPUTTYPE = 1;
constexpr WORD EFFECTNOTICE_REPLACED = 100;  ///< all settings at once, by a preset or out of a stream

/// The windows that want to know when somebody else has changed an effect.
class EffectNotices {
public:
    /// An id of 0 takes the window out.
    HRESULT Register(HWND window, WORD id);
    void Post(WORD code);

private:
    struct Slot {
        HWND window = nullptr;
        WORD id = 0;
    };
    Lock lock_;
    std::array<Slot, 2> slots_;
};

/// What the user has set, for the page that edits it and the thread that works by it.
template <typename Params>
class EffectSettings {
public:
    Params Get() const {
        const std::lock_guard guard(lock_);
        return params_;
    }
    void Set(Params params) {
        params.Limit();
        const std::lock_guard guard(lock_);
        params_ = params;
        hasChanged_ = isDirty_ = true;
    }
    void SetField(LONG Params::*field, LONG value) {
        const std::lock_guard guard(lock_);
        Params changed = params_;
        changed.*field = value;
        changed.Limit();
        if (changed == params_) return;
        params_ = changed;
        hasChanged_ = isDirty_ = true;
    }

    /// For the thread that works: whether anything has changed since it last asked.
    bool Take(Params& params) {
        const std::lock_guard guard(lock_);
        params = params_;
        return std::exchange(hasChanged_, false);
    }
    void MarkChanged() {
        const std::lock_guard guard(lock_);
        hasChanged_ = true;
    }
    bool HasChanged() const {
        const std::lock_guard guard(lock_);
        return hasChanged_;
    }

    bool IsDirty() const {
        const std::lock_guard guard(lock_);
        return isDirty_;
    }
    void SetDirty(bool isDirty) {
        const std::lock_guard guard(lock_);
        isDirty_ = isDirty;
    }

private:
    mutable Lock lock_;
    Params params_{};
    bool hasChanged_ = true;
    bool isDirty_ = true;
};
