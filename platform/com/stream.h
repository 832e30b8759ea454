#pragma once

#include "platform/com/object.h"

constexpr HRESULT STG_E_INVALIDFUNCTION = MakeHresult(0x80030001);
constexpr HRESULT STG_E_ACCESSDENIED = MakeHresult(0x80030005);
constexpr HRESULT STG_E_INSUFFICIENTMEMORY = MakeHresult(0x80030008);
constexpr HRESULT STG_E_INVALIDPOINTER = MakeHresult(0x80030009);
constexpr HRESULT STG_E_WRITEFAULT = MakeHresult(0x8003001D);
constexpr HRESULT STG_E_READFAULT = MakeHresult(0x8003001E);
constexpr HRESULT STG_E_MEDIUMFULL = MakeHresult(0x80030070);

constexpr DWORD STREAM_SEEK_SET = 0;
constexpr DWORD STREAM_SEEK_CUR = 1;
constexpr DWORD STREAM_SEEK_END = 2;

constexpr DWORD STGTY_STREAM = 2;

struct STATSTG {
    LPWSTR pwcsName;
    DWORD type;
    ULONGLONG cbSize;
    FILETIME mtime, ctime, atime;
    DWORD grfMode;
    DWORD grfLocksSupported;
    CLSID clsid;
    DWORD grfStateBits;
    DWORD reserved;
};

struct ISequentialStream : IUnknown {
    virtual HRESULT Read(void* data, ULONG bytes, ULONG* read) = 0;
    virtual HRESULT Write(const void* data, ULONG bytes, ULONG* written) = 0;
};

struct IStream : ISequentialStream {
    virtual HRESULT Seek(LONGLONG distance, DWORD origin, ULONGLONG* position) = 0;
    virtual HRESULT SetSize(ULONGLONG size) = 0;
    virtual HRESULT CopyTo(IStream* target, ULONGLONG bytes, ULONGLONG* read, ULONGLONG* written) = 0;
    virtual HRESULT Commit(DWORD flags) = 0;
    virtual HRESULT Revert() = 0;
    virtual HRESULT LockRegion(ULONGLONG offset, ULONGLONG bytes, DWORD type) = 0;
    virtual HRESULT UnlockRegion(ULONGLONG offset, ULONGLONG bytes, DWORD type) = 0;
    virtual HRESULT Stat(STATSTG* status, DWORD flags) = 0;
    virtual HRESULT Clone(IStream** stream) = 0;
};

struct IPersist : IUnknown {
    virtual HRESULT GetClassID(CLSID* clsid) = 0;
};

struct IPersistStream : IPersist {
    virtual HRESULT IsDirty() = 0;
    virtual HRESULT Load(IStream* stream) = 0;
    virtual HRESULT Save(IStream* stream, BOOL clearDirty) = 0;
    virtual HRESULT GetSizeMax(ULONGLONG* size) = 0;
};

/// The same with an empty beginning: no stream has to be loaded.
struct IPersistStreamInit : IPersist {
    virtual HRESULT IsDirty() = 0;
    virtual HRESULT Load(IStream* stream) = 0;
    virtual HRESULT Save(IStream* stream, BOOL clearDirty) = 0;
    virtual HRESULT GetSizeMax(ULONGLONG* size) = 0;
    virtual HRESULT InitNew() = 0;
};

constexpr IID IID_ISequentialStream{0x0C733A30, 0x2A1C, 0x11CE, {0xAD, 0xE5, 0x00, 0xAA, 0x00, 0x44, 0x77, 0x3D}};
constexpr IID IID_IStream{0x0000000C, 0x0000, 0x0000, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};
constexpr IID IID_IPersist{0x0000010C, 0x0000, 0x0000, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};
constexpr IID IID_IPersistStream{0x00000109, 0x0000, 0x0000, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};
constexpr IID IID_IPersistStreamInit{0x7FD52380, 0x4E07, 0x101B, {0xAE, 0x2D, 0x08, 0x00, 0x2B, 0x2E, 0xC7, 0x13}};
template <>
inline constexpr IID InterfaceId<ISequentialStream> = IID_ISequentialStream;
template <>
inline constexpr IID InterfaceId<IStream> = IID_IStream;
template <>
inline constexpr IID InterfaceId<IPersist> = IID_IPersist;
template <>
inline constexpr IID InterfaceId<IPersistStream> = IID_IPersistStream;
template <>
inline constexpr IID InterfaceId<IPersistStreamInit> = IID_IPersistStreamInit;

/// What a stream answers that is only read, or only written, in order. Classes override what they can do.
template <typename Interface>
class BasicStream : public ComObject<Interface> {
public:
    HRESULT Read(void*, ULONG, ULONG*) override { return E_NOTIMPL; }
    HRESULT Write(const void*, ULONG, ULONG*) override { return E_NOTIMPL; }
    HRESULT Seek(LONGLONG, DWORD, ULONGLONG*) override { return E_NOTIMPL; }
    HRESULT SetSize(ULONGLONG) override { return E_NOTIMPL; }
    HRESULT CopyTo(IStream*, ULONGLONG, ULONGLONG*, ULONGLONG*) override { return E_NOTIMPL; }
    HRESULT Commit(DWORD) override { return E_NOTIMPL; }
    HRESULT Revert() override { return E_NOTIMPL; }
    HRESULT LockRegion(ULONGLONG, ULONGLONG, DWORD) override { return E_NOTIMPL; }
    HRESULT UnlockRegion(ULONGLONG, ULONGLONG, DWORD) override { return E_NOTIMPL; }
    HRESULT Stat(STATSTG*, DWORD) override { return E_NOTIMPL; }
    HRESULT Clone(IStream**) override { return E_NOTIMPL; }
};
using StreamBase = BasicStream<IStream>;

/// A new stream in memory of its own, which goes with it: callers pass NULL and TRUE. A short read answers S_FALSE
/// with the true count; what a write leaves out behind the old end is zero.
HRESULT CreateStreamOnHGlobal(HGLOBAL block, BOOL freeOnRelease, IStream** stream);
/// The stream's own block, exactly as long as the stream. Ask again after a write.
HRESULT GetHGlobalFromStream(IStream* stream, HGLOBAL* block);
HRESULT WriteClassStm(IStream* stream, REFCLSID clsid);
HRESULT ReadClassStm(IStream* stream, CLSID* clsid);
