#pragma once

#include <array>

#include "platform/base/types.h"

// Where everything in the Script pane lies: the effects above, below them the output settings and the metadata. Plain
// rules, without windows.

/// In the order in which Tab walks through them.
enum class ScriptControl {
    ChainCaption,
    ChainToolbar,
    ChainGrid,
    OutputCaption,
    FolderLabel,
    SourceFolder,
    OneFolder,
    Folder,
    Browse,
    SubFolders,
    NamesLabel,
    SourceName,
    AppendedName,
    AppendedText,
    FormatLabel,
    SourceFormat,
    OneFormat,
    FormatsLabel,
    Formats,
    About,
    TemplatesLabel,
    Templates,
    Custom,
    DescriptionLabel,
    Description,
    MetadataCaption,
    MetadataGrid,
    Count
};
constexpr int SCRIPTCONTROL_COUNT = static_cast<int>(ScriptControl::Count);

/// Something for each control.
template <typename T>
struct PerScriptControl : std::array<T, SCRIPTCONTROL_COUNT> {
    T& operator[](ScriptControl control) { return this->at(static_cast<std::size_t>(control)); }
    const T& operator[](ScriptControl control) const { return this->at(static_cast<std::size_t>(control)); }
};

constexpr int SCRIPT_SPLITTER = 6;

/// What the places depend on, beside the size.
struct ScriptMeasures {
    int character = 0;  ///< the average width
    int line = 0;       ///< the height of a text
    int captionLine = 0;
    int choiceWidth = 0;  ///< the widest radio button that has a field beside it
    int aloneWidth = 0;   ///< the widest radio button or check box that has none
    int labelWidth = 0;   ///< the widest label that has a list beside it
    SIZE toolbar{};
    bool hasAbout = false;
    bool hasPages = false;  ///< of settings, behind "Custom..."
    // As the user has dragged the splitters; 0 for the usual sizes.
    int outputWidth = 0;
    int outputHeight = 0;
};

struct ScriptPlaces {
    PerScriptControl<RECT> controls{};  ///< empty where there is no room
    int verticalSplitter = 0;           ///< its left edge
    int horizontalSplitter = 0;         ///< its upper edge
    int outputWidth = 0;
    int outputHeight = 0;
};

/// Of a pane in which every section has a place.
int Script_LeastHeight();
ScriptPlaces Script_LayOut(const ScriptMeasures& measures, SIZE client);
