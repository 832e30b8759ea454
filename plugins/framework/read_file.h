#pragma once

#include <memory>
#include <string>
#include <vector>

#include "plugins/framework/stream.h"

// What the opened files of all formats share: what is known of the file, and its table of streams.

/// The ids of the plug-in's texts that describe a file and its streams.
struct ReadFileTexts {
    UINT format;
    UINT sound;  ///< of a rate and one of the next two
    UINT mono;
    UINT stereo;
    UINT pictures;     ///< of width, height and bits
    UINT averageRate;  ///< 0 for formats that tell none
};

/// One stream of the table. The object is made when somebody first needs it; other kinds than sound and pictures have
/// none.
struct StreamRow {
    DWORD kind = 0;
    LONG numberInKind = 0;
    std::unique_ptr<AudioStreamBase> audio;
    std::unique_ptr<VideoStreamBase> video;

    bool CanHaveStream() const { return kind == QVSTREAM_AUDIO || kind == QVSTREAM_VIDEO; }
    IQvFileStream* Stream() const;
    const StreamFacts& Facts() const { return audio ? audio->Facts() : video->Facts(); }
    void DropStream() {
        audio.reset();
        video.reset();
    }
};

struct FileInformation {
    LONGLONG duration = 0;
    std::vector<DWORD> kinds;  ///< of the streams, in their order
};

class ReadFileBase : public ComObject<IQvReadFile> {
public:
    ReadFileBase(IQvReadFileClass* readerClass, const ReadFileTexts& texts) : class_(readerClass), texts_(texts) {}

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
    /// Makes the stream object of a row.
    virtual void MakeStream(StreamRow& row) = 0;
    /// Once it is made, and again after the file was closed or has changed.
    virtual HRESULT OpenStream(StreamRow& row, LONG stream) = 0;
    /// Empty when the stream has none of that kind.
    virtual std::u16string StreamText(const StreamRow& row, LONG kind);

    const std::string& Path() const { return path_; }
    /// Bytes a second of the whole file; 0 when nobody knows how long it is.
    LONGLONG AverageRate();

private:
    HRESULT Gather();
    HRESULT FindRow(LONG stream, StreamRow** row);

    IQvReadFileClass* class_;  ///< lives as long as the process
    const ReadFileTexts& texts_;
    std::string path_;
    Lock lock_;  ///< the streams of one file may be asked for by several threads
    bool isOpen_ = false;
    bool hasInformation_ = false;
    FILETIME lastWrite_{};
    LONGLONG size_ = 0;
    LONGLONG duration_ = 0;
    std::vector<StreamRow> rows_;
};
