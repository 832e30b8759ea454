#include "platform/media/quicktime/movie_writer.h"

#include <deque>
#include <optional>
#include <utility>

#include "platform/media/ffmpeg/film_writer.h"
#include "platform/media/ffmpeg/media_file.h"
#include "platform/media/quicktime/encoders.h"
#include "platform/media/quicktime/flatten.h"

namespace {

struct Track {
    // One of them.
    std::optional<SoundFeed> sound;
    std::optional<PictureFeed> pictures;
    std::int64_t pictureCount = 0;
};

template <typename Step>
HRESULT Guarded(const Step& step) {
    try {
        step();
        return S_OK;
    } catch (const MediaFailure& failure) {
        return ResultOf(failure);
    }
}

class Writer final : public MovieWriter {
public:
    Writer(HANDLE file, bool isStreamed, GoesOn goesOn)
        : file_(file),
          isStreamed_(isStreamed),
          output_(file, "mov", MediaOutput::Order::AsTheyCome),
          film_([this](std::size_t track, PacketPtr packet) { output_.Write(track, std::move(packet)); },
                std::move(goesOn)) {}

    // Hints only know plain samples with the high byte first, and pictures that are coded in turn.

    HRESULT AddSound(const WAVEFORMATEX& source, const SoundCompression& compression, std::size_t* track) override {
        return Guarded([&] {
            SoundCompression own = compression;
            own.isHighFirst |= isStreamed_;
            SoundEncoder encoder = OpenSoundEncoder(source, own);
            tracks_.emplace_back().sound.emplace(std::move(encoder.feed));
            *track = Add(std::move(encoder.coder));
            clock_ = output_->streams[*track]->codecpar->sample_rate;
        });
    }
    HRESULT AddPictures(const BITMAPINFOHEADER& source, const PictureCompression& compression,
                        std::size_t* track) override {
        return Guarded([&] {
            PictureCompression own = compression;
            own.isInTurn |= isStreamed_;
            PictureEncoder encoder = OpenPictureEncoder(own);
            tracks_.emplace_back().pictures.emplace(source, encoder.form);
            *track = Add(std::move(encoder.coder));
            if (encoder.form.fieldOrder)
                output_.get()->streams[*track]->codecpar->field_order =
                    encoder.form.fieldOrder == 1 ? AV_FIELD_TT : AV_FIELD_BB;
        });
    }

    HRESULT WriteSound(std::size_t track, const void* samples, DWORD bytes) override {
        return Guarded([&] {
            Begin();
            tracks_[track].sound->Add(samples, bytes);
            TakeSound(track);
        });
    }
    HRESULT WritePicture(std::size_t track, IMediaPicture* picture, const void* bits) override {
        return Guarded([&] {
            Begin();
            Track& written = tracks_[track];
            const std::int64_t time = written.pictureCount++;
            film_.Add(track, picture ? written.pictures->NextFrame(DecodedPicture::From(picture), time)
                                     : written.pictures->NextFrame(bits, time));
        });
    }
    HRESULT EndTrack(std::size_t track) override {
        return Guarded([&] {
            Begin();
            if (tracks_[track].sound) {
                tracks_[track].sound->End();
                TakeSound(track);
            }
            film_.End(track);
        });
    }
    HRESULT Finish() override {
        return Guarded([&] {
            Begin();
            film_.Finish();
            output_.Finish();
            // The muxer leaves hints out where it knows none.
            if (isStreamed_ && !HasAllHints(file_)) throw MediaFailure{AVERROR_PATCHWELCOME};
        });
    }

private:
    std::size_t Add(std::unique_ptr<TrackCoder> coder) {
        output_.AddTrack(*coder);
        return film_.AddTrack(std::move(coder));
    }
    void Begin() {
        if (std::exchange(hasBegun_, true)) return;
        const std::string clock = "movie_timescale=" + std::to_string(clock_);
        output_.WriteHeader((isStreamed_ ? clock + ":movflags=rtphint" : clock).c_str());
    }
    void TakeSound(std::size_t track) {
        while (FramePtr frame = tracks_[track].sound->NextFrame()) film_.Add(track, std::move(frame));
    }

    const HANDLE file_;
    const bool isStreamed_;
    bool hasBegun_ = false;
    int clock_ = 1000;  ///< of the movie's edits: that of its sound, or songs would lose their end
    std::deque<Track> tracks_;
    // The tracks' threads end before what they write into.
    MediaOutput output_;
    FilmWriter film_;
};

}  // namespace

std::unique_ptr<MovieWriter> MovieWriter::Create(HANDLE file, bool isStreamed, GoesOn goesOn) {
    return std::make_unique<Writer>(file, isStreamed, std::move(goesOn));
}
