#include "platform/window/backends/sdl/input_method.h"

#include <gio/gio.h>

#include <algorithm>
#include <cstdlib>
#include <mutex>
#include <string_view>
#include <utility>

#include "platform/base/session_bus.h"
#include "platform/window/window.h"

namespace {

constexpr char Service[] = "org.freedesktop.portal.IBus";
constexpr char ContextInterface[] = "org.freedesktop.IBus.InputContext";
constexpr int AnswerMilliseconds = 2000;
constexpr int LeastMilliseconds = 100;

struct Unref {
    void operator()(GVariant* value) const { g_variant_unref(value); }
};
using Value = std::unique_ptr<GVariant, Unref>;

/// A text comes as a record, with its kind and its looks before and behind it.
std::string TextOf(GVariant* arguments) {
    const Value outer(g_variant_get_child_value(arguments, 0));
    const Value record(g_variant_get_variant(outer.get()));
    if (!g_variant_is_of_type(record.get(), G_VARIANT_TYPE("(sa{sv}sv)"))) return {};
    const Value text(g_variant_get_child_value(record.get(), 2));
    return g_variant_get_string(text.get(), nullptr);
}

}  // namespace

std::unique_ptr<InputMethod> InputMethod::Find() {
    const char* const chosen = std::getenv("XMODIFIERS");
    if (!chosen || std::string_view(chosen).find("@im=ibus") == std::string_view::npos) return nullptr;

    GDBusConnection* const connection = ConnectToSessionBus();
    if (!connection) return nullptr;
    std::unique_ptr<InputMethod> found(new InputMethod(connection));
    return found->Begin() ? std::move(found) : nullptr;
}

InputMethod::InputMethod(GDBusConnection* connection) : connection_(connection), patience_(AnswerMilliseconds) {
    g_dbus_connection_add_filter(connection_, Listen, this, nullptr);
}

InputMethod::~InputMethod() {
    g_dbus_connection_close_sync(connection_, nullptr, nullptr);
    g_object_unref(connection_);
}

GVariant* InputMethod::Ask(const char* object, const char* interface, const char* method, GVariant* arguments,
                           const char* results) {
    GError* error = nullptr;
    GVariant* const answer =
        g_dbus_connection_call_sync(connection_, Service, object, interface, method, arguments, G_VARIANT_TYPE(results),
                                    G_DBUS_CALL_FLAGS_NONE, patience_, nullptr, &error);
    // Whoever is only slow is still there, but until it answers again each key waits for a shorter time.
    const bool isLate = g_error_matches(error, G_IO_ERROR, G_IO_ERROR_TIMED_OUT);
    patience_ = isLate ? std::max(patience_ / 2, LeastMilliseconds) : AnswerMilliseconds;
    if (error) isLost_ = !isLate;
    g_clear_error(&error);
    return answer;
}

void InputMethod::Tell(const char* method, GVariant* arguments) {
    if (GVariant* const answer = Ask(context_.c_str(), ContextInterface, method, arguments, "()"))
        g_variant_unref(answer);
}

bool InputMethod::Begin() {
    const Value answer(Ask("/org/freedesktop/IBus", "org.freedesktop.IBus.Portal", "CreateInputContext",
                           g_variant_new("(s)", "Tarvex"), "(o)"));
    if (!answer) return false;
    const char* context = nullptr;
    g_variant_get(answer.get(), "(&o)", &context);
    context_ = context;
    isLost_ = false;
    constexpr guint32 KnowsFocus = 1 << 3;  // and leaves it to the desktop to show what is being composed
    Tell("SetCapabilities", g_variant_new("(u)", KnowsFocus));
    return true;
}

/// Runs in a thread of the connection, before a call that the message came with returns.
GDBusMessage* InputMethod::Listen(GDBusConnection*, GDBusMessage* message, gboolean isIncoming, void* self) {
    if (!isIncoming || g_dbus_message_get_message_type(message) != G_DBUS_MESSAGE_TYPE_SIGNAL) return message;
    auto& method = *static_cast<InputMethod*>(self);
    const char* const member = g_dbus_message_get_member(message);
    GVariant* const body = g_dbus_message_get_body(message);
    if (!member || !body) return message;
    if (std::string_view(member) == "ForwardKeyEvent") method.isKeyReturned_ = true;
    if (std::string_view(member) != "CommitText" || !g_variant_is_of_type(body, G_VARIANT_TYPE("(v)"))) return message;
    {
        const std::lock_guard guard(method.lock_);
        method.texts_.push_back(TextOf(body));
    }
    PostMessage(nullptr, WM_NULL, 0, 0);  // a text may be picked by mouse, without an event of the display
    return message;
}

bool InputMethod::Takes(const Key& key) {
    if (isLost_) return false;
    isKeyReturned_ = false;
    constexpr guint32 Released = 1 << 30;
    const Value answer(Ask(context_.c_str(), ContextInterface, "ProcessKeyEvent",
                           g_variant_new("(uuu)", static_cast<guint32>(key.symbol), static_cast<guint32>(key.code),
                                         static_cast<guint32>(key.state) | (key.isPress ? 0 : Released)),
                           "(b)"));
    gboolean isTaken = FALSE;
    if (answer) g_variant_get(answer.get(), "(b)", &isTaken);
    isComposing_ |= isTaken != FALSE;
    return isTaken && !isKeyReturned_;
}

void InputMethod::SetKeyboard(bool hasKeyboard) {
    if (isLost_ && (!hasKeyboard || !Begin())) return;  // it may have been started anew
    place_ = {};                                        // the desktop forgets it
    Tell(hasKeyboard ? "FocusIn" : "FocusOut", nullptr);
}

void InputMethod::SetPlace(const RECT& place) {
    if (isLost_ || EqualRect(&place, &place_)) return;
    place_ = place;
    g_dbus_connection_call(
        connection_, Service, context_.c_str(), ContextInterface, "SetCursorLocation",
        g_variant_new("(iiii)", place.left, place.top, place.right - place.left, place.bottom - place.top), nullptr,
        G_DBUS_CALL_FLAGS_NONE, AnswerMilliseconds, nullptr, nullptr, nullptr);
}

void InputMethod::EndComposing() {
    if (!std::exchange(isComposing_, false)) return;
    SetKeyboard(false);
    if (!isLost_) SetKeyboard(true);
}

std::vector<std::string> InputMethod::TakeTexts() {
    const std::lock_guard guard(lock_);
    return std::exchange(texts_, {});
}
