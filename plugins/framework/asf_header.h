#pragma once

#include "platform/base/types.h"

// Whether a file begins like one of Windows Media.

HRESULT CheckAsfHeader(const void* header, DWORD size);
HRESULT CheckAsfFile(LPCWSTR path);
