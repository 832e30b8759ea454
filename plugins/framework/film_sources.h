#pragma once

#include <functional>
#include <vector>

#include "kernel/fileio/contract/read_instances.h"
#include "kernel/fileio/contract/render_instances.h"

// What a film is written from: pictures and sound of any source, at the pace of the film.

struct FrameRate {
    int numerator;
    int denominator;
    constexpr double Value() const { return static_cast<double>(numerator) / denominator; }
};

/// Of the source itself.
constexpr FrameRate SourceRate{0, 1};

/// The pictures, repeated or left out so that they keep their time at the output's rate.
class PictureSource {
public:
    /// Writers whose codec codes pixels want bitmaps alone.
    HRESULT Open(ComPtr<IQvVideoStream> stream, FrameRate rate, bool wantsBitmaps = false);

    explicit operator bool() const { return static_cast<bool>(stream_); }
    const BITMAPINFOHEADER* Format() const {
        return stream_ ? reinterpret_cast<const BITMAPINFOHEADER*>(format_.data()) : nullptr;
    }
    DWORD FormatBytes() const { return static_cast<DWORD>(format_.size()); }
    /// Of the bits that are handed out.
    DWORD ImageBytes() const;
    double Rate() const { return rate_.numerator ? rate_.Value() : sourceRate_; }
    /// Of the pictures, which have a size of their own. The bits already fit the format.
    double PixelAspect() const { return pixelAspect_; }
    LONGLONG FrameCount() const;

    /// Gets a picture as its source has it, or else its bottom-up bits.
    using Take = std::function<HRESULT(IMediaPicture* picture, const void* bits)>;
    /// Hands out what shows at an output frame. S_FALSE behind the last one.
    HRESULT WithFrame(LONGLONG frame, const Take& take);

private:
    HRESULT NextPicture(LONGLONG frame, LONGLONG sourceFrame);
    const void* InOrder(const BYTE* bits, LONG pitch);

    ComPtr<IQvVideoStream> stream_;
    ComPtr<IQvPictureStream> pictures_;
    ComPtr<IMediaPicture> shown_;
    FrameRate rate_{0, 1};
    double sourceRate_ = 0;
    double pixelAspect_ = 1;
    LONGLONG sourceFrames_ = 0;
    std::vector<BYTE> format_;
    std::vector<BYTE> ordered_;
};

/// The sound, read from the beginning on.
class SoundSource {
public:
    /// The rate is that of the output's frames.
    HRESULT Open(ComPtr<IQvAudioStream> stream, FrameRate rate);

    explicit operator bool() const { return static_cast<bool>(stream_); }
    const WAVEFORMATEX* Format() const { return stream_ ? &format_ : nullptr; }
    bool HasEnded() const { return hasEnded_; }
    LONGLONG SampleCount() const { return samples_; }
    LONGLONG FrameCount() const;

    using Take = std::function<HRESULT(const void* samples, DWORD bytes)>;
    /// Goes on exactly up to the end of an output frame. What the source lacks is silence, since pictures go on.
    HRESULT ReadFrame(LONGLONG frame, std::vector<BYTE>* buffer);
    /// Goes on by a second. Less when there is no more, and then nothing.
    HRESULT ReadSecond(std::vector<BYTE>* buffer);

private:
    HRESULT ReadTo(LONGLONG end, bool isFilled, std::vector<BYTE>* buffer);

    ComPtr<IQvAudioStream> stream_;
    FrameRate rate_{0, 1};
    WAVEFORMATEX format_{};
    LONGLONG samples_ = 0;
    LONGLONG position_ = 0;
    bool hasEnded_ = false;
};

/// A pass that shows how far the film is. By itself a host shows how far the sound is, which may be through soon.
HRESULT BeginFilmPass(IQvRenderSink& sink, LPCWSTR text, LONGLONG total);

/// Of the whole film.
LONGLONG FrameCount(const PictureSource& pictures, const SoundSource& sound);
/// Hands out frame after frame until pictures and sound are used up. A failure of the taker ends it and is the answer;
/// a film without any of them is a failure, too.
HRESULT FeedFilm(PictureSource& pictures, SoundSource& sound, const PictureSource::Take& takePicture,
                 const SoundSource::Take& takeSound);
