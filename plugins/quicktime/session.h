#pragma once

#include "platform/base/types.h"

// Whether movies can be read and written at all. It is found out once, when somebody first needs to know.

constexpr HRESULT QV_E_NOQUICKTIME = MakeHresult(0x8004E047);

/// TRUE starts the process's session, FALSE stops it: each start that succeeds needs one stop. S_FALSE from a stop
/// means that others still need it.
HRESULT QtPlugin_QuickTimeSession(BOOL start);

/// Takes part in the session as long as it lives.
class QuickTimeSession {
public:
    QuickTimeSession() : result_(QtPlugin_QuickTimeSession(TRUE)) {}
    ~QuickTimeSession() {
        if (SUCCEEDED(result_)) QtPlugin_QuickTimeSession(FALSE);
    }
    QuickTimeSession(const QuickTimeSession&) = delete;
    QuickTimeSession& operator=(const QuickTimeSession&) = delete;

    HRESULT Result() const { return result_; }
    explicit operator bool() const { return SUCCEEDED(result_); }

private:
    const HRESULT result_;
};

/// For tests: who answers, and a process that hasn't asked yet.
void ResetQuickTimeSession(bool (*canWriteMovies)());
