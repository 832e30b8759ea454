#include "kernel/fxchain/graph_persistence.h"

#include <algorithm>
#include <cstring>

#include "kernel/fxchain/streams.h"
#include "kernel/runtime/results.h"
#include "platform/base/file.h"
#include "platform/base/memory.h"
#include "platform/base/text.h"

namespace {

/// In memory and in files a block begins with the count of what follows.
constexpr DWORD LengthBytes = sizeof(DWORD);

/// The length of a block in memory; nothing when it can't be all of one.
DWORD LengthOfBlock(const void* block) {
    DWORD length = 0;
    const std::size_t held = GlobalSize(GlobalHandle(block));
    if (held != 0 && held < LengthBytes) return 0;
    std::memcpy(&length, block, LengthBytes);
    return held != 0 && length > held - LengthBytes ? 0 : length;
}

constexpr BYTE SharedNode[] = {0x00, 0xA0, 0xC9, 0x69, 0x72, 0x5B};
constexpr BYTE OwnNode[] = {0x00, 0xAA, 0x00, 0x6B, 0xA2, 0xBA};
constexpr BYTE OldNodes[][8] = {{0x98, 0x87, 0x00, 0x00, 0x00, 0x8F, 0xDE, 0xB6},
                                {0x98, 0x87, 0x00, 0x00, 0x00, 0x8F, 0xBE, 0x7A},
                                {0x98, 0x87, 0x00, 0xA0, 0xC9, 0x69, 0x72, 0x5B}};

}  // namespace

HRESULT QvGraph_SaveToStream(IQvAudioGraph* graph, IStream* stream) {
    if (!graph || !stream) return E_POINTER;
    CLSID clsid{};
    HRESULT hr = graph->GetClassID(&clsid);
    if (SUCCEEDED(hr)) hr = WriteClassStm(stream, clsid);
    return FAILED(hr) ? hr : graph->Save(stream, TRUE);
}

HRESULT QvGraph_CreateFromStream(IQvAudioGraph** out, IStream* stream, BOOL reportErrors) {
    if (!out || !stream) return E_POINTER;
    *out = nullptr;
    CLSID clsid{};
    ReadClassStm(stream, &clsid);
    ComPtr<IQvAudioGraph> graph;
    HRESULT hr = QvAudio_CreateGraphObject(graph.Out());
    if (FAILED(hr)) return hr;
    const BOOL before = graph->SetReportLoadErrors(reportErrors);
    hr = graph->Load(stream);
    graph->SetReportLoadErrors(before);
    if (SUCCEEDED(hr)) *out = graph.Detach();
    return hr;
}

HRESULT QvGraph_SaveToMem(IQvAudioGraph* graph, void** block, DWORD* size) {
    if (!block || !size) return E_POINTER;
    *block = nullptr;
    *size = 0;
    ComPtr<IStream> stream;
    DWORD length = 0;
    ULONGLONG end = 0;
    HRESULT hr = CreateStreamOnHGlobal(nullptr, TRUE, stream.Out());
    if (SUCCEEDED(hr)) hr = stream->Write(&length, LengthBytes, nullptr);
    if (SUCCEEDED(hr)) hr = QvGraph_SaveToStream(graph, stream.Get());
    if (SUCCEEDED(hr)) hr = stream->Seek(0, STREAM_SEEK_CUR, &end);
    if (FAILED(hr)) return hr;
    length = static_cast<DWORD>(end) - LengthBytes;
    UniqueGlobal<> copy(GlobalAlloc(GMEM_MOVEABLE, end));
    if (!copy) return E_OUTOFMEMORY;
    stream->Seek(0, STREAM_SEEK_SET, nullptr);
    hr = stream->Read(copy.get(), static_cast<ULONG>(end), nullptr);
    if (FAILED(hr)) return hr;
    std::memcpy(copy.get(), &length, LengthBytes);
    *size = static_cast<DWORD>(end);
    *block = copy.release();
    return S_OK;
}

