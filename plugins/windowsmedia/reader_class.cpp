#include "plugins/windowsmedia/reader_class.h"

#include "kernel/runtime/results.h"
#include "platform/base/file.h"
#include "platform/base/text.h"
#include "plugins/framework/asf_header.h"
#include "plugins/windowsmedia/net_reader.h"
#include "plugins/windowsmedia/read_file.h"

namespace {

constexpr IID LicenceBackup{0x9C407E81, 0x8FD7, 0x11D4, {0xB2, 0x6A, 0x00, 0xA0, 0xD2, 0x18, 0x83, 0x87}};

constexpr FileClassFacts VideoFacts{CLSID_WMReaderClass, CLSID_WMVRendererClass, 3, 415, 111, 440};
constexpr FileClassFacts AudioFacts{CLSID_WMReaderClass, CLSID_WMARendererClass, 3, 415, 112, 414};

}  // namespace

CWMReadClass::CWMReadClass(WMFormat format)
    : FileClassBase(format == WMFormat::Audio ? AudioFacts : VideoFacts), format_(format) {}

/// Films are also read from the network, by an object of their own. There is no store of licences to keep a copy of.
HRESULT CWMReadClass::QueryInterface(REFIID iid, void** object) {
    if (iid == LicenceBackup) {
        *object = nullptr;
        return E_NOTIMPL;
    }
    if (iid == InterfaceId<IQvNetReadFileClass> && format_ == WMFormat::Video)
        return HandOut(new (std::nothrow) CWMNetReadClass, iid, object);
    return FileClassBase::QueryInterface(iid, object);
}

HRESULT CWMReadClass::CheckHeader(HANDLE, const void* header, DWORD size, DWORD) {
    return CheckAsfHeader(header, size);
}

HRESULT CWMReadClass::CheckFile(LPCWSTR path) { return CheckAsfFile(path); }

HRESULT CWMReadClass::CreateInstance(IQvReadFile** instance, HANDLE file, LPCWSTR path, DWORD open) {
    *instance = nullptr;
    auto made = ComPtr<CWMReadFile>::Adopt(new (std::nothrow) CWMReadFile(this));
    if (!made) return E_OUTOFMEMORY;
    HRESULT hr = made->SetPath(path);
    made->SetRightsMask(rights_);
    if (SUCCEEDED(hr) && open) hr = made->Open(0, 32);
    if (FAILED(hr)) return hr;
    if (file != INVALID_HANDLE_VALUE) CloseHandle(file);
    *instance = made.Detach();
    return S_OK;
}

HRESULT CWMReadClass::SetRightsMask(DWORD mask) {
    rights_ = mask;
    return S_OK;
}

HRESULT CWMReadClass::GetRightsMask(DWORD* mask) {
    *mask = rights_;
    return S_OK;
}

HRESULT CWMReadClass::IsProtected(LPCWSTR path) {
    const auto reader = ComPtr<CWMReaderCallback>::Adopt(new CWMReaderCallback);
    WMAttribute isProtected;
    if (FAILED(reader->Open(FromWide(path), 1))) return S_FALSE;
    ComPtr(reader->Reader()).As<IWMHeaderInfo>()->GetAttributeByName(0, u"Is_Protected", &isProtected);
    reader->Close();
    return isProtected.AsNumber() ? S_OK : S_FALSE;
}

/// Whether there was such a value shows in its size alone.
HRESULT CWMReadClass::GetAttribute(LPCWSTR path, DWORD, LPCWSTR name, DWORD, void* value, DWORD* size) {
    const auto reader = ComPtr<CWMReaderCallback>::Adopt(new CWMReaderCallback);
    if (FAILED(reader->Open(FromWide(path), rights_))) return S_FALSE;
    CopyAttribute(ComPtr(reader->Reader()).As<IWMHeaderInfo>().Get(), name, value, size);
    reader->Close();
    return S_FALSE;
}
