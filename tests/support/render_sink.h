#pragma once

#include "kernel/fileio/contract/render_instances.h"
#include "kernel/runtime/results.h"

/// Hears of a film's progress, and can cancel it.
struct RenderSink final : ComObject<IQvRenderSink> {
    HRESULT BeginPass(LPCWSTR, LONGLONG) override { return S_OK; }
    HRESULT SetStatusText(LPCWSTR) override { return S_OK; }
    HRESULT Begin(LONGLONG) override { return S_OK; }
    HRESULT Progress(LONGLONG position) override {
        last = position;
        return position >= stopAt ? QV_E_CANCELLED : S_OK;
    }
    HRESULT IsCancelled() override { return S_OK; }
    HRESULT ReservedSink(DWORD_PTR) override { return S_OK; }

    LONGLONG stopAt = INT64_MAX;
    LONGLONG last = 0;
};
