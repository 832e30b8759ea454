#include "plugins/quicktime/read_class.h"

#include <cstring>

#include "kernel/runtime/results.h"
#include "platform/base/file.h"
#include "platform/base/text.h"
#include "platform/media/quicktime/movie_reader.h"
#include "platform/media/quicktime/protection.h"
#include "plugins/quicktime/class_ids.h"
#include "plugins/quicktime/install_notice.h"
#include "plugins/quicktime/read_file.h"

namespace {

constexpr FileClassFacts Facts{CLSID_QTReaderClass, CLSID_QTRendererClass, 3, 415, 416, 414};
constexpr DWORD NeededBytes = 16;

/// Of the two atoms that a movie begins with; the second one stands in the first.
bool IsMovie(const BYTE* header) {
    const auto has = [&](int place, const char* type) { return std::memcmp(header + place, type, 4) == 0; };
    if (has(4, "mdat")) return true;
    if (has(4, "moov")) return has(12, "mvhd") || has(12, "cmov");
    if (has(4, "free")) return has(12, "mvhd") || has(12, "\0\0\0\0");
    return has(4, "wide") && has(12, "mdat");
}

}  // namespace

CQTReadClass::CQTReadClass() : FileClassBase(Facts) {}

HRESULT CQTReadClass::QueryInterface(REFIID iid, void** object) {
    if (iid == InterfaceId<IQvFioInstallWizard>)
        return HandOut(new (std::nothrow) CQTInstallNotice(Site()), iid, object);
    return FileClassBase::QueryInterface(iid, object);
}

HRESULT CQTReadClass::GetClassValue(DWORD* value) {
    *value = 5;
    return S_OK;
}

HRESULT CQTReadClass::GetRendererClass(IQvRenderFileClass** rendererClass) {
    return Site() ? FileClassBase::GetRendererClass(rendererClass) : QV_E_NOTFOUND;
}

/// Movies of today begin with other atoms, and the host finds their reader by CheckFile.
HRESULT CQTReadClass::CheckHeader(HANDLE file, const void* header, DWORD size, DWORD) {
    BYTE start[NeededBytes]{};
    if (size < NeededBytes) {
        DWORD read = 0;
        if (SeekFile(file, 0, FILE_BEGIN) < 0 || !ReadFile(file, start, sizeof start, &read, nullptr)) return QV_E_READ;
        header = start;
    }
    return IsMovie(static_cast<const BYTE*>(header)) ? S_OK : QV_E_OPEN;
}

HRESULT CQTReadClass::CheckFile(LPCWSTR path) {
    const QuickTimeSession session;
    if (!session) return session.Result();
    Movie movie;
    const std::string name = FromWide(path);
    if (Atoms atoms(name); IsProtected(atoms)) return S_OK;  // opening it says why that can't be
    const HRESULT hr = OpenMovie(name, &movie);
    return hr == E_INVALIDARG ? QV_E_FORMAT : hr;
}

HRESULT CQTReadClass::CreateInstance(IQvReadFile** instance, HANDLE file, LPCWSTR path, DWORD open) {
    *instance = nullptr;
    if (!session_) return session_.Result();
    auto made = ComPtr<IQvReadFile>::Adopt(new (std::nothrow) CQTReadFile(this));
    if (!made) return E_OUTOFMEMORY;
    HRESULT hr = made->SetPath(path);
    if (SUCCEEDED(hr) && open) hr = made->Open(0, 32);
    if (FAILED(hr)) return hr;
    if (file != INVALID_HANDLE_VALUE) CloseHandle(file);
    *instance = made.Detach();
    return S_OK;
}
