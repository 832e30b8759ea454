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
    bool GoesOn(std::size_t track, double seconds);

    GoMotionOutput output_;
    double seconds_ = 0;  ///< of the pictures, or else of the sound
    std::optional<PictureFeed> pictures_;
    std::int64_t pictureCount_ = 0;
    std::optional<SoundFeed> sound_;
    std::size_t soundTrack_ = 0;
    std::unique_ptr<MediaOutput> system_;
    FilmWriter writer_;
};

Film::Film(const GoMotionOutput& output, const GOMOTION_STREAM_BLOCK& streams, const GOMOTION_VIDEO_BLOCK& settings)
    : output_(output),
      writer_([this](std::size_t track, PacketPtr packet) { Write(track, std::move(packet)); },
              [this](std::size_t track, double seconds) { return GoesOn(track, seconds); }) {
    std::vector<std::unique_ptr<CodecCoder>> coders;
    if (streams.bHasVideo && output.videoFormat) {
        const BITMAPINFOHEADER& format = *output.videoFormat;
        const auto height = static_cast<int>(std::abs(LONGLONG{format.biHeight}));
        // MPEG-1 knows no fields, whatever order was chosen for MPEG-2.
        const DWORD fieldOrder = IsMpeg2(settings) ? streams.nFieldOrder : 0;
        coders.push_back(OpenPictureCoder(settings, fieldOrder, format.biWidth, height));
        pictures_.emplace(format, FormFor(coders.back()->Codec(), fieldOrder, output.sourceAspect));
    }
    if (streams.bHasAudio && output.audioFormat) {
        soundTrack_ = coders.size();
        const bool isSong = coders.empty();
        coders.push_back(OpenSoundCoder(settings, isSong));
        sound_.emplace(*output.audioFormat, coders.back()->Codec(), isSong ? BlockFrames : 1);
    }
    if (coders.empty()) throw MediaFailure{AVERROR(EINVAL)};
    if (output.writeSystem)
        system_ = OpenSystemStream(
            settings, coders, [write = output.writeSystem, file = output.systemFile](const BYTE* data, DWORD bytes) {
                return write(data, bytes, file) == 0;
            });
    for (std::unique_ptr<CodecCoder>& coder : coders) writer_.AddTrack(std::move(coder));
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
    if (system_) return system_->Finish();
    // Without it, programs that put streams together leave out the last picture.
    constexpr BYTE sequenceEnd[] = {0x00, 0x00, 0x01, 0xB7};
    if (pictures_ && output_.writeVideo && output_.writeVideo(sequenceEnd, sizeof sequenceEnd, output_.videoFile) != 0)
        throw WriteFailure();
}

void Film::Write(std::size_t track, PacketPtr packet) {
    if (system_) return system_->Write(track, std::move(packet));
    const bool isSound = sound_ && track == soundTrack_;
    const GoMotionWriter write = isSound ? output_.writeAudio : output_.writeVideo;
    const HANDLE file = isSound ? output_.audioFile : output_.videoFile;
    if (write && write(packet->data, static_cast<DWORD>(packet->size), file) != 0) throw WriteFailure();
}

/// Sound is soon coded, and pictures tell how far the film is.
bool Film::GoesOn(std::size_t track, double seconds) {
    if (track == 0) seconds_ = seconds;
    return !output_.goesOn || output_.goesOn(seconds_);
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

template <typename Step>
int ResultOfStep(Step&& step) {
    try {
        step();
        return S_OK;
    } catch (const MediaFailure& failure) {
        return ResultOf(failure);
    }
}

template <typename Step>
int WithFilm(int context, Step&& step) {
    const std::shared_ptr<Context> found = FindContext(context);
    return found && found->film ? ResultOfStep([&] { step(*found->film); }) : E_FAIL;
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
    if (!found || found->film || !output || !streams || !video) return E_FAIL;
    return ResultOfStep([&] { found->film = std::make_unique<Film>(*output, *streams, *video); });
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
    return Contexts().erase(context) == 1 ? S_OK : E_FAIL;
}
