#pragma once

#include <gtest/gtest.h>

#include <cstring>

#include "app/conversion/script/fx_chain.h"
#include "kernel/runtime/path.h"
#include "kernel/runtime/registry.h"
#include "plugins/effects/parameter_interfaces.h"

// The effects that the program brings along.

/// With settings as scripts hold them.
inline FxCopy OwnEffect(const CLSID& effect, const std::vector<LONG>& params) {
    const IID id = EffectParamsId(effect.Data1 + 3);
    const auto size = static_cast<DWORD>(20 + params.size() * sizeof(LONG));
    FxCopy copy{effect, false, "", std::vector<BYTE>(size)};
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
