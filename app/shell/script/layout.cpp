#include "app/shell/script/layout.h"

#include <algorithm>

namespace {

constexpr int Margin = 8;
constexpr int Gap = 6;
constexpr int CaptionHeight = 28;
constexpr int LabelHeight = 17;
constexpr int FieldHeight = 21;
constexpr int ButtonHeight = 23;
constexpr int RowGap = 4;
constexpr int Indent = 10;
constexpr int LeastField = 40;  ///< beside a label or a button
constexpr int LeastGrid = 40;
constexpr int DescriptionLines = 2;
constexpr int FieldBorders = 8;

constexpr int LabelRows = 9, FieldRows = 4;

int DescriptionHeight(const ScriptMeasures& measures, int lines) { return lines * measures.line + FieldBorders; }

/// The output settings without their description, as close together as they go.
constexpr int LeastOutput = 2 * Margin + CaptionHeight + (LabelRows - 1) * LabelHeight + FieldRows * ButtonHeight;
constexpr int TwoEffects = 58;  ///< a list that shows them
constexpr int LeastChain = 2 * Margin + CaptionHeight + RowGap + TwoEffects;

/// What shows every row of the output settings. On small screens they leave the effects a place, as long as format and
/// template are still to be seen.
int UsualHeight(const ScriptMeasures& measures, int clientHeight) {
    const int whole = Margin + CaptionHeight + RowGap + LabelRows * (LabelHeight + RowGap) +
                      FieldRows * (ButtonHeight + RowGap) + DescriptionHeight(measures, DescriptionLines) + Margin;
    return std::clamp(clientHeight - SCRIPT_SPLITTER - LeastChain, LeastOutput, whole);
}

/// Where there is little room, the rows move together.
int OutputGap(int height) { return std::clamp((height - LeastOutput) / (LabelRows - 1 + FieldRows), 0, RowGap); }

/// A narrow pane leaves the metadata nearly half of it.
int UsualWidth(const ScriptMeasures& measures, int clientWidth) {
    return std::min(measures.character * 230 / 4, clientWidth * 11 / 20);
}

/// Gives out a section from top to bottom. What no longer fits gets nothing.
class Section {
public:
    explicit Section(const RECT& area, int gap = RowGap)
        : gap_(gap), rest_{area.left + Margin, area.top + Margin, area.right - Margin, area.bottom - Margin} {}

