#pragma once

#include <string>
#include <vector>

#include "platform/base/types.h"

// Settings in a tree of keys, kept in one database for each user. Several processes may use it at once.

inline const HKEY HKEY_CLASSES_ROOT = reinterpret_cast<HKEY>(UINT_PTR{0x80000000});
inline const HKEY HKEY_CURRENT_USER = reinterpret_cast<HKEY>(UINT_PTR{0x80000001});
inline const HKEY HKEY_LOCAL_MACHINE = reinterpret_cast<HKEY>(UINT_PTR{0x80000002});
inline const HKEY HKEY_USERS = reinterpret_cast<HKEY>(UINT_PTR{0x80000003});

constexpr DWORD REG_NONE = 0;
constexpr DWORD REG_SZ = 1;
constexpr DWORD REG_EXPAND_SZ = 2;
constexpr DWORD REG_BINARY = 3;
constexpr DWORD REG_DWORD = 4;
constexpr DWORD REG_MULTI_SZ = 7;

constexpr DWORD KEY_READ = 0x20019;
constexpr DWORD KEY_WRITE = 0x20006;
constexpr DWORD KEY_ALL_ACCESS = 0xF003F;
constexpr DWORD REG_CREATED_NEW_KEY = 1;
constexpr DWORD REG_OPENED_EXISTING_KEY = 2;

struct SECURITY_ATTRIBUTES;

/// False where the user's folders can't be written, and everything is kept among the temporary files instead.
bool RegIsKept();

// All answer an error code, 0 for success.
LONG RegCreateKey(HKEY key, LPCSTR subKey, HKEY* result);
LONG RegCreateKeyEx(HKEY key, LPCSTR subKey, DWORD reserved, LPSTR className, DWORD options, DWORD access,
                    SECURITY_ATTRIBUTES* security, HKEY* result, DWORD* disposition);
LONG RegOpenKey(HKEY key, LPCSTR subKey, HKEY* result);
LONG RegOpenKeyEx(HKEY key, LPCSTR subKey, DWORD options, DWORD access, HKEY* result);
LONG RegCloseKey(HKEY key);
LONG RegFlushKey(HKEY key);                  ///< returns when the data is on the disk
LONG RegDeleteKey(HKEY key, LPCSTR subKey);  ///< refuses a key that has sub-keys

/// Data comes back byte for byte. The default value has an empty name.
LONG RegQueryValueEx(HKEY key, LPCSTR name, DWORD* reserved, DWORD* type, BYTE* data, DWORD* size);
LONG RegSetValueEx(HKEY key, LPCSTR name, DWORD reserved, DWORD type, const BYTE* data, DWORD size);
LONG RegDeleteValue(HKEY key, LPCSTR name);
struct RegistryValue {
    HKEY key = nullptr;
    std::string name;
    DWORD type = REG_NONE;
    std::string data;
    bool isDeleted = false;  ///< whether it is there or not
};
/// Values that belong together, in one step: all of them are stored, or none.
LONG RegSetValues(const std::vector<RegistryValue>& values);
/// The default value of a sub-key as text; always terminated.
LONG RegQueryValue(HKEY key, LPCSTR subKey, LPSTR data, LONG* size);
LONG RegSetValue(HKEY key, LPCSTR subKey, DWORD type, LPCSTR data, DWORD size);

/// Values in the order of their creation.
LONG RegEnumValue(HKEY key, DWORD index, LPSTR name, DWORD* nameSize, DWORD* reserved, DWORD* type, BYTE* data,
                  DWORD* size);
/// Sub-keys sorted by name without case.
LONG RegEnumKey(HKEY key, DWORD index, LPSTR name, DWORD nameSize);
LONG RegEnumKeyEx(HKEY key, DWORD index, LPSTR name, DWORD* nameSize, DWORD* reserved, LPSTR className,
                  DWORD* classSize, FILETIME* lastWrite);
LONG RegQueryInfoKey(HKEY key, LPSTR className, DWORD* classSize, DWORD* reserved, DWORD* subKeys, DWORD* longestSubKey,
                     DWORD* longestClass, DWORD* values, DWORD* longestValueName, DWORD* longestValue,
                     DWORD* securityDescriptor, FILETIME* lastWrite);

// INI files. Names ignore case, and quotes around a value go.
DWORD GetProfileString(LPCSTR section, LPCSTR key, LPCSTR fallback, LPSTR out, DWORD size);
UINT GetProfileInt(LPCSTR section, LPCSTR key, int fallback);
DWORD GetPrivateProfileString(LPCSTR section, LPCSTR key, LPCSTR fallback, LPSTR out, DWORD size, LPCSTR path);
UINT GetPrivateProfileInt(LPCSTR section, LPCSTR key, int fallback, LPCSTR path);
