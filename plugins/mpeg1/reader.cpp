#include "plugins/mpeg1/reader.h"

#include "platform/base/file.h"
#include "platform/base/text.h"
#include "platform/filters/graph.h"
#include "plugins/framework/mpeg_scan.h"
#include "plugins/mpeg1/axfunc.h"
#include "plugins/mpeg1/params.h"
#include "plugins/mpeg1/read_file.h"

namespace {

constexpr FileClassFacts Facts{CLSID_MpegReaderClass, CLSID_MpegRendererClass, 3, 422, 421, 414};

}  // namespace

CMpegReadClass::CMpegReadClass() : FileClassBase(Facts) {}

/// Encoded pictures can't be taken over, so no writer keeps the format of a source.
HRESULT CMpegReadClass::GetRendererClass(IQvRenderFileClass** rendererClass) {
    *rendererClass = nullptr;
    return E_NOTIMPL;
}

HRESULT CMpegReadClass::CheckHeader(HANDLE file, const void*, DWORD, DWORD) {
    MpegScan scan;
    return ScanHeader(file, &scan);
}

HRESULT CMpegReadClass::CheckFile(LPCWSTR path) {
    AXFUNC_INFO graph;
    HRESULT hr = AxFuncOpenRaw(FromWide(path).c_str(), &graph, AXFUNC_READ);
    if (FAILED(hr)) return hr;
    hr = AxFuncAddFilter(&graph, CLSID_MpegSplitterDecoder, AXFUNC_READ);
    AxFuncClose(&graph);
    AxFuncFreeStruct(&graph);
    return hr;
}

HRESULT CMpegReadClass::CreateInstance(IQvReadFile** instance, HANDLE file, LPCWSTR path, DWORD open) {
    *instance = nullptr;
    auto made = ComPtr<IQvReadFile>::Adopt(new (std::nothrow) CMpegReadFile(this));
    if (!made) return E_OUTOFMEMORY;
    HRESULT hr = made->SetPath(path);
    if (SUCCEEDED(hr) && open) hr = made->Open(0, 32);
    if (FAILED(hr)) return hr;
    if (file != INVALID_HANDLE_VALUE) CloseHandle(file);
    *instance = made.Detach();
    return S_OK;
}
