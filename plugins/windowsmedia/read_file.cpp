#include "plugins/windowsmedia/read_file.h"

#include <cstring>

#include "kernel/runtime/results.h"
#include "plugins/windowsmedia/class_ids.h"
#include "plugins/windowsmedia/streams.h"

namespace {

constexpr ReadFileTexts Texts{
    .format = 447, .sound = 441, .mono = 442, .stereo = 443, .pictures = 445, .averageRate = 71};

}  // namespace

HRESULT CopyAttribute(IWMHeaderInfo* header, LPCWSTR name, void* value, DWORD* size) {
    WMAttribute attribute;
    if (!header) return E_FAIL;
    if (const HRESULT hr = header->GetAttributeByName(0, name, &attribute); FAILED(hr)) return hr;
    const DWORD room = std::exchange(*size, static_cast<DWORD>(attribute.value.size()));
    if (!value) return S_OK;
    if (room < attribute.value.size()) return QV_E_BUFFERSIZE;
    std::memcpy(value, attribute.value.data(), attribute.value.size());
    return S_OK;
}

CWMReadFile::CWMReadFile(IQvReadFileClass* readerClass)
    : ReadFileBase(readerClass, Texts),
      reader_(CWMAudioStream::MakeCallback()),
      summary_(*static_cast<IQvReadFile*>(this)) {}

void* CWMReadFile::FindInterface(REFIID iid) {
    return iid == InterfaceId<IQvDrmInfo> ? static_cast<IQvDrmInfo*>(this) : ReadFileBase::FindInterface(iid);
}

/// The file may have been written since it was open last.
HRESULT CWMReadFile::Open(DWORD reserved, DWORD mode) {
    if (IsClosed() == S_OK) return S_OK;
    if (const HRESULT hr = reader_->Open(Path(), rights_); FAILED(hr)) return hr;
    const HRESULT hr = ReadFileBase::Open(reserved, mode);
    if (FAILED(hr))
        reader_->Close();
    else
        summary_.Load(ComPtr(reader_->Reader()).As<IWMHeaderInfo>().Get());
    return hr;
}

HRESULT CWMReadFile::Close() {
    const HRESULT hr = ReadFileBase::Close();
    reader_->Close();
    return hr;
}

HRESULT CWMReadFile::GetSummary(IQvSummaryInfo** summary) {
    *summary = ComPtr<IQvSummaryInfo>(&summary_).Detach();
    return S_OK;
}

HRESULT CWMReadFile::ReadInformation(FileInformation* information) {
    const ComPtr<IWMReader> reader(reader_->Reader());
    if (!reader) return QV_E_OPEN;
    WM_OUTPUT_PROPS output;
    for (DWORD i = 0; i < reader->GetOutputCount(); ++i) {
        if (const HRESULT hr = reader->GetOutputProps(i, &output); FAILED(hr)) return hr;
        information->kinds.push_back(output.isSound ? QVSTREAM_AUDIO : QVSTREAM_VIDEO);
    }
    WMAttribute duration;
    const HRESULT hr = reader.As<IWMHeaderInfo>()->GetAttributeByName(0, u"Duration", &duration);
    information->duration = static_cast<LONGLONG>(duration.AsNumber());
    return hr;
}

void CWMReadFile::MakeStream(StreamRow& row) {
    if (row.kind == QVSTREAM_AUDIO)
        row.audio = std::make_unique<CWMAudioStream>(*this);
    else
        row.video = std::make_unique<CWMVideoStream>(*this);
}

HRESULT CWMReadFile::OpenStream(StreamRow& row, LONG stream) {
    if (row.audio) return static_cast<CWMAudioStream&>(*row.audio).Open(Path(), stream, row.numberInKind, rights_);
    return static_cast<CWMVideoStream&>(*row.video).Open(Path(), stream, row.numberInKind, rights_);
}

// ---- Protection

HRESULT CWMReadFile::SetRightsMask(DWORD mask) {
    rights_ = mask;
    return S_OK;
}

HRESULT CWMReadFile::GetRightsMask(DWORD* mask) {
    *mask = rights_;
    return S_OK;
}

HRESULT CWMReadFile::IsProtected(LPCWSTR) {
    WMAttribute isProtected;
    if (!reader_->Reader()) return QV_E_OPEN;
    const auto header = ComPtr(reader_->Reader()).As<IWMHeaderInfo>();
    return SUCCEEDED(header->GetAttributeByName(0, u"Is_Protected", &isProtected)) && isProtected.AsNumber() ? S_OK
                                                                                                             : S_FALSE;
}

HRESULT CWMReadFile::GetAttribute(LPCWSTR, DWORD, LPCWSTR name, DWORD, void* value, DWORD* size) {
    if (!reader_->Reader()) return QV_E_OPEN;
    const HRESULT hr = CopyAttribute(ComPtr(reader_->Reader()).As<IWMHeaderInfo>().Get(), name, value, size);
    return FAILED(hr) ? S_FALSE : hr;
}

HRESULT CWMReadFile::CheckRendererClass(REFGUID clsid) {
    const bool isOurs = clsid == CLSID_WMVRendererClass || clsid == CLSID_WMARendererClass;
    return isOurs || IsProtected(nullptr) == S_OK ? S_OK : S_FALSE;
}
