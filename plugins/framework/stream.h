#pragma once

#include <string>
#include <vector>

#include "kernel/fileio/contract/file_classes.h"
#include "platform/base/sync.h"

// What all streams of a file answer alike, whatever their format.

struct StreamFacts {
    LONG number = 0;  ///< in the file
    LONG numberInKind = 0;
    DWORD flags = 0;
    LONGLONG duration = 0;  ///< in 100-ns units
    LONGLONG count = 0;     ///< sample frames or pictures
    DWORD byteRate = 0;
    std::u16string codec;
};

/// A stream lives as long as its file, and references to it are counted there.
template <DWORD Kind, typename Interface, typename Further>
class FileStreamBase : public ComObject<Interface, Further> {
public:
    explicit FileStreamBase(IQvReadFile& file) : file_(file) {}
    ~FileStreamBase() override = default;

    const StreamFacts& Facts() const { return facts_; }

    ULONG AddRef() override { return file_.AddRef(); }
    ULONG Release() override { return file_.Release(); }

    HRESULT GetClass(IQvReadFileClass** readerClass) override { return file_.GetClass(readerClass); }
    IQvReadFile* GetReadFile() override {
        file_.AddRef();
        return &file_;
    }
    HRESULT GetFlags(DWORD* flags) override {
        *flags = facts_.flags;
        return S_OK;
    }
    HRESULT GetStreamId(DWORD* kind, LONG* numberInKind, LONG* number) override {
        if (kind) *kind = Kind;
        if (numberInKind) *numberInKind = facts_.numberInKind;
        if (number) *number = facts_.number;
        return S_OK;
    }
    HRESULT GetDuration(LONGLONG* duration) override {
        *duration = facts_.duration;
        return S_OK;
    }
    /// All streams count from the film's beginning.
    HRESULT GetStart(LONGLONG* start) override {
        *start = 0;
        return S_OK;
    }
    HRESULT SetOwnerThread(DWORD) override { return S_OK; }

protected:
    void* FindInterface(REFIID iid) override {
        if (iid == InterfaceId<IQvFileStream>) return static_cast<Interface*>(this);
        return ComObject<Interface, Further>::FindInterface(iid);
    }

    IQvReadFile& file_;
    StreamFacts facts_;
};

/// Sound as PCM samples, which stay in the stream's own format.
class AudioStreamBase : public FileStreamBase<QVSTREAM_AUDIO, IQvAudioStream, IQvAudioStreamInfo> {
public:
    using FileStreamBase::FileStreamBase;

    const WAVEFORMATEX& Format() const { return format_; }

    HRESULT GetSampleCount(LONGLONG* frames) override;
    HRESULT GetFormat(WAVEFORMATEX* format, DWORD formatSize, DWORD* formatNeeded, QVAUDIO_FORMAT_EXTRA* extra,
                      DWORD extraSize, DWORD* extraNeeded) override;
    HRESULT SetOutputFormat(const WAVEFORMATEX* format, const QVAUDIO_FORMAT_EXTRA* extra) override;
    HRESULT GetFormatPointers(const WAVEFORMATEX** format, const QVAUDIO_FORMAT_EXTRA** extra) override;
    HRESULT ReservedAudio1(DWORD_PTR, DWORD_PTR, DWORD_PTR) override { return E_NOTIMPL; }
    HRESULT ReservedAudio2(DWORD_PTR) override { return S_OK; }

protected:
    /// Sets count and duration, too.
    void SetFormat(WORD channels, DWORD rate, WORD bits, LONGLONG sampleCount);

private:
    WAVEFORMATEX format_{};
    QVAUDIO_FORMAT_EXTRA extra_{sizeof(QVAUDIO_FORMAT_EXTRA), 0, {}};
};

/// Pictures as bitmaps, and for those who ask as they were decoded.
class VideoStreamBase : public FileStreamBase<QVSTREAM_VIDEO, IQvVideoStream, IQvPictureStream> {
public:
    explicit VideoStreamBase(IQvReadFile& file);

    const BITMAPINFOHEADER& Format() const { return *reinterpret_cast<const BITMAPINFOHEADER*>(format_.data()); }

    HRESULT QueryCodec() override { return E_NOTIMPL; }
    HRESULT GetFrameRate(double* rate) override;
    HRESULT GetFrameCount(LONGLONG* frames) override;
    HRESULT GetFormat(BITMAPINFO* format, DWORD formatSize, DWORD* formatNeeded, QVVIDEO_FORMAT_EXTRA* extra,
                      DWORD extraSize, DWORD* extraNeeded) override;
    HRESULT UnlockFrame(DWORD unlock) override;
    HRESULT ReservedVideo(DWORD_PTR, DWORD_PTR, DWORD_PTR) override { return E_NOTIMPL; }
    HRESULT GetCompressedFrameInfo(LONGLONG, void**) override { return E_NOTIMPL; }
    HRESULT ReadCompressed(DWORD_PTR, DWORD_PTR) override { return S_FALSE; }
    HRESULT GetAspect(double* aspect) override;
    HRESULT ReadPicture(LONGLONG, IMediaPicture**) override { return E_NOTIMPL; }

protected:
    void* FindInterface(REFIID iid) override;
    /// For those whose decoder gives planes: they have ReadPicture, too.
    virtual bool GivesPictures() const { return false; }

    /// A BITMAPINFO with its colours or masks. Sets count and duration, too.
    void SetFormat(const BITMAPINFOHEADER& header, double rate, double pixelAspect, LONG fieldOrder,
                   LONGLONG frameCount);

    /// Held from ReadFrame to UnlockFrame, so that the picture stays. Re-entrant, and given up when its thread ends.
    UniqueHandle frameLock_;
    std::vector<BYTE> format_;  ///< a BITMAPINFO
    QVVIDEO_FORMAT_EXTRA extra_{};
};
