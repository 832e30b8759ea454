#pragma once

#include <memory>
#include <span>

#include "platform/media/ffmpeg/media_file.h"
#include "platform/media/gomotion/gomotion.h"

/// A program stream that is ready for packets: pictures and sound in step by their times.
std::unique_ptr<MediaOutput> OpenSystemStream(const GOMOTION_VIDEO_BLOCK& settings,
                                              std::span<const std::unique_ptr<CodecCoder>> coders, WriteBytes write);
