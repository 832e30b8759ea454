#include "plugins/framework/write_file.h"

#include <algorithm>
#include <cstring>

#include "kernel/runtime/results.h"
#include "platform/base/file.h"
#include "platform/base/text.h"
#include "platform/base/time_units.h"
#include "plugins/framework/side_file.h"

namespace {

constexpr DWORD UsualRate = 44100;
constexpr LONGLONG HeaderBytes = 10000;

class FormatTag final : public ComObject<IQvFormatTag> {
public:
    explicit FormatTag(const char* letters) {
        std::memcpy(record_, &Length, sizeof Length);
        std::memcpy(record_ + sizeof Length, letters, 3);
    }

    HRESULT Compare(const void* record, DWORD size) override {
        return size >= Length && std::memcmp(record, record_, Length) == 0 ? S_OK : S_FALSE;
    }

private:
    static constexpr DWORD Length = 7;  ///< of itself and three letters
    BYTE record_[8]{};
};

}  // namespace

void* WriteFileBase::FindInterface(REFIID iid) {
    return iid == InterfaceId<IQvRenderFileOptions> && !facts_.hasOptions ? nullptr : ComObject::FindInterface(iid);
}

HRESULT WriteFileBase::Reset() {
    sources_.clear();
    summary_.Reset();
    formats_.clear();
    isBusy_ = false;
    return S_OK;
}

HRESULT WriteFileBase::SetBusy(DWORD_PTR, DWORD_PTR) {
    isBusy_ = true;
    return S_OK;
}

HRESULT WriteFileBase::SetPath(LPCWSTR path) {
    path_ = path ? FromWide(path) : std::string();
    return IsPathTooLong(path_) ? QV_E_FILENAME : S_OK;
}

HRESULT WriteFileBase::GetPath(LPWSTR out, LONG size) {
    PutText(ToWide(path_), out, size);
    return S_OK;
}

HRESULT WriteFileBase::GetClass(IQvRenderFileClass** rendererClass) {
    *rendererClass = ComPtr(class_).Detach();
    return *rendererClass ? S_OK : E_NOINTERFACE;
}

HRESULT WriteFileBase::GetSourceCount(LONG* count) {
    *count = static_cast<LONG>(sources_.size());
    return S_OK;
}

HRESULT WriteFileBase::GetStreamFormats(QVSTREAM_FORMAT_ENTRY* entries, LONG first, LONG count) {
    const auto stored = static_cast<LONG>(formats_.size());
    if (first < 0 || count < 0 || first >= stored || count > stored - first) return E_INVALIDARG;
    std::copy_n(formats_.begin() + first, count, entries);
    return S_OK;
}

HRESULT WriteFileBase::SetStreamFormats(const QVSTREAM_FORMAT_ENTRY* entries, LONG count) {
    formats_.assign(entries, entries + std::max<LONG>(count, 0));
    return S_OK;
}

HRESULT WriteFileBase::GetSettings(QVRENDER_SETTINGS** settings) {
    *settings = HostSettings::CopyOf(settings_).Release();
    return *settings ? S_OK : E_OUTOFMEMORY;
}

HRESULT WriteFileBase::FreeSettings(QVRENDER_SETTINGS* settings) { return settings_.Host()->Free(settings); }

HRESULT WriteFileBase::AddSource(IQvFileStream* stream, LONG) {
    sources_.push_back(ComPtr(stream));
    return S_OK;
}

HRESULT WriteFileBase::SetSummary(IQvSummaryInfo* summary) {
    summary_ = ComPtr(summary);
    return S_OK;
}

HRESULT WriteFileBase::WriteSummary(DWORD sampleRate) { return WriteSideFile(path_, sampleRate); }

/// A film whose name leaves no room for a longer one does without.
HRESULT WriteFileBase::WriteSideFile(const std::string& path, DWORD sampleRate) const {
    const HRESULT hr = QvMetadata_Write(path, false, true, sampleRate ? sampleRate : UsualRate, summary_.Get());
    return hr == QV_E_FILENAME ? S_OK : hr;
}

LONGLONG WriteFileBase::EstimateAt(LONGLONG soundRate, LONGLONG pictureRate) const {
    LONGLONG bytes = 0;
    for (const auto& source : sources_) {
        LONGLONG duration = 0;
        source->GetDuration(&duration);
        bytes += duration / UnitsPerSecond * (source.As<IQvVideoStream>() ? pictureRate : soundRate);
    }
    return bytes ? bytes + HeaderBytes : 0;
}

HRESULT WriteFileBase::GetFormatTag(IUnknown** tag) {
    *tag = facts_.tag ? new (std::nothrow) FormatTag(facts_.tag) : nullptr;
    return *tag ? S_OK : facts_.tag ? E_OUTOFMEMORY : E_NOTIMPL;
}

/// The record before it belongs to whoever asked for it.
HRESULT WriteFileBase::SetSettingsRecord(QVRENDER_SETTINGS* settings) {
    if (!settings) return E_INVALIDARG;
    settings_.Release();
    settings_ = HostSettings(ComPtr(settings_.Host()), settings);
    return S_OK;
}

HRESULT WriteFileBase::GetSettingsRecord(QVRENDER_SETTINGS** settings) {
    *settings = settings_.get();
    return S_OK;
}

HRESULT WriteFileBase::SetUseDrm(BOOL use) {
    usesDrm_ = use != FALSE;
    return S_OK;
}

HRESULT WriteFileBase::GetUseDrm(BOOL* use) {
    *use = usesDrm_;
    return S_OK;
}

HRESULT WriteFileBase::SetDrmLevel(DWORD level) {
    drmLevel_ = level;
    return S_OK;
}
