#pragma once

#include <functional>
#include <string>

#include "platform/base/types.h"

/// Writes a film's index and returns when it is done. `progress` hears of percents on the calling thread; its failure
/// ends the work and is the answer.
HRESULT IndexFile(const std::string& path, const std::function<HRESULT(DWORD percent)>& progress);
