/*
 * Makes random GUIDs and turns them into text and back. Both directions walk the same pattern, in
 * which x stands for a digit and every other character for itself, and both use the same table of
 * byte positions, so a text that was written reads back as the same GUID.
 */
#include <sys/random.h>

#include <cstring>
#include <string_view>

#include "platform/base/text.h"
#include "platform/com/com.h"

namespace {

constexpr std::u16string_view Form = u"{xxxxxxxx-xxxx-xxxx-xxxx-xxxxxxxxxxxx}";

/// The value of a hexadecimal digit, -1 for anything else.
int DigitValue(WCHAR character) {
    if (character >= '0' && character <= '9') return character - '0';
    // Setting this bit makes capitals small: 'B' is 0x42, becomes 0x62 and yields 11.
    const WCHAR lower = character | 0x20;
    return lower >= 'a' && lower <= 'f' ? lower - 'a' + 10 : -1;
}

/// The 16 bytes in the order in which the text shows them; the first three fields are numbers and stand turned round.
constexpr std::size_t ShownBytes[16] = {3, 2, 1, 0, 5, 4, 7, 6, 8, 9, 10, 11, 12, 13, 14, 15};

}  // namespace

HRESULT CoCreateGuid(GUID* guid) {
    if (!guid) return E_INVALIDARG;
    if (getrandom(guid, sizeof *guid, 0) != sizeof *guid) return E_FAIL;
    guid->Data3 = static_cast<WORD>((guid->Data3 & 0x0FFF) | 0x4000);  // version 4: random
    // The top two bits become 10, the variant of RFC 4122, so this byte lies between 0x80 and
    // 0xBF.
    guid->Data4[0] = static_cast<BYTE>((guid->Data4[0] & 0x3F) | 0x80);
    return S_OK;
}

int StringFromGUID2(REFGUID guid, LPWSTR out, int size) {
    const int needed = static_cast<int>(Form.size()) + 1;
    if (!out || size < needed) return 0;
    BYTE bytes[sizeof guid];
    std::memcpy(bytes, &guid, sizeof guid);
    std::size_t digit = 0;
    for (const WCHAR form : Form) {
        if (form != 'x') {
            *out++ = form;
            continue;
        }
        // Two digits share a byte: digits 0 and 1 both come from bytes[3], the high half first.
        const BYTE byte = bytes[ShownBytes[digit / 2]];
        *out++ = u"0123456789ABCDEF"[digit++ % 2 == 0 ? byte >> 4 : byte & 15];
    }
    *out = u'\0';
    return needed;
}

HRESULT CLSIDFromString(LPCWSTR text, CLSID* clsid) {
    if (!clsid) return E_INVALIDARG;
    *clsid = GUID_NULL;
    const std::u16string_view given = text ? text : u"";
    if (given.size() != Form.size()) return CO_E_CLASSSTRING;
    BYTE bytes[sizeof *clsid]{};
    std::size_t digit = 0;
    for (std::size_t i = 0; i < Form.size(); ++i) {
        const int value = Form[i] == 'x' ? DigitValue(given[i]) : given[i] == Form[i] ? 0 : -1;
        if (value < 0) return CO_E_CLASSSTRING;
        if (Form[i] != 'x') continue;
        BYTE& byte = bytes[ShownBytes[digit++ / 2]];
        // The first digit moves up when the second arrives: A and 5 give 0x0A, then 0xA5.
        byte = static_cast<BYTE>(byte << 4 | value);
    }
    // Copied only once the whole text has passed, so a malformed one leaves GUID_NULL.
    std::memcpy(clsid, bytes, sizeof bytes);
    return S_OK;
}
