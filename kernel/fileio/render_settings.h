#pragma once

#include <memory>

#include "kernel/fileio/contract/host.h"

// The records of render settings: every one is made and freed here, whoever uses it.

HRESULT AllocRenderSettings(QVRENDER_SETTINGS** settings);
void FreeRenderSettings(QVRENDER_SETTINGS* settings);
HRESULT CopyRenderSettings(QVRENDER_SETTINGS* destination, const QVRENDER_SETTINGS* source);
HRESULT LoadRenderSettings(QVRENDER_SETTINGS* settings, IStream* stream, DWORD acceptedVersion);
HRESULT SaveRenderSettings(const QVRENDER_SETTINGS* settings, IStream* stream);

struct RenderSettingsDeleter {
    void operator()(QVRENDER_SETTINGS* settings) const { FreeRenderSettings(settings); }
};
using UniqueRenderSettings = std::unique_ptr<QVRENDER_SETTINGS, RenderSettingsDeleter>;
inline UniqueRenderSettings NewRenderSettings() {
    QVRENDER_SETTINGS* settings = nullptr;
    AllocRenderSettings(&settings);
    return UniqueRenderSettings(settings);
}

// Where texts lie in saved settings, so that they can be read without loading them.
constexpr std::size_t SavedVersionOffset = 4;
constexpr std::size_t SavedNameOffset = 8;
constexpr std::size_t SavedDescriptionOffset = 528;
