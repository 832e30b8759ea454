#include <array>
#include <cstring>

#include "platform/base/resource_container.h"
#include "platform/base/text.h"
#include "platform/window/dialog_record.h"

namespace {

constexpr std::size_t MostItems = 256;
constexpr SHORT LargestFont = 72;  ///< in points
constexpr WORD ExtendedMark = 0xFFFF;
constexpr WORD OrdinalMark = 0xFFFF;

class TemplateReader {
public:
    explicit TemplateReader(const void* bytes)
        : start_(static_cast<const BYTE*>(bytes)), size_(BytesOfResource(bytes)) {}

    /// 0 behind the end.
    template <typename T>
    T Read() {
        T value{};
        if (position_ <= size_ && size_ - position_ >= sizeof value)
            std::memcpy(&value, start_ + position_, sizeof value);
        position_ += sizeof value;
        return value;
    }
    void Skip(std::size_t bytes) { position_ += bytes; }
    void Align() { position_ = (position_ + 3) / 4 * 4; }
    /// A damaged language module may end too early.
    bool IsWhole() const { return position_ <= size_; }

    /// A text, or a number behind a mark.
    std::string Name(UINT* ordinal) {
        *ordinal = 0;
        WORD unit = Read<WORD>();
        if (unit == OrdinalMark) {
            *ordinal = Read<WORD>();
            return {};
        }
        std::u16string text;
        for (; unit; unit = Read<WORD>()) text += static_cast<char16_t>(unit);
        return FromWide(text);
    }
    std::string Text() {
        UINT ignored;
        return Name(&ignored);
    }
    RECT Place() {
        const auto x = Read<SHORT>(), y = Read<SHORT>(), width = Read<SHORT>(), height = Read<SHORT>();
        return {x, y, width, height};
    }

private:
    const BYTE* start_;
    std::size_t size_;
    std::size_t position_ = 0;
};

std::string ClassName(const std::string& name, UINT ordinal) {
    constexpr UINT First = 0x80;
    constexpr std::array Standard{"Button", "Edit", "Static", "ListBox", "ScrollBar", "ComboBox"};
    if (ordinal >= First && ordinal < First + Standard.size()) return Standard[ordinal - First];
    return name;
}

std::string NameOrNumber(const std::string& name, UINT ordinal) {
    return ordinal ? '#' + std::to_string(ordinal) : name;
}

DialogItem ReadItem(TemplateReader& reader, bool isExtended) {
    DialogItem item;
    reader.Align();
    if (isExtended) reader.Skip(sizeof(DWORD));  // help id
    const auto first = reader.Read<DWORD>(), second = reader.Read<DWORD>();
    item.style = isExtended ? second : first;
    item.exStyle = isExtended ? first : second;
    item.place = reader.Place();
    item.id = isExtended ? reader.Read<LONG>() : reader.Read<WORD>();
    UINT ordinal = 0;
    const std::string name = reader.Name(&ordinal);
    item.className = ClassName(name, ordinal);
    item.text = reader.Name(&item.picture);
    // Creation data, which no control here takes. The standard form counts the count itself.
    if (const auto data = reader.Read<WORD>()) reader.Skip(isExtended ? data : data - sizeof(WORD));
    return item;
}

}  // namespace

bool ReadDialogTemplate(const void* bytes, DialogDescription* dialog) {
    if (!bytes) return false;
    TemplateReader reader(bytes);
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
    dialog->place = reader.Place();
    UINT ordinal = 0;
    std::string name = reader.Name(&ordinal);
    dialog->menu = NameOrNumber(name, ordinal);
    name = reader.Name(&ordinal);
    if (!name.empty() || ordinal) dialog->className = NameOrNumber(name, ordinal);
    dialog->title = reader.Text();
    if (dialog->style & DS_SETFONT) {
        dialog->pointSize = reader.Read<SHORT>();
        if (dialog->pointSize > LargestFont) return false;
        if (isExtended) {
            dialog->weight = reader.Read<WORD>();
            dialog->isItalic = reader.Read<BYTE>() != 0;
            reader.Skip(1);  // character set
        }
        dialog->face = reader.Text();
    }
    for (WORD i = 0; i < count; ++i) dialog->items.push_back(ReadItem(reader, isExtended));
    return reader.IsWhole();
}
