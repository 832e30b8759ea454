#include "kernel/controls/view_fields.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <string_view>

#include "kernel/runtime/numtext.h"
#include "platform/base/text.h"

// From fields to texts and back.

namespace {

constexpr DWORD MaximumSize = 65536;
constexpr LONG Decimals = 8;
constexpr std::size_t NumberRoom = 512;

WORD TypeOf(const _qvviewfield& field) { return field.type & 0xFF; }
bool IsBit(const _qvviewfield& field) { return TypeOf(field) == QVVF_BIT || TypeOf(field) == QVVF_NOTBIT; }
bool IsInverted(const _qvviewfield& field) { return TypeOf(field) == QVVF_NOTBOOLEAN || TypeOf(field) == QVVF_NOTBIT; }

template <typename T>
T Load(const BYTE* at) {
    T value;
    std::memcpy(&value, at, sizeof value);
    return value;
}

std::int64_t LoadSigned(const BYTE* at, DWORD size) {
    switch (size) {
        case 1:
            return Load<std::int8_t>(at);
        case 2:
            return Load<std::int16_t>(at);
        case 4:
            return Load<std::int32_t>(at);
        default:
            return 0;
    }
}

std::uint64_t LoadUnsigned(const BYTE* at, DWORD size) {
    switch (size) {
        case 1:
            return *at;
        case 2:
            return Load<std::uint16_t>(at);
        case 4:
            return Load<std::uint32_t>(at);
        default:
            return 0;
    }
}

bool LoadBit(const BYTE* record, DWORD number) { return (record[number / 8] >> number % 8 & 1) != 0; }

/// The low bytes of the value. TRUE when the field had others.
LONG Store(BYTE* at, DWORD size, std::uint64_t value) {
    if (size != 1 && size != 2 && size != 4 && size != 8) return FALSE;
    if (std::memcmp(at, &value, size) == 0) return FALSE;
    std::memcpy(at, &value, size);
    return TRUE;
}

template <typename T>
LONG StoreNumber(BYTE* at, double number) {
    const T before = Load<T>(at), value = static_cast<T>(number);
    std::memcpy(at, &value, sizeof value);
    return value < before || value > before;
}

LONG StoreText(char* at, DWORD size, LPCSTR text) {
    if (size == 0 || std::strncmp(at, text, size) == 0) return FALSE;
    lstrcpyn(at, text, static_cast<int>(size));
    return TRUE;
}

LONG StoreBoolean(BYTE* record, const _qvviewfield& field, LPCSTR text) {
    const char first = *SkipSpace(text);
    const bool isTrue = first && std::string_view("1TtYy").find(first) != std::string_view::npos;
    if (!isTrue && (!first || std::string_view("0FfNn").find(first) == std::string_view::npos)) return FALSE;
    const bool value = isTrue != IsInverted(field);
    BYTE* const at = record + field.offset;
    if (!IsBit(field)) return Store(at, field.size, value);
    if (LoadBit(at, field.size) == value) return FALSE;
    at[field.size / 8] ^= static_cast<BYTE>(1 << field.size % 8);
    return TRUE;
}

void FormatNumber(char* text, const BYTE* at, const _qvviewfield& field) {
    switch (TypeOf(field)) {
        case QVVF_SIGNED:
            QvLongToText(static_cast<LONG>(LoadSigned(at, field.size)), text, TRUE);
            break;
        case QVVF_UNSIGNED:
            QvDWordToText(static_cast<DWORD>(LoadUnsigned(at, field.size)), text, TRUE);
            break;
        case QVVF_HEX:
            wsprintf(text, "%X", static_cast<DWORD>(LoadUnsigned(at, field.size)));
            break;
        case QVVF_BOOLEAN:
        case QVVF_NOTBOOLEAN:
            lstrcpy(text, (LoadUnsigned(at, field.size) != 0) != IsInverted(field) ? "TRUE" : "FALSE");
            break;
        case QVVF_BIT:
        case QVVF_NOTBIT:
            lstrcpy(text, LoadBit(at, field.size) != IsInverted(field) ? "TRUE" : "FALSE");
            break;
        case QVVF_FLOAT:
        case QVVF_DOUBLE: {
            const double value = field.size == 4 ? Load<float>(at) : field.size == 8 ? Load<double>(at) : 0;
            QvDoubleToText(text, value, Decimals, TRUE);
            break;
        }
        case QVVF_SIGNED64:
            QvLongLongToText(field.size == 8 ? Load<LONGLONG>(at) : 0, text, TRUE);
            break;
        case QVVF_UNSIGNED64: {
            const auto value = field.size == 8 ? Load<std::uint64_t>(at) : 0;
            QvDWordLongToText(static_cast<DWORD>(value), static_cast<DWORD>(value >> 32), text, TRUE);
            break;
        }
        default:
            break;
    }
}

}  // namespace

LONG QvViewGetFieldText(LPSTR text, LONG size, const void* record, const _qvviewfield* field) {
    if (size <= 0) return 0;
    text[0] = '\0';
    const BYTE* const at = static_cast<const BYTE*>(record) + field->offset;
    if (TypeOf(*field) == QVVF_CUSTOM) {
        if (!field->customText) return 0;
        field->customText(field->userData, text, size, const_cast<BYTE*>(at), 0, WM_GETTEXT);
        return lstrlen(text);
    }
    if (TypeOf(*field) == QVVF_TEXT) {
        // A field that is full may lack its end.
        const auto room = static_cast<int>(std::min(field->size, static_cast<DWORD>(size)));
        if (room > 0) lstrcpyn(text, reinterpret_cast<LPCSTR>(at), room);
        return lstrlen(text);
    }
    char number[NumberRoom] = "";
    FormatNumber(number, at, *field);
    lstrcpyn(text, number, size);
    return lstrlen(text);
}

LONG QvViewSetFieldText(void* record, const _qvviewfield* field, LPCSTR text) {
    if (field->size > MaximumSize) return FALSE;
    BYTE* const at = static_cast<BYTE*>(record) + field->offset;
    LPCSTR end = nullptr;
    switch (TypeOf(*field)) {
        case QVVF_TEXT:
            return StoreText(reinterpret_cast<char*>(at), field->size, text);
        case QVVF_SIGNED:
        case QVVF_SIGNED64:
            return Store(at, field->size, static_cast<std::uint64_t>(QvTextToLongLongToken(text, &end)));
        case QVVF_UNSIGNED:
        case QVVF_UNSIGNED64:
            return Store(at, field->size, QvTextToDWordLongToken(text, &end));
        case QVVF_HEX:
            return field->size > 4 ? FALSE : Store(at, field->size, QvHexToDWordToken(text, &end));
        case QVVF_BOOLEAN:
        case QVVF_NOTBOOLEAN:
        case QVVF_BIT:
        case QVVF_NOTBIT:
            return StoreBoolean(static_cast<BYTE*>(record), *field, text);
        case QVVF_FLOAT:
        case QVVF_DOUBLE:
            if (field->size == 4) return StoreNumber<float>(at, QvTextToDoubleToken(text, &end));
            return field->size == 8 ? StoreNumber<double>(at, QvTextToDoubleToken(text, &end)) : FALSE;
        case QVVF_CUSTOM:
            if (!field->customText) return FALSE;
            return field->customText(field->userData, const_cast<LPSTR>(text), lstrlen(text), at, 0, WM_SETTEXT);
        default:
            return FALSE;
    }
}
