#pragma once

#include "plugins/framework/file_class.h"
#include "plugins/quicktime/session.h"

/// The class object of the movie reader.
class CQTReadClass final : public FileClassBase<IQvReadFileClass> {
public:
    CQTReadClass();

    HRESULT QueryInterface(REFIID iid, void** object) override;

    HRESULT GetClassValue(DWORD* value) override;
    HRESULT GetRendererClass(IQvRenderFileClass** rendererClass) override;
    HRESULT CheckHeader(HANDLE file, const void* header, DWORD size, DWORD flags) override;
    HRESULT CheckFile(LPCWSTR path) override;
    HRESULT CreateInstance(IQvReadFile** instance, HANDLE file, LPCWSTR path, DWORD open) override;
    HRESULT ReservedReader(DWORD_PTR) override { return E_NOTIMPL; }

private:
    const QuickTimeSession session_;
};
