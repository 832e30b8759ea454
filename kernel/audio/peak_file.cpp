#include "kernel/audio/peak_file.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "kernel/audio/peak_object.h"
#include "kernel/runtime/path.h"
#include "kernel/runtime/results.h"
#include "platform/base/text.h"

namespace {

constexpr DWORD Magic = FourCC("QVPK");
constexpr LONG FewestFrames = 64;
constexpr LONG MostFrames = 16777216;

LONG FramesPerBlock(LONG wanted, LONG otherwise) {
    return wanted >= FewestFrames && wanted <= MostFrames ? wanted : otherwise;
}

std::string TemporaryFolder(LPCSTR wanted) {
    std::string result = wanted && *wanted ? wanted : TempFolder();
    if (result.back() != '\\') result += '\\';
    return result;
}

}  // namespace

AudioPeak::AudioPeak(DWORD flags, LPCSTR tempFolder, LONG framesPerBlock, LONG overviewFramesPerBlock)
    : flags_(flags), isReadOnly_(flags & QVPEAK_READONLY), isTemporary_(flags & QVPEAK_TEMPORARY) {
    framesPerBlock_ = FramesPerBlock(framesPerBlock, 256);
    const LONG overview = FramesPerBlock(overviewFramesPerBlock, IsMemoryOnly() ? 256 : 2048);
    overviewFramesPerBlock_ = overviewFramesPerBlock < 0 ? -1 : std::max(overview, framesPerBlock_);
    if (!IsMemoryOnly()) tempFolder_ = TemporaryFolder(tempFolder);
}

AudioPeak::~AudioPeak() {
    if (isTemporary_) DeletePeakFile();
    if (ownsReader_ && reader_) reader_->Destroy();
}

HRESULT AudioPeak::Attach(CQvAudioPeakStreamReader* reader, bool owned) {
    reader_ = reader;
    ownsReader_ = owned;
    if (!reader) return E_OUTOFMEMORY;
    if (reader->GetFormat()->wFormatTag == 0 || reader->GetFormat()->nChannels == 0) return QV_E_OPEN;
    const HRESULT hr = OpenFile();
    if (FAILED(hr)) return hr;
    if (hr == S_OK && IsUpToDate()) return S_OK;
    file_.reset();
    header_ = {};
    return S_FALSE;
}

void* AudioPeak::FindInterface(REFIID iid) {
    return iid == InterfaceId<IQvAudioPeak> ? static_cast<IQvAudioPeak*>(this) : nullptr;
}

// Whether blocks can be read by this header at all. It may come from anywhere.
bool AudioPeak::IsHeaderSound() const {
    return header_.magic == Magic && header_.version <= 1 && header_.headerSize >= sizeof header_ &&
           (header_.bits == 8 || header_.bits == 16) && header_.channels != 0 &&
           header_.channels == reader_->GetFormat()->nChannels && header_.framesPerBlock >= FewestFrames &&
           header_.framesPerBlock <= MostFrames;
}

LONG AudioPeak::IsUpToDate() {
    if (!reader_ || !IsHeaderSound() || header_.frames != reader_->GetLength()) return FALSE;
    return IsMemoryOnly() ? overview_ != nullptr : header_.sourceTime == QvDosGetDateTime(SourceName().c_str());
}

QVSAMPLETYPE AudioPeak::SourceType() const {
    return reader_ ? QvAudio_GetSampleType(reader_->GetFormat()) : QVSAMPLE_NONE;
}

LONGLONG AudioPeak::BlocksFor(LONGLONG frames) const {
    return (frames + header_.framesPerBlock - 1) / header_.framesPerBlock;
}

std::string AudioPeak::SourceName() const {
    std::string name(4096, '\0');
    reader_->GetName(name.data(), static_cast<LONG>(name.size()));
    name.resize(std::strlen(name.c_str()));
    return name;
}

HRESULT AudioPeak::TakeTemporaryName() {
    for (int number = 0; number < 1000; ++number) {
        char name[16];
        FormatBounded(name, sizeof name, "QVKT%.03u.TMP", number);
        fileName_ = tempFolder_ + name;
        // Other programs look for a free number at the same moment.
        if (UniqueFile(CreateFile(fileName_.c_str(), GENERIC_WRITE, 0, nullptr, CREATE_NEW, 0, nullptr))) return S_OK;
        if (GetLastError() != ERROR_FILE_EXISTS) break;
    }
    fileName_.clear();
    return E_FAIL;
}

