#include <algorithm>
#include <cmath>
#include <cstring>

#include "platform/media/ffmpeg/decoded_sound.h"
#include "platform/media/ffmpeg/steady_sound.h"
#include "platform/media/quicktime/edits.h"
#include "platform/media/quicktime/movie_reader.h"
#include "platform/media/quicktime/track_facts.h"

namespace {

/// What a track holds, from its beginning to its end.
class TrackSound final : public MovieSound {
public:
    TrackSound(const Movie& movie, const MovieTrack& track)
        : form_{track.channels, track.sampleBits},
          sound_(movie.path.c_str(), FactsOf(movie, track), track.runUp, track.frameSamples) {}

    const SampleForm& Form() const { return form_; }
    double Rate() const { return sound_.Track().SampleRate(); }

    HRESULT Read(LONGLONG position, void* samples, DWORD count) override {
        return ReadAs(form_, position, samples, count);
    }

    HRESULT ReadAs(const SampleForm& form, LONGLONG position, void* samples, DWORD count) try {
        auto* const out = static_cast<BYTE*>(samples);
        std::memset(out, form.bits == 8 ? 128 : 0, std::size_t{count} * form.Bytes());
        for (DWORD filled = 0; filled < count;) {
            int offset = 0;
            const AVFrame* const frame = sound_.At(position + filled, &offset);
            if (!frame && (sound_.Track().HasEndedEarly() || sound_.Track().IsUnreadable())) return E_FAIL;
            if (!frame) break;
            const auto length = static_cast<int>(std::min<std::int64_t>(
                offset < 0 ? -std::int64_t{offset} : frame->nb_samples - offset, count - filled));
            // Damaged times can lie beyond all counting.
            if (length <= 0) break;
            if (offset >= 0) CopySamples(*frame, offset, length, form, out + std::size_t{filled} * form.Bytes());
            filled += static_cast<DWORD>(length);
        }
        return S_OK;
    } catch (const MediaFailure& failure) {
        return ResultOf(failure);
    }

private:
    const SampleForm form_;
    SteadySound sound_;
};

/// What the film plays of a track: parts of it, some higher or lower, as on a tape that runs at another speed.
class EditedSound final : public MovieSound {
public:
    EditedSound(const Movie& movie, const MovieTrack& track) : edits_(track.edits), track_(movie, track) {}

    HRESULT Read(LONGLONG position, void* samples, DWORD count) override {
        const SampleForm& form = track_.Form();
        auto* const out = static_cast<BYTE*>(samples);
        std::memset(out, form.bits == 8 ? 128 : 0, std::size_t{count} * form.Bytes());
        const LONGLONG end = position + count;
        for (auto part = edits_->At(static_cast<double>(position) / track_.Rate()); part != edits_->parts.end();
             ++part) {
            const LONGLONG first = std::max<LONGLONG>(std::llround(part->begin * track_.Rate()), position);
            const LONGLONG last = std::min<LONGLONG>(std::llround(part->end * track_.Rate()), end);
            if (first >= end) break;
            if (first >= last || part->rate == 0) continue;
            BYTE* const to = out + (first - position) * form.Bytes();
            const auto length = static_cast<DWORD>(last - first);
            const HRESULT hr = part->rate == 1 ? track_.Read(std::llround(PlaceOf(first, *part)), to, length)
                                               : ReadStretched(first, *part, to, length);
            if (FAILED(hr)) return hr;
        }
        return S_OK;
    }

private:
    /// Of a sample of the film, in the track.
    double PlaceOf(LONGLONG position, const Edit& part) const {
        return part.MediaAt(static_cast<double>(position) / track_.Rate()) * track_.Rate();
    }

    HRESULT ReadStretched(LONGLONG position, const Edit& part, BYTE* out, DWORD count) {
        constexpr LONGLONG most = 4096;
        const SampleForm whole{track_.Form().channels, 32};
        const int bytes = track_.Form().bits / 8;
        for (const LONGLONG end = position + count; position < end;) {
            const LONGLONG next = std::min(position + most, end);
            const auto first = static_cast<LONGLONG>(PlaceOf(position, part));
            const auto length = static_cast<DWORD>(static_cast<LONGLONG>(PlaceOf(next - 1, part)) + 2 - first);
            std::vector<std::int32_t> given(std::size_t{length} * whole.channels);
            if (const HRESULT hr = track_.ReadAs(whole, first, given.data(), length); FAILED(hr)) return hr;
            for (; position < next; ++position) {
                const double place = PlaceOf(position, part);
                const auto before = static_cast<LONGLONG>(place);
                const double share = place - static_cast<double>(before);
                const std::int32_t* at = &given[static_cast<std::size_t>(before - first) * whole.channels];
                for (int channel = 0; channel < whole.channels; ++channel, ++at, out += bytes) {
                    const auto value = static_cast<std::int32_t>(at[0] * (1 - share) + at[whole.channels] * share);
                    std::memcpy(out, reinterpret_cast<const BYTE*>(&value) + 4 - bytes, bytes);
                    if (bytes == 1) *out ^= 0x80;
                }
            }
        }
        return S_OK;
    }

    const std::shared_ptr<const TrackEdits> edits_;
    TrackSound track_;
};

}  // namespace

HRESULT MovieSound::Open(const Movie& movie, std::size_t number, std::unique_ptr<MovieSound>* sound) try {
    const MovieTrack& track = movie.tracks[number];
    if (track.edits)
        *sound = std::make_unique<EditedSound>(movie, track);
    else
        *sound = std::make_unique<TrackSound>(movie, track);
    return S_OK;
} catch (const MediaFailure& failure) {
    return ResultOf(failure);
}
