#include "plugins/quicktime/session.h"

#include <mutex>

#include "platform/base/sync.h"
#include "platform/media/quicktime/compressors.h"

namespace {

struct Session {
    Lock lock;
    bool (*canWriteMovies)() = CanWriteMovies;
    int users = 0;
    bool isUnavailable = false;
};

Session& TheSession() {
    static Session session;
    return session;
}

}  // namespace

HRESULT QtPlugin_QuickTimeSession(BOOL start) {
    Session& session = TheSession();
    std::lock_guard guard(session.lock);
    if (!start) return --session.users == 0 ? S_OK : S_FALSE;
    if (session.users == 0 && !session.isUnavailable) session.isUnavailable = !session.canWriteMovies();
    if (session.isUnavailable) return QV_E_NOQUICKTIME;
    ++session.users;
    return S_OK;
}

void ResetQuickTimeSession(bool (*canWriteMovies)()) {
    Session& session = TheSession();
    std::lock_guard guard(session.lock);
    session.canWriteMovies = canWriteMovies;
    session.isUnavailable = false;
}
