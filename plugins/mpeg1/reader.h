#pragma once

#include "plugins/framework/file_class.h"

/// The class object of the MPEG reader.
class CMpegReadClass final : public FileClassBase<IQvReadFileClass> {
public:
    CMpegReadClass();

    HRESULT GetRendererClass(IQvRenderFileClass** rendererClass) override;
    HRESULT CheckHeader(HANDLE file, const void* header, DWORD size, DWORD flags) override;
    HRESULT CheckFile(LPCWSTR path) override;
    HRESULT CreateInstance(IQvReadFile** instance, HANDLE file, LPCWSTR path, DWORD open) override;
    HRESULT ReservedReader(DWORD_PTR) override { return E_NOTIMPL; }
};
