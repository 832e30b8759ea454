#pragma once

#include <deque>

#include "platform/base/sync.h"
#include "platform/media/windowsmedia/film.h"

/// Internal to this folder: decodes on a thread of its own, a little ahead of whoever takes the samples.
class DecodeAhead {
public:
    DecodeAhead(AsfDecoder& decoder, LONGLONG time);
    ~DecodeAhead();  ///< gives up what wasn't taken
    DecodeAhead(const DecodeAhead&) = delete;
    DecodeAhead& operator=(const DecodeAhead&) = delete;

    /// Waits for the next sample. NULL at the end.
    const AsfSample* Peek();
    AsfSample Take();

private:
    void Run();
    bool MayGoOn() const;

    AsfDecoder& decoder_;
    const LONGLONG time_;
    Lock lock_;
    std::deque<AsfSample> samples_;
    int result_ = 0;  ///< AVERROR_EOF behind the last sample
    bool isStopping_ = false;
    UniqueHandle room_;
    UniqueHandle progress_;
    UniqueHandle thread_;
};
