#include "kernel/runtime/zip.h"

#include <zlib.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <memory>
#include <new>
#include <string>
#include <vector>

#include "kernel/runtime/path.h"
#include "kernel/runtime/render_sink.h"
#include "platform/base/clock.h"
#include "platform/base/memory.h"
#include "platform/base/replacement_file.h"
#include "platform/base/text.h"

namespace {

constexpr DWORD LocalSignature = 0x04034B50;
constexpr DWORD SpannedSignature = 0x30304B50;
constexpr DWORD EntrySignature = 0x02014B50;
constexpr DWORD EndSignature = 0x06054B50;
constexpr DWORD EndRecordBytes = 22;
constexpr DWORD LongestTail = 65535 + EndRecordBytes;
constexpr DWORD SmallestArchive = EndRecordBytes + 1;
constexpr WORD FlagUtf8 = 0x0800;
constexpr WORD MethodStored = 0;
constexpr WORD MethodDeflated = 8;
constexpr DWORD BestCompression = 1032;  ///< deflate can't do better, so a larger promise is a lie
constexpr DWORD StreamBlock = 65536;

#pragma pack(push, 1)
struct LocalHeader {
    DWORD signature;
    WORD version, flags, method, time, date;
    DWORD crc, compressedSize, uncompressedSize;
    WORD nameLength, extraLength;
};
struct EntryHeader {
    DWORD signature;
    WORD versionMadeBy, versionNeeded, flags, method, time, date;
    DWORD crc, compressedSize, uncompressedSize;
    WORD nameLength, extraLength, commentLength, disk, internalAttributes;
    DWORD externalAttributes, localHeader;
};
struct EndRecord {
    DWORD signature;
    WORD disk, directoryDisk, entriesOnDisk, entries;
    DWORD directorySize, directoryOffset;
    WORD commentLength;
};
#pragma pack(pop)
static_assert(sizeof(LocalHeader) == 30 && sizeof(EntryHeader) == 46 && sizeof(EndRecord) == EndRecordBytes);

struct Source {
    virtual ~Source() = default;
    virtual bool Read(ULONGLONG position, void* buffer, DWORD bytes) = 0;  ///< all of them or none
    virtual ULONGLONG Size() const = 0;

    template <typename Record>
    bool Read(ULONGLONG position, Record* record) {
        return Read(position, record, sizeof *record);
    }
};

class FileSource final : public Source {
public:
    explicit FileSource(UniqueFile file) : file_(std::move(file)) {}
    bool Read(ULONGLONG position, void* buffer, DWORD bytes) override {
        DWORD read = 0;
        return SeekFile(file_.get(), static_cast<LONGLONG>(position), FILE_BEGIN) >= 0 &&
               ReadFile(file_.get(), buffer, bytes, &read, nullptr) && read == bytes;
    }
    ULONGLONG Size() const override {
        return static_cast<ULONGLONG>(std::max<LONGLONG>(GetFileSize64(file_.get()), 0));
    }

private:
    UniqueFile file_;
};

class MemorySource final : public Source {
public:
    MemorySource(const void* data, DWORD size) : data_(static_cast<const BYTE*>(data)), size_(size) {}
    bool Read(ULONGLONG position, void* buffer, DWORD bytes) override {
        if (position > size_ || bytes > size_ - position) return false;
        std::memcpy(buffer, data_ + position, bytes);
        return true;
    }
    ULONGLONG Size() const override { return size_; }

private:
    const BYTE* data_;
    DWORD size_;
};

using EntryBlock = UniqueGlobal<QVZIPENTRY>;

}  // namespace

struct tQVZIP {
    std::atomic<LONG> references{1};
    std::unique_ptr<Source> source;
    DWORD flags = 0;
    EndRecord end{};
    std::string comment;
};

struct tQVZIPENUM {
    HQVZIP archive;
    LONG index = -1;
    ULONGLONG next;
};

