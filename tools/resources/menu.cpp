#include "tools/resources/menu.h"

#include "platform/window/menu.h"
#include "tools/resources/container.h"

namespace {

constexpr std::uint16_t LastItem = 0x80;

void ReadItems(SourceReader* source, ByteWriter* out);

void ReadItem(SourceReader* source, ByteWriter* out) {
    if (source->TakeIf("separator")) {
        out->Word(MF_SEPARATOR);
        out->Word(0);
        out->WideText(u"");
    } else if (source->TakeIf("item")) {
        const std::u16string text = ReadWideText(source);
        source->Expect(",");
        const std::uint16_t id = source->Word();
        out->Word(source->TakeIf(",") ? source->Word() : 0u);
        out->Word(id);
        out->WideText(text);
    } else if (source->TakeIf("popup")) {
        const std::u16string text = ReadWideText(source);
        out->Word(MF_POPUP | (source->TakeIf(",") ? source->Word() : 0u));
        out->WideText(text);
        ReadItems(source, out);
    } else {
        source->Fail("expected 'item', 'popup', 'separator' or '}' before '" + source->Next().text + "'");
    }
}

void ReadItems(SourceReader* source, ByteWriter* out) {
    source->Expect("{");
    if (source->Next().text == "}") source->Fail("a menu needs at least one item");
    std::size_t last = 0;
    while (!source->TakeIf("}")) {
        last = out->bytes.size();
        ReadItem(source, out);
    }
    out->bytes[last] |= LastItem;
}

}  // namespace

std::vector<std::uint8_t> ReadMenu(SourceReader* source) {
    ByteWriter out;
    out.DoubleWord(0);  // version and distance to the first item
    ReadItems(source, &out);
    return out.bytes;
}

std::vector<std::uint8_t> ReadAccelerators(SourceReader* source) {
    ByteWriter out;
    std::size_t last = 0;
    source->Expect("{");
    while (!source->TakeIf("}")) {
        last = out.bytes.size();
        const bool isCharacter = source->Next().kind == Token::Kind::Text;
        if (isCharacter && source->Next().text.size() != 1) source->Fail("expected a single letter or digit");
        const std::uint16_t key = isCharacter ? static_cast<std::uint16_t>(source->Text()[0]) : source->Word();
        source->Expect(",");
        const std::uint16_t command = source->Word();
        out.Word(FVIRTKEY | (source->TakeIf(",") ? source->Word() : 0u));
        out.Word(key);
        out.Word(command);
        out.Word(0);
    }
    if (out.bytes.empty()) source->Fail("a table needs at least one key");
    out.bytes[last] |= LastItem;
    return out.bytes;
}
