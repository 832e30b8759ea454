#pragma once

#include <memory>
#include <string>
#include <vector>

#include "kernel/fileio/contract/file_classes.h"
#include "platform/base/sync.h"

// What the opened files of all formats share: what is known of the file, and its table of streams.

/// A stream lives as long as its file, and references to it are counted there.
template <typename Interface>
struct OwnedStream : Interface {
    explicit OwnedStream(IQvReadFile& file) : file(file) {}
    virtual ~OwnedStream() = default;

    ULONG AddRef() override { return file.AddRef(); }
    ULONG Release() override { return file.Release(); }
    HRESULT GetClass(IQvReadFileClass** readerClass) override { return file.GetClass(readerClass); }
    IQvReadFile* GetReadFile() override {
        file.AddRef();
        return &file;
    }

    IQvReadFile& file;
};

/// The facts by which a stream answers the common questions.
struct StreamFacts {
    DWORD kind = 0;
    LONG number = 0;  ///< in the file
    LONG numberInKind = 0;
    LONGLONG duration = 0;  ///< in 100-ns units
    DWORD byteRate = 0;
    std::u16string codec;
};

/// One stream of the table. The object is made when somebody first needs it.
struct StreamRow {
    DWORD kind = 0;
    LONG numberInKind = 0;
    std::unique_ptr<OwnedStream<IQvAudioStream>> audio;
    std::unique_ptr<OwnedStream<IQvVideoStream>> video;

    IQvFileStream* Stream() const;
};

struct FileInformation {
    LONGLONG duration = 0;
    std::vector<DWORD> kinds;  ///< of the streams, in their order
};

class ReadFileBase : public ComObject<IQvReadFile> {
public:
    explicit ReadFileBase(IQvReadFileClass* readerClass) : class_(readerClass) {}

    HRESULT GetClass(IQvReadFileClass** readerClass) override;
    HRESULT GetInfoText(LPWSTR out, LONG size, LONG kind) override;
    HRESULT GetStreamText(LPWSTR out, LONG size, LONG stream, LONG kind) override;
    HRESULT GetAverageRate(void* out, DWORD size, LONG kind) override;
    HRESULT GetStreamInfo(void* out, DWORD size, LONG stream, LONG kind) override;
    HRESULT ReservedRead(DWORD_PTR) override { return E_NOTIMPL; }
    HRESULT Close() override;
    HRESULT IsClosed() override { return isOpen_ ? S_OK : S_FALSE; }
    HRESULT Open(DWORD reserved, DWORD mode) override;
    HRESULT SetPath(LPCWSTR path) override;
    HRESULT GetPath(LPWSTR out, LONG size) override;
    HRESULT GetDuration(LONGLONG* duration) override;
    HRESULT GetStreamCount(LONG* count) override;
    HRESULT GetStreamType(DWORD* type) override;
    HRESULT GetStreamFormats(QVSTREAM_FORMAT_ENTRY* entries, LONG first, LONG count) override;
    HRESULT GetStreamKind(LONG stream, DWORD* kind, LONG* numberInKind) override;
    HRESULT FindStream(LONG ordinal, DWORD kind, LONG* stream) override;
    HRESULT GetStream(IQvFileStream** stream, LONG kind, LONG number, DWORD_PTR, DWORD_PTR, DWORD_PTR) override;
    HRESULT SetStreamOutput(LONG stream, DWORD_PTR, DWORD_PTR, const QVRENDER_SETTINGS* settings) override;

protected:
    /// Opens the file as its format asks for it. The path is the program's own form.
    virtual HRESULT ReadInformation(FileInformation* information) = 0;
    virtual std::u16string FormatName() = 0;
    /// Makes and opens the stream object of a row.
    virtual HRESULT MakeStream(StreamRow& row, LONG stream) = 0;
    /// After the file was closed, or has changed.
    virtual HRESULT ReopenStream(StreamRow& row, LONG stream) = 0;
    virtual void CloseStream(StreamRow& row) = 0;
    virtual std::u16string StreamText(const StreamRow& row, LONG kind) = 0;  ///< empty when it has none
    virtual LONGLONG StreamByteRate(const StreamRow& row) = 0;

    const std::string& Path() const { return path_; }

private:
    HRESULT Gather();
    HRESULT FindRow(LONG stream, StreamRow** row);

    IQvReadFileClass* class_;  ///< lives as long as the process
    std::string path_;
    Lock lock_;  ///< the streams of one file may be asked for by several threads
    bool isOpen_ = false;
    bool hasInformation_ = false;
    FILETIME lastWrite_{};
    LONGLONG size_ = 0;
    LONGLONG duration_ = 0;
    std::vector<StreamRow> rows_;
};

/// 18 bytes of a format without extra, and its 32 bytes more; the rules for short buffers are the contract's.
HRESULT PutAudioFormat(const WAVEFORMATEX& own, const QVAUDIO_FORMAT_EXTRA& ownExtra, WAVEFORMATEX* format,
                       DWORD formatSize, DWORD* formatNeeded, QVAUDIO_FORMAT_EXTRA* extra, DWORD extraSize,
                       DWORD* extraNeeded);
HRESULT PutVideoFormat(const BITMAPINFOHEADER* own, const QVVIDEO_FORMAT_EXTRA& ownExtra, BITMAPINFO* format,
                       DWORD formatSize, DWORD* formatNeeded, QVVIDEO_FORMAT_EXTRA* extra, DWORD extraSize,
                       DWORD* extraNeeded);