namespace {

HRESULT FindEndRecord(tQVZIP& archive) {
    Source& source = *archive.source;
    DWORD signature = 0;
    if (!source.Read(0, &signature) || (signature != LocalSignature && signature != SpannedSignature))
        return E_INVALIDARG;
    const ULONGLONG size = source.Size();
    if (size < SmallestArchive) return E_INVALIDARG;
    std::vector<BYTE> tail(std::min<ULONGLONG>(size, LongestTail));
    if (!source.Read(size - tail.size(), tail.data(), static_cast<DWORD>(tail.size()))) return E_INVALIDARG;

    // From the back, and not at the tail's very start: nothing would lie in front of it.
    for (std::size_t at = tail.size() - EndRecordBytes; at > 0; --at) {
        EndRecord end;
        std::memcpy(&end, &tail[at], sizeof end);
        if (end.signature != EndSignature) continue;
        if (end.directoryDisk != 0 || at + sizeof end + end.commentLength > tail.size()) return E_INVALIDARG;
        archive.end = end;
        archive.comment.assign(reinterpret_cast<const char*>(&tail[at + sizeof end]), end.commentLength);
        return S_OK;
    }
    return E_INVALIDARG;
}

HRESULT OpenArchive(std::unique_ptr<Source> source, DWORD flags, HQVZIP* out) {
    std::unique_ptr<tQVZIP> archive(new (std::nothrow) tQVZIP);
    if (!archive) return E_OUTOFMEMORY;
    archive->source = std::move(source);
    archive->flags = flags;
    if (const HRESULT hr = FindEndRecord(*archive); FAILED(hr)) return hr;
    *out = archive.release();
    return S_OK;
}

/// Names are read up to their first NUL, with '/' between folders. They are in the OEM code page unless flagged.
std::string EntryName(const std::string& bytes, WORD flags) {
    std::string name = flags & FlagUtf8 ? TextFromOutside(bytes.c_str()) : TextFromOem(bytes.c_str());
    std::replace(name.begin(), name.end(), '/', '\\');
    return name;
}

HRESULT ReadEntry(tQVZIPENUM& enumerator, EntryHeader* header, std::string* name) {
    if (enumerator.index + 1 >= enumerator.archive->end.entries) return E_INVALIDARG;
    Source& source = *enumerator.archive->source;
    if (!source.Read(enumerator.next, header) || header->signature != EntrySignature) return QV_E_READ;
    std::string bytes(header->nameLength, 0);
    if (!source.Read(enumerator.next + sizeof *header, bytes.data(), header->nameLength)) return QV_E_READ;
    *name = EntryName(bytes, header->flags);
    return S_OK;
}

void Advance(tQVZIPENUM& enumerator, const EntryHeader& header) {
    ++enumerator.index;
    enumerator.next += sizeof header + header.nameLength + header.extraLength + header.commentLength;
}

/// Calls `visit` for each entry until it answers true. The enumeration's end code when none did.
template <typename Visit>
HRESULT ForEachEntry(HQVZIP archive, Visit visit) {
    tQVZIPENUM enumerator{archive, -1, archive->end.directoryOffset};
    for (;;) {
        EntryHeader header;
        std::string name;
        if (const HRESULT hr = ReadEntry(enumerator, &header, &name); FAILED(hr)) return hr;
        if (visit(enumerator, header, name)) return S_OK;
        Advance(enumerator, header);
    }
}

const char* ShownName(const tQVZIP& archive, const char* name) {
    return archive.flags & QVZIP_NAMESONLY ? QvGetFileNamePtrA(name) : name;
}

HRESULT CopyName(const char* name, LPSTR out) {
    *out = 0;
    if (std::strlen(name) >= MAX_PATH) return QV_E_BUFFERSIZE;
    lstrcpy(out, name);
    return S_OK;
}

/// The first entry of that name.
HRESULT FindEntry(HQVZIP archive, LPCSTR name, QVZIPENTRY** entry) {
    HRESULT result = S_OK;
    const HRESULT hr = ForEachEntry(archive, [&](tQVZIPENUM& enumerator, const EntryHeader&, const std::string& found) {
        if (!EqualNoCase(ShownName(*archive, found.c_str()), name)) return false;
        result = QvZipEnum_Next(&enumerator, entry);
        return true;
    });
    return FAILED(hr) ? hr : result;
}

/// Where an entry's data begins. Its sizes must be possible before room is made for them.
HRESULT LocateData(Source& source, const QVZIPENTRY& entry, ULONGLONG* position) {
    LocalHeader header;
    if (!source.Read(entry.localHeader, &header) ||
        (header.signature != LocalSignature && header.signature != SpannedSignature))
        return QV_E_READ;
    *position = entry.localHeader + sizeof header + header.nameLength + header.extraLength;
    if (*position > source.Size() || entry.compressedSize > source.Size() - *position) return QV_E_READ;
    if (entry.method == MethodStored) return entry.uncompressedSize == entry.compressedSize ? S_OK : QV_E_FORMAT;
    if (entry.method != MethodDeflated) return QV_E_FORMAT;
    const ULONGLONG most = static_cast<ULONGLONG>(entry.compressedSize) * BestCompression;
    return entry.uncompressedSize <= most ? S_OK : QV_E_FORMAT;
}

class Inflater {
public:
    Inflater() { isReady_ = inflateInit2(&stream, -MAX_WBITS) == Z_OK; }
    ~Inflater() {
        if (isReady_) inflateEnd(&stream);
    }
    explicit operator bool() const { return isReady_; }
    z_stream stream{};

private:
    bool isReady_;
};

HRESULT InflateWhole(const BYTE* data, DWORD size, BYTE* out, DWORD outSize) {
    Inflater inflater;
    if (!inflater) return E_OUTOFMEMORY;
    inflater.stream.next_in = const_cast<BYTE*>(data);
    inflater.stream.avail_in = size;
    inflater.stream.next_out = out;
    inflater.stream.avail_out = outSize;
    return inflate(&inflater.stream, Z_FINISH) == Z_STREAM_END && inflater.stream.avail_out == 0 ? S_OK : QV_E_FORMAT;
}

bool CreateFolderOf(LPCSTR path) {
    const std::string folder(path, static_cast<std::size_t>(QvGetFileNamePtrA(path) - path));
    return folder.empty() || QvCreateDirectory(folder.c_str(), nullptr);
}

void DateFile(const QVZIPENTRY& entry, HANDLE file) {
    FILETIME local{}, utc{};
    if (DosDateTimeToFileTime(entry.date, entry.time, &local) && LocalFileTimeToFileTime(&local, &utc))
        SetFileTime(file, &utc, &utc, &utc);
}

HRESULT ExtractInOnePiece(HQVZIP archive, const QVZIPENTRY& entry, LPCSTR path) {
    void* data = nullptr;
    if (entry.uncompressedSize > 0) {
        if (const HRESULT hr = QvZipEnum_ExtractToMemory(archive, &entry, &data); FAILED(hr)) return hr;
    }
    const UniqueGlobal<> block(data);
    if (!CreateFolderOf(path)) return FileFailure(QV_E_WRITE);
    ReplacementFile file(path);
    if (!file) return FileFailure(E_INVALIDARG);
    if (!WriteFile(file.get(), data, entry.uncompressedSize, nullptr, nullptr)) return FileFailure(QV_E_WRITE);
    DateFile(entry, file.get());
    return file.Commit() ? S_OK : FileFailure(QV_E_WRITE);
}

HRESULT StreamEntry(Source& source, const QVZIPENTRY& entry, HANDLE file, IQvRenderSink* progress) {
    ULONGLONG position = 0;
    if (const HRESULT hr = LocateData(source, entry, &position); FAILED(hr)) return hr;
    if (entry.uncompressedSize == 0) return S_OK;
    Inflater inflater;
    std::vector<BYTE> input(StreamBlock), output(StreamBlock);
    if (!inflater) return E_OUTOFMEMORY;
    if (progress) progress->BeginPass(nullptr, entry.compressedSize);

    DWORD left = entry.compressedSize, written = 0;
    for (int state = Z_OK; state != Z_STREAM_END && (left > 0 || entry.method == MethodDeflated);) {
        const DWORD block = std::min(left, StreamBlock);
        if (block == 0 || !source.Read(position, input.data(), block)) return block == 0 ? QV_E_WRITE : QV_E_READ;
        if (progress) {
            if (progress->IsCancelled() == QV_E_CANCELLED) return QV_E_CANCELLED;
            if (const HRESULT hr = progress->Progress(entry.compressedSize - left); FAILED(hr)) return hr;
        }
        position += block;
        left -= block;
        if (entry.method == MethodStored) {
            if (!WriteFile(file, input.data(), block, nullptr, nullptr)) return FileFailure(QV_E_WRITE);
            continue;
        }
        inflater.stream.next_in = input.data();
        inflater.stream.avail_in = block;
        do {
            inflater.stream.next_out = output.data();
            inflater.stream.avail_out = StreamBlock;
            state = inflate(&inflater.stream, Z_NO_FLUSH);
            if (state != Z_OK && state != Z_STREAM_END && state != Z_BUF_ERROR) return QV_E_WRITE;
            const DWORD made = StreamBlock - inflater.stream.avail_out;
            if (made > entry.uncompressedSize - written) return QV_E_WRITE;
            if (!WriteFile(file, output.data(), made, nullptr, nullptr)) return FileFailure(QV_E_WRITE);
            written += made;
        } while (state != Z_STREAM_END && inflater.stream.avail_out == 0);
    }
    if (entry.method == MethodDeflated && written != entry.uncompressedSize) return QV_E_WRITE;
    if (progress) progress->Progress(entry.compressedSize);
    return S_OK;
}

/// A name from an archive stays below the folder that it is unpacked to.
bool IsSafeName(const std::string& name) {
    if (name.empty() || name.front() == '\\' || name.find(':') != std::string::npos) return false;
    for (std::size_t start = 0; start <= name.size();) {
        const std::size_t end = std::min(name.find('\\', start), name.size());
        if (name.compare(start, end - start, "..") == 0) return false;
        start = end + 1;
    }
    return true;
}

}  // namespace

