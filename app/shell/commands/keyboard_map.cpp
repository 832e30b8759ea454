#include "app/shell/commands/keyboard_map.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

#include "app/program.h"
#include "app/program_texts.h"
#include "app/shell/commands/command_table.h"
#include "app/shell/frame/frame.h"
#include "platform/base/registry.h"

namespace {

constexpr LONG StoredKeysId = 1200;
constexpr std::size_t LongestTable = 200;
constexpr char KeySeparator = '\b';

// Two flags of our own beside those of an accelerator.
constexpr BYTE ShownByMenu = 0x20;  ///< the menu's text names the key already
constexpr BYTE KeyOfSystem = 0x40;  ///< the window manager's: shown, and never an accelerator

/// As it is stored.
struct StoredCommand {
    WORD row;
    BYTE keys[KEY_SLOTS][2];
};
static_assert(sizeof(StoredCommand) == 10);

struct KeyName {
    BYTE key;
    UINT text;
};
constexpr KeyName NamedKeys[] = {
    {0x08, 1065}, {0x09, 1084}, {0x0C, 1094}, {0x0D, 1071}, {0x14, 1066}, {0x1B, 1072}, {0x20, 1083},
    {0x21, 1078}, {0x22, 1077}, {0x23, 1070}, {0x24, 1073}, {0x25, 1088}, {0x26, 1086}, {0x27, 1080},
    {0x28, 1069}, {0x2D, 1074}, {0x2E, 1068}, {0x60, 1089}, {0x61, 1090}, {0x62, 1091}, {0x63, 1092},
    {0x64, 1093}, {0x65, 1094}, {0x66, 1095}, {0x67, 1096}, {0x68, 1097}, {0x69, 1098}, {0x6A, 1076},
    {0x6B, 1103}, {0x6D, 1102}, {0x6E, 1099}, {0x6F, 1100}, {0x90, 1101}, {0x91, 1081},
};
constexpr UINT UnknownKeyText = 1085;
constexpr struct {
    BYTE key;
    char sign;
} SignKeys[] = {{0xBA, ';'}, {0xBB, '='}, {0xBC, ','},  {0xBD, '-'}, {0xBE, '.'}, {0xBF, '/'},
                {0xC0, '`'}, {0xDB, '['}, {0xDC, '\\'}, {0xDD, ']'}, {0xDE, '\''}};

std::string NameOfKey(BYTE key) {
    if (key >= '0' && key <= 'Z') return std::string(1, static_cast<char>(key));
    if (key >= VK_F1 && key < VK_F1 + 24) return 'F' + std::to_string(key - VK_F1 + 1);
    for (const auto& known : SignKeys)
        if (known.key == key) return std::string(1, known.sign);
    for (const KeyName& known : NamedKeys)
        if (known.key == key) return ProgramText(known.text);
    return ProgramText(UnknownKeyText);
}

void ReadStored() {
    std::vector<StoredCommand> stored(LongestTable);
    const LONG bytes = QvGetMetricBinary(program.settings, StoredKeysId, stored.data(),
                                         static_cast<LONG>(stored.size() * sizeof(StoredCommand)));
    stored.resize(static_cast<std::size_t>(std::max<LONG>(bytes, 0)) / sizeof(StoredCommand));
    for (const StoredCommand& record : stored) {
        if (record.row >= CommandTable().size() || !CommandTable()[record.row].name) continue;
        for (std::size_t slot = 0; slot < KEY_SLOTS; ++slot)
            CommandTable()[record.row].keys[slot] = {record.keys[slot][0], record.keys[slot][1]};
    }
}

std::vector<ACCEL> MakeAccelerators() {
    std::vector<ACCEL> rows;
    for (const Command& command : CommandTable()) {
        for (const Key& key : command.keys) {
            if (!key.key || rows.size() == LongestTable) break;
            if (!(key.flags & KeyOfSystem))
                rows.push_back({static_cast<BYTE>(key.flags & ~ShownByMenu), key.key, static_cast<WORD>(command.id)});
        }
    }
    return rows;
}

/// Where text is typed, Ctrl+Delete deletes a word.
bool DeletesText(const MSG& message) {
    return message.message == WM_KEYDOWN && message.wParam == VK_DELETE &&
           (SendMessage(message.hwnd, WM_GETDLGCODE, 0, 0) & DLGC_HASSETSEL);
}

}  // namespace

std::string Keys_FormatKeyName(BYTE flags, BYTE key) {
    std::string name;
    if (flags & FCONTROL) name += ProgramText(1067);
    if (flags & FSHIFT) name += ProgramText(1082);
    if (flags & FALT) name += ProgramText(1063);
    return name + NameOfKey(key);
}

void Keys_UpdateMenuTexts(HMENU menu) {
    for (const Command& command : CommandTable()) {
        const Key key = command.keys[0];
        char text[MAX_PATH];
        if (key.flags & (ShownByMenu | KeyOfSystem)) continue;
        if (!GetMenuString(menu, command.id, text, sizeof text, MF_BYCOMMAND)) continue;
        std::string wanted = text;
        wanted.resize(std::min(wanted.find(KeySeparator), wanted.size()));
        if (key.key) wanted += KeySeparator + Keys_FormatKeyName(key.flags, key.key);
        if (wanted != text) ModifyMenu(menu, command.id, MF_BYCOMMAND | MF_STRING, command.id, wanted.c_str());
    }
}

BOOL Keys_BuildAccelerators(DWORD steps) {
    const HMENU menu = GetMenu(program.frame);
    if (!menu) return FALSE;
    if (steps & KEYS_DEFAULTS)
        for (Command& command : CommandTable()) command.keys = {command.standard};
    if (steps & KEYS_STORED) ReadStored();
    if (!(steps & KEYS_BUILD)) return TRUE;
    const std::vector<ACCEL> rows = MakeAccelerators();
    Keys_UpdateMenuTexts(menu);
    if (!rows.empty())
        program.frameState->accelerators.reset(CreateAcceleratorTable(rows.data(), static_cast<int>(rows.size())));
    return TRUE;
}

void Keys_Save() {
    std::vector<StoredCommand> changed;
    for (const Command& command : CommandTable()) {
        if (!command.keys[1].key && command.keys[0] == command.standard) continue;
        StoredCommand record{static_cast<WORD>(&command - CommandTable().data()), {}};
        for (std::size_t slot = 0; slot < KEY_SLOTS && command.keys[slot].key; ++slot) {
            record.keys[slot][0] = command.keys[slot].flags;
            record.keys[slot][1] = command.keys[slot].key;
        }
        changed.push_back(record);
    }
    if (changed.empty())
        QvDeleteMetric(program.settings, StoredKeysId, REG_BINARY);
    else
        QvSetMetricBinary(program.settings, StoredKeysId, changed.data(),
                          static_cast<LONG>(changed.size() * sizeof(StoredCommand)));
}

BOOL Keys_TranslateAccelerator(MSG* message) {
    const FrameState* const frame = program.frameState;
    return frame && frame->accelerators && !Frame_IsBusy() && !DeletesText(*message) &&
           TranslateAccelerator(program.frame, frame->accelerators.get(), message);
}
