#include <algorithm>
#include <cstring>

#include "kernel/fileio/file_io_manager.h"
#include "kernel/runtime/errors.h"
#include "kernel/runtime/path.h"
#include "platform/base/fault.h"
#include "platform/base/file.h"
#include "platform/base/text.h"

namespace {

constexpr DWORD HeaderBytes = 512;
constexpr HRESULT NetBusy = QV_E_BUSY;
constexpr DWORD StatusTrying = 12;

struct Header {
    BYTE bytes[HeaderBytes];
    DWORD size = 0;

    bool StartsWith(const char* text, std::size_t at = 0) const { return std::memcmp(bytes + at, text, 4) == 0; }
};

constexpr GUID Wave64Riff{0x66666972, 0x912E, 0x11CF, {0xA5, 0xD6, 0x28, 0xDB, 0x04, 0xC1, 0x00, 0x00}};
constexpr GUID Wave64Own[] = {{0x46C429EF, 0x904A, 0x11D2, {0x87, 0x22, 0x00, 0xC0, 0x4F, 0x8E, 0xDB, 0x8A}},
                              {0x4D60BD88, 0x7758, 0x11D4, {0x88, 0x3A, 0x00, 0xB0, 0xD0, 0x22, 0x3D, 0x2B}}};

/// Projects, peak files and the like: no media, whatever their names say.
bool IsOwnFile(const Header& header) {
    if (header.size < 12) return false;
    if (header.StartsWith("RIFF")) {
        for (const char* form : {"QVXX", "ZOLV", "QVSS", "QVPL"})
            if (header.StartsWith(form, 8)) return true;
        return std::all_of(header.bytes + 4, header.bytes + 8, [](BYTE value) { return value == 0; });
    }
    if (header.StartsWith("QVPK") || header.StartsWith("MThd")) return true;
    if (header.size <= 40 || std::memcmp(header.bytes, &Wave64Riff, sizeof(GUID)) != 0) return false;
    return std::any_of(std::begin(Wave64Own), std::end(Wave64Own),
                       [&header](const GUID& form) { return std::memcmp(header.bytes + 24, &form, sizeof form) == 0; });
}

HRESULT ReadHeader(HANDLE file, Header* header) {
    if (SeekFile(file, 0, FILE_BEGIN) < 0 || !ReadFile(file, header->bytes, HeaderBytes, &header->size, nullptr))
        return QvErrorHandler_TranslateWin32Error(GetLastError());
    return S_OK;
}

/// A path that doesn't fit is refused: cut, it would name another file.
HRESULT OpenPath(LPCWSTR path, DWORD access, DWORD share, UniqueFile* file) {
    const std::string text = FromWide(path);
    if (IsPathTooLong(text)) return QV_E_OPEN;
    file->reset(CreateFile(text.c_str(), access, share, nullptr, OPEN_EXISTING, FILE_FLAG_SEQUENTIAL_SCAN, nullptr));
    return *file ? S_OK : QvErrorHandler_TranslateWin32Error(GetLastError());
}

std::u16string ExtensionOf(LPCWSTR path) {
    const LPWSTR extension = QvGetFileNameExtensionPtrW(QvGetFileNamePtrW(path));
    return *extension ? extension + 1 : u"";
}

// A fault in a plug-in's check is a refusal: the search goes on.

template <typename Class>
HRESULT CheckHeader(Class* candidate, HANDLE file, const Header& header) {
    return guarded(PlugInPlace, [&] { return candidate->CheckHeader(file, header.bytes, header.size, 0); });
}

template <typename Class>
HRESULT CheckFile(Class* candidate, LPCWSTR path) {
    return guarded(PlugInPlace, [&] { return candidate->CheckFile(path); });
}

/// First whoever the extension names, then the reader used last, then all in their order.
template <typename Accepts>
HRESULT FindReader(FileIoManager& manager, LPCWSTR path, LONG* reader, Accepts accepts) {
    *reader = -1;
    LONG byExtension = -1, lastUsed = -1;
    ComPtr<IQvReadFileClass> candidate;
    const std::u16string extension = ExtensionOf(path);
    if (!extension.empty() && SUCCEEDED(manager.FindReaderClassByExt(candidate.Out(), extension.c_str()))) {
        byExtension = candidate->GetIndex();
        if (accepts(candidate.Get())) {
            *reader = byExtension;
            return S_OK;
        }
    }
    if (SUCCEEDED(manager.GetLastReaderClass(candidate.Out())) && candidate->GetIndex() != byExtension) {
        lastUsed = candidate->GetIndex();
        if (accepts(candidate.Get())) {
            *reader = lastUsed;
            return S_OK;
        }
    }
    for (LONG index = 0, count = manager.GetReaderCount(); index < count; ++index) {
        if (index == byExtension || index == lastUsed) continue;
        if (FAILED(manager.GetReaderClass(candidate.Out(), index)) || !accepts(candidate.Get())) continue;
        *reader = index;
        return S_OK;
    }
    return QV_E_UNSUPPORTED;
}

/// On success the instance owns the file.
HRESULT OpenWith(FileIoManager& manager, IQvReadFileClass* reader, UniqueFile& file, LPCWSTR path, IQvReadFile** out) {
    DWORD rights = 0;
    manager.GetRightsMask(&rights);
    ComPtr<IQvDrmInfo> rightsInfo;
    reader->QueryInterface(InterfaceId<IQvDrmInfo>, rightsInfo.OutVoid());
    const HANDLE handle = file.get();
    const HRESULT hr = guarded(PlugInPlace, [&] {
        if (rightsInfo) rightsInfo->SetRightsMask(rights);
        return reader->CreateInstance(out, handle, path, 1);
    });
    if (FAILED(hr)) return hr;
    file.release();
    manager.SetLastReaderClass(reader);
    return S_OK;
}

/// The reader that takes the file, by its header or, failing that, by its path.
HRESULT ChooseReader(FileIoManager& manager, HANDLE file, LPCWSTR path, LONG* reader) {
    const HRESULT hr = manager.FindReaderForFile(file, path, reader);
    if (SUCCEEDED(hr) || hr == QV_E_FILETYPE) return hr;
    return SUCCEEDED(manager.FindReaderForPath(path, reader)) ? S_OK : hr;
}

std::string ProtocolOf(const std::string& url) {
    const std::string protocol = url.substr(0, url.find(':'));
    const bool isDrive = protocol.size() <= 2;
    return url.starts_with('\\') || isDrive || protocol.size() >= MAX_PATH ? "" : FoldCase(protocol);
}

std::string UrlExtensionOf(const std::string& url) {
    const std::size_t dot = url.rfind('.');
    return dot == std::string::npos ? "" : FoldCase(url.substr(dot));
}

struct NetReaderTexts {
    std::string extensions;
    std::string protocols;
};

NetReaderTexts TextsOf(IQvNetReadFileClass* reader) {
    WCHAR extensions[MAX_PATH] = u"", protocols[MAX_PATH] = u"";
    guarded(PlugInPlace,
            [&] { return reader->GetStrings(nullptr, 0, extensions, MAX_PATH, protocols, MAX_PATH, nullptr, 0); });
    return {FoldCase(FromWide(extensions)), FoldCase(FromWide(protocols))};
}

/// The place of the first network reader whose list holds the text; -1 for none.
LONG FindNetReader(FileIoManager& manager, const std::string& text, std::string NetReaderTexts::*list) {
    if (text.empty()) return -1;
    for (LONG index = 0, count = manager.Count(PlugInPart::NetReader); index < count; ++index) {
        ComPtr<IQvNetReadFileClass> reader;
        if (SUCCEEDED(manager.ClassAt<PlugInPart::NetReader>(index, reader.Out())) &&
            (TextsOf(reader.Get()).*list).find(text) != std::string::npos)
            return index;
    }
    return -1;
}

}  // namespace