HRESULT QvZip_Open(LPCSTR path, DWORD flags, HQVZIP* archive) {
    *archive = nullptr;
    UniqueFile file(
        CreateFile(path, GENERIC_READ, FILE_SHARE_READ, nullptr, OPEN_EXISTING, FILE_ATTRIBUTE_NORMAL, nullptr));
    return file ? OpenArchive(std::make_unique<FileSource>(std::move(file)), flags, archive) : E_INVALIDARG;
}

HRESULT QvZip_OpenResource(LPCSTR name, DWORD flags, HQVZIP* archive, HQVLANG lang) {
    *archive = nullptr;
    DWORD size = 0;
    const void* data = QvLoadResourceCustom(lang, name, "ZIP", &size);
    return data ? OpenArchive(std::make_unique<MemorySource>(data, size), flags, archive) : QV_E_NORESOURCE;
}

HRESULT QvZip_Close(HQVZIP archive) {
    if (!archive || archive->references <= 0) return E_INVALIDARG;
    if (--archive->references > 0) return S_FALSE;
    delete archive;
    return S_OK;
}

HRESULT QvZipEnum_Create(HQVZIP archive, HQVZIPENUM* enumerator) {
    if (!archive || !enumerator) return E_INVALIDARG;
    *enumerator = new (std::nothrow) tQVZIPENUM{archive, -1, archive->end.directoryOffset};
    if (!*enumerator) return E_OUTOFMEMORY;
    ++archive->references;
    return S_OK;
}

