#pragma once

#include "platform/base/sync.h"
#include "platform/media/quicktime/movie_reader.h"
#include "plugins/framework/stream.h"
#include "plugins/quicktime/stream_records.h"

/// Decoded sound of one track.
class CQTAudioStream final : public AudioStreamBase {
public:
    using AudioStreamBase::AudioStreamBase;

    HRESULT Open(const Movie& movie, LONG number, LONG numberInKind);

    HRESULT Close() override;
    HRESULT ReadSamples(LONGLONG position, void* buffer, DWORD frames, DWORD* framesRead) override;
    HRESULT GetInfo(const void** record, DWORD* size) override;

private:
    Lock lock_;
    std::unique_ptr<MovieSound> sound_;
    QVQT_STREAMINFO information_{sizeof(QVQT_STREAMINFO), "QT4"};
};

/// Decoded pictures of one track, with 32 bits a pixel.
class CQTVideoStream final : public VideoStreamBase {
public:
    using VideoStreamBase::VideoStreamBase;

    /// `byteRate`: what the file has beside its sound.
    HRESULT Open(const Movie& movie, LONG number, LONG numberInKind, DWORD byteRate);
    int Depth() const { return static_cast<int>(compressed_.common.bitsPerPixel); }

    HRESULT Close() override;
    HRESULT QueryCodec() override;
    HRESULT ReadFrame(LONGLONG frame, void** bits, LONG* pitch, const BITMAPINFO** format,
                      const QVVIDEO_FORMAT_EXTRA** extra, LONGLONG* delivered, DWORD flags,
                      const QVVIDEO_COMPRESSED_FORMAT* wanted) override;
    HRESULT UnlockFrame(DWORD unlock) override;
    HRESULT GetCompressedFormat(const QVVIDEO_COMPRESSED_FORMAT** format, DWORD* size) override;
    /// The bytes of the stored picture that is held, as a DWORD.
    HRESULT GetCompressedFrameInfo(LONGLONG frame, void** information) override;
    HRESULT ReadPicture(LONGLONG frame, IMediaPicture** picture) override;

private:
    bool GivesPictures() const override { return true; }
    bool IsStoredAs(const QVVIDEO_COMPRESSED_FORMAT* wanted) const;

    std::unique_ptr<MoviePictures> pictures_;
    ComPtr<IMediaPicture> shown_;  ///< whose bits are in the buffer
    std::vector<BYTE> bits_;
    bool isAllKeys_ = false;
    std::vector<BYTE> stored_;
    DWORD storedBytes_ = 0;
    QVQT_COMPRESSED_FORMAT compressed_{};
};
