#pragma once

#include <gtest/gtest.h>

#include <cstring>

#include "app/conversion/fx_chain.h"
#include "kernel/runtime/path.h"
#include "kernel/runtime/registry.h"

// The effects that the program brings along.

constexpr GUID OwnId(DWORD first, bool isParams) {
    if (isParams) return {first + 3, 0xC7A6, 0x4C79, {0x9C, 0xBA, 0x36, 0xFC, 0x56, 0x1A, 0x0D, 0xA5}};
    return {first, 0xC7A6, 0x4C79, {0x9C, 0xBA, 0x00, 0xAA, 0x00, 0x6B, 0xA2, 0xBA}};
}
inline constexpr DWORD DCOffset = 0x236EEBCC, Normalize = 0x236EEBDC, Resample = 0x236EEBEC, BitDepth = 0x236EEBFC,
                       ChannelConverter = 0x236EEB1C, AutoTrimCrop = 0x236EEB2C;

/// With settings as scripts hold them.
inline FxCopy OwnEffect(DWORD effect, const std::vector<LONG>& params) {
    const GUID id = OwnId(effect, true);
    const auto size = static_cast<DWORD>(20 + params.size() * sizeof(LONG));
    FxCopy copy{OwnId(effect, false), false, "", std::vector<BYTE>(size)};
    std::memcpy(copy.settings.data(), &size, 4);
    std::memcpy(&copy.settings[4], &id, 16);
    std::memcpy(&copy.settings[20], params.data(), params.size() * sizeof(LONG));
    return copy;
}

inline void RegisterOwnEffects(BOOL enable = TRUE) {
    char path[MAX_PATH];
    QvGetModulePath(nullptr, path, sizeof path);
    QvAddSlashToPathName(path, sizeof path);
    ASSERT_EQ(QvSelfRegister_Register((std::string(path) + "tarvexfx.so").c_str(), !enable), S_OK);
}
