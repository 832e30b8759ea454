#include "platform/media/ffmpeg.h"

namespace {
// The libraries would write about every damaged picture to the terminal.
[[maybe_unused]] const bool isQuiet = (av_log_set_level(AV_LOG_QUIET), true);
}  // namespace