HRESULT FileIoManager::FindReaderForFile(HANDLE file, LPCWSTR path, LONG* reader) {
    *reader = -1;
    Header header;
    if (const HRESULT hr = ReadHeader(file, &header); FAILED(hr)) return hr;
    if (IsOwnFile(header)) return QV_E_FILETYPE;
    return FindReader(*this, path, reader,
                      [&](IQvReadFileClass* candidate) { return SUCCEEDED(CheckHeader(candidate, file, header)); });
}

HRESULT FileIoManager::FindReaderForPath(LPCWSTR path, LONG* reader) {
    return FindReader(*this, path, reader,
                      [path](IQvReadFileClass* candidate) { return SUCCEEDED(CheckFile(candidate, path)); });
}

HRESULT FileIoManager::OpenFile(LPCWSTR path, IQvReadFile** out) {
    *out = nullptr;
    UniqueFile file;
    if (const HRESULT hr = OpenPath(path, GENERIC_READ, FILE_SHARE_READ, &file); FAILED(hr)) return hr;
    LONG index = -1;
    if (const HRESULT hr = ChooseReader(*this, file.get(), path, &index); FAILED(hr)) return hr;
    ComPtr<IQvReadFileClass> reader;
    if (const HRESULT hr = GetReaderClass(reader.Out(), index); FAILED(hr)) return hr;
    return OpenWith(*this, reader.Get(), file, path, out);
}