HRESULT QvGraph_CreateFromMem(IQvAudioGraph** graph, const void* block, DWORD_PTR, BOOL reportErrors) {
    if (!graph || !block) return E_POINTER;
    *graph = nullptr;
    const DWORD length = LengthOfBlock(block);
    if (length == 0) return QV_E_FORMAT;
    auto* const chain = const_cast<BYTE*>(static_cast<const BYTE*>(block)) + LengthBytes;  // nobody writes there
    ComPtr<IStream> stream;
    const HRESULT hr = MakeBlockStream(chain, length, length, stream.Out());
    return FAILED(hr) ? hr : QvGraph_CreateFromStream(graph, stream.Get(), reportErrors);
}

HRESULT QvGraph_SaveToFile(IQvAudioGraph* graph, HANDLE file, DWORD* written) {
    if (written) *written = 0;
    void* block = nullptr;
    DWORD size = 0, count = 0;
    const HRESULT hr = QvGraph_SaveToMem(graph, &block, &size);
    if (FAILED(hr)) return hr;
    const UniqueGlobal<> owned(block);
    const bool isWritten = WriteFile(file, block, size, &count, nullptr) && count == size;
    if (written) *written = count;
    return isWritten ? S_OK : FileFailure(QV_E_WRITE);
}

HRESULT QvGraph_CreateFromFile(IQvAudioGraph** graph, HANDLE file) {
    if (!graph) return E_POINTER;
    *graph = nullptr;
    DWORD length = 0, read = 0;
    if (!ReadFile(file, &length, LengthBytes, &read, nullptr) || read != LengthBytes) return S_FALSE;
    const LONGLONG start = SeekFile(file, 0, FILE_CURRENT);
    if (start < 0 || length > GetFileSize64(file) - start) return QV_E_FORMAT;
    ComPtr<IQvWindowStream> chain;
    HRESULT hr = MakeWindowStream(file, chain.Out());
    if (FAILED(hr)) return hr;
    chain->SetWindow(TRUE, FALSE, static_cast<ULONGLONG>(start), length);
    chain->Seek(0, STREAM_SEEK_SET, nullptr);
    hr = QvGraph_CreateFromStream(graph, chain.Get(), FALSE);
    SeekFile(file, start + length, FILE_BEGIN);  // whatever was read of it
    return hr;
}

HRESULT QvGraph_GetNameFromMem(const void* block, DWORD_PTR reserved, LPSTR name, int size) {
    if (!block || !name || size <= 0) return E_INVALIDARG;
    *name = '\0';
    ComPtr<IQvAudioGraph> graph;
    WCHAR text[256] = u"";
    if (SUCCEEDED(QvGraph_CreateFromMem(graph.Out(), block, reserved, FALSE))) graph->GetName(text);
    lstrcpyn(name, FromWide(text).c_str(), size);
    return S_OK;
}

// No class of these is known under a second id.
HRESULT QvGraph_MapFxGUID_OriginalToCorradaVideo(GUID*) { return E_NOINTERFACE; }
HRESULT QvGraph_MapFxGUID_CorradaVideoToOriginal(GUID*) { return E_NOINTERFACE; }

void NormaliseEffectClass(GUID* clsid) {
    DWORD node = 0;
    std::memcpy(&node, clsid->Data4 + 4, sizeof node);
    const auto hasAll = [node](DWORD bits) { return (node & bits) == bits; };
    if (!hasAll(0x7ABE8F00) && !hasAll(0xB6DE8F00)) return;
    const bool isOld = clsid->Data2 == 0x0F56 && clsid->Data3 == 0x11D2 &&
                       std::any_of(std::begin(OldNodes), std::end(OldNodes), [&](const BYTE(&old)[8]) {
                           return std::memcmp(clsid->Data4, old, sizeof old) == 0;
                       });
    std::memcpy(clsid->Data4 + 2, isOld ? SharedNode : OwnNode, sizeof OwnNode);
}
