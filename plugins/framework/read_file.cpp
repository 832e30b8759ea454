#include "plugins/framework/read_file.h"

#include <algorithm>
#include <cstring>
#include <map>

#include "kernel/runtime/printf.h"
#include "kernel/runtime/results.h"
#include "platform/base/clock.h"
#include "platform/base/file.h"
#include "platform/base/text.h"
#include "platform/base/time_units.h"
#include "plugins/framework/server.h"

namespace {

constexpr UINT ByteRateText = 70;

template <typename... Values>
std::u16string FormattedPlugInText(UINT id, Values... values) {
    return ToWide(Formatted(PlugInText(id).c_str(), values...));
}

HRESULT PutFormat(AudioStreamBase& stream, QVSTREAM_FORMAT_ENTRY& entry) {
    stream.GetSampleCount(&entry.count);
    return stream.GetFormat(static_cast<WAVEFORMATEX*>(entry.format), entry.formatCapacity, &entry.formatBytes,
                            static_cast<QVAUDIO_FORMAT_EXTRA*>(entry.extra), entry.extraCapacity, &entry.extraBytes);
}

HRESULT PutFormat(VideoStreamBase& stream, QVSTREAM_FORMAT_ENTRY& entry) {
    stream.GetFrameCount(&entry.count);
    return stream.GetFormat(static_cast<BITMAPINFO*>(entry.format), entry.formatCapacity, &entry.formatBytes,
                            static_cast<QVVIDEO_FORMAT_EXTRA*>(entry.extra), entry.extraCapacity, &entry.extraBytes);
}

}  // namespace

IQvFileStream* StreamRow::Stream() const {
    return audio ? static_cast<IQvFileStream*>(audio.get()) : static_cast<IQvFileStream*>(video.get());
}

/// Reads size, time, duration and streams, once for each state of the file.
HRESULT ReadFileBase::Gather() {
    if (hasInformation_) return S_OK;
    if (!isOpen_) return QV_E_OPEN;
    const UniqueFile file(CreateFile(path_.c_str(), GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE, nullptr,
                                     OPEN_EXISTING, 0, nullptr));
    if (!file) return QV_E_OPEN;
    GetFileTime(file.get(), nullptr, nullptr, &lastWrite_);
    size_ = GetFileSize64(file.get());
    FileInformation information;
    if (const HRESULT hr = ReadInformation(&information); FAILED(hr)) return hr;

    const bool fits =
        rows_.empty() || std::equal(rows_.begin(), rows_.end(), information.kinds.begin(), information.kinds.end(),
                                    [](const StreamRow& row, DWORD kind) { return row.kind == kind; });
    if (!fits) return QV_E_FORMAT;
    duration_ = information.duration;
    rows_.resize(information.kinds.size());
    std::map<DWORD, LONG> counts;
    for (std::size_t i = 0; i < rows_.size(); ++i) {
        rows_[i].kind = information.kinds[i];
        rows_[i].numberInKind = counts[rows_[i].kind]++;
    }
    hasInformation_ = true;
    return S_OK;
}

HRESULT ReadFileBase::FindRow(LONG stream, StreamRow** row) {
    if (const HRESULT hr = Gather(); FAILED(hr)) return hr;
    if (stream < 0 || static_cast<std::size_t>(stream) >= rows_.size()) return E_INVALIDARG;
    *row = &rows_[static_cast<std::size_t>(stream)];
    if ((*row)->Stream()) return S_OK;
    if (!(*row)->CanHaveStream()) return E_UNEXPECTED;
    MakeStream(**row);
    const HRESULT hr = OpenStream(**row, stream);
    if (FAILED(hr)) (*row)->DropStream();
    return hr;
}

HRESULT ReadFileBase::GetClass(IQvReadFileClass** readerClass) {
    *readerClass = class_;
    if (!class_) return E_NOTIMPL;
    class_->AddRef();
    return S_OK;
}

