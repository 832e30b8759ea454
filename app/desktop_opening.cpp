#include "app/desktop_opening.h"

#include <memory>
#include <utility>

#include "app/program.h"
#include "platform/base/slow_work.h"
#include "platform/window/window.h"

void OpenOnDesktop(DesktopOpening opening) {
    StartSlowWork([opening = std::move(opening)] {
        if (opening.open() || !program.frame) return;
        auto failed = std::make_unique<DesktopOpening>(opening);
        if (PostMessage(program.frame, FRM_NOTOPENED, 0, reinterpret_cast<LPARAM>(failed.get()))) failed.release();
    });
}
