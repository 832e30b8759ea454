#include "kernel/audio/peak_reader.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <new>
#include <string>

#include "kernel/audio/convert.h"
#include "kernel/audio/peak_kernels.h"
#include "kernel/audio/wave_file.h"
#include "kernel/runtime/results.h"
#include "platform/base/file.h"
#include "platform/base/text.h"

namespace {

constexpr LONG PieceBytes = 98304;

class Reader : public CQvAudioPeakStreamReader {
public:
    virtual ~Reader() = default;
    void Destroy() override { delete this; }
    HRESULT ReadAs(LONGLONG, LONG, void*, LONG, LONG* framesRead, const WAVEFORMATEX*) override {
        *framesRead = 0;
        return E_NOTIMPL;
    }
    const WAVEFORMATEX* GetFormat() override { return &format_; }
    LONG GetStreamIndex() override { return -1; }
    LONGLONG GetLength() override { return length_; }

protected:
    void SetFormat(const WAVEFORMATEX& format, LONGLONG length) {
        format_ = format;
        format_.cbSize = 0;
        length_ = length;
    }
    /// How many of the frames asked for are there.
    LONG Available(LONGLONG position, LONG frames) const {
        return static_cast<LONG>(std::clamp<LONGLONG>(length_ - position, 0, std::max(frames, 0)));
    }

    WAVEFORMATEX format_{};
    LONGLONG length_ = 0;
};

class WaveFileReader final : public Reader {
public:
    explicit WaveFileReader(LPCSTR path) : path_(path) {
        LONGLONG frames = 0;
        const std::unique_ptr<WAVEFORMATEX, decltype(&std::free)> format(QvGetFileWfx(path, &frames, &dataOffset_),
                                                                         &std::free);
        if (format) SetFormat(*format, frames);
    }
    bool HasFormat() const { return format_.wFormatTag != 0; }

    HRESULT Open() override {
        position_ = -1;
        if (!HasFormat()) return QV_E_OPEN;
        file_.reset(CreateFile(path_.c_str(), GENERIC_READ, FILE_SHARE_READ, nullptr, OPEN_EXISTING,
                               FILE_FLAG_SEQUENTIAL_SCAN | FILE_ATTRIBUTE_NORMAL, nullptr));
        return file_ ? S_OK : QV_E_OPEN;
    }

    HRESULT Read(LONGLONG position, LONG, void* buffer, LONG frames, LONG* framesRead) override {
        *framesRead = 0;
        if (!file_) return QV_E_OPEN;
        if (position < 0) return QV_E_READ;
        const LONG wanted = Available(position, frames);
        if (wanted == 0) return S_OK;
        const LONGLONG place = dataOffset_ + position * format_.nBlockAlign;
        if (position != position_ && SeekFile(file_.get(), place, FILE_BEGIN) != place) return QV_E_READ;
        position_ = -1;  // until the read has succeeded
        DWORD bytes = 0;
        if (!ReadFile(file_.get(), buffer, static_cast<DWORD>(wanted) * format_.nBlockAlign, &bytes, nullptr))
            return QV_E_READ;
        *framesRead = static_cast<LONG>(bytes / format_.nBlockAlign);
        position_ = position + *framesRead;
        return S_OK;
    }

    HRESULT Close() override {
        file_.reset();
        return S_OK;
    }

    HRESULT GetName(LPSTR text, LONG size) override {
        lstrcpyn(text, path_.c_str(), size);
        return S_OK;
    }

private:
    const std::string path_;
    LONGLONG dataOffset_ = 0;
    UniqueFile file_;
    LONGLONG position_ = -1;  ///< where the file stands, in frames; -1 when that isn't known
};

class MemoryReader final : public Reader {
public:
    MemoryReader(const WAVEFORMATEX* format, const void* frames, LONGLONG count)
        : frames_(static_cast<const BYTE*>(frames)) {
        if (format) SetFormat(*format, count);
    }

    HRESULT Open() override { return frames_ && (format_.wFormatTag || format_.nChannels) ? S_OK : QV_E_OPEN; }
    HRESULT Close() override { return S_OK; }