HRESULT ReadFileBase::GetInfoText(LPWSTR out, LONG size, LONG kind) {
    std::u16string text;
    if (kind == QVINFO_FORMATNAME) text = WidePlugInText(texts_.format);
    if (kind == QVINFO_BYTERATE && texts_.averageRate) {
        std::lock_guard guard(lock_);
        if (const LONGLONG rate = AverageRate(); rate > 0)
            text = FormattedPlugInText(texts_.averageRate, rate * 8 / 1024);
    }
    PutText(text, out, size);
    return text.empty() && kind != QVINFO_FORMATNAME ? S_FALSE : S_OK;
}

std::u16string ReadFileBase::StreamText(const StreamRow& row, LONG kind) {
    if (kind == 1) return row.Facts().codec;
    if (kind == 3) return FormattedPlugInText(ByteRateText, row.Facts().byteRate);
    if (kind != 2) return {};
    if (row.audio) {
        const WAVEFORMATEX& format = row.audio->Format();
        const std::string channels = PlugInText(format.nChannels == 1 ? texts_.mono : texts_.stereo);
        return FormattedPlugInText(texts_.sound, format.nSamplesPerSec, channels.c_str());
    }
    const BITMAPINFOHEADER& format = row.video->Format();
    return FormattedPlugInText(texts_.pictures, format.biWidth, format.biHeight, LONG{format.biBitCount});
}

HRESULT ReadFileBase::GetStreamText(LPWSTR out, LONG size, LONG stream, LONG kind) {
    std::lock_guard guard(lock_);
    StreamRow* row = nullptr;
    const HRESULT hr = FindRow(stream, &row);
    const std::u16string text = SUCCEEDED(hr) ? StreamText(*row, kind) : std::u16string();
    PutText(text, out, size);
    return hr == E_INVALIDARG ? hr : text.empty() ? S_FALSE : S_OK;
}

LONGLONG ReadFileBase::AverageRate() {
    if (FAILED(Gather()) || duration_ <= 0) return 0;
    return static_cast<LONGLONG>(static_cast<double>(size_) * UnitsPerSecond / static_cast<double>(duration_));
}

HRESULT ReadFileBase::GetAverageRate(void* out, DWORD size, LONG kind) {
    std::lock_guard guard(lock_);
    if (kind != 1 || size < sizeof(LONGLONG) || FAILED(Gather()) || duration_ <= 0) return S_FALSE;
    const LONGLONG rate = AverageRate();
    std::memcpy(out, &rate, sizeof rate);
    return S_OK;
}

HRESULT ReadFileBase::GetStreamInfo(void* out, DWORD size, LONG stream, LONG kind) {
    std::lock_guard guard(lock_);
    StreamRow* row = nullptr;
    const HRESULT hr = FindRow(stream, &row);
    if (hr == E_INVALIDARG) return hr;
    if (FAILED(hr) || kind != QVINFO_BYTERATE || size < sizeof(LONGLONG)) return S_FALSE;
    const LONGLONG rate = row->Facts().byteRate;
    std::memcpy(out, &rate, sizeof rate);
    return S_OK;
}

HRESULT ReadFileBase::Close() {
    std::lock_guard guard(lock_);
    for (StreamRow& row : rows_)
        if (row.Stream()) row.Stream()->Close();
    isOpen_ = false;
    return S_OK;
}

/// A file that was written since is read anew, and its streams with it.
HRESULT ReadFileBase::Open(DWORD, DWORD) {
    std::lock_guard guard(lock_);
    if (isOpen_) return S_OK;
    const UniqueFile file(CreateFile(path_.c_str(), GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE, nullptr,
                                     OPEN_EXISTING, 0, nullptr));
    FILETIME written{};
    if (!file || !GetFileTime(file.get(), nullptr, nullptr, &written)) return QV_E_OPEN;
    if (CompareFileTime(&written, &lastWrite_) != 0) hasInformation_ = false;
    isOpen_ = true;
    HRESULT hr = Gather();
    for (std::size_t i = 0; i < rows_.size() && SUCCEEDED(hr); ++i)
        if (rows_[i].Stream()) hr = OpenStream(rows_[i], static_cast<LONG>(i));
    if (FAILED(hr)) isOpen_ = false;
    return hr;
}