HRESULT QvZipEnum_Destroy(HQVZIPENUM enumerator) {
    if (!enumerator) return E_INVALIDARG;
    const HRESULT hr = QvZip_Close(enumerator->archive);
    delete enumerator;
    return hr;
}

HRESULT QvZipEnum_Next(HQVZIPENUM enumerator, QVZIPENTRY** out) {
    if (!enumerator || !out) return E_INVALIDARG;
    *out = nullptr;
    EntryHeader header;
    std::string name;
    if (const HRESULT hr = ReadEntry(*enumerator, &header, &name); FAILED(hr)) return hr;

    // One block holds the record, the name, the extra field and the comment, the texts terminated.
    const std::size_t bytes = sizeof(QVZIPENTRY) + name.size() + 1 + header.extraLength + header.commentLength + 1;
    EntryBlock entry(static_cast<QVZIPENTRY*>(GlobalAlloc(GPTR, bytes)));
    if (!entry) return E_OUTOFMEMORY;
    entry->versionNeeded = header.versionNeeded;
    entry->flags = header.flags;
    entry->method = header.method;
    entry->time = header.time;
    entry->date = header.date;
    entry->crc = header.crc;
    entry->compressedSize = header.compressedSize;
    entry->uncompressedSize = header.uncompressedSize;
    entry->nameLength = header.nameLength;
    entry->extraLength = header.extraLength;
    entry->commentLength = header.commentLength;
    entry->localHeader = header.localHeader;

    auto* text = reinterpret_cast<char*>(entry.get() + 1);
    lstrcpy(text, name.c_str());
    entry->name = const_cast<LPSTR>(ShownName(*enumerator->archive, text));
    auto* extra = reinterpret_cast<BYTE*>(text + name.size() + 1);
    const ULONGLONG position = enumerator->next + sizeof header + header.nameLength;
    const DWORD rest = static_cast<DWORD>(header.extraLength) + header.commentLength;
    if (!enumerator->archive->source->Read(position, extra, rest)) return QV_E_READ;
    entry->extra = header.extraLength ? extra : nullptr;
    entry->comment = reinterpret_cast<LPSTR>(extra + header.extraLength);

    Advance(*enumerator, header);
    *out = entry.release();
    return S_OK;
}

