#include <optional>

#include "platform/media/ffmpeg/steady_pictures.h"
#include "platform/media/quicktime/edits.h"
#include "platform/media/quicktime/gif_film.h"
#include "platform/media/quicktime/movie_reader.h"
#include "platform/media/quicktime/track_facts.h"

namespace {

class Pictures final : public MoviePictures {
public:
    Pictures(const Movie& movie, const MovieTrack& track)
        : path_(movie.path),
          patches_(movie.patches),
          begin_(movie.begin),
          stream_(track.stream),
          count_(track.count),
          edits_(track.edits),
          rate_(track.rateNumerator ? AVRational{track.rateNumerator, track.rateDenominator} : AVRational{1, 1}),
          pictures_(movie.path.c_str(), FactsOf(movie, track), edits_ ? EditedRate : rate_) {}

    HRESULT Read(LONGLONG number, IMediaPicture** picture) override try {
        *picture = nullptr;
        if (number < 0) return E_INVALIDARG;
        if (number >= count_) return S_FALSE;
        const LONGLONG own = edits_ ? NumberInTrack(number) : number;
        ComPtr<DecodedPicture> found = pictures_.Read(own);
        if (!found || pictures_.IsLost(own)) return E_FAIL;
        *picture = found.Detach();
        return S_OK;
    } catch (const MediaFailure& failure) {
        return ResultOf(failure);
    }

    HRESULT ReadStored(LONGLONG number, std::vector<BYTE>* data) override try {
        ComPtr<IMediaPicture> shown;
        if (const HRESULT hr = Read(number, shown.Out()); hr != S_OK) return hr;
        if (!stored_) stored_.emplace(path_.c_str(), MovieReaders, patches_);
        const std::int64_t begin = av_rescale_q(begin_, AV_TIME_BASE_Q, (*stored_)->streams[stream_]->time_base);
        CheckMedia(av_seek_frame(stored_->get(), stream_, begin + pictures_.Time(), AVSEEK_FLAG_BACKWARD));
        const PacketPtr packet = NewPacket();
        do {
            av_packet_unref(packet.get());
            CheckMedia(av_read_frame(stored_->get(), packet.get()));
        } while (packet->stream_index != stream_);
        data->assign(packet->data, packet->data + packet->size);
        return S_OK;
    } catch (const MediaFailure& failure) {
        return ResultOf(failure);
    }

private:
    /// Edits can begin within a picture: these are read by the millisecond.
    static constexpr AVRational EditedRate{1000, 1};

    /// Of what the film shows in the middle of a picture's time.
    LONGLONG NumberInTrack(LONGLONG number) const {
        const double time = (static_cast<double>(number) + 0.5) / av_q2d(rate_);
        return static_cast<LONGLONG>(edits_->At(time)->MediaAt(time) * av_q2d(EditedRate));
    }

    const std::string path_;
    const FilePatches patches_;
    const LONGLONG begin_;
    const int stream_;
    const LONGLONG count_;
    const std::shared_ptr<const TrackEdits> edits_;
    const AVRational rate_;
    SteadyPictures pictures_;
    std::optional<MediaContainer> stored_;  ///< once somebody asks
};

}  // namespace

HRESULT MoviePictures::Open(const Movie& movie, std::size_t track, std::unique_ptr<MoviePictures>* pictures) try {
    if (movie.gif)
        *pictures = OpenGifPictures(movie);
    else
        *pictures = std::make_unique<Pictures>(movie, movie.tracks[track]);
    return S_OK;
} catch (const MediaFailure& failure) {
    return ResultOf(failure);
}
