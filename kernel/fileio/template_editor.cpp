#include "kernel/fileio/file_io_manager.h"

HRESULT FileIoManager::EditTemplates(LONG renderer, HWND parent, LONG* index, DWORD_PTR, DWORD_PTR, DWORD_PTR,
                                     DWORD_PTR, DWORD_PTR, DWORD_PTR, DWORD_PTR, IQvTemplateDataStore*) {
    ComPtr<IQvRenderFileClass> rendererClass;
    if (const HRESULT hr = GetRendererClass(rendererClass.Out(), renderer); FAILED(hr)) return hr;
    return rendererClass->EditSettings(parent, index);
}