HRESULT QvZipEnum_NextSafe(DWORD, HQVZIPENUM enumerator, LPSTR out) {
    EntryHeader header;
    std::string name;
    *out = 0;
    if (const HRESULT hr = ReadEntry(*enumerator, &header, &name); FAILED(hr)) return hr;
    Advance(*enumerator, header);
    return CopyName(ShownName(*enumerator->archive, name.c_str()), out);
}

LONG QvZipEnum_GetFileCount(HQVZIP archive) { return archive->end.entries; }

HRESULT QvZipEnum_GetFileName(HQVZIP archive, LONG index, LPSTR out) {
    *out = 0;
    if (index < 0 || index >= archive->end.entries) return E_INVALIDARG;
    HRESULT result = S_OK;
    const HRESULT hr = ForEachEntry(archive, [&](const tQVZIPENUM& at, const EntryHeader&, const std::string& name) {
        if (at.index + 1 != index) return false;
        result = CopyName(ShownName(*archive, name.c_str()), out);
        return true;
    });
    return FAILED(hr) ? hr : result;
}

DWORD QvZipEnum_GetUncompressedSizeFromIndex(HQVZIP archive, LONG index) {
    DWORD size = 0;
    ForEachEntry(archive, [&](const tQVZIPENUM& at, const EntryHeader& header, const std::string&) {
        if (at.index + 1 != index) return false;
        size = header.uncompressedSize;
        return true;
    });
    return size;
}

DWORD QvZipEnum_GetUncompressedSizeFromName(HQVZIP archive, LPCSTR name) {
    DWORD size = 0;
    ForEachEntry(archive, [&](const tQVZIPENUM&, const EntryHeader& header, const std::string& found) {
        if (!EqualNoCase(ShownName(*archive, found.c_str()), name)) return false;
        size = header.uncompressedSize;
        return true;
    });
    return size;
}

DWORD QvZipEnum_GetTotalUncompressedSize(HQVZIP archive) {
    DWORD total = 0;
    ForEachEntry(archive, [&](const tQVZIPENUM&, const EntryHeader& header, const std::string&) {
        total += header.uncompressedSize;
        return false;
    });
    return total;
}

