#pragma once

#include "kernel/runtime/lang.h"
#include "kernel/runtime/results.h"

// Reading zip archives from files and from resources of type "ZIP".

using HQVZIP = struct tQVZIP*;
using HQVZIPENUM = struct tQVZIPENUM*;
struct IQvRenderSink;

constexpr DWORD QVZIP_NAMESONLY = 1;  ///< entry names without their folders

struct QVZIPENTRY {
    WORD versionNeeded;
    WORD flags;
    WORD method;
    WORD time;
    WORD date;
    DWORD crc;
    DWORD compressedSize;
    DWORD uncompressedSize;
    WORD nameLength;
    WORD extraLength;
    WORD commentLength;
    DWORD localHeader;
    LPSTR name;
    BYTE* extra;
    LPSTR comment;
    DWORD reserved;
};

extern "C" {
HRESULT QvZip_Open(LPCSTR path, DWORD flags, HQVZIP* archive);
HRESULT QvZip_OpenResource(LPCSTR name, DWORD flags, HQVZIP* archive, HQVLANG lang);
HRESULT QvZip_Close(HQVZIP archive);
HRESULT QvZipEnum_Create(HQVZIP archive, HQVZIPENUM* enumerator);
HRESULT QvZipEnum_Destroy(HQVZIPENUM enumerator);
HRESULT QvZipEnum_Next(HQVZIPENUM enumerator, QVZIPENTRY** entry);
HRESULT QvZipEnum_NextSafe(DWORD reserved, HQVZIPENUM enumerator, LPSTR name);
LONG QvZipEnum_GetFileCount(HQVZIP archive);
HRESULT QvZipEnum_GetFileName(HQVZIP archive, LONG index, LPSTR name);
DWORD QvZipEnum_GetUncompressedSizeFromIndex(HQVZIP archive, LONG index);
DWORD QvZipEnum_GetUncompressedSizeFromName(HQVZIP archive, LPCSTR name);
DWORD QvZipEnum_GetTotalUncompressedSize(HQVZIP archive);
HRESULT QvZipEnum_ExtractToMemory(HQVZIP archive, const QVZIPENTRY* entry, void** data);
HRESULT QvZipEnum_Extract(HQVZIP archive, const QVZIPENTRY* entry, LPCSTR path, BOOL stream, IQvRenderSink* progress);
HRESULT QvZip_ExtractToMemory(HQVZIP archive, LPCSTR name, void** data);
HRESULT QvZip_ExtractFile(HQVZIP archive, LPCSTR name, LPCSTR path, BOOL stream, IQvRenderSink* progress);
HRESULT QvZip_ExtractAll(HQVZIP archive, LPCSTR folder);
}
