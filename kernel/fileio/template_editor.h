#pragma once

#include "kernel/fileio/file_io_manager.h"

/// Lets the user choose, change, save and delete the templates of a format, on the pages of its plug-in. `index` is the
/// chosen one in the end: S_FALSE when it is the old one, since the user cancelled.
HRESULT EditRenderTemplates(FileIoManager& manager, IQvRenderFileClass& renderer, HWND parent, LONG* index,
                            const std::array<DWORD_PTR, 5>& pageValues, IQvTemplateDataStore* store);
