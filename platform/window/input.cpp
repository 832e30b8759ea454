#include "platform/window/input.h"

#include <algorithm>
#include <deque>
#include <optional>
#include <utility>

#include "platform/base/clock.h"
#include "platform/window/end_of_session.h"
#include "platform/window/last_press.h"
#include "platform/window/scrolled_client.h"

// The queue of what has happened on the desktop. Events become messages only when somebody asks for one: until then
// the program may have moved, disabled or captured something.

namespace {

struct PendingEvent {
    std::uint64_t number = 0;
    DesktopEvent event;
};

struct InputQueue {
    std::deque<PendingEvent> events;
    std::uint64_t lastNumber = 0;
    POINT lastPoint{-1, -1};
    PendingEvent lastPress;
    std::optional<DWORD> lastPressTime;  ///< of a key or button, when it came

    void Add(DesktopEvent event) { events.push_back({++lastNumber, std::move(event)}); }

    const PendingEvent* FirstAfter(std::uint64_t number) const {
        const auto found =
            std::ranges::find_if(events, [&](const PendingEvent& entry) { return entry.number > number; });
        return found == events.end() ? nullptr : &*found;
    }

    /// False when a loop inside has already taken it.
    bool Remove(std::uint64_t number) {
        return std::erase_if(events, [&](const PendingEvent& entry) { return entry.number == number; }) != 0;
    }
    bool Contains(std::uint64_t number) const {
        return std::ranges::any_of(events, [&](const PendingEvent& entry) { return entry.number == number; });
    }
};

InputQueue& Input() {
    static InputQueue queue;
    return queue;
}

using Kind = DesktopEvent::Kind;

bool IsOfMouse(const DesktopEvent& event) {
    return event.kind == Kind::PointerMove || event.kind == Kind::ButtonDown || event.kind == Kind::ButtonUp ||
           event.kind == Kind::Wheel;
}

bool IsOfKeyboard(const DesktopEvent& event) { return event.kind == Kind::KeyDown || event.kind == Kind::KeyUp; }

/// The states that GetKeyState tells change with the messages, also with those that nobody gets.
void NoteState(const DesktopEvent& event) {
    switch (event.kind) {
        case Kind::ButtonDown:
            NoteKey(event.button, true);
            break;
        case Kind::ButtonUp:
            NoteKey(event.button, false);
            break;
        case Kind::KeyDown:
            if (!event.repeated) NoteKey(event.key, true);
            break;
        case Kind::KeyUp:
            NoteKey(event.key, false);
            break;
        default:
            break;
    }
}

bool TakeFromQueue(const MessageFilter& filter, bool remove, MSG* message) {
    std::uint64_t passedOver = 0;
    while (const PendingEvent* next = Input().FirstAfter(passedOver)) {
        const std::uint64_t number = next->number;
        const DesktopEvent event = next->event;  // windows that are asked may change the queue
        if (!IsOfMouse(event) && !IsOfKeyboard(event)) {
            Input().Remove(number);
            FollowDesktopEvent(event);
            continue;
        }
        const std::optional<InputMessage> input = IsOfMouse(event) ? MouseMessageFor(event) : KeyMessageFor(event);
        if (!Input().Contains(number)) continue;
        if (input && !filter.Takes(input->message.hwnd, input->message.message)) {
            passedOver = number;
            continue;
        }
        if (input && !remove) {
            *message = input->message;
            return true;
        }
        Input().Remove(number);
        if (event.kind == Kind::ButtonDown) Input().lastPress = {number, event};
        NoteState(event);
        if (!input || (IsOfMouse(event) && !PrepareMouseMessage(event, *input))) continue;
        if (event.kind == Kind::KeyDown) NoteTypedText(input->message, event.text);
        *message = input->message;
        return true;
    }
    return false;
}

}  // namespace

bool TakeInput(const MessageFilter& filter, bool remove, MSG* message) {
    if (IsSessionEnding()) AskToEndSession();
    FollowNewRoom();
    do {
        if (TakeFromQueue(filter, remove, message)) return true;
    } while (TakeDesktopEvents());
    return false;
}

bool TakeDesktopEvents() {
    InputQueue& queue = Input();
    std::vector<DesktopEvent> events = Backend().TakeEvents();
    for (DesktopEvent& event : events) {
        if (IsOfMouse(event)) {
            event.point = PointerForProgram(event.point);
            const POINT last = std::exchange(queue.lastPoint, event.point);
            const bool isNews = event.point.x != last.x || event.point.y != last.y;
            if (event.kind == Kind::PointerMove && !isNews) continue;
        }
        if (event.kind == Kind::KeyDown || event.kind == Kind::ButtonDown) queue.lastPressTime = GetTickCount();
        const bool followsMove = !queue.events.empty() && queue.events.back().event.kind == Kind::PointerMove;
        if (event.kind == Kind::PointerMove && followsMove) queue.events.pop_back();
        queue.Add(std::move(event));
    }
    return !events.empty();
}

DWORD TimeSincePress() {
    return OnWindowThread([] {
        TakeDesktopEvents();
        const std::optional<DWORD> last = Input().lastPressTime;
        return last ? GetTickCount() - *last : INFINITE;
    });
}

POINT LastPointerPlace() { return Input().lastPoint; }

void AddPointerMove(POINT screen) {
    Input().lastPoint = screen;
    Input().Add({.kind = Kind::PointerMove, .point = screen});
    WakeWindowThread();
}

void RepeatPress() { Input().events.push_front(Input().lastPress); }

void DropInput() { Input() = {}; }