HRESULT AudioPeak::FindFileName() {
    if (IsMemoryOnly() || !reader_) return E_FAIL;
    if (!fileName_.empty()) return S_OK;
    const bool copies = isTemporary_ && flags_ & QVPEAK_COPYTOTEMPORARY;
    if (isTemporary_ && !copies) return TakeTemporaryName();

    std::string name = SourceName();
    const std::size_t extension = QvGetFileNameExtensionPtrA(QvGetFileNamePtrA(name.c_str())) - name.c_str();
    if (EqualNoCase(std::string_view(name).substr(extension), ".wav")) name.resize(extension);
    name += ".qvk";
    if (const LONG stream = reader_->GetStreamIndex(); stream >= 0) name += std::to_string(stream);
    if (!copies) {
        fileName_ = name;
        return S_OK;
    }
    const HRESULT hr = TakeTemporaryName();
    if (FAILED(hr) || !QvDoesFileExist(name.c_str())) return hr;
    CopyFile(name.c_str(), fileName_.c_str(), FALSE);
    SetFileAttributes(fileName_.c_str(), FILE_ATTRIBUTE_NORMAL);
    return S_OK;
}

HRESULT AudioPeak::GetPeakFileName(LPSTR text, LONG size) {
    const HRESULT hr = FindFileName();
    if (text && size > 0) lstrcpyn(text, fileName_.c_str(), size);
    return hr;
}

// S_FALSE when there is no file yet.
HRESULT AudioPeak::OpenFile() {
    if (IsMemoryOnly()) return overview_ ? S_OK : S_FALSE;
    if (file_) return S_OK;
    const HRESULT hr = FindFileName();
    if (FAILED(hr)) return hr;
    const bool sharesWriting = isReadOnly_ && flags_ & QVPEAK_SHAREWRITING;
    file_.reset(CreateFile(fileName_.c_str(), isReadOnly_ ? GENERIC_READ : GENERIC_READ | GENERIC_WRITE,
                           sharesWriting ? FILE_SHARE_READ | FILE_SHARE_WRITE : FILE_SHARE_READ, nullptr, OPEN_EXISTING,
                           FILE_FLAG_SEQUENTIAL_SCAN | FILE_ATTRIBUTE_NORMAL, nullptr));
    DWORD read = 0;
    if (file_ && ReadFile(file_.get(), &header_, sizeof header_, &read, nullptr) && read == sizeof header_) return S_OK;
    file_.reset();
    return S_FALSE;
}

HRESULT AudioPeak::CreateFileForBuild() {
    for (;;) {
        const HRESULT hr = FindFileName();
        if (FAILED(hr)) return hr;
        file_.reset(CreateFile(fileName_.c_str(), GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ, nullptr, OPEN_ALWAYS,
                               FILE_ATTRIBUTE_NORMAL, nullptr));
        if (file_) return S_OK;
        if (isTemporary_) return QV_E_CREATE;
        // Where the sound lies nothing can be written.
        isTemporary_ = true;
        flags_ &= ~QVPEAK_COPYTOTEMPORARY;
        fileName_.clear();
    }
}

void AudioPeak::CloseUnlessKept() {
    if (!keepsOpen_) file_.reset();
}

void AudioPeak::DeletePeakFile() {
    file_.reset();
    if (!fileName_.empty()) DeleteFile(fileName_.c_str());
}

bool AudioPeak::WriteAt(LONGLONG offset, const void* data, std::size_t bytes) {
    return SeekFile(file_.get(), offset, FILE_BEGIN) == offset &&
           WriteFile(file_.get(), data, static_cast<DWORD>(bytes), nullptr, nullptr);
}

bool AudioPeak::WriteBlocks(LONGLONG first, const std::vector<BYTE>& blocks) {
    isDirty_ = true;
    return WriteAt(header_.headerSize + first * BlockBytes(), blocks.data(), blocks.size());
}

HRESULT AudioPeak::WriteNewHeader(QVSAMPLETYPE peakType) {
    header_ = {};
    header_.magic = Magic;
    header_.version = 1;
    header_.headerSize = sizeof header_;
    header_.bits = peakType == QVSAMPLE_PCM16 ? 16 : 8;
    header_.channels = reader_->GetFormat()->nChannels;
    header_.framesPerBlock = static_cast<DWORD>(framesPerBlock_);
    header_.frames = reader_->GetLength();
    isDirty_ = true;
    openBlock_ = {};
    if (IsMemoryOnly()) return S_OK;

    if (!file_) {
        const HRESULT hr = CreateFileForBuild();
        if (FAILED(hr)) return hr;
    }
    // Emptied first, so that the whole room for the peaks reads as zeros until they are made.
    const LONGLONG end = header_.headerSize + BlocksFor(header_.frames) * BlockBytes();
    const bool written = SeekFile(file_.get(), 0, FILE_BEGIN) == 0 && SetEndOfFile(file_.get()) &&
                         WriteAt(0, &header_, sizeof header_) && SeekFile(file_.get(), end, FILE_BEGIN) == end &&
                         SetEndOfFile(file_.get());
    if (written) return S_OK;
    DeletePeakFile();
    return QV_E_WRITE;
}

