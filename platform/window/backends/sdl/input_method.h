#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "platform/base/sync.h"
#include "platform/base/types.h"

struct _GDBusConnection;
struct _GDBusMessage;
struct _GVariant;

/// IBus, with which people write Chinese, Japanese or Korean. SDL speaks to it as well, but not to the end: it loses
/// the keys that come back, which with Korean are spaces, Return and the arrows.
class InputMethod {
public:
    /// Null without it. Other input methods are left to SDL.
    static std::unique_ptr<InputMethod> Find();
    ~InputMethod();
    InputMethod(const InputMethod&) = delete;
    InputMethod& operator=(const InputMethod&) = delete;

    struct Key {
        unsigned long symbol = 0;  ///< as the X server names it
        unsigned code = 0, state = 0;
        bool isPress = false;
    };
    /// Whether the key goes into what is being composed, and not to the program.
    bool Takes(const Key& key);
    void SetKeyboard(bool hasKeyboard);
    void SetPlace(const RECT& place);  ///< of the caret on the screen, in pixels
    /// What is being composed becomes text, or nothing, as is the custom of its language.
    void EndComposing();
    /// What has become text since the last call.
    std::vector<std::string> TakeTexts();

private:
    explicit InputMethod(_GDBusConnection* connection);
    bool Begin();
    _GVariant* Ask(const char* object, const char* interface, const char* method, _GVariant* arguments,
                   const char* results);
    void Tell(const char* method, _GVariant* arguments);
    static _GDBusMessage* Listen(_GDBusConnection*, _GDBusMessage* message, int isIncoming, void* self);

    _GDBusConnection* connection_;
    int patience_;  ///< with the next answer, in milliseconds
    std::string context_;
    Lock lock_;
    std::vector<std::string> texts_;
    std::atomic<bool> isKeyReturned_ = false;
    bool isComposing_ = false;
    bool isLost_ = false;
    RECT place_{};
};