HRESULT QvZipEnum_ExtractToMemory(HQVZIP archive, const QVZIPENTRY* entry, void** data) {
    if (!archive || !entry || !data) return E_INVALIDARG;
    *data = nullptr;
    ULONGLONG position = 0;
    if (const HRESULT hr = LocateData(*archive->source, *entry, &position); FAILED(hr)) return hr;
    if (entry->uncompressedSize == 0) return E_OUTOFMEMORY;
    UniqueGlobal<BYTE> out(static_cast<BYTE*>(GlobalAlloc(GPTR, entry->uncompressedSize)));
    if (!out) return E_OUTOFMEMORY;
    if (entry->method == MethodStored) {
        if (!archive->source->Read(position, out.get(), entry->compressedSize)) return QV_E_READ;
    } else {
        const std::unique_ptr<BYTE[]> packed(new (std::nothrow) BYTE[entry->compressedSize]);
        if (!packed) return E_OUTOFMEMORY;
        if (!archive->source->Read(position, packed.get(), entry->compressedSize)) return QV_E_READ;
        const HRESULT hr = InflateWhole(packed.get(), entry->compressedSize, out.get(), entry->uncompressedSize);
        if (FAILED(hr)) return hr;
    }
    *data = out.release();
    return S_OK;
}

HRESULT QvZipEnum_Extract(HQVZIP archive, const QVZIPENTRY* entry, LPCSTR path, BOOL stream, IQvRenderSink* progress) {
    if (!archive || !entry || !path) return E_INVALIDARG;
    const std::string name = entry->name;
    if (entry->uncompressedSize == 0 && name.ends_with('\\')) {
        std::string folder = path;
        if (!folder.empty()) folder.pop_back();
        return QvCreateDirectory(folder.c_str(), nullptr) ? S_OK : E_FAIL;
    }
    if (!stream) return ExtractInOnePiece(archive, *entry, path);
    if (!CreateFolderOf(path)) return FileFailure(QV_E_CREATE);
    ReplacementFile file(path);
    if (!file) return FileFailure(QV_E_CREATE);
    if (const HRESULT hr = StreamEntry(*archive->source, *entry, file.get(), progress); FAILED(hr)) return hr;
    DateFile(*entry, file.get());
    return file.Commit() ? S_OK : FileFailure(QV_E_WRITE);
}

HRESULT QvZip_ExtractToMemory(HQVZIP archive, LPCSTR name, void** data) {
    QVZIPENTRY* entry = nullptr;
    if (const HRESULT hr = FindEntry(archive, name, &entry); FAILED(hr)) return hr;
    const EntryBlock block(entry);
    return QvZipEnum_ExtractToMemory(archive, entry, data);
}

HRESULT QvZip_ExtractFile(HQVZIP archive, LPCSTR name, LPCSTR path, BOOL stream, IQvRenderSink* progress) {
    if (!archive || !name || !path) return E_INVALIDARG;
    QVZIPENTRY* entry = nullptr;
    if (const HRESULT hr = FindEntry(archive, name, &entry); FAILED(hr)) return hr;
    const EntryBlock block(entry);
    return QvZipEnum_Extract(archive, entry, path, stream, progress);
}

HRESULT QvZip_ExtractAll(HQVZIP archive, LPCSTR folder) {
    if (!archive || !folder) return E_INVALIDARG;
    std::string base = folder;
    if (!base.ends_with('\\')) base += '\\';
    tQVZIPENUM enumerator{archive, -1, archive->end.directoryOffset};
    for (LONG left = archive->end.entries; left > 0; --left) {
        QVZIPENTRY* entry = nullptr;
        if (const HRESULT hr = QvZipEnum_Next(&enumerator, &entry); FAILED(hr)) return hr;
        const EntryBlock block(entry);
        if (!*entry->name) continue;  // a folder, where names come without their folders
        if (!IsSafeName(entry->name)) return QV_E_FILENAME;
        const std::string path = base + entry->name;
        if (const HRESULT hr = QvZipEnum_Extract(archive, entry, path.c_str(), FALSE, nullptr); FAILED(hr)) return hr;
    }
    return S_OK;
}
