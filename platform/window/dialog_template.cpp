#include <array>

#include "platform/base/resource_reader.h"
#include "platform/window/dialog_record.h"

namespace {

constexpr std::size_t MostItems = 256;
constexpr SHORT LargestFont = 72;  ///< in points
constexpr WORD ExtendedMark = 0xFFFF;
constexpr WORD OrdinalMark = 0xFFFF;

/// A text, or a number behind a mark.
std::string ReadName(ResourceReader& reader, UINT* ordinal) {
    *ordinal = 0;
    if (reader.Peek<WORD>() != OrdinalMark) return reader.ReadText();
    reader.Skip(sizeof(WORD));
    *ordinal = reader.Read<WORD>();
    return {};
}

std::string ReadTextOnly(ResourceReader& reader) {
    UINT ignored;
    return ReadName(reader, &ignored);
}

RECT ReadPlace(ResourceReader& reader) {
    const auto x = reader.Read<SHORT>(), y = reader.Read<SHORT>(), width = reader.Read<SHORT>(),
               height = reader.Read<SHORT>();
    return {x, y, width, height};
}

std::string ClassName(const std::string& name, UINT ordinal) {
    constexpr UINT First = 0x80;
    constexpr std::array Standard{"Button", "Edit", "Static", "ListBox", "ScrollBar", "ComboBox"};
    if (ordinal >= First && ordinal < First + Standard.size()) return Standard[ordinal - First];
    return name;
}

std::string NameOrNumber(const std::string& name, UINT ordinal) {
    return ordinal ? '#' + std::to_string(ordinal) : name;
}

DialogItem ReadItem(ResourceReader& reader, bool isExtended) {
    DialogItem item;
    reader.Align();
    if (isExtended) reader.Skip(sizeof(DWORD));  // help id
    const auto first = reader.Read<DWORD>(), second = reader.Read<DWORD>();
    item.style = isExtended ? second : first;
    item.exStyle = isExtended ? first : second;
    item.place = ReadPlace(reader);
    item.id = isExtended ? reader.Read<LONG>() : reader.Read<WORD>();
    UINT ordinal = 0;
    const std::string name = ReadName(reader, &ordinal);
    item.className = ClassName(name, ordinal);
    item.text = ReadName(reader, &item.picture);
    // Creation data, which no control here takes. The standard form counts the count itself.
    if (const auto data = reader.Read<WORD>()) reader.Skip(isExtended ? data : data - sizeof(WORD));
    return item;
}

}  // namespace

bool ReadDialogTemplate(const void* bytes, DialogDescription* dialog) {
    if (!bytes) return false;
    ResourceReader reader(bytes);
    const auto start = reader.Read<DWORD>();
    const bool isExtended = HIWORD(start) == ExtendedMark;
    if (isExtended) {
        if (LOWORD(start) != 1) return false;
        reader.Skip(sizeof(DWORD));  // help id
        dialog->exStyle = reader.Read<DWORD>();
        dialog->style = reader.Read<DWORD>();
    } else {
        dialog->style = start;
        dialog->exStyle = reader.Read<DWORD>();
    }
    const auto count = reader.Read<WORD>();
    if (count > MostItems) return false;
    dialog->place = ReadPlace(reader);
    UINT ordinal = 0;
    std::string name = ReadName(reader, &ordinal);
    dialog->menu = NameOrNumber(name, ordinal);
    name = ReadName(reader, &ordinal);
    if (!name.empty() || ordinal) dialog->className = NameOrNumber(name, ordinal);
    dialog->title = ReadTextOnly(reader);
    if (dialog->style & DS_SETFONT) {
        dialog->pointSize = reader.Read<SHORT>();
        if (dialog->pointSize > LargestFont) return false;
        if (isExtended) {
            dialog->weight = reader.Read<WORD>();
            dialog->isItalic = reader.Read<BYTE>() != 0;
            reader.Skip(1);  // character set
        }
        dialog->face = ReadTextOnly(reader);
    }
    for (WORD i = 0; i < count; ++i) dialog->items.push_back(ReadItem(reader, isExtended));
    return reader.IsWhole();
}
