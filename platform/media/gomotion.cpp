#include "platform/media/gomotion.h"

#include <deque>
#include <map>
#include <mutex>
#include <optional>
#include <vector>

#include "platform/media/encoder_thread.h"
#include "platform/media/mpeg_encoders.h"
#include "platform/media/picture_feed.h"
#include "platform/media/sound_feed.h"
#include "platform/media/system_muxer.h"

namespace {

/// One film being written.
class Film {
public:
    Film(const GoMotionOutput& output, const GOMOTION_STREAM_BLOCK& streams, const GOMOTION_VIDEO_BLOCK& settings);

    void AddPicture(const void* bits);
    void AddSound(const void* data, DWORD bytes);
    void Finish();

private:
    enum class Kind { Pictures, Sound };
    struct Stream {
        Stream(Kind made, CodecPtr codec) : kind(made), encoder(std::move(codec)) {}
        Kind kind;
        EncoderThread encoder;
    };

    void EncodeSound();
    void WriteReady();
    void Write(std::size_t stream, PacketPtr packet);

    GoMotionOutput output_;
    LONG aspectCode_;
    std::optional<PictureFeed> pictures_;
    std::optional<SoundFeed> sound_;
    std::deque<Stream> streams_;
    std::optional<SystemMuxer> muxer_;
};

Film::Film(const GoMotionOutput& output, const GOMOTION_STREAM_BLOCK& streams, const GOMOTION_VIDEO_BLOCK& settings)
    : output_(output), aspectCode_(settings.nAspectCode) {
    std::vector<CodecPtr> codecs;
    if (streams.bHasVideo && output.videoFormat) {
        pictures_.emplace(*output.videoFormat, streams.nFieldOrder);
        codecs.push_back(OpenPictureEncoder(settings, streams.nFieldOrder, pictures_->Width(), pictures_->Height()));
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
        const Kind kind = codec->codec_type == AVMEDIA_TYPE_VIDEO ? Kind::Pictures : Kind::Sound;
        streams_.emplace_back(kind, std::move(codec));
    }
}

void Film::AddPicture(const void* bits) {
    if (!pictures_) throw MediaFailure{AVERROR(EINVAL)};
    streams_.front().encoder.Push(pictures_->NextFrame(bits));
    WriteReady();
}

void Film::AddSound(const void* data, DWORD bytes) {
    if (!sound_) throw MediaFailure{AVERROR(EINVAL)};
    sound_->Add(data, bytes);
    EncodeSound();
    WriteReady();
}

void Film::EncodeSound() {
    while (FramePtr frame = sound_->NextFrame()) streams_.back().encoder.Push(std::move(frame));
}

void Film::Finish() {
    if (sound_) {
        sound_->End();
        EncodeSound();
    }
    for (Stream& stream : streams_) stream.encoder.Push(nullptr);
    for (std::size_t i = 0; i < streams_.size(); ++i)
        while (PacketPtr packet = streams_[i].encoder.Await()) Write(i, std::move(packet));
    if (muxer_) muxer_->Finish();
}

void Film::WriteReady() {
    for (std::size_t i = 0; i < streams_.size(); ++i)
        while (PacketPtr packet = streams_[i].encoder.TakeReady()) Write(i, std::move(packet));
}

void Film::Write(std::size_t stream, PacketPtr packet) {
    const bool isPictures = streams_[stream].kind == Kind::Pictures;
    if (isPictures) SetAspectCode({packet->data, static_cast<std::size_t>(packet->size)}, aspectCode_);
    if (muxer_) return muxer_->Write(static_cast<int>(stream), std::move(packet));
    const GoMotionWriter write = isPictures ? output_.writeVideo : output_.writeAudio;
    const HANDLE file = isPictures ? output_.videoFile : output_.audioFile;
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
