#pragma once

#include "platform/base/sync.h"
#include "plugins/framework/stream.h"
#include "plugins/mpeg1/axfunc.h"
#include "plugins/mpeg1/stream_records.h"

/// A running playback graph that delivers one stream of a file.
class StreamGraph {
public:
    ~StreamGraph() { Close(); }

    HRESULT Open(const std::string& path, DWORD kind, LONG numberInKind);
    void Close();
    explicit operator bool() const { return isOpen_; }
    AXFUNC_INFO& Info() { return info_; }

private:
    AXFUNC_INFO info_{};
    bool isOpen_ = false;
};

/// Decoded sound, always 16 bits a sample.
class CMpegAudioStream final : public AudioStreamBase {
public:
    using AudioStreamBase::AudioStreamBase;

    HRESULT Open(const std::string& path, LONG number, LONG numberInKind);

    HRESULT Close() override;
    HRESULT ReadSamples(LONGLONG position, void* buffer, DWORD frames, DWORD* framesRead) override;
    HRESULT GetInfo(const void** record, DWORD* size) override;

private:
    Lock lock_;
    StreamGraph graph_;
    LONGLONG position_ = 0;
    QVMPEG_STREAMINFO information_{sizeof(QVMPEG_STREAMINFO), "LMP", 0, {}};
};

struct PictureFacts {
    bool isMpeg2 = false;
    double pixelAspect = 0;
    LONG fieldOrder = -1;
};

/// Decoded pictures, 24 bits a pixel from the bottom up.
class CMpegVideoStream final : public VideoStreamBase {
public:
    using VideoStreamBase::VideoStreamBase;

    HRESULT Open(const std::string& path, LONG number, LONG numberInKind, const PictureFacts& facts);

    HRESULT Close() override;
    HRESULT ReadFrame(LONGLONG frame, void** bits, LONG* pitch, const BITMAPINFO** format,
                      const QVVIDEO_FORMAT_EXTRA** extra, LONGLONG* delivered, DWORD flags,
                      const QVVIDEO_COMPRESSED_FORMAT* wanted) override;
    HRESULT GetCompressedFormat(const QVVIDEO_COMPRESSED_FORMAT** format, DWORD* size) override;
    HRESULT ReadPicture(LONGLONG frame, IMediaPicture** picture) override;

private:
    bool GivesPictures() const override { return true; }
    HRESULT MoveTo(LONGLONG frame);

    StreamGraph graph_;
    LONGLONG nextFrame_ = 0;
    LONGLONG lastFrame_ = -1;
    void* lastBits_ = nullptr;  ///< NULL when the frame was read as a picture
    ComPtr<IMediaPicture> lastPicture_;
    QVMPEG_COMPRESSED_FORMAT compressed_{};
};
