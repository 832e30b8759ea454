#include "kernel/ui/dialog_template.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

#include "kernel/runtime/strings.h"
#include "platform/base/memory.h"
#include "platform/base/text.h"

namespace {

constexpr WORD MostItems = 256;
constexpr WORD OrdinalMark = 0xFFFF;
constexpr WORD ExtendedVersion = 1;
constexpr char DefaultFace[] = "MS Sans Serif";
constexpr WORD DefaultPoints = 8;
constexpr WORD DefaultWeight = 400;
constexpr BYTE DefaultCharSet = 1;

WORD Ordinal(LPCSTR text) { return static_cast<WORD>(reinterpret_cast<UINT_PTR>(text)); }

LPCSTR Resolve(HQVLANG lang, LPCSTR text) {
    if (text && IS_INTRESOURCE(text)) text = QvGetString2(lang, Ordinal(text));
    return text ? text : "";
}

// ---- Writing

class TemplateWriter {
public:
    template <typename Value>
    void Put(Value value) {
        const auto* bytes = reinterpret_cast<const BYTE*>(&value);
        bytes_.insert(bytes_.end(), bytes, bytes + sizeof value);
    }
    void PutText(LPCSTR text) {
        for (const WCHAR unit : ToWide(text)) Put(unit);
        Put(WCHAR{0});
    }
    void PutOrdinalOrText(LPCSTR value) {
        if (IS_INTRESOURCE(value)) {
            Put(OrdinalMark);
            Put(Ordinal(value));
        } else {
            PutText(value);
        }
    }
    /// A menu or a window class may be left out.
    void PutOptional(LPCSTR value) { value ? PutOrdinalOrText(value) : Put(WORD{0}); }
    void PutBytes(const void* data, WORD size) {
        Put(size);
        const auto* bytes = static_cast<const BYTE*>(data);
        if (size) bytes_.insert(bytes_.end(), bytes, bytes + size);
    }
    void Align() { bytes_.resize((bytes_.size() + 3) & ~std::size_t{3}); }

    DLGTEMPLATE* Finish(WORD* length) {
        Align();
        void* block = GlobalAlloc(GPTR, bytes_.size());
        if (block) std::memcpy(block, bytes_.data(), bytes_.size());
        if (length) *length = static_cast<WORD>(bytes_.size());
        return static_cast<DLGTEMPLATE*>(block);
    }

private:
    std::vector<BYTE> bytes_;
};

template <typename Record>
void PutPlace(TemplateWriter& out, const Record& record) {
    for (const SHORT value : {record.x, record.y, record.width, record.height}) out.Put(value);
}

// ---- Reading

/// Every read stays inside the template; what lies behind its end reads as 0 and fails the whole.
class TemplateReader {
public:
    TemplateReader(const void* data, std::size_t size) : data_(static_cast<const BYTE*>(data)), size_(size) {}

    template <typename Value>
    Value Take() {
        Value value{};
        if (sizeof value > size_ - at_) {
            Fail();
            return value;
        }
        std::memcpy(&value, data_ + at_, sizeof value);
        at_ += sizeof value;
        return value;
    }
    std::u16string TakeText() {
        std::u16string text;
        for (WCHAR unit; (unit = Take<WCHAR>());) text += unit;
        return text;
    }
    const BYTE* TakeBytes(std::size_t count) {
        if (count > size_ - at_) {
            Fail();
            return nullptr;
        }
        at_ += count;
        return data_ + at_ - count;
    }
    void Align() { at_ = std::min((at_ + 3) & ~std::size_t{3}, size_); }
    bool IsSound() const { return isSound_; }

private:
    void Fail() {
        isSound_ = false;
        at_ = size_;
    }
    const BYTE* data_;
    std::size_t size_;
    std::size_t at_ = 0;
    bool isSound_ = true;
};

/// Texts and data that the records will point to, once their place is known.
struct Pool {
    std::string bytes;

