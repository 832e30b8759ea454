#pragma once

#include <memory>
#include <vector>

#include "kernel/fileio/contract/read_instances.h"
#include "kernel/image/pixeltype.h"

/// The pictures of a job as its writer wants them: the range of the job, in the size and pixel type of the output.
/// Nobody changes the frame rate here: the writer picks the frame that covers each of its own.
class VideoSourceStream final : public ComObject<IQvVideoStream, IQvPictureStream> {
public:
    /// A count of 0 means to the end of the source.
    HRESULT SetSource(IQvVideoStream* source, LONGLONG start, LONGLONG count);
    /// Where its pictures have another shape on the screen, bitmaps get black borders.
    HRESULT SetOutputFormat(const BITMAPINFOHEADER* format, double pixelAspect);

    HRESULT QueryInterface(REFIID iid, void** object) override;

    HRESULT GetClass(IQvReadFileClass**) override { return E_NOTIMPL; }
    IQvReadFile* GetReadFile() override { return nullptr; }
    HRESULT GetFlags(DWORD*) override { return E_NOTIMPL; }
    HRESULT GetStreamId(DWORD* kind, LONG* numberInKind, LONG* number) override;
    HRESULT GetDuration(LONGLONG*) override { return E_NOTIMPL; }
    HRESULT GetStart(LONGLONG*) override { return E_NOTIMPL; }
    HRESULT SetOwnerThread(DWORD) override { return E_NOTIMPL; }
    HRESULT Close() override { return E_NOTIMPL; }

    HRESULT QueryCodec() override { return S_OK; }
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
    HRESULT ReadCompressed(DWORD_PTR, DWORD_PTR) override { return E_NOTIMPL; }
    HRESULT GetAspect(double*) override { return E_NOTIMPL; }
    HRESULT ReadPicture(LONGLONG frame, IMediaPicture** picture) override;

private:
    struct FreeDib {
        void operator()(BITMAPINFOHEADER* dib) const { QvDibFree(dib, 0); }
    };

    void* FindInterface(REFIID iid) override;
    const BITMAPINFOHEADER* SourceHeader() const {
        return reinterpret_cast<const BITMAPINFOHEADER*>(sourceFormat_.data());
    }

    ComPtr<IQvVideoStream> source_;
    ComPtr<IQvPictureStream> pictures_;  ///< NULL when the source has bitmaps alone
    std::vector<BYTE> sourceFormat_;
    std::vector<BYTE> sourceExtra_;
    std::unique_ptr<BITMAPINFOHEADER, FreeDib> output_;  ///< holds every converted frame; NULL for the source's own
    RECT area_{};                                        ///< of the output, that the film gets
    double rate_ = 0;
    LONGLONG start_ = 0;
    LONGLONG count_ = 0;
    LONGLONG limit_ = INT64_MAX;  ///< counts may be too small: without a range only the source says where it ends
};