HRESULT ReadFileBase::SetPath(LPCWSTR path) {
    path_ = FromWide(path);
    return IsPathTooLong(path_) ? QV_E_FILENAME : S_OK;
}

HRESULT ReadFileBase::GetPath(LPWSTR out, LONG size) {
    PutText(ToWide(path_), out, size);
    return S_OK;
}

HRESULT ReadFileBase::GetDuration(LONGLONG* duration) {
    std::lock_guard guard(lock_);
    const HRESULT hr = Gather();
    *duration = duration_;
    return hr;
}

HRESULT ReadFileBase::GetStreamCount(LONG* count) {
    std::lock_guard guard(lock_);
    const HRESULT hr = Gather();
    *count = static_cast<LONG>(rows_.size());
    return hr;
}

HRESULT ReadFileBase::GetStreamType(DWORD* type) { return class_ ? class_->GetStreamType(type) : E_NOTIMPL; }

HRESULT ReadFileBase::GetStreamFormats(QVSTREAM_FORMAT_ENTRY* entries, LONG first, LONG count) {
    std::lock_guard guard(lock_);
    if (const HRESULT hr = Gather(); FAILED(hr)) return hr;
    if (first < 0 || count < 0 || static_cast<std::size_t>(first) + static_cast<std::size_t>(count) > rows_.size())
        return E_INVALIDARG;
    HRESULT result = S_OK;
    for (LONG i = 0; i < count; ++i) {
        QVSTREAM_FORMAT_ENTRY& entry = entries[i];
        StreamRow* row = &rows_[static_cast<std::size_t>(first + i)];
        entry.kind = row->kind;
        if (!row->CanHaveStream()) continue;
        HRESULT hr = FindRow(first + i, &row);
        if (SUCCEEDED(hr)) hr = row->audio ? PutFormat(*row->audio, entry) : PutFormat(*row->video, entry);
        if (FAILED(hr)) result = hr;
    }
    return result;
}

HRESULT ReadFileBase::GetStreamKind(LONG stream, DWORD* kind, LONG* numberInKind) {
    std::lock_guard guard(lock_);
    if (const HRESULT hr = Gather(); FAILED(hr)) return hr;
    if (stream < 0 || static_cast<std::size_t>(stream) >= rows_.size()) return E_INVALIDARG;
    const StreamRow& row = rows_[static_cast<std::size_t>(stream)];
    if (kind) *kind = row.kind;
    if (numberInKind) *numberInKind = row.numberInKind;
    return S_OK;
}

HRESULT ReadFileBase::FindStream(LONG ordinal, DWORD kind, LONG* stream) {
    std::lock_guard guard(lock_);
    if (const HRESULT hr = Gather(); FAILED(hr)) return hr;
    for (std::size_t i = 0; i < rows_.size(); ++i) {
        if (rows_[i].kind != kind || rows_[i].numberInKind != ordinal) continue;
        *stream = static_cast<LONG>(i);
        return S_OK;
    }
    return E_INVALIDARG;
}

HRESULT ReadFileBase::GetStream(IQvFileStream** stream, LONG kind, LONG number, DWORD_PTR, DWORD_PTR, DWORD_PTR) {
    std::lock_guard guard(lock_);
    *stream = nullptr;
    if (kind != -1)
        if (const HRESULT hr = FindStream(number, static_cast<DWORD>(kind), &number); FAILED(hr)) return hr;
    StreamRow* row = nullptr;
    if (const HRESULT hr = FindRow(number, &row); FAILED(hr)) return hr;
    *stream = row->Stream();
    (*stream)->AddRef();
    return S_OK;
}

HRESULT ReadFileBase::SetStreamOutput(LONG stream, DWORD_PTR, DWORD_PTR, const QVRENDER_SETTINGS* settings) {
    std::lock_guard guard(lock_);
    StreamRow* row = nullptr;
    if (const HRESULT hr = FindRow(stream, &row); FAILED(hr)) return hr;
    if (!row->audio) return S_OK;
    const QVAUDIO_SETTINGS* audio = settings ? settings->audio : nullptr;
    return row->audio->SetOutputFormat(audio ? &audio->format : nullptr, audio ? &audio->extra : nullptr);
}
