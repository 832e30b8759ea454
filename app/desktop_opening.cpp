#include "app/desktop_opening.h"

#include <memory>
#include <utility>
#include <vector>

#include "app/program.h"
#include "platform/base/sync.h"
#include "platform/base/thread.h"
#include "platform/window/window.h"

namespace {

std::vector<UniqueHandle> openings;  ///< their threads

DWORD Open(void* parameter) {
    std::unique_ptr<DesktopOpening> opening(static_cast<DesktopOpening*>(parameter));
    if (opening->open() || !program.frame) return 0;
    if (PostMessage(program.frame, FRM_NOTOPENED, 0, reinterpret_cast<LPARAM>(opening.get()))) opening.release();
    return 0;
}

}  // namespace

void OpenOnDesktop(DesktopOpening opening) {
    auto* const own = new DesktopOpening(std::move(opening));
    openings.emplace_back(CreateThread(nullptr, 0, Open, own, 0, nullptr));
}

bool IsDesktopOpening() {
    std::erase_if(openings, [](const auto& thread) { return WaitForSingleObject(thread.get(), 0) != WAIT_TIMEOUT; });
    return !openings.empty();
}
