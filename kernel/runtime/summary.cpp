#include "kernel/runtime/summary.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "kernel/runtime/chunks.h"
#include "platform/base/memory.h"
#include "platform/base/text.h"
#include "platform/screen/gdi.h"

namespace {

constexpr DWORD IdInfo = FourCC("INFO");
constexpr DWORD IdDisplay = FourCC("DISP");
constexpr DWORD FormatBytes = 4;  ///< a display chunk begins with its clipboard format
constexpr DWORD ClipboardDib = 8;

LPSTR CopyText(LPCSTR text) {
    const std::size_t bytes = std::strlen(text) + 1;
    auto copy = static_cast<LPSTR>(GlobalAlloc(GPTR, bytes));
    if (copy) std::memcpy(copy, text, bytes);
    return copy;
}

HRESULT ReadItem(HANDLE file, QVSUMMARYITEM* item) {
    DWORD size = 0;
    if (const HRESULT hr = riff_ReadChunkHeader(file, &item->id, &size); FAILED(hr)) return hr;
    if (!IsInFile(file, size)) return QV_E_READ;
    std::string text(size, 0);
    if (const HRESULT hr = riff_ReadData(file, text.data(), size); FAILED(hr)) return hr;
    item->text = CopyText(text.c_str());
    return item->text ? S_OK : E_OUTOFMEMORY;
}

HRESULT ReadDisplayChunk(HANDLE file, QVDISPLIST* list, DWORD size) {
    DWORD format = 0;
    if (size < FormatBytes || !IsInFile(file, size)) return QV_E_READ;
    if (const HRESULT hr = ReadWhole(file, &format, FormatBytes); FAILED(hr)) return hr;
    const DWORD dataSize = size - FormatBytes;
    QVDISPITEM* item = displist_GetItem(list, format);
    if (!item) {
        SkipChunkData(file, dataSize);
        return S_OK;
    }
    if (item->data) GlobalFree(item->data);
    QVRIFFDATA data{dataSize, nullptr};
    const HRESULT hr = riff_ReadDataAlloc(file, &data);
    item->size = dataSize;
    item->data = data.data;
    return hr;
}

}  // namespace

HRESULT QvSummary_Load(HANDLE file, QVSUMMARY* summary, const LONGLONG* bodySize) {
    *summary = {};
    LONGLONG left = *bodySize;
    LONG count = 0;
    if (const HRESULT hr = riff_GetNumListEntries(file, &count, &left); FAILED(hr) || count == 0) return hr;
    summary->count = count;
    summary->items =
        static_cast<QVSUMMARYITEM*>(GlobalAlloc(GPTR, static_cast<std::size_t>(count) * sizeof(QVSUMMARYITEM)));
    HRESULT hr = summary->items ? S_OK : E_OUTOFMEMORY;
    for (LONG i = 0; i < count && SUCCEEDED(hr); ++i) hr = ReadItem(file, &summary->items[i]);
    if (FAILED(hr)) {
        QvSummary_Free(summary);
        summary->count = 0;
    }
    return hr;
}

HRESULT QvSummary_Save(HANDLE file, const QVSUMMARY* summary, DWORD* written) {
    if (written) *written = 0;
    if (summary->count == 0) return S_OK;
    LONGLONG start = 0;
    riff_SaveLocation(file, &start);
    DWORD body = sizeof IdInfo;
    HRESULT hr = riff_WriteListHeader(file, IdInfo, 0);
    for (LONG i = 0; i < summary->count && SUCCEEDED(hr); ++i) {
        const QVSUMMARYITEM& item = summary->items[i];
        if (!item.text) continue;
        DWORD chunk = 0;
        hr = riff_WriteChunk(file, item.id, item.text, static_cast<DWORD>(std::strlen(item.text)) + 1, &chunk);
        body += chunk;
    }
    if (FAILED(hr)) return hr;
    LONGLONG end = 0;
    riff_SaveLocation(file, &end);
    riff_RestoreLocation(file, start + static_cast<LONGLONG>(sizeof(DWORD)));
    hr = WriteWhole(file, &body, sizeof body);
    riff_RestoreLocation(file, end);
    if (written && SUCCEEDED(hr)) *written = body + ChunkHeaderBytes;
    return hr;
}

HRESULT QvSummary_GetStringFromFile(HANDLE file, DWORD id, LPSTR out, LONG size, LONGLONG* remaining) {
    LONGLONG start = 0;
    riff_SaveLocation(file, &start);
    DWORD listSize = 0, textSize = 0;
    HRESULT hr = riff_FindListChunk(file, IdInfo, &listSize, remaining);
    LONGLONG left = listSize;
    if (SUCCEEDED(hr)) hr = riff_FindChunkHeader(file, id, &textSize, &left);
    if (SUCCEEDED(hr) && !IsInFile(file, textSize)) hr = QV_E_READ;
    if (SUCCEEDED(hr)) {
        std::string text(textSize, 0);
        hr = riff_ReadData(file, text.data(), textSize);
        if (SUCCEEDED(hr)) lstrcpyn(out, text.c_str(), size);
    }
    riff_RestoreLocation(file, start);
    return hr;
}

HRESULT QvSummary_Free(QVSUMMARY* summary) {
    if (!summary->items) return S_OK;
    for (LONG i = 0; i < summary->count; ++i)
        if (summary->items[i].text) GlobalFree(summary->items[i].text);
    GlobalFree(summary->items);
    *summary = {};
    return S_OK;
}

LONG QvSummary_GetItemIndex(const QVSUMMARY* summary, DWORD id) {
    for (LONG i = 0; i < summary->count; ++i)
        if (summary->items[i].id == id) return i;
    return QV_E_NOTFOUND;
}