    HRESULT Read(LONGLONG position, LONG, void* buffer, LONG frames, LONG* framesRead) override {
        *framesRead = 0;
        if (!frames_) return QV_E_OPEN;
        if (position < 0) return QV_E_READ;
        *framesRead = Available(position, frames);
        const std::size_t bytes = static_cast<std::size_t>(*framesRead) * format_.nBlockAlign;
        if (bytes != 0) std::memcpy(buffer, frames_ + position * format_.nBlockAlign, bytes);
        return S_OK;
    }

    HRESULT GetName(LPSTR text, LONG size) override {
        lstrcpyn(text, "::(Memory)::", size);
        return S_FALSE;
    }

private:
    const BYTE* const frames_;
};

/// The layout of the same width that every other one can be made of.
QVSAMPLETYPE LittleEndianType(QVSAMPLETYPE type) {
    switch (type) {
        case QVSAMPLE_BIGENDIAN16:
            return QVSAMPLE_PCM16;
        case QVSAMPLE_BIGENDIAN24:
            return QVSAMPLE_PCM24;
        case QVSAMPLE_BIGENDIAN32:
            return QVSAMPLE_PCM32;
        default:
            return type;
    }
}

}  // namespace

HRESULT QvAudio_CreateWaveFileStreamReader(CQvAudioPeakStreamReader** out, LPCSTR path) {
    auto* reader = new (std::nothrow) WaveFileReader(path);
    *out = reader;
    if (!reader) return E_OUTOFMEMORY;
    return reader->HasFormat() ? S_OK : QV_E_OPEN;
}

HRESULT QvAudio_DestroyWaveFileStreamReader(CQvAudioPeakStreamReader* reader) {
    if (reader) reader->Destroy();
    return S_OK;
}

CQvAudioPeakStreamReader* CreateMemoryReader(const WAVEFORMATEX* format, const void* frames, LONGLONG count) {
    return new (std::nothrow) MemoryReader(format, frames, count);
}

QVSAMPLETYPE TypeToRead(QVSAMPLETYPE peakType, QVSAMPLETYPE sourceType) {
    const QVSAMPLETYPE plain = LittleEndianType(sourceType);
    return QvAudioPeak_GetMinMaxFunction(peakType, plain) ? plain : peakType;
}

PeakFrames::PeakFrames(CQvAudioPeakStreamReader& reader, QVSAMPLETYPE type)
    : reader_(reader), format_(*reader.GetFormat()), type_(type) {
    const QVSAMPLETYPE source = QvAudio_GetSampleType(&format_);
    between_ = QvAudio_GetCopyFunction2(type, source) ? source : LittleEndianType(source);
    isConvertible_ = format_.nBlockAlign != 0 && QvAudio_GetCopyFunction2(type, between_);
    const LONG frameBytes = std::max<LONG>(format_.nBlockAlign, format_.nChannels * QvAudio_BytesFromSampleType(type));
    pieceFrames_ = std::max(PieceBytes / std::max(frameBytes, 1), 1);
    buffer_.resize(static_cast<std::size_t>(pieceFrames_) * frameBytes);
}

HRESULT PeakFrames::Read(LONGLONG position, LONGLONG wanted) {
    constexpr LONGLONG HighestHint = 268435456;
    asked_ = static_cast<LONG>(std::clamp<LONGLONG>(wanted, 0, pieceFrames_));
    const LONG hint = static_cast<LONG>(std::min(wanted, HighestHint));
    const HRESULT hr = reader_.Read(position, hint, buffer_.data(), asked_, &count_);
    count_ = std::clamp(count_, 0, asked_);
    return hr;
}

void PeakFrames::Complete() {
    QvAudio_FillSilence(&format_, buffer_.data() + static_cast<std::size_t>(count_) * format_.nBlockAlign,
                        asked_ - count_);
    count_ = asked_;
}

const void* PeakFrames::Convert() {
    const LONG samples = count_ * format_.nChannels;
    const QVSAMPLETYPE source = QvAudio_GetSampleType(&format_);
    if (between_ != source) QvAudio_GetCopyFunction2(between_, source)(buffer_.data(), buffer_.data(), samples, 1.0f);
    QvAudio_GetCopyFunction2(type_, between_)(buffer_.data(), buffer_.data(), samples, 1.0f);
    return buffer_.data();
}