    LPCSTR Add(const std::u16string& text) {
        const std::string narrow = FromWide(text);
        return AddBytes(narrow.c_str(), narrow.size() + 1);
    }
    /// An offset beyond every ordinal, until `Place` makes a pointer of it.
    LPCSTR AddBytes(const void* data, std::size_t size) {
        const std::size_t offset = bytes.size();
        bytes.append(static_cast<const char*>(data), size);
        return reinterpret_cast<LPCSTR>(offset + FirstOffset);
    }
    template <typename Pointer>
    static void Place(Pointer& value, const char* base) {
        if (reinterpret_cast<UINT_PTR>(value) >= FirstOffset)
            value =
                reinterpret_cast<Pointer>(const_cast<char*>(base) + (reinterpret_cast<UINT_PTR>(value) - FirstOffset));
    }
    static constexpr std::size_t FirstOffset = 0x10000;
};

LPCSTR TakePooledText(TemplateReader& in, Pool& pool) {
    const std::u16string text = in.TakeText();
    if (text.empty()) return nullptr;
    return pool.Add(text);
}

/// 0, a marked number or a text.
LPCSTR TakeOptional(TemplateReader& in, Pool& pool) {
    TemplateReader ahead = in;
    if (ahead.Take<WORD>() == OrdinalMark) {
        in = ahead;
        return MAKEINTRESOURCE(in.Take<WORD>());
    }
    return TakePooledText(in, pool);
}

template <typename Record>
void TakePlace(TemplateReader& in, Record& record) {
    for (SHORT* value : {&record.x, &record.y, &record.width, &record.height}) *value = in.Take<SHORT>();
}

QVDLGTEMPLATEHEADEREX TakeHeader(TemplateReader& in, bool isExtended, Pool& pool) {
    QVDLGTEMPLATEHEADEREX header{};
    if (isExtended) {
        in.Take<DWORD>();  // version and mark
        header.helpId = in.Take<DWORD>();
        header.exStyle = in.Take<DWORD>();
        header.style = in.Take<DWORD>();
    } else {
        header.style = in.Take<DWORD>();
        header.exStyle = in.Take<DWORD>();
    }
    header.itemCount = in.Take<WORD>();
    TakePlace(in, header);
    header.menu = TakeOptional(in, pool);
    header.windowClass = TakeOptional(in, pool);
    header.title = TakePooledText(in, pool);
    if (header.style & DS_SETFONT) {
        header.pointSize = in.Take<WORD>();
        header.weight = isExtended ? in.Take<WORD>() : DefaultWeight;
        header.italic = isExtended ? in.Take<BYTE>() : 0;
        header.charSet = isExtended ? in.Take<BYTE>() : DefaultCharSet;
        header.face = TakePooledText(in, pool);
    }
    return header;
}

QVDLGTEMPLATEITEMEX TakeItem(TemplateReader& in, bool isExtended, Pool& pool) {
    QVDLGTEMPLATEITEMEX item{};
    in.Align();
    if (isExtended) {
        item.helpId = in.Take<DWORD>();
        item.exStyle = in.Take<DWORD>();
        item.style = in.Take<DWORD>();
    } else {
        item.style = in.Take<DWORD>();
        item.exStyle = in.Take<DWORD>();
    }
    TakePlace(in, item);
    item.id = isExtended ? static_cast<WORD>(in.Take<DWORD>()) : in.Take<WORD>();
    item.windowClass = TakeOptional(in, pool);
    item.text = TakeOptional(in, pool);
    WORD dataBytes = in.Take<WORD>();
    // In the older form the count counts itself.
    if (!isExtended) dataBytes -= std::min<WORD>(dataBytes, sizeof dataBytes);
    if (const BYTE* data = dataBytes ? in.TakeBytes(dataBytes) : nullptr) {
        item.data = pool.AddBytes(data, dataBytes);
        item.dataBytes = dataBytes;
    }
    return item;
}

}  // namespace

