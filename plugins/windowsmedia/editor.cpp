#include "plugins/windowsmedia/editor.h"

#include <new>

#include "kernel/runtime/results.h"
#include "platform/base/file.h"
#include "platform/base/text.h"
#include "plugins/framework/asf_header.h"
#include "plugins/windowsmedia/class_ids.h"

namespace {

constexpr FileClassFacts Facts{CLSID_WMEditorClass, CLSID_WMVRendererClass, 3, 415, 112, 414};
constexpr DWORD UsualShare = 32;

}  // namespace

CWMEditClass::CWMEditClass() : FileClassBase(Facts) {}

HRESULT CWMEditClass::GetReaderClass(IQvReadFileClass** readerClass) {
    *readerClass = nullptr;
    return Site() ? Site()->GetReaderClassByID(readerClass, CLSID_WMReaderClass) : E_FAIL;
}

HRESULT CWMEditClass::CheckHeader(HANDLE, const void* header, DWORD size, DWORD) {
    return CheckAsfHeader(header, size);
}

HRESULT CWMEditClass::CheckFile(LPCWSTR path) { return CheckAsfFile(path); }

HRESULT CWMEditClass::CreateInstance(IQvEditFile** instance, LPCWSTR path, DWORD access, DWORD share) {
    *instance = nullptr;
    auto made = ComPtr<IQvEditFile>::Adopt(new (std::nothrow) CWMEditFile(this));
    if (!made) return E_OUTOFMEMORY;
    HRESULT hr = made->SetPath(path);
    if (SUCCEEDED(hr)) hr = made->Open(access, share ? share : UsualShare);
    if (SUCCEEDED(hr)) *instance = made.Detach();
    return hr;
}

CWMEditFile::CWMEditFile(IQvEditFileClass* editorClass)
    : class_(editorClass), reader_(ComPtr<CWMReaderCallback>::Adopt(new CWMReaderCallback)), summary_(*this) {}

HRESULT CWMEditFile::GetClass(IQvEditFileClass** editorClass) {
    *editorClass = ComPtr(class_).Detach();
    return *editorClass ? S_OK : E_NOTIMPL;
}

HRESULT CWMEditFile::Close() {
    reader_->Close();
    return S_OK;
}

HRESULT CWMEditFile::Open(DWORD, DWORD) {
    if (reader_->Reader()) return S_OK;
    if (const HRESULT hr = reader_->Open(path_, 1); FAILED(hr)) return hr;
    const ComPtr<IWMReader> reader(reader_->Reader());
    const auto header = reader.As<IWMHeaderInfo>();
    const auto number = [&](LPCWSTR name) {
        WMAttribute value;
        return FAILED(header->GetAttributeByName(0, name, &value)) ? 0 : static_cast<LONGLONG>(value.AsNumber());
    };
    duration_ = number(u"Duration");
    byteRate_ = number(u"Bitrate") / 8;
    kinds_ = (number(u"HasAudio") ? QVSTREAM_AUDIO : 0) | (number(u"HasVideo") ? QVSTREAM_VIDEO : 0);
    width_ = height_ = 0;
    WM_OUTPUT_PROPS output;
    for (DWORD i = 0; width_ == 0 && SUCCEEDED(reader->GetOutputProps(i, &output)); ++i) {
        width_ = output.picture.biWidth;
        height_ = output.picture.biHeight;
    }
    summary_.Load(header.Get());
    return S_OK;
}

HRESULT CWMEditFile::SetPath(LPCWSTR path) {
    path_ = FromWide(path);
    return IsPathTooLong(path_) ? QV_E_FILENAME : S_OK;
}

HRESULT CWMEditFile::GetPath(LPWSTR out, LONG size) {
    PutText(ToWide(path_), out, size);
    return S_OK;
}

HRESULT CWMEditFile::GetDuration(LONGLONG* duration) {
    *duration = duration_;
    return reader_->Reader() ? S_OK : QV_E_OPEN;
}

HRESULT CWMEditFile::GetFlags(DWORD* flags) {
    *flags = 0;
    return S_OK;
}

HRESULT CWMEditFile::GetStreamType(DWORD* type) {
    *type = kinds_;
    return S_OK;
}

/// Sound comes first, where there is any.
HRESULT CWMEditFile::GetStreamKind(LONG stream, DWORD* kind, LONG* numberInKind) {
    if (kind) *kind = stream == 0 && (kinds_ & QVSTREAM_AUDIO) ? QVSTREAM_AUDIO : QVSTREAM_VIDEO;
    if (numberInKind) *numberInKind = 0;
    return S_OK;
}

HRESULT CWMEditFile::GetStreamDuration(LONG, LONGLONG* duration) { return GetDuration(duration); }

HRESULT CWMEditFile::GetFrameSize(LONG* width, LONG* height) {
    *width = width_;
    *height = height_;
    return S_OK;
}

HRESULT CWMEditFile::GetByteRate(LONGLONG* rate) {
    *rate = byteRate_;
    return S_OK;
}

HRESULT CWMEditFile::GetSummary(IQvSummaryInfo** summary) {
    *summary = ComPtr<IQvSummaryInfo>(&summary_).Detach();
    return S_OK;
}
