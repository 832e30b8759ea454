#pragma once

#include <string>
#include <vector>

#include "installer/tarvexmsi/catalogue.h"
#include "kernel/runtime/registry.h"
#include "platform/installer/installer.h"

// What the actions of an installation share: lists of features, programs that are started, files and keys that go.

constexpr UINT FAILED_OPERATION = 0x80004005;

enum ListOperation {
    AddReferences = 8,
    RemoveReferences = 9,
    AddPlugIn = 10,
    AddOwnPlugIn = 11,
    RemovePlugIn = 12,
    RemoveOwnPlugIn = 13,
    FindPlugIn = 14,
    AddToPool = 15,
    RemoveFromPool = 16,
    SaveExtension = 18,
    RestoreExtension = 19,
};

/// Runs an operation for each item of a ","-separated list. With `stopAtFailure` the first failure ends the list and is
/// the result, else there is none.
UINT QvMsiLib_RunListOperation(MSIHANDLE session, const std::string& list, int operation, bool stopAtFailure);

// The operations, each in the file of its matter.
UINT AddReferenceBits(const ProductInfo& product, MSIHANDLE session, const std::string& feature);
UINT RemoveReferenceBits(const ProductInfo& product, MSIHANDLE session, const std::string& feature);
UINT AddProductToPool(const ProductInfo& product, MSIHANDLE session, const std::string& item);
UINT RemoveProductFromPool(const ProductInfo& product, MSIHANDLE session, const std::string& item);
UINT SaveExtensionDefault(const ProductInfo& product, MSIHANDLE session, const std::string& extension);
UINT RestoreExtensionDefault(const ProductInfo& product, MSIHANDLE session, const std::string& extension);
UINT AddPlugInFeature(const ProductInfo& product, MSIHANDLE session, const std::string& feature);
UINT RemovePlugInFeature(const ProductInfo& product, MSIHANDLE session, const std::string& feature);
UINT RemoveOwnPlugInFeature(const ProductInfo& product, MSIHANDLE session, const std::string& feature);
UINT PointAtInstalledPlugIn(const ProductInfo& product, MSIHANDLE session, const std::string& feature);

enum class FeatureAction { None = -1, Install = 0, Reinstall = 2, Remove = 3 };
FeatureAction QvMsiLib_GetFeatureAction(MSIHANDLE session, const std::string& feature);
inline bool IsInstalled(FeatureAction action) {
    return action == FeatureAction::Install || action == FeatureAction::Reinstall;
}

/// The exit code, or FAILED_OPERATION when the program can't be started.
DWORD QvMsiLib_RunAndWait(const std::string& commandLine);
constexpr DWORD RestartNeeded = 3010;  ///< an exit code that means success, too
bool QvMsiLib_RegisterServer(const std::string& file);
bool QvMsiLib_MsiexecUnregister(const std::string& path);
/// A program of the system directory, in quotes.
std::string SystemProgram(const std::string& name);
/// The file that a class is served by; empty when nobody knows it.
std::string ServerPath(const std::string& clsid);

// Everything that goes for good goes through these.

/// Whether there is no such key any more. Never deletes `key` itself, whatever the name is.
bool QvMsiLib_DeleteKeyTree(HKEY key, const std::string& subKey);
/// Whether there is no such file any more. Takes full paths only.
bool DeleteFileOf(const std::string& path);

bool HasContent(HKEY key, const std::string& subKey);
std::vector<RegistryValue> ValuesOf(HKEY key);
std::vector<std::string> SubKeysOf(HKEY key);
/// Nothing when there is no such number.
bool LoadNumber(HKEY key, const std::string& name, DWORD* number);
bool SaveNumber(HKEY key, const std::string& name, DWORD number);

/// Up to and with the last ":" or "\".
std::string FolderOf(const std::string& path);
bool Exists(const std::string& path);
void ShowBox(LPCSTR text, LPCSTR caption);
