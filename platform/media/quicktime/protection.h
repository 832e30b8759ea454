#pragma once

#include <string>

/// Whether only who has a licence may see or hear one of the movie's tracks. FFmpeg decodes them to noise.
bool IsProtectedMovie(const std::string& path);
