#pragma once

#include "platform/base/sync.h"
#include "plugins/framework/read_file.h"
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
class CMpegAudioStream final : public OwnedStream<IQvAudioStream>, public IQvAudioStreamInfo {
public:
    using OwnedStream::OwnedStream;

    HRESULT Open(const std::string& path, LONG number, LONG numberInKind);
    std::u16string Text(LONG kind) const;
    LONGLONG ByteRate() const { return information_.bitrate / 8; }

    HRESULT QueryInterface(REFIID iid, void** object) override;
    ULONG AddRef() override { return file.AddRef(); }
    ULONG Release() override { return file.Release(); }

    HRESULT GetFlags(DWORD* flags) override;
    HRESULT GetStreamId(DWORD* kind, LONG* numberInKind, LONG* number) override;
    HRESULT GetDuration(LONGLONG* duration) override;
    HRESULT GetStart(LONGLONG* start) override;
    HRESULT SetOwnerThread(DWORD threadId) override;
    HRESULT Close() override;
    HRESULT GetSampleCount(LONGLONG* frames) override;
    HRESULT GetFormat(WAVEFORMATEX* format, DWORD formatSize, DWORD* formatNeeded, QVAUDIO_FORMAT_EXTRA* extra,
                      DWORD extraSize, DWORD* extraNeeded) override;
    HRESULT SetOutputFormat(const WAVEFORMATEX* format, const QVAUDIO_FORMAT_EXTRA* extra) override;
    HRESULT GetFormatPointers(const WAVEFORMATEX** format, const QVAUDIO_FORMAT_EXTRA** extra) override;
    HRESULT ReadSamples(LONGLONG position, void* buffer, DWORD frames, DWORD* framesRead) override;
    HRESULT ReservedAudio1(DWORD_PTR, DWORD_PTR, DWORD_PTR) override { return E_NOTIMPL; }
    HRESULT ReservedAudio2(DWORD_PTR) override { return S_OK; }
    HRESULT GetInfo(const void** record, DWORD* size) override;

private:
    Lock lock_;
    StreamGraph graph_;
    LONG number_ = 0;
    LONG numberInKind_ = 0;
    LONGLONG sampleCount_ = 0;
    LONGLONG duration_ = 0;
    LONGLONG position_ = 0;
    WAVEFORMATEX format_{};
    QVAUDIO_FORMAT_EXTRA extra_{sizeof(QVAUDIO_FORMAT_EXTRA), 0, {}};
    QVMPEG_STREAMINFO information_{sizeof(QVMPEG_STREAMINFO), "LMP", 0, {}};
};

struct PictureFacts {
    bool isMpeg2 = false;
    double pixelAspect = 0;
    LONG fieldOrder = -1;
};

/// Decoded pictures, 24 bits a pixel from the bottom up.
class CMpegVideoStream final : public OwnedStream<IQvVideoStream>, public IQvPictureStream {
public:
    explicit CMpegVideoStream(IQvReadFile& file);
    ~CMpegVideoStream() override;

    HRESULT Open(const std::string& path, LONG number, LONG numberInKind, const PictureFacts& facts);
    std::u16string Text(LONG kind) const;
    LONGLONG ByteRate() const { return compressed_.bitrate / 8; }

    HRESULT QueryInterface(REFIID iid, void** object) override;
    ULONG AddRef() override { return file.AddRef(); }
    ULONG Release() override { return file.Release(); }

    HRESULT GetFlags(DWORD* flags) override;
    HRESULT GetStreamId(DWORD* kind, LONG* numberInKind, LONG* number) override;
    HRESULT GetDuration(LONGLONG* duration) override;
    HRESULT GetStart(LONGLONG* start) override;
    HRESULT SetOwnerThread(DWORD threadId) override;
    HRESULT Close() override;
    HRESULT QueryCodec() override { return E_NOTIMPL; }
    HRESULT GetFrameRate(double* rate) override;
    HRESULT GetFrameCount(LONGLONG* frames) override;
    HRESULT GetFormat(BITMAPINFO* format, DWORD formatSize, DWORD* formatNeeded, QVVIDEO_FORMAT_EXTRA* extra,
                      DWORD extraSize, DWORD* extraNeeded) override;
    HRESULT ReadFrame(LONGLONG frame, void** bits, LONG* pitch, const BITMAPINFO** format,
                      const QVVIDEO_FORMAT_EXTRA** extra, LONGLONG* delivered, DWORD flags,
                      const QVVIDEO_COMPRESSED_FORMAT* wanted) override;
    HRESULT UnlockFrame(DWORD unlock) override;
    HRESULT ReservedVideo(DWORD_PTR, DWORD_PTR, DWORD_PTR) override { return E_NOTIMPL; }
    HRESULT GetCompressedFormat(const QVVIDEO_COMPRESSED_FORMAT** format, DWORD* size) override;
    HRESULT GetCompressedFrameInfo(LONGLONG, void**) override { return E_NOTIMPL; }
    HRESULT ReadCompressed(DWORD_PTR, DWORD_PTR) override { return S_FALSE; }
    HRESULT GetAspect(double* aspect) override;
    HRESULT ReadPicture(LONGLONG frame, IMediaPicture** picture) override;

private:
    HRESULT MoveTo(LONGLONG frame);

    /// Held from ReadFrame to UnlockFrame, so that the picture stays. Re-entrant, and given up when its thread ends.
    UniqueHandle mutex_;
    StreamGraph graph_;
    LONG number_ = 0;
    LONG numberInKind_ = 0;
    LONGLONG frameCount_ = 0;
    LONGLONG duration_ = 0;
    LONGLONG nextFrame_ = 0;
    LONGLONG lastFrame_ = -1;
    void* lastBits_ = nullptr;  ///< NULL when the frame was read as a picture
    ComPtr<IMediaPicture> lastPicture_;
    bool isMpeg2_ = false;
    std::vector<BYTE> format_;  ///< a BITMAPINFO
    QVVIDEO_FORMAT_EXTRA extra_{};
    QVMPEG_COMPRESSED_FORMAT compressed_{};
};
