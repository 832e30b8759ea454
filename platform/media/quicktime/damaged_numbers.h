#pragma once

#include <string>

#include "platform/media/ffmpeg/media_file.h"

/// A movie says how long it is in several places: the film, each track and its data have clocks and lengths, and a
/// table has the time of each picture. Where one of these numbers contradicts the others and a single byte makes them
/// agree, that byte is damaged. Gives such numbers as they were: else seconds became years, or nothing was seen and
/// heard.
FilePatches MendedNumbers(const std::string& path);

/// The same for the sizes of pictures and samples in fragments. All of these are read for it: only for movies that have
/// a damaged one.
FilePatches MendedSizes(const std::string& path);
