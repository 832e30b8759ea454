#pragma once

#include "platform/com/object.h"

// Hears of the progress of long work: writing a film, unpacking an archive.

/// A refused step means that the user has cancelled: the writer stops and answers 0x8004E00C.
struct IQvRenderSink : IUnknown {
    virtual HRESULT BeginPass(LPCWSTR text, LONGLONG total) = 0;
    virtual HRESULT SetStatusText(LPCWSTR text) = 0;
    virtual HRESULT Begin(LONGLONG total) = 0;
    virtual HRESULT Progress(LONGLONG position) = 0;
    virtual HRESULT IsCancelled() = 0;
    virtual HRESULT ReservedSink(DWORD_PTR) = 0;
};
