#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "kernel/audio/sample_types.h"
#include "platform/filters/transform_filter.h"

// Sound on its way through a filter. Effects work on numbers, whatever the samples are.

/// What effects take: one channel or two, PCM of 8, 16 or 32 bits, or real numbers.
bool IsEffectSound(const AM_MEDIA_TYPE& type);
bool HasSoundFormat(const AM_MEDIA_TYPE& type);
/// Its format with sizes that fit together.
WAVEFORMATEX SoundFormatOf(const AM_MEDIA_TYPE& type);
/// The same type for another format.
MediaType WithSoundFormat(const MediaType& type, const WAVEFORMATEX& format);

/// Frames as numbers, full scale being 1. What is no number becomes silence: it would stay in every sum for ever.
HRESULT LoadSound(const WAVEFORMATEX& format, const void* frames, LONG count, std::vector<double>& sound);
HRESULT StoreSound(const WAVEFORMATEX& format, const double* sound, LONG count, void* frames);

/// What a sample says of its place in the stream, for the next one that leaves the filter.
class SampleMarks {
public:
    void Take(IMediaSample& from);
    void Give(IMediaSample& to);

private:
    struct Span {
        LONGLONG start, end;
    };
    std::optional<Span> time_;
    std::optional<Span> mediaTime_;
    bool isSyncPoint_ = false;
    bool isDiscontinuity_ = false;
};

/// Hands sound on in as many samples as it needs. `finish` gives each its marks.
HRESULT DeliverPieces(TransformOutputPin& output, const WAVEFORMATEX& format, const std::vector<double>& sound,
                      const std::function<void(IMediaSample&)>& finish);