/// First the one that the extension names, then all in front of the first that would have to be loaded.
std::vector<LONG> FileIoManager::LoadedReaders(const std::string& extension) {
    const Guard guard(*this);
    std::vector<LONG> indexes;
    const auto take = [&indexes](PlugInRecord* record) {
        const PlugInClass& reader = (*record)[PlugInPart::Reader];
        if (reader.state != PlugInClass::State::Loaded) return false;
        indexes.push_back(reader.index);
        return true;
    };
    PlugInRecord* named = extension.empty() ? nullptr : FindByExtension(PlugInPart::Reader, '.' + extension);
    if (named && !take(named)) named = nullptr;
    for (PlugInRecord* record : List(PlugInPart::Reader))
        if (record != named && !take(record)) break;
    return indexes;
}

HRESULT FileIoManager::OpenWithLoadedReader(LPCWSTR path, IQvReadFile** out) {
    *out = nullptr;
    const std::vector<LONG> readers = LoadedReaders(FromWide(ExtensionOf(path)));
    if (readers.empty()) return QV_E_UNSUPPORTED;
    UniqueFile file;
    Header header;
    if (const HRESULT hr = OpenPath(path, GENERIC_READ, FILE_SHARE_READ, &file); FAILED(hr)) return hr;
    if (const HRESULT hr = ReadHeader(file.get(), &header); FAILED(hr)) return hr;
    HRESULT hr = QV_E_UNSUPPORTED;
    for (const LONG index : readers) {
        ComPtr<IQvReadFileClass> reader;
        if (FAILED(GetReaderClass(reader.Out(), index))) continue;
        hr = CheckHeader(reader.Get(), file.get(), header);
        if (SUCCEEDED(hr)) hr = OpenWith(*this, reader.Get(), file, path, out);
        if (SUCCEEDED(hr)) return S_OK;
    }
    return hr;
}

HRESULT FileIoManager::ReservedFinder(LPCWSTR, IQvReadFileClass** readerClass) {
    *readerClass = nullptr;
    return QV_E_UNSUPPORTED;
}

HRESULT FileIoManager::OpenEditFile(LPCWSTR path, IQvEditFile** out, DWORD access, DWORD share) {
    *out = nullptr;
    if (!access) access = GENERIC_READ;
    if (!share) share = FILE_SHARE_READ;
    UniqueFile file;
    Header header;
    if (const HRESULT hr = OpenPath(path, access, share, &file); FAILED(hr)) return hr;
    if (const HRESULT hr = ReadHeader(file.get(), &header); FAILED(hr)) return hr;
    if (IsOwnFile(header)) return QV_E_FILETYPE;

    const auto find = [this](auto accepts) {
        ComPtr<IQvEditFileClass> editor;
        for (LONG index = 0, count = Count(PlugInPart::Editor); index < count; ++index)
            if (SUCCEEDED(ClassAt<PlugInPart::Editor>(index, editor.Out())) && accepts(editor.Get())) return editor;
        return ComPtr<IQvEditFileClass>();
    };
    auto editor = find([&](IQvEditFileClass* each) { return SUCCEEDED(CheckHeader(each, file.get(), header)); });
    if (!editor) editor = find([path](IQvEditFileClass* each) { return SUCCEEDED(CheckFile(each, path)); });
    if (!editor) return QV_E_UNSUPPORTED;
    file.reset();
    if (const auto rights = editor.As<IQvDrmInfo>()) rights->SetRightsMask(rightsMask_);
    return guarded(PlugInPlace, [&] { return editor->CreateInstance(out, path, access, share); });
}