LPCSTR QvSummary_GetItemText(const QVSUMMARY* summary, DWORD id) {
    const LONG index = QvSummary_GetItemIndex(summary, id);
    return index < 0 ? nullptr : summary->items[index].text;
}

HRESULT QvSummary_SetItem(QVSUMMARY* summary, DWORD id, LPCSTR text) {
    LPSTR copy = text ? CopyText(text) : nullptr;
    if (text && !copy) return E_OUTOFMEMORY;
    if (const LONG index = QvSummary_GetItemIndex(summary, id); index >= 0) {
        QVSUMMARYITEM& item = summary->items[index];
        if (item.text) GlobalFree(item.text);
        item.text = copy;
        return S_OK;
    }
    const std::size_t bytes = (static_cast<std::size_t>(summary->count) + 1) * sizeof(QVSUMMARYITEM);
    void* grown = summary->items ? GlobalReAlloc(summary->items, bytes, GHND) : GlobalAlloc(GPTR, bytes);
    if (!grown) {
        if (copy) GlobalFree(copy);
        return E_OUTOFMEMORY;
    }
    summary->items = static_cast<QVSUMMARYITEM*>(grown);
    summary->items[summary->count++] = {id, copy};
    return S_OK;
}

HRESULT QvSummary_Copy(QVSUMMARY* destination, const QVSUMMARY* source) {
    *destination = {};
    if (source->count == 0) return S_OK;
    destination->items =
        static_cast<QVSUMMARYITEM*>(GlobalAlloc(GPTR, static_cast<std::size_t>(source->count) * sizeof(QVSUMMARYITEM)));
    if (!destination->items) return E_OUTOFMEMORY;
    destination->count = source->count;
    for (LONG i = 0; i < source->count; ++i) {
        const QVSUMMARYITEM& item = source->items[i];
        destination->items[i] = {item.id, item.text ? CopyText(item.text) : nullptr};
        if (item.text && !destination->items[i].text) {
            QvSummary_Free(destination);
            return E_OUTOFMEMORY;
        }
    }
    return S_OK;
}

BOOL QvSummary_Compare(const QVSUMMARY* a, const QVSUMMARY* b) {
    if (!a || !b || a->count != b->count) return FALSE;
    for (LONG i = 0; i < a->count; ++i) {
        LPCSTR left = a->items[i].text;
        LPCSTR right = b->items[i].text;
        if (!left != !right || (left && std::strcmp(left, right) != 0)) return FALSE;
    }
    return TRUE;
}

HRESULT displist_Load(HANDLE file, QVDISPLIST* list, LONGLONG* remaining) {
    if (list->count == 0) return S_OK;
    LONGLONG start = 0;
    riff_SaveLocation(file, &start);
    HRESULT hr = S_OK;
    while (*remaining >= ChunkHeaderBytes && SUCCEEDED(hr)) {
        DWORD id = 0, size = 0;
        hr = riff_ReadChunkHeader(file, &id, &size);
        if (FAILED(hr)) break;
        *remaining -= ChunkHeaderBytes + static_cast<LONGLONG>(PaddedSize(size));
        if (id == IdDisplay)
            hr = ReadDisplayChunk(file, list, size);
        else
            SkipChunkData(file, size);
    }
    if (FAILED(hr)) displist_Free(list);
    riff_RestoreLocation(file, start);
    return hr;
}

HRESULT displist_Save(HANDLE file, const QVDISPLIST* list, DWORD* written) {
    DWORD total = 0;
    HRESULT hr = S_OK;
    for (LONG i = 0; i < list->count && SUCCEEDED(hr); ++i) {
        const QVDISPITEM& item = list->items[i];
        if (!item.data || item.size == 0) continue;
        const DWORD header[] = {IdDisplay, item.size + FormatBytes, item.format};
        hr = WriteWhole(file, header, sizeof header);
        if (SUCCEEDED(hr)) hr = WriteWhole(file, item.data, item.size);
        if (SUCCEEDED(hr) && item.size & 1) hr = WriteWhole(file, "", 1);
        total += static_cast<DWORD>(PaddedSize(item.size) + sizeof header);
    }
    if (written) *written = SUCCEEDED(hr) ? total : 0;
    return hr;
}

QVDISPITEM* displist_GetItem(const QVDISPLIST* list, DWORD format) {
    if (!list) return nullptr;
    QVDISPITEM* end = list->items + list->count;
    QVDISPITEM* found =
        std::find_if(list->items, end, [format](const QVDISPITEM& item) { return item.format == format; });
    return found == end ? nullptr : found;
}

HRESULT displist_Free(QVDISPLIST* list) {
    for (LONG i = 0; i < list->count; ++i) {
        if (list->items[i].data) GlobalFree(list->items[i].data);
        list->items[i].data = nullptr;
    }
    return S_OK;
}

HBITMAP displist_CreateBitmapFromFile(LPCSTR path) {
    const UniqueFile file(CreateFile(path, GENERIC_READ, 0, nullptr, OPEN_EXISTING, FILE_ATTRIBUTE_NORMAL, nullptr));
    DWORD size = 0;
    if (!file || FAILED(riff_ReadFileID(file.get(), &size, nullptr))) return nullptr;
    QVDISPITEM item{ClipboardDib, 0, nullptr};
    QVDISPLIST list{1, &item};
    LONGLONG remaining = size;
    displist_Load(file.get(), &list, &remaining);
    const HBITMAP bitmap = item.data ? BitmapFromPackedDib(item.data, item.size) : nullptr;
    displist_Free(&list);
    return bitmap;
}
