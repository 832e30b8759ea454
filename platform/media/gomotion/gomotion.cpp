#include "platform/media/gomotion/gomotion.h"

#include <cstdlib>
#include <map>
#include <mutex>
#include <optional>
#include <vector>

#include "platform/media/ffmpeg/film_writer.h"
#include "platform/media/ffmpeg/picture_feed.h"
#include "platform/media/ffmpeg/sound_feed.h"
#include "platform/media/gomotion/mpeg_encoders.h"
#include "platform/media/gomotion/system_muxer.h"

namespace {

/// The one thing that an encoder of FFmpeg can't be told: which of several equal codes the aspect ratio gets.
class MpegPictureCoder final : public CodecCoder {
public:
    MpegPictureCoder(CodecPtr codec, LONG aspectCode) : CodecCoder(std::move(codec)), aspectCode_(aspectCode) {}
    void Encode(FramePtr frame, const TakePacket& take) override {
        CodecCoder::Encode(std::move(frame), [&](PacketPtr packet) {
            SetAspectCode({packet->data, static_cast<std::size_t>(packet->size)}, aspectCode_);
            take(std::move(packet));
        });
    }

private:
    const LONG aspectCode_;
};

/// One film being written.
class Film {
public:
    Film(const GoMotionOutput& output, const GOMOTION_STREAM_BLOCK& streams, const GOMOTION_VIDEO_BLOCK& settings);

    template <typename Picture>
    void AddPicture(Picture&& picture);
    void AddSound(const void* data, DWORD bytes);
    void Finish();

private:
    void EncodeSound();
    void Write(std::size_t track, PacketPtr packet);

    GoMotionOutput output_;
    std::optional<PictureFeed> pictures_;
    std::int64_t pictureCount_ = 0;
    std::optional<SoundFeed> sound_;
    std::size_t soundTrack_ = 0;
    std::optional<SystemMuxer> muxer_;
    FilmWriter writer_;
};

Film::Film(const GoMotionOutput& output, const GOMOTION_STREAM_BLOCK& streams, const GOMOTION_VIDEO_BLOCK& settings)
    : output_(output), writer_([this](std::size_t track, PacketPtr packet) { Write(track, std::move(packet)); }) {
    std::vector<CodecPtr> codecs;
    if (streams.bHasVideo && output.videoFormat) {
        const BITMAPINFOHEADER& format = *output.videoFormat;
        const auto height = static_cast<int>(std::abs(LONGLONG{format.biHeight}));
        codecs.push_back(OpenPictureEncoder(settings, streams.nFieldOrder, format.biWidth, height));
        pictures_.emplace(format, FormFor(*codecs.back(), streams.nFieldOrder));
    }
    if (streams.bHasAudio && output.audioFormat) {
        codecs.push_back(OpenSoundEncoder(settings));
        sound_.emplace(*output.audioFormat, *codecs.back());
    }
    if (codecs.empty()) throw MediaFailure{AVERROR(EINVAL)};
    if (output.writeSystem) {
        std::vector<const AVCodecContext*> all;
        for (const CodecPtr& codec : codecs) all.push_back(codec.get());
        muxer_.emplace(settings, all, output.writeSystem, output.systemFile);
    }
    for (CodecPtr& codec : codecs) {
        if (codec->codec_type == AVMEDIA_TYPE_VIDEO)
            writer_.AddTrack(std::make_unique<MpegPictureCoder>(std::move(codec), settings.nAspectCode));
        else
            soundTrack_ = writer_.AddTrack(std::make_unique<CodecCoder>(std::move(codec)));
    }
}

template <typename Picture>
void Film::AddPicture(Picture&& picture) {
    if (!pictures_) throw MediaFailure{AVERROR(EINVAL)};
    writer_.Add(0, pictures_->NextFrame(std::forward<Picture>(picture), pictureCount_++));
}

void Film::AddSound(const void* data, DWORD bytes) {
    if (!sound_) throw MediaFailure{AVERROR(EINVAL)};
    sound_->Add(data, bytes);
    EncodeSound();
}

void Film::EncodeSound() {
    while (FramePtr frame = sound_->NextFrame()) writer_.Add(soundTrack_, std::move(frame));
}

void Film::Finish() {
    if (sound_) {
        sound_->End();
        EncodeSound();
    }
    writer_.Finish();
    if (muxer_) muxer_->Finish();
}

void Film::Write(std::size_t track, PacketPtr packet) {
    if (muxer_) return muxer_->Write(static_cast<int>(track), std::move(packet));
    const bool isSound = sound_ && track == soundTrack_;
    const GoMotionWriter write = isSound ? output_.writeAudio : output_.writeVideo;
    const HANDLE file = isSound ? output_.audioFile : output_.videoFile;
    if (write && write(packet->data, static_cast<DWORD>(packet->size), file) != 0) throw MediaFailure{AVERROR(EIO)};
}

/// A place for a film; empty until it is opened.
struct Context {
    std::unique_ptr<Film> film;
};

Lock contextsLock;
int lastContext = 0;

std::map<int, std::shared_ptr<Context>>& Contexts() {
    static std::map<int, std::shared_ptr<Context>> contexts;
    return contexts;
}

std::shared_ptr<Context> FindContext(int number) {
    std::lock_guard guard(contextsLock);
    const auto found = Contexts().find(number);
    return found == Contexts().end() ? nullptr : found->second;
}

/// Runs a step on an open film: 0, or -1 when there is none or the step failed.
template <typename Step>
int WithFilm(int context, Step&& step) {
    const std::shared_ptr<Context> found = FindContext(context);
    if (!found || !found->film) return -1;
    try {
        step(*found->film);
        return 0;
    } catch (const MediaFailure&) {
        return -1;
    }
}

}  // namespace

int GoMotionCreateContext() {
    std::lock_guard guard(contextsLock);
    Contexts().emplace(++lastContext, std::make_shared<Context>());
    return lastContext;
}

int OpenGoMotionEncoder(int context, const GoMotionOutput* output, const GOMOTION_STREAM_BLOCK* streams,
                        const GOMOTION_VIDEO_BLOCK* video) {
    const std::shared_ptr<Context> found = FindContext(context);
    if (!found || found->film || !output || !streams || !video) return -1;
    try {
        found->film = std::make_unique<Film>(*output, *streams, *video);
        return 0;
    } catch (const MediaFailure&) {
        return -1;
    }
}

int CompressVideoFrame(int context, const void* bits, int, int* status) {
    if (status) *status = 0;
    return WithFilm(context, [&](Film& film) { film.AddPicture(bits); });
}

int CompressPicture(int context, IMediaPicture* picture, int* status) {
    if (status) *status = 0;
    return WithFilm(context, [&](Film& film) { film.AddPicture(DecodedPicture::From(picture)); });
}

int CompressAudioFrame(int context, const GoMotionAudioFrame* frame, int* status) {
    if (status) *status = 0;
    return WithFilm(context, [&](Film& film) { film.AddSound(frame->data, frame->bytes); });
}

int CloseGoMotionEncoder(int context) {
    const int result = WithFilm(context, [](Film& film) { film.Finish(); });
    if (const std::shared_ptr<Context> found = FindContext(context)) found->film.reset();
    return result;
}

int GoMotionDeleteContext(int context) {
    std::lock_guard guard(contextsLock);
    return Contexts().erase(context) == 1 ? 0 : -1;
}
