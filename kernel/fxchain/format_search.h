#pragma once

#include <functional>
#include <optional>

#include "platform/media/wave_format.h"

/// For an effect that refuses `start`: the first of the formats near it that the effect takes. Other sample types come
/// first, then fewer channels, then lower rates.
std::optional<WAVEFORMATEX> FindAcceptedFormat(const WAVEFORMATEX& start,
                                               const std::function<bool(const WAVEFORMATEX&)>& accepts);