    RECT Take(int height) {
        if (rest_.right <= rest_.left || rest_.top + height > rest_.bottom) {
            rest_.top = rest_.bottom;
            return {};
        }
        const RECT row{rest_.left, rest_.top, rest_.right, rest_.top + height};
        rest_.top = row.bottom + gap_;
        return row;
    }
    RECT TakeRest(int least) { return Take(std::max<int>(rest_.bottom - rest_.top, least)); }

private:
    int gap_;
    RECT rest_;
};

RECT Indented(RECT row) {
    row.left = std::min(row.left + Indent, row.right);
    return row;
}

/// Less high, in the middle of its row.
RECT Centred(RECT row, int height) {
    if (row.bottom - row.top <= height) return row;
    row.top += (row.bottom - row.top - height) / 2;
    row.bottom = row.top + height;
    return row;
}

struct FieldRow {
    RECT label{};
    RECT field{};
    RECT button{};
};

/// A label, the field beside it and a button at the right end, which goes first when room gets short.
FieldRow Divide(const RECT& row, int labelWidth, int buttonWidth) {
    if (row.right <= row.left) return {};
    FieldRow parts{.label = row};
    RECT field = Centred(row, FieldHeight);
    field.left += labelWidth + Gap;
    if (buttonWidth > 0 && field.right - field.left - Gap - buttonWidth >= std::max(LeastField, buttonWidth)) {
        parts.button = row;
        parts.button.left = row.right - buttonWidth;
        field.right = parts.button.left - Gap;
    }
    if (field.right - field.left < LeastField) return parts;
    parts.label.right = field.left - Gap;
    parts.field = field;
    return parts;
}

void LayOutChain(PerScriptControl<RECT>& places, const ScriptMeasures& measures, const RECT& area) {
    Section section(area);
    const RECT row = section.Take(CaptionHeight);
    RECT& caption = places[ScriptControl::ChainCaption];
    caption = Centred(row, measures.captionLine);
    if (row.right - row.left > measures.toolbar.cx + LeastField) {
        caption.right = row.right - measures.toolbar.cx - Gap;
        places[ScriptControl::ChainToolbar] = {row.right - measures.toolbar.cx, row.top, row.right,
                                               row.top + measures.toolbar.cy};
    }
    places[ScriptControl::ChainGrid] = section.TakeRest(LeastGrid);
}

void LayOutOutput(PerScriptControl<RECT>& places, const ScriptMeasures& measures, const RECT& area) {
    using enum ScriptControl;
    Section section(area, OutputGap(area.bottom - area.top));
    const int button = 10 * measures.character;
    const auto field = [&](int labelWidth, int buttonWidth) {
        return Divide(Indented(section.Take(ButtonHeight)), labelWidth, buttonWidth);
    };
    const auto label = [&](const RECT& row) { return Centred(row, measures.line); };
    // It ends with its text: who just misses the button in the next row chooses nothing.
    const auto choice = [&] {
        RECT row = Indented(section.Take(LabelHeight));
        row.right = std::min<LONG>(row.right, row.left + measures.aloneWidth);
        return row;
    };
    places[OutputCaption] = Centred(section.Take(CaptionHeight), measures.captionLine);

    places[FolderLabel] = label(section.Take(LabelHeight));
    places[SourceFolder] = choice();
    const FieldRow folder = field(measures.choiceWidth, button);
    places[OneFolder] = folder.label;
    places[Folder] = folder.field;
    places[Browse] = folder.button;
    places[SubFolders] = choice();

    places[NamesLabel] = label(section.Take(LabelHeight));
    places[SourceName] = choice();
    const FieldRow name = field(measures.choiceWidth, 0);
    places[AppendedName] = name.label;
    places[AppendedText] = name.field;

    places[FormatLabel] = label(section.Take(LabelHeight));
    places[SourceFormat] = choice();
    places[OneFormat] = choice();
    // Both lists end at the same place, whichever buttons there are.
    const FieldRow format = field(measures.labelWidth, button), preset = field(measures.labelWidth, button);
    places[FormatsLabel] = label(format.label);
    places[Formats] = format.field;
    if (measures.hasAbout) places[About] = format.button;
    places[TemplatesLabel] = label(preset.label);
    places[Templates] = preset.field;
    if (measures.hasPages) places[Custom] = preset.button;

    const RECT heading = label(Indented(section.Take(LabelHeight)));
    places[Description] = Indented(section.TakeRest(DescriptionHeight(measures, 1)));
    if (places[Description].right > places[Description].left) places[DescriptionLabel] = heading;
}

void LayOutMetadata(PerScriptControl<RECT>& places, const ScriptMeasures& measures, const RECT& area) {
    Section section(area);
    places[ScriptControl::MetadataCaption] = Centred(section.Take(CaptionHeight), measures.captionLine);
    places[ScriptControl::MetadataGrid] = section.TakeRest(LeastGrid);
}

}  // namespace

int Script_LeastHeight() { return LeastChain + SCRIPT_SPLITTER + LeastOutput; }

ScriptPlaces Script_LayOut(const ScriptMeasures& measures, SIZE client) {
    ScriptPlaces places;
    places.outputWidth = measures.outputWidth > 0 ? measures.outputWidth : UsualWidth(measures, client.cx);
    places.outputHeight = measures.outputHeight > 0 ? measures.outputHeight : UsualHeight(measures, client.cy);
    const int x = places.verticalSplitter =
        std::clamp<int>(places.outputWidth, 0, std::max<int>(client.cx - 2 * SCRIPT_SPLITTER, 0));
    const int y = places.horizontalSplitter =
        std::clamp<int>(client.cy - places.outputHeight - SCRIPT_SPLITTER, 0, std::max<int>(client.cy, 0));
    LayOutChain(places.controls, measures, {0, 0, client.cx, y});
    LayOutOutput(places.controls, measures, {0, y + SCRIPT_SPLITTER, x, client.cy});
    LayOutMetadata(places.controls, measures, {x + SCRIPT_SPLITTER, y + SCRIPT_SPLITTER, client.cx, client.cy});
    return places;
}
