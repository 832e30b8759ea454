#pragma once

#include <gtest/gtest.h>

#include <string>

#include "platform/base/module.h"
#include "platform/base/registry.h"
#include "platform/installer/installer.h"

// Products whose installers call the actions of tarvexmsi, as an installer does: by name, with a session.

struct TestProduct {
    LPCSTR code, appId, bit;
};
inline constexpr TestProduct TarvexProduct{"{TARVEX}", "108", "33554432"}, OtherProduct{"{OTHER}", "105", "1"};
constexpr DWORD TarvexBit = 0x2000000, OtherBit = 1;

class Package : public InstallerSession {
public:
    explicit Package(const TestProduct& product) : product_(product) {
        Set("ProductCode", product.code);
        Set("QvAppRefCountBit", product.bit);
        Set("QvRefcountBitmap", product.bit);
    }
    void Set(const std::string& name, const std::string& value) const {
        EXPECT_EQ(MsiSetPropertyA(Handle(), name.c_str(), value.c_str()), ERROR_SUCCESS);
    }
    std::string Get(LPCSTR name) const {
        char value[MAX_PATH];
        DWORD size = sizeof value;
        return MsiGetPropertyA(Handle(), name, value, &size) == ERROR_SUCCESS ? value : "?";
    }
    void SetItem(const std::string& item, const std::string& what, const std::string& value) const {
        Set("Qv_" + item + '_' + what, value);
    }
    void AddFeature(const std::string& feature) const { SetItem(feature, "appID", product_.appId); }

    static UINT Call(const std::string& action, MSIHANDLE session) {
        static const HMODULE module = LoadLibrary("tarvexmsi.so");
        const auto call = reinterpret_cast<UINT (*)(MSIHANDLE)>(GetProcAddress(module, ("QvMsiLib_" + action).c_str()));
        if (call) return call(session);
        ADD_FAILURE() << action;
        return ~0u;
    }
    UINT Call(const std::string& action) const { return Call(action, Handle()); }

private:
    TestProduct product_;
};

/// Everything below a key as one text.
inline std::string Contents(HKEY root, const std::string& path) {
    HKEY key = nullptr;
    if (RegOpenKey(root, path.c_str(), &key) != ERROR_SUCCESS) return "";
    std::string text = path + '\n';
    char name[1000];
    std::string data(100000, '\0');
    for (DWORD index = 0;; ++index) {
        DWORD nameSize = sizeof name, type = 0, size = static_cast<DWORD>(data.size());
        if (RegEnumValue(key, index, name, &nameSize, nullptr, &type, reinterpret_cast<BYTE*>(data.data()), &size) !=
            ERROR_SUCCESS)
            break;
        text += std::string(name) + ':' + std::to_string(type) + '=' + data.substr(0, size) + '\n';
    }
    for (DWORD index = 0; RegEnumKey(key, index, name, sizeof name) == ERROR_SUCCESS; ++index)
        text += Contents(root, path + '\\' + name);
    RegCloseKey(key);
    return text;
}

inline void Store(HKEY root, const std::string& path, LPCSTR name, const std::string& data, DWORD type = REG_SZ) {
    HKEY key = nullptr;
    ASSERT_EQ(RegCreateKey(root, path.c_str(), &key), ERROR_SUCCESS);
    const DWORD end = type == REG_SZ ? 1 : 0;
    EXPECT_EQ(RegSetValueEx(key, name, 0, type, reinterpret_cast<const BYTE*>(data.c_str()),
                            static_cast<DWORD>(data.size()) + end),
              ERROR_SUCCESS);
    RegCloseKey(key);
}

/// Empty when there is none.
inline std::string Stored(HKEY root, const std::string& path, LPCSTR name) {
    HKEY key = nullptr;
    if (RegOpenKey(root, path.c_str(), &key) != ERROR_SUCCESS) return "";
    char data[1000] = "";
    DWORD size = sizeof data;
    const LONG error = RegQueryValueEx(key, name, nullptr, nullptr, reinterpret_cast<BYTE*>(data), &size);
    RegCloseKey(key);
    return error == ERROR_SUCCESS ? std::string(data, size) : "";
}
inline DWORD StoredNumber(HKEY root, const std::string& path, const std::string& name) {
    DWORD number = 0;
    Stored(root, path, name.c_str()).copy(reinterpret_cast<char*>(&number), sizeof number);
    return number;
}