// ---- Network addresses

BOOL FileIoManager::IsNetReaderProtocol(LPCWSTR url) {
    return FindNetReader(*this, ProtocolOf(FromWide(url)), &NetReaderTexts::protocols) >= 0;
}

BOOL FileIoManager::IsNetReaderExtension(LPCWSTR url) {
    return FindNetReader(*this, UrlExtensionOf(FromWide(url)), &NetReaderTexts::extensions) >= 0;
}

HRESULT FileIoManager::OpenNetFile(LPCWSTR url, IQvNetReadFile** out, IQvNetReadCallback* callback, HANDLE cancel) {
    *out = nullptr;
    if (Count(PlugInPart::NetReader) == 0) return QV_E_NOTFOUND;
    const auto tryReader = [&](LONG index) {
        ComPtr<IQvNetReadFileClass> reader;
        if (FAILED(ClassAt<PlugInPart::NetReader>(index, reader.Out()))) return QV_E_NOTFOUND;
        return guarded(PlugInPlace, [&] {
            if (callback) reader->SetCallback(callback);
            return reader->CreateInstance(out, url, cancel);
        });
    };
    const std::string text = FromWide(url);
    if (callback) callback->OnStatus(StatusTrying, nullptr, 0);
    const LONG byExtension = FindNetReader(*this, UrlExtensionOf(text), &NetReaderTexts::extensions);
    if (byExtension >= 0) {
        const HRESULT hr = tryReader(byExtension);
        if (SUCCEEDED(hr) || hr == NetBusy) return hr;
    }
    const LONG byProtocol = FindNetReader(*this, ProtocolOf(text), &NetReaderTexts::protocols);
    if (byProtocol >= 0) {
        const HRESULT hr = tryReader(byProtocol);
        const auto code = static_cast<DWORD>(hr);
        if (SUCCEEDED(hr) || hr == NetBusy || (code >= 0x8004E143 && code <= 0x8004E145)) return hr;
    }
    for (LONG index = 0, count = Count(PlugInPart::NetReader); index < count; ++index) {
        if (index == byExtension || index == byProtocol) continue;
        if (callback) callback->OnStatus(StatusTrying, nullptr, 0);
        const HRESULT hr = tryReader(index);
        if (SUCCEEDED(hr) || hr == NetBusy) return hr;
    }
    return QV_E_NOTFOUND;
}

// ---- Protected content

HRESULT FileIoManager::SetRightsMask(DWORD mask) {
    rightsMask_ = mask;
    return S_OK;
}

HRESULT FileIoManager::GetRightsMask(DWORD* mask) {
    *mask = rightsMask_;
    return S_OK;
}

HRESULT FileIoManager::IsProtected(LPCWSTR path) {
    UniqueFile file;
    LONG index = -1;
    ComPtr<IQvReadFileClass> reader;
    if (const HRESULT hr = OpenPath(path, GENERIC_READ, FILE_SHARE_READ, &file); FAILED(hr)) return hr;
    if (const HRESULT hr = ChooseReader(*this, file.get(), path, &index); FAILED(hr)) return hr;
    if (const HRESULT hr = GetReaderClass(reader.Out(), index); FAILED(hr)) return hr;
    const auto rights = reader.As<IQvDrmInfo>();
    return rights ? guarded(PlugInPlace, [&] { return rights->IsProtected(path); }) : S_FALSE;
}

HRESULT FileIoManager::GetAttribute(LPCWSTR, DWORD, LPCWSTR, DWORD, void*, DWORD*) { return E_NOTIMPL; }
HRESULT FileIoManager::CheckRendererClass(REFGUID) { return E_NOTIMPL; }
