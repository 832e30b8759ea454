#pragma once

#include "plugins/framework/file_class.h"
#include "plugins/windowsmedia/class_ids.h"

/// The class object of the Windows Media reader, one for each of both formats.
class CWMReadClass final : public FileClassBase<IQvReadFileClass, IQvDrmInfo> {
public:
    explicit CWMReadClass(WMFormat format);

    HRESULT QueryInterface(REFIID iid, void** object) override;

    HRESULT CheckHeader(HANDLE file, const void* header, DWORD size, DWORD flags) override;
    HRESULT CheckFile(LPCWSTR path) override;
    HRESULT CreateInstance(IQvReadFile** instance, HANDLE file, LPCWSTR path, DWORD open) override;
    HRESULT ReservedReader(DWORD_PTR) override { return E_NOTIMPL; }

    // Each question opens the file that it is about.
    HRESULT SetRightsMask(DWORD mask) override;
    HRESULT GetRightsMask(DWORD* mask) override;
    HRESULT IsProtected(LPCWSTR path) override;
    HRESULT GetAttribute(LPCWSTR path, DWORD reserved, LPCWSTR name, DWORD type, void* value, DWORD* size) override;
    HRESULT CheckRendererClass(REFGUID) override { return E_NOTIMPL; }

private:
    const WMFormat format_;
    DWORD rights_ = 0x1B;  ///< what new read instances ask the runtime for
};
