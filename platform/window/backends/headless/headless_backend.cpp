#include "platform/window/backends/headless/headless_backend.h"

#include "platform/window/end_of_session.h"

std::vector<MonitorRecord> HeadlessBackend::Monitors() {
    const RECT area{0, 0, screen_.cx, screen_.cy};
    return {{.area = area, .work = area, .primary = true, .name = "headless"}};
}

std::vector<DesktopEvent> HeadlessBackend::TakeEvents() {
    while (!acts_.empty() && acts_.front().makeEvent) {
        const UserAct act = std::move(acts_.front());
        acts_.pop_front();
        if (std::optional<DesktopEvent> event = act.makeEvent()) {
            FollowUser(*event);
            return {std::move(*event)};
        }
    }
    return {};
}

bool HeadlessBackend::ActWhenIdle() {
    if (acts_.empty() || !acts_.front().look) return false;
    const UserAct act = std::move(acts_.front());
    acts_.pop_front();
    act.look();
    return true;
}

void HeadlessBackend::FollowUser(const DesktopEvent& event) {
    switch (event.kind) {
        case DesktopEvent::Kind::PointerMove:
            pointer_ = event.point;
            isPointerOutside_ = false;
            break;
        case DesktopEvent::Kind::ButtonDown:
            keysDown_.insert(event.button);
            break;
        case DesktopEvent::Kind::ButtonUp:
            keysDown_.erase(event.button);
            break;
        case DesktopEvent::Kind::KeyDown:
            keysDown_.insert(event.key);
            break;
        case DesktopEvent::Kind::KeyUp:
            keysDown_.erase(event.key);
            break;
        default:
            break;
    }
}

std::unique_ptr<DesktopBackend> CreateHeadlessBackend(bool hasUser) {
    WatchForEndOfSession();
    return std::make_unique<HeadlessBackend>(hasUser, SIZE{1280, 1024});
}
