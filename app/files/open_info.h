#pragma once

#include "app/conversion/list/open_list.h"

// What the dialog that opens media files says of the chosen one.

constexpr int OPENINFO_FILETYPE = 40186;
constexpr int OPENINFO_AUDIO = 40187;
constexpr int OPENINFO_STREAMS = 40188;
constexpr int OPENINFO_SCRIPT = 40189;  ///< of panels that do something with scripts
constexpr int OPENINFO_VIDEO = 40190;
constexpr int OPENINFO_AUDIOLENGTH = 40191;
constexpr int OPENINFO_VIDEOLENGTH = 40192;

/// Of the name field of the dialog: one name as it stands, or several in double quotes.
std::vector<std::string> MultiSel_GetNames(const std::string& text);

UINT PathKind_DescriptionId(PathKind kind);

void OpenInfo_Clear(HWND panel);
/// The first file. Of a large selection the others would take too long; of them only scripts are noticed.
void OpenInfo_Show(HWND panel, const std::string& folder, const std::string& text);
