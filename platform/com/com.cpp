/*
 * Finds the factory for a class id and makes objects with it. A request goes to the list of
 * registered factories first; failing that, the registry names a module, which is loaded and asked
 * through its DllGetClassObject. CoCreateInstance takes the same path by way of CoGetClassObject.
 * The initialisation calls only keep a count for each thread, and no lookup depends on it.
 */
#include "platform/com/com.h"

#include <cstdlib>
#include <cstring>
#include <mutex>
#include <string>
#include <vector>

#include "platform/base/module.h"
#include "platform/base/native.h"
#include "platform/base/registry.h"
#include "platform/base/sync.h"
#include "platform/base/text.h"

namespace {

struct LayerClass {
    CLSID id;
    ComPtr<IClassFactory> factory;
};

struct LayerClasses {
    Lock lock;
    std::vector<LayerClass> all;
};

LayerClasses& TheLayerClasses() {
    static auto* classes = new LayerClasses;  // factories live as long as the process
    return *classes;
}

// The result holds a reference of its own, so it can be used after the lock is released. If an id
// was registered twice, the earlier factory is found.
ComPtr<IClassFactory> FindLayerClass(REFCLSID clsid) {
    LayerClasses& classes = TheLayerClasses();
    const std::lock_guard guard(classes.lock);
    for (const LayerClass& known : classes.all)
        if (known.id == clsid) return known.factory;
    return nullptr;
}

/// The module that the registry names for a class; empty when the class isn't registered.
std::string ModulePath(REFCLSID clsid) {
    WCHAR id[39];
    StringFromGUID2(clsid, id, std::size(id));
    const std::string key = "CLSID\\" + FromWide(id) + "\\InprocServer32";
    LONG size = 0;
    // The first call passes no buffer and only learns the size, the second fetches the text.
    if (RegQueryValue(HKEY_CLASSES_ROOT, key.c_str(), nullptr, &size) != 0 || size <= 0) return {};
    std::string path(static_cast<std::size_t>(size), '\0');
    if (RegQueryValue(HKEY_CLASSES_ROOT, key.c_str(), path.data(), &size) != 0) return {};
    // Cuts at the first zero; a terminator counted in the size would otherwise end up inside the
    // file name.
    path.resize(std::strlen(path.c_str()));
    // Another version of the program, in another folder, registers its own modules when it starts. They don't fit here.
    const std::string name = path.substr(path.find_last_of("\\/") + 1);
    // A value without a folder is its own name, since npos + 1 is 0. A module beside the program
    // wins over the registered path.
    return IsPresentNativePath(PathBesideProgram(name)) ? name : path;
}

/// The HRESULT form of the last error.
HRESULT LastFailure() { return MakeHresult(0x80070000 | (GetLastError() & 0xFFFF)); }

thread_local LONG initialised = 0;

}  // namespace

HRESULT CoInitialize(void*) { return initialised++ == 0 ? S_OK : S_FALSE; }

void CoUninitialize() {
    // Below 0 the count would make the next CoInitialize answer S_FALSE instead of S_OK.
    if (initialised > 0) --initialised;
}

HRESULT OleInitialize(void* reserved) { return CoInitialize(reserved); }

void OleUninitialize() { CoUninitialize(); }

void RegisterLayerClass(REFCLSID clsid, IClassFactory* factory) {
    LayerClasses& classes = TheLayerClasses();
    const std::lock_guard guard(classes.lock);
    // ComPtr adds a reference here, so the caller still has to release its own.
    classes.all.push_back({clsid, ComPtr(factory)});
}

HRESULT CoGetClassObject(REFCLSID clsid, DWORD, void*, REFIID iid, void** object) {
    if (!object) return E_POINTER;
    *object = nullptr;
    if (const ComPtr<IClassFactory> factory = FindLayerClass(clsid)) return factory->QueryInterface(iid, object);

    const std::string path = ModulePath(clsid);
    if (path.empty()) return REGDB_E_CLASSNOTREG;
    // The module stays loaded: nobody can tell when the last of its objects is gone.
    const HMODULE module = LoadLibrary(path.c_str());
    if (!module) return LastFailure();
    const auto getClassObject = reinterpret_cast<DLLGETCLASSOBJECT>(GetProcAddress(module, "DllGetClassObject"));
    return getClassObject ? getClassObject(clsid, iid, object) : LastFailure();
}

HRESULT CoCreateInstance(REFCLSID clsid, IUnknown* outer, DWORD context, REFIID iid, void** object) {
    if (!object) return E_POINTER;
    *object = nullptr;
    if (outer) return CLASS_E_NOAGGREGATION;
    ComPtr<IClassFactory> factory;
    const HRESULT hr = CoGetClassObject(clsid, context, nullptr, IID_IClassFactory, factory.OutVoid());
    // The local reference to the factory ends here; the new object has to live without it.
    return FAILED(hr) ? hr : factory->CreateInstance(nullptr, iid, object);
}

void CoFreeUnusedLibraries() {}

void* CoTaskMemAlloc(std::size_t bytes) { return std::malloc(bytes); }

void CoTaskMemFree(void* block) { std::free(block); }
