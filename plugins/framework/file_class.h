#pragma once

#include "plugins/framework/server.h"

/// What the class objects of readers and editors share.
struct FileClassFacts {
    CLSID clsid;
    CLSID renderer;  ///< the class that writes this format
    DWORD streamType;
    UINT title;
    UINT extensions;
    UINT typeName;
};

/// `Interface` is IQvReadFileClass or IQvEditFileClass; `More` are those that only some formats have.
template <typename Interface, typename... More>
class FileClassBase : public ComObject<Interface, More...> {
public:
    explicit FileClassBase(const FileClassFacts& facts) : facts_(facts) {}

    HRESULT SetIndex(LONG index) override {
        index_ = index;
        return S_OK;
    }
    LONG GetIndex() override { return index_; }
    HRESULT SetSite(IQvFileIOManager* site) override {
        site_ = site;
        TakeLanguageFrom(site);
        return S_OK;
    }
    HRESULT GetClassID(CLSID* clsid) override {
        *clsid = facts_.clsid;
        return S_OK;
    }
    HRESULT GetStreamType(DWORD* type) override {
        *type = facts_.streamType;
        return S_OK;
    }
    HRESULT GetClassValue(DWORD* value) override {
        *value = 0;
        return S_OK;
    }
    HRESULT GetRendererClass(IQvRenderFileClass** rendererClass) override {
        *rendererClass = nullptr;
        return site_ ? site_->GetRendererClassByID(rendererClass, facts_.renderer) : E_FAIL;
    }
    HRESULT GetStrings(LPWSTR title, LONG titleSize, LPWSTR extensions, LONG extensionsSize, LPWSTR typeName,
                       LONG typeNameSize) override {
        PutText(WidePlugInText(facts_.title), title, titleSize);
        PutText(WidePlugInText(facts_.extensions), extensions, extensionsSize);
        PutText(WidePlugInText(facts_.typeName), typeName, typeNameSize);
        return S_OK;
    }

protected:
    IQvFileIOManager* Site() const { return site_; }

private:
    const FileClassFacts& facts_;
    IQvFileIOManager* site_ = nullptr;  ///< without a reference: the host outlives its classes
    LONG index_ = 0;
};
