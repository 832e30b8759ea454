#include "tools/resources/dialog.h"

#include "platform/controls/styles.h"
#include "platform/window/dialog.h"
#include "tools/resources/container.h"

namespace {

/// A number or a text. Templates hold either in the same place.
struct Name {
    std::uint16_t number = 0;
    std::u16string text;
};

struct Rectangle {
    std::uint16_t x, y, width, height;
};

struct Control {
    std::uint32_t helpId = 0;
    std::uint32_t extendedStyle = 0;
    std::uint32_t style = 0;
    Rectangle place{};
    std::uint16_t id = 0xFFFF;
    Name type;
    Name text;
};

struct Dialog {
    std::uint32_t helpId = 0;
    std::uint32_t extendedStyle = 0;
    std::uint32_t style = DS_MODALFRAME | WS_POPUP | WS_CAPTION | WS_SYSMENU;
    Rectangle place{};
    Name menu, type, title;
    std::uint16_t pointSize = 8;
    std::uint16_t weight = 0;
    std::u16string face = u"MS Sans Serif";
    std::vector<Control> controls;
};

constexpr std::uint16_t ButtonClass = 0x80;
constexpr std::uint16_t EditClass = 0x81;
constexpr std::uint16_t StaticClass = 0x82;
constexpr std::uint16_t ListBoxClass = 0x83;
constexpr std::uint16_t ScrollBarClass = 0x84;
constexpr std::uint16_t ComboBoxClass = 0x85;

struct ControlStatement {
    std::string_view word;
    std::uint16_t type;
    std::uint32_t style;
    bool hasText;
};

constexpr ControlStatement ControlStatements[] = {
    {"ltext", StaticClass, SS_LEFT | WS_GROUP, true},
    {"ctext", StaticClass, SS_CENTER | WS_GROUP, true},
    {"rtext", StaticClass, SS_RIGHT | WS_GROUP, true},
    {"icon", StaticClass, SS_ICON, true},
    {"pushbutton", ButtonClass, BS_PUSHBUTTON | WS_TABSTOP, true},
    {"defpushbutton", ButtonClass, BS_DEFPUSHBUTTON | WS_TABSTOP, true},
    {"checkbox", ButtonClass, BS_AUTOCHECKBOX | WS_TABSTOP, true},
    {"radiobutton", ButtonClass, BS_AUTORADIOBUTTON, true},
    {"groupbox", ButtonClass, BS_GROUPBOX, true},
    {"edittext", EditClass, ES_LEFT | WS_BORDER | WS_TABSTOP, false},
    {"listbox", ListBoxClass, LBS_NOTIFY | WS_BORDER | WS_VSCROLL | WS_TABSTOP, false},
    {"combobox", ComboBoxClass, WS_VSCROLL | WS_TABSTOP, false},
    {"scrollbar", ScrollBarClass, SBS_HORZ, false},
};

Name ReadName(SourceReader* source) {
    if (source->Next().kind == Token::Kind::Text) return {0, ReadWideText(source)};
    return {source->Word(), {}};
}

Rectangle ReadRectangle(SourceReader* source) {
    Rectangle place;
    place.x = source->Word();
    source->Expect(",");
    place.y = source->Word();
    source->Expect(",");
    place.width = source->Word();
    source->Expect(",");
    place.height = source->Word();
    return place;
}

/// Styles add to the usual ones of the control; `not` takes one of those away.
std::uint32_t ReadStyle(SourceReader* source, std::uint32_t style) {
    do {
        if (source->TakeIf("not"))
            style &= ~static_cast<std::uint32_t>(source->Term());
        else
            style |= static_cast<std::uint32_t>(source->Term());
    } while (source->TakeIf("|"));
    return style;
}

/// What may follow the place of any control: style, extended style, help id.
void ReadRest(SourceReader* source, Control* control) {
    if (!source->TakeIf(",")) return;
    control->style = ReadStyle(source, control->style);
    if (!source->TakeIf(",")) return;
    control->extendedStyle = source->DoubleWord();
    if (source->TakeIf(",")) control->helpId = source->DoubleWord();
}

Control ReadControl(SourceReader* source) {
    Control control;
    control.style = WS_CHILD | WS_VISIBLE;
    if (source->TakeIf("control")) {
        control.text = ReadName(source);
        source->Expect(",");
        control.id = source->Word();
        source->Expect(",");
        control.type = ReadName(source);
        source->Expect(",");
        control.place = ReadRectangle(source);
        ReadRest(source, &control);
        return control;
    }
    for (const ControlStatement& statement : ControlStatements) {
        if (!source->TakeIf(statement.word)) continue;
        control.type.number = statement.type;
        control.style |= statement.style;
        if (statement.hasText) {
            control.text = ReadName(source);
            source->Expect(",");
        }
        control.id = source->Word();
        source->Expect(",");
        control.place = ReadRectangle(source);
        ReadRest(source, &control);
        return control;
    }
    source->Fail("unknown control '" + source->Next().text + "'");
}

bool ReadProperty(SourceReader* source, Dialog* dialog) {
    if (source->TakeIf("style")) {
        dialog->style = source->DoubleWord();
    } else if (source->TakeIf("exstyle")) {
        dialog->extendedStyle = source->DoubleWord();
    } else if (source->TakeIf("help")) {
        dialog->helpId = source->DoubleWord();
    } else if (source->TakeIf("menu")) {
        dialog->menu = ReadName(source);
    } else if (source->TakeIf("class")) {
        dialog->type = ReadName(source);
    } else if (source->TakeIf("font")) {
        dialog->pointSize = source->Word();
        source->Expect(",");
        dialog->face = ReadWideText(source);
        if (source->TakeIf(",")) dialog->weight = source->Word();
    } else {
        return false;
    }
    return true;
}

void WriteName(ByteWriter* out, const Name& name, bool hasNone) {
    if (!name.text.empty() || (hasNone && name.number == 0)) {
        out->WideText(name.text);
        return;
    }
    out->Word(0xFFFF);
    out->Word(name.number);
}

void WritePlace(ByteWriter* out, const Rectangle& place) {
    out->Word(place.x);
    out->Word(place.y);
    out->Word(place.width);
    out->Word(place.height);
}

/// Only the extended form holds help ids and the weight of the font.
bool NeedsExtendedForm(const Dialog& dialog) {
    bool needs = dialog.helpId != 0 || dialog.weight != 0;
    for (const Control& control : dialog.controls) needs |= control.helpId != 0;
    return needs;
}

void WriteStyles(ByteWriter* out, std::uint32_t helpId, std::uint32_t extendedStyle, std::uint32_t style,
                 bool extended) {
    if (extended) out->DoubleWord(helpId);
    out->DoubleWord(extended ? extendedStyle : style);
    out->DoubleWord(extended ? style : extendedStyle);
}

std::vector<std::uint8_t> TemplateOf(const Dialog& dialog) {
    const bool extended = NeedsExtendedForm(dialog);
    ByteWriter out;
    if (extended) {
        out.Word(1);
        out.Word(0xFFFF);
    }
    WriteStyles(&out, dialog.helpId, dialog.extendedStyle, dialog.style | DS_SETFONT, extended);
    out.Word(static_cast<std::uint32_t>(dialog.controls.size()));
    WritePlace(&out, dialog.place);
    WriteName(&out, dialog.menu, true);
    WriteName(&out, dialog.type, true);
    out.WideText(dialog.title.text);
    out.Word(dialog.pointSize);
    if (extended) {
        constexpr std::uint16_t NormalWeight = 400;
        constexpr std::uint8_t DefaultCharacterSet = 1;
        out.Word(dialog.weight ? dialog.weight : NormalWeight);
        out.Byte(0);
        out.Byte(DefaultCharacterSet);
    }
    out.WideText(dialog.face);

    for (const Control& control : dialog.controls) {
        out.AlignTo4();
        WriteStyles(&out, control.helpId, control.extendedStyle, control.style, extended);
        WritePlace(&out, control.place);
        out.Word(control.id);
        if (extended) out.Word(0);
        WriteName(&out, control.type, false);
        WriteName(&out, control.text, true);
        out.Word(0);  // no creation data
    }
    return out.bytes;
}

}  // namespace

std::vector<std::uint8_t> ReadDialog(SourceReader* source) {
    Dialog dialog;
    dialog.title.text = ReadWideText(source);
    source->Expect(",");
    dialog.place = ReadRectangle(source);
    source->Expect("{");
    while (ReadProperty(source, &dialog)) {
    }
    while (!source->TakeIf("}")) dialog.controls.push_back(ReadControl(source));
    return TemplateOf(dialog);
}
