#pragma once

#include "plugins/framework/stream.h"
#include "plugins/windowsmedia/reader_callback.h"
#include "plugins/windowsmedia/stream_records.h"

// Each stream has a reader of the runtime for itself, so that sound and pictures are read at places that have nothing
// to do with each other.

class CWMAudioStream final : public AudioStreamBase {
public:
    explicit CWMAudioStream(IQvReadFile& file) : AudioStreamBase(file), delivery_(MakeCallback()) {}
    ~CWMAudioStream() override { Close(); }

    HRESULT Open(const std::string& path, LONG number, LONG numberInKind, DWORD rights);

    HRESULT Close() override;
    HRESULT ReadSamples(LONGLONG position, void* buffer, DWORD frames, DWORD* framesRead) override;
    HRESULT GetInfo(const void** record, DWORD* size) override;

    static ComPtr<CWMReaderCallback> MakeCallback() { return ComPtr<CWMReaderCallback>::Adopt(new CWMReaderCallback); }

private:
    LONGLONG TimeOf(LONGLONG sample) const;
    void DropSample();

    Lock lock_;
    ComPtr<CWMReaderCallback> delivery_;
    LONGLONG position_ = -1;  ///< behind what was read last
    WMSample sample_;
    DWORD taken_ = 0;  ///< bytes of it
    QVWMF_STREAMINFO information_{sizeof(QVWMF_STREAMINFO), "WMF", 0, 0, 0, 0, {}};
};

class CWMVideoStream final : public VideoStreamBase {
public:
    explicit CWMVideoStream(IQvReadFile& file) : VideoStreamBase(file), delivery_(CWMAudioStream::MakeCallback()) {}
    ~CWMVideoStream() override { Close(); }

    HRESULT Open(const std::string& path, LONG number, LONG numberInKind, DWORD rights);

    HRESULT Close() override;
    HRESULT ReadFrame(LONGLONG frame, void** bits, LONG* pitch, const BITMAPINFO** format,
                      const QVVIDEO_FORMAT_EXTRA** extra, LONGLONG* delivered, DWORD flags,
                      const QVVIDEO_COMPRESSED_FORMAT* wanted) override;
    HRESULT GetCompressedFormat(const QVVIDEO_COMPRESSED_FORMAT** format, DWORD* size) override;
    HRESULT ReadPicture(LONGLONG frame, IMediaPicture** picture) override;

private:
    bool GivesPictures() const override { return true; }
    HRESULT MoveTo(LONGLONG frame);

    ComPtr<CWMReaderCallback> delivery_;
    LONGLONG averageTime_ = 0;
    WMSample sample_;  ///< the one that shows
    QVWMF_COMPRESSED_FORMAT compressed_{};
};
