#pragma once

#include <cstdio>
#include <sstream>
#include <string>
#include <vector>

// FFmpeg's command-line programs make the films of tests and judge the results.

/// What a command prints, its errors included.
inline std::string OutputOf(const std::string& command) {
    std::string output;
    std::FILE* pipe = popen((command + " 2>&1 < /dev/null").c_str(), "r");
    char part[4096];
    while (const std::size_t count = std::fread(part, 1, sizeof(part), pipe)) output.append(part, count);
    pclose(pipe);
    return output;
}

/// Makes a file with ffmpeg; what went wrong, or an empty text.
inline std::string MakeFilm(const std::string& arguments) {
    return OutputOf("ffmpeg -nostdin -v error -y " + arguments);
}

/// What a decoder has to complain about; nothing for a sound file.
inline std::string DecodingErrors(const std::string& native) {
    return OutputOf("ffmpeg -nostdin -v error -i '" + native + "' -f null -");
}

/// The values of the named entries of one stream ("v:0", "a:0"), joined by '|'.
inline std::string ProbeStream(const std::string& native, const std::string& stream, const std::string& entries) {
    std::string output = OutputOf("ffprobe -v error -count_frames -select_streams " + stream +
                                  " -show_entries stream=" + entries + " -of compact=p=0:nk=1 '" + native + "'");
    while (!output.empty() && (output.back() == '\n' || output.back() == '|')) output.pop_back();
    return output;
}

/// The decoded data of a stream in a raw format.
inline std::string DecodedBytes(const std::string& native, const std::string& arguments) {
    return OutputOf("ffmpeg -nostdin -v quiet -i '" + native + "' " + arguments + " -");
}