DLGTEMPLATE* QvCreateDialogTemplate(HQVLANG lang, const QVDLGTEMPLATEHEADER* header, const QVDLGTEMPLATEITEM* items) {
    TemplateWriter out;
    const WORD count = std::min(header->itemCount, MostItems);
    out.Put(header->style);
    out.Put(header->exStyle);
    out.Put(count);
    PutPlace(out, *header);
    out.PutOptional(MAKEINTRESOURCE(header->menu));
    out.PutOptional(MAKEINTRESOURCE(header->windowClass));
    out.PutText(Resolve(lang, header->title));
    if (header->style & DS_SETFONT) {
        out.Put(header->face ? header->pointSize : DefaultPoints);
        out.PutText(header->face ? Resolve(lang, header->face) : DefaultFace);
    }
    for (WORD i = 0; i < count; ++i) {
        const QVDLGTEMPLATEITEM& item = items[i];
        out.Align();
        out.Put(item.style);
        out.Put(item.exStyle);
        PutPlace(out, item);
        out.Put(item.id);
        out.PutOrdinalOrText(item.windowClass);
        out.PutText(Resolve(lang, item.text));
        out.Put(WORD{0});
    }
    return out.Finish(nullptr);
}

DLGTEMPLATE* QvCreateDialogTemplateEx(HQVLANG lang, const QVDLGTEMPLATEHEADEREX* header,
                                      const QVDLGTEMPLATEITEMEX* items, WORD* length) {
    TemplateWriter out;
    const WORD count = std::min(header->itemCount, MostItems);
    out.Put(ExtendedVersion);
    out.Put(OrdinalMark);
    out.Put(header->helpId);
    out.Put(header->exStyle);
    out.Put(header->style);
    out.Put(count);
    PutPlace(out, *header);
    out.PutOptional(header->menu);
    out.PutOptional(header->windowClass);
    out.PutText(Resolve(lang, header->title));
    if (header->style & DS_SETFONT) {
        out.Put(header->face ? header->pointSize : DefaultPoints);
        out.Put(header->face ? header->weight : DefaultWeight);
        out.Put(header->face ? header->italic : BYTE{0});
        out.Put(header->face ? header->charSet : DefaultCharSet);
        out.PutText(header->face ? Resolve(lang, header->face) : DefaultFace);
    }
    for (WORD i = 0; i < count; ++i) {
        const QVDLGTEMPLATEITEMEX& item = items[i];
        out.Align();
        out.Put(item.helpId);
        out.Put(item.exStyle);
        out.Put(item.style);
        PutPlace(out, item);
        out.Put(DWORD{item.id});
        out.PutOrdinalOrText(item.windowClass);
        out.PutText(Resolve(lang, item.text));
        out.PutBytes(item.data, item.dataBytes);
    }
    return out.Finish(length);
}

int QvDialogTemplateFromRCID(HQVLANG lang, LPCSTR id, void** out) {
    DWORD size = 0;
    *out = QvLoadResourceCustom(lang, id, RT_DIALOG, &size);
    return static_cast<int>(size);
}

int QvMapDialogTemplate(const void* dialog, int size, void** out) {
    if (!dialog || size <= 0 || !out) return 0;
    *out = nullptr;
    TemplateReader mark(dialog, static_cast<std::size_t>(size)), in = mark;
    const bool isExtended = mark.Take<DWORD>() >> 16 == OrdinalMark;
    Pool pool;
    QVDLGTEMPLATEHEADEREX header = TakeHeader(in, isExtended, pool);
    std::vector<QVDLGTEMPLATEITEMEX> items;
    for (WORD i = 0; i < header.itemCount && in.IsSound(); ++i) items.push_back(TakeItem(in, isExtended, pool));
    if (!in.IsSound()) return 0;

    const std::size_t poolOffset = sizeof header + items.size() * sizeof items[0];
    auto* block = static_cast<char*>(GlobalLock(GlobalAlloc(GHND, poolOffset + pool.bytes.size())));
    if (!block) return 0;
    const char* base = block + poolOffset;
    for (LPCSTR* text : {&header.menu, &header.windowClass, &header.title, &header.face}) Pool::Place(*text, base);
    for (QVDLGTEMPLATEITEMEX& item : items) {
        Pool::Place(item.windowClass, base);
        Pool::Place(item.text, base);
        Pool::Place(item.data, base);
    }
    std::memcpy(block, &header, sizeof header);
    if (!items.empty()) std::memcpy(block + sizeof header, items.data(), items.size() * sizeof items[0]);
    std::memcpy(block + poolOffset, pool.bytes.data(), pool.bytes.size());
    *out = block;
    return static_cast<int>(poolOffset);
}
