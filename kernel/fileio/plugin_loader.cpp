#include "kernel/fileio/plugin_loader.h"

#include "kernel/runtime/path.h"
#include "platform/base/fault.h"
#include "platform/base/module.h"
#include "platform/base/text.h"
#include "platform/com/com.h"

namespace {

using State = PlugInClass::State;

/// A plug-in may look for its companions in the current folder, which is its own for as long as it loads.
HRESULT LoadInItsFolder(const std::string& path, HMODULE* module) {
    const std::string oldFolder = FullPath(".");
    if (!oldFolder.empty()) SetCurrentDirectory(FolderPart(path).c_str());
    const UINT oldMode = SetErrorMode(SEM_NOOPENFILEERRORBOX);
    const HRESULT hr = guarded(
        PlugInPlace, [&] { return (*module = LoadLibrary(path.c_str())) ? S_OK : E_FAIL; }, E_UNEXPECTED);
    SetErrorMode(oldMode);
    if (!oldFolder.empty()) SetCurrentDirectory(oldFolder.c_str());
    return hr;
}

HRESULT LoadFactory(PlugInRecord& record) {
    if (record.module) return record.factory ? S_OK : E_FAIL;
    HMODULE module = nullptr;
    HRESULT hr = LoadInItsFolder(record.path, &module);
    if (FAILED(hr)) return hr;
    const auto getClassObject = reinterpret_cast<DLLGETCLASSOBJECT>(GetProcAddress(module, "DllGetClassObject"));
    hr = E_NOINTERFACE;
    if (getClassObject) {
        void** factory = record.factory.OutVoid();
        hr = guarded(
            PlugInPlace, [&] { return getClassObject(record.clsid, IID_IClassFactory, factory); }, E_UNEXPECTED);
    }
    if (SUCCEEDED(hr) && !record.factory) hr = E_NOINTERFACE;
    if (FAILED(hr)) {
        record.factory.Reset();
        FreeLibrary(module);
        return hr;
    }
    record.module = module;
    return S_OK;
}

struct ClassTexts {
    WCHAR extensions[MAX_PATH] = u"";
    WCHAR typeName[MAX_PATH] = u"";
};

// The kinds of class share most of these operations, but no interface.

template <typename Class>
HRESULT Bind(Class* object, IQvFileIOManager* manager, LONG index) {
    const HRESULT hr = object->SetSite(manager);
    return FAILED(hr) ? hr : object->SetIndex(index);
}
HRESULT Bind(IQvNetReadFileClass*, IQvFileIOManager*, LONG) { return S_OK; }

template <typename Class>
HRESULT ReadTexts(Class* object, ClassTexts& texts) {
    return object->GetStrings(nullptr, 0, texts.extensions, MAX_PATH, texts.typeName, MAX_PATH);
}
HRESULT ReadTexts(IQvNetReadFileClass* object, ClassTexts& texts) {
    return object->GetStrings(nullptr, 0, texts.extensions, MAX_PATH, nullptr, 0, texts.typeName, MAX_PATH);
}

template <PlugInPart Part>
HRESULT SetUpClass(PlugInRecord& record, IQvFileIOManager* manager) {
    using Class = typename PlugInInterface<Part>::Type;
    PlugInClass& offered = record[Part];
    void* made = nullptr;
    HRESULT hr = guarded(
        PlugInPlace, [&] { return record.factory->CreateInstance(nullptr, InterfaceId<Class>, &made); }, E_UNEXPECTED);
    if (SUCCEEDED(hr) && !made) hr = E_NOINTERFACE;
    if (FAILED(hr)) return hr;
    const auto object = ComPtr<Class>::Adopt(static_cast<Class*>(made));

    CLSID clsid{};
    hr = guarded(
        PlugInPlace,
        [&] {
            const HRESULT result = Bind(object.Get(), manager, offered.index);
            return FAILED(result) ? result : object->GetClassID(&clsid);
        },
        E_UNEXPECTED);
    if (FAILED(hr)) return hr;
    if (clsid != offered.clsid) record.isCacheStale = true;
    offered.clsid = clsid;
    offered.object = object.template As<IUnknown>();
    if (offered.hasExtensions && record.hasTypeName) return S_OK;

    // Who asks for the class by its id gets it, also when it has no texts to be found by.
    ClassTexts texts;
    hr = guarded(
        PlugInPlace, [&] { return ReadTexts(object.Get(), texts); }, E_UNEXPECTED);
    if (FAILED(hr)) return hr;
    record.isCacheStale = record.hasTypeName = offered.hasExtensions = true;
    offered.extensions = FromWide(texts.extensions);
    record.typeName = FromWide(texts.typeName);
    return S_OK;
}

template <PlugInPart Part>
HRESULT LoadClass(PlugInRecord& record, IQvFileIOManager* manager) {
    PlugInClass& offered = record[Part];
    if (offered.state != State::NotTried || !record.Offers(Part)) return S_OK;
    HRESULT hr = LoadFactory(record);
    if (SUCCEEDED(hr)) hr = SetUpClass<Part>(record, manager);
    offered.state = SUCCEEDED(hr) ? State::Loaded : State::Excluded;
    return hr;
}

}  // namespace

HRESULT LoadPlugInClasses(PlugInRecord& record, IQvFileIOManager* manager) {
    const HRESULT netReader = LoadClass<PlugInPart::NetReader>(record, manager);
    const HRESULT renderer = LoadClass<PlugInPart::Renderer>(record, manager);
    const HRESULT editor = LoadClass<PlugInPart::Editor>(record, manager);
    const HRESULT reader = LoadClass<PlugInPart::Reader>(record, manager);
    WriteFormatCache(record);
    for (const HRESULT hr : {reader, editor, renderer})
        if (FAILED(hr)) return hr;
    return netReader;
}

HRESULT GetPlugInClass(PlugInRecord& record, PlugInPart part, IQvFileIOManager* manager, REFIID iid, void** out) {
    *out = nullptr;
    PlugInClass& offered = record[part];
    HRESULT hr = S_OK;
    if (!offered.object && offered.state == State::NotTried) hr = LoadPlugInClasses(record, manager);
    if (offered.object) return offered.object->QueryInterface(iid, out);
    return FAILED(hr) ? hr : E_NOINTERFACE;
}
