#pragma once

#include <string>
#include <vector>

#include "app/program.h"

// The texts that a script writes into every file, and how they meet those of the source.

struct MetadataField {
    bool isEnabled = false;   ///< written even where the source has a text of its own
    DWORD id = 0;             ///< a RIFF INFO code
    DWORD maximumLength = 0;  ///< in bytes, with the terminator
    std::string name;
    std::string value;
};
using MetadataFields = std::vector<MetadataField>;

std::string MetaField_GetName(DWORD id);
/// Cut to the field's length at whole characters.
void MetaField_SetValue(MetadataField& field, const std::string& text);
/// The fields that a renderer class can store, or eight usual ones.
HRESULT MetaField_BuildList(MetadataFields& fields, REFCLSID rendererClass);
void MetaField_CopyValues(MetadataFields& fields, const MetadataField& old);
bool MetaField_CanEditCell(int column);
/// 0 when nothing can be written there, 1 for a new value, 2 when the field became enabled or disabled by it, too.
int MetaField_SetCellText(MetadataFields& fields, int row, int column, const std::string& text);
/// The fields of the current script for another renderer class; the values stay unless `reset`.
HRESULT Script_RebuildMetadataFields(REFCLSID rendererClass, bool reset);

/// The source's metadata with a script's texts over it. The source may be NULL.
IQvSummaryInfo* SummaryOverlay_Create(IQvSummaryInfo* source, const MetadataFields& fields);
