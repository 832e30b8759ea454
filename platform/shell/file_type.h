#pragma once

#include <string>
#include <string_view>

// Internal to the shell side: what the desktop's table of file types says.

struct FileType {
    std::string mediaType;  ///< "audio/x-wav"; empty for unknown types
    std::string name;       ///< "WAV audio"
};

/// By the extension, without its dot and in any case.
FileType LookUpFileType(std::string_view extension);