HRESULT AudioPeak::FlushHeader() {
    if (IsMemoryOnly()) return S_FALSE;
    const DWORD time = QvDosGetDateTime(SourceName().c_str());
    if (!isDirty_ && time == header_.sourceTime) return S_OK;
    if (!file_) return E_UNEXPECTED;
    header_.sourceTime = time;
    if (!WriteAt(0, &header_, sizeof header_)) return QV_E_WRITE;
    isDirty_ = false;
    return S_OK;
}

HRESULT AudioPeak::SetLength(LONGLONG frames) {
    if (isReadOnly_ || frames < 0) return E_FAIL;
    const HRESULT opened = OpenFile();
    if (opened != S_OK) return opened;
    if (!IsHeaderSound()) return E_UNEXPECTED;
    HRESULT hr = S_OK;
    if (!IsMemoryOnly()) {
        const LONGLONG end = header_.headerSize + BlocksFor(frames) * BlockBytes();
        if (SeekFile(file_.get(), end, FILE_BEGIN) != end || !SetEndOfFile(file_.get())) hr = QV_E_WRITE;
    }
    if (SUCCEEDED(hr)) {
        header_.frames = frames;
        isDirty_ = true;
        hr = FlushHeader();
    }
    CloseUnlessKept();
    return hr;
}

HRESULT AudioPeak::RefreshHeader() {
    if (isReadOnly_) {
        file_.reset();
        isReadOnly_ = false;
    }
    HRESULT hr = OpenFile();
    if (hr == S_OK && !IsMemoryOnly()) hr = FlushHeader();
    CloseUnlessKept();
    return hr;
}

HRESULT AudioPeak::SetKeepOpen(BOOL keep, BOOL open) {
    keepsOpen_ = keep;
    if (open) return OpenFile() == S_OK ? S_OK : QV_E_OPEN;
    CloseUnlessKept();
    return S_OK;
}

HRESULT AudioPeak::GetReader(CQvAudioPeakStreamReader** out) {
    *out = reader_;
    return S_OK;
}

HRESULT AudioPeak::GetHeader(void* buffer, LONG size) {
    if (size <= 0) return S_OK;
    std::memset(buffer, 0, size);
    std::memcpy(buffer, &header_, std::min<std::size_t>(size, sizeof header_));
    return S_OK;
}

HRESULT AudioPeak::GetPeakInfo(QVSAMPLETYPE* sourceType, LONG* framesPerBlock, QVSAMPLETYPE* peakType,
                               LONG* overviewFramesPerBlock, QVSAMPLETYPE* overviewPeakType) {
    if (sourceType) *sourceType = SourceType();
    if (framesPerBlock) *framesPerBlock = static_cast<LONG>(header_.framesPerBlock);
    if (peakType) *peakType = header_.bits == 8 || header_.bits == 16 ? PeakType() : QVSAMPLE_NONE;
    if (overviewFramesPerBlock) *overviewFramesPerBlock = overview_ ? overview_->framesPerBlock : 0;
    if (overviewPeakType) *overviewPeakType = overview_ ? QVSAMPLE_SIGNED8 : QVSAMPLE_NONE;
    return S_OK;
}

namespace {

HRESULT HandOutPeaks(IQvAudioPeak** out, AudioPeak* peak, CQvAudioPeakStreamReader* reader, bool ownsReader) {
    *out = nullptr;
    const HRESULT hr = peak->Attach(reader, ownsReader);
    if (FAILED(hr))
        peak->Release();
    else
        *out = peak;
    return hr;
}

}  // namespace

HRESULT QvAudioPeak_CreateInstance(IQvAudioPeak** out, CQvAudioPeakStreamReader* reader, LPCSTR audioPath,
                                   LPCSTR tempFolder, LONG framesPerBlock, LONG overviewFramesPerBlock, DWORD flags) {
    const bool ownsReader = !reader;
    if (ownsReader) QvAudio_CreateWaveFileStreamReader(&reader, audioPath);
    return HandOutPeaks(out, new AudioPeak(flags, tempFolder, framesPerBlock, overviewFramesPerBlock), reader,
                        ownsReader);
}

HRESULT QvAudioPeak_CreateMemoryInstance(IQvAudioPeak** out, CQvAudioPeakStreamReader* reader,
                                         const WAVEFORMATEX* format, const void* data, LONGLONG frames,
                                         LONG framesPerBlock, DWORD flags) {
    const bool ownsReader = !reader;
    if (ownsReader) reader = CreateMemoryReader(format, data, frames);
    return HandOutPeaks(out, new AudioPeak(flags | QVPEAK_MEMORYONLY, nullptr, framesPerBlock, framesPerBlock), reader,
                        ownsReader);
}
