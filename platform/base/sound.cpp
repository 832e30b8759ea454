#include <canberra.h>

#include "platform/base/system.h"
#include "platform/base/text.h"

namespace {

/// The name under which sound themes know one of the program's sounds.
const char* ThemeName(std::string_view name) {
    const struct {
        std::string_view name;
        const char* themeName;
    } sounds[] = {{"SystemExclamation", "dialog-warning"},
                  {"SystemAsterisk", "dialog-information"},
                  {"SystemQuestion", "dialog-question"},
                  {"Quorvane_DoneProcessing", "complete"}};
    for (const auto& sound : sounds)
        if (EqualNoCase(sound.name, name)) return sound.themeName;
    return "bell";
}

/// Lives as long as the process: sounds may still be heard when a window that started them is gone.
ca_context* Player() {
    static ca_context* const player = [] {
        ca_context* made = nullptr;
        return ca_context_create(&made) == CA_SUCCESS ? made : nullptr;
    }();
    return player;
}

}  // namespace

BOOL sndPlaySound(LPCSTR name, UINT) {
    if (name && Player()) ca_context_play(Player(), 0, CA_PROP_EVENT_ID, ThemeName(name), nullptr);
    return TRUE;
}
