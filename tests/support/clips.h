#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <string>

/// Makes media files with a tool that isn't ours. `what` are its inputs and codecs.
inline void MakeClip(const std::string& nativePath, const std::string& what) {
    const std::string command = "ffmpeg -v error -nostdin -y " + what + " '" + nativePath + "'";
    ASSERT_EQ(std::system(command.c_str()), 0) << command;
}
