#pragma once

#include "kernel/fileio/contract/read_instances.h"

// Windows Media files for programs that load this library alone.

constexpr DWORD QVWMF_SILENTAUDIO = 1;  ///< films without sound get silence

/// No COM object: an ordinary class with counted references, whose places in the table callers rely on.
class CFileIO {
public:
    virtual void Destroy(DWORD freesMemory) = 0;
    virtual LONG AddRef() = 0;
    virtual LONG Release() = 0;
    virtual HRESULT Open(LPCSTR path, DWORD flags) = 0;
    virtual HRESULT Close() = 0;
    virtual BOOL HasVideo() = 0;
    virtual BOOL HasAudio() = 0;
    virtual LONG IsSingleStream(BOOL ask) = 0;
    virtual HRESULT GetVideoFormat(const BITMAPINFO** format) = 0;
    virtual HRESULT LockFrame(LONGLONG frame, void** picture, LONGLONG* lockedFrame, DWORD_PTR) = 0;
    virtual LONGLONG GetFrameCount() = 0;
    virtual double GetFrameRate() = 0;
    virtual LONG GetVideoCodecText(LPSTR out, LONG size) = 0;
    virtual LONG Reserved14(DWORD_PTR, DWORD_PTR) = 0;
    virtual const WAVEFORMATEX* GetAudioFormat() = 0;
    virtual LONGLONG GetSampleCount() = 0;
    virtual LONG GetAudioCodecText(LPSTR out, LONG size) = 0;
    virtual HRESULT ReadAudio(LONGLONG position, DWORD frames, void* buffer, LONGLONG* from, DWORD* framesRead) = 0;
    virtual LONG Reserved19(DWORD_PTR, LPSTR out, DWORD_PTR) = 0;
    virtual HRESULT Reserved20(DWORD_PTR, DWORD_PTR) = 0;
    virtual HRESULT Reserved21(DWORD_PTR, DWORD_PTR) = 0;
    virtual LONG Reserved22() = 0;
    virtual HRESULT Reserved23(DWORD_PTR, DWORD_PTR) = 0;
    virtual HRESULT Reserved24(DWORD_PTR) = 0;
    virtual HRESULT Reserved25(DWORD_PTR, DWORD_PTR) = 0;
    virtual HRESULT Reserved26(DWORD_PTR, DWORD_PTR) = 0;
    virtual HRESULT Reserved27(DWORD_PTR, DWORD_PTR, DWORD_PTR) = 0;
    virtual LONG Reserved28() = 0;
    virtual LONGLONG Reserved29() = 0;

protected:
    ~CFileIO() = default;
};

extern "C" {
BOOL QvWMF_IsFile(LPCSTR path);
/// Without a path the reader isn't opened yet.
HRESULT QvWMF_GetReader(LPCSTR path, CFileIO** reader, DWORD flags);
}
