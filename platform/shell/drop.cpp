#include "platform/shell/drop.h"

#include "platform/window/core.h"

namespace {

/// Hands out the paths of one drop, each time in a new block.
class DroppedFiles final : public ComObject<IDataObject> {
public:
    explicit DroppedFiles(std::vector<std::string> nativePaths) : nativePaths_(std::move(nativePaths)) {}

    HRESULT QueryGetData(const FORMATETC* format) override {
        if (!format) return E_POINTER;
        const bool fits = format->cfFormat == CF_HDROP && format->dwAspect == DVASPECT_CONTENT &&
                          (format->tymed & TYMED_HGLOBAL) != 0;
        return fits ? S_OK : DV_E_FORMATETC;
    }
    HRESULT GetData(const FORMATETC* format, STGMEDIUM* medium) override {
        if (!medium) return E_POINTER;
        *medium = {};
        if (const HRESULT hr = QueryGetData(format); FAILED(hr)) return hr;
        medium->hGlobal = NewDropFiles(nativePaths_, {}, false);
        if (!medium->hGlobal) return E_OUTOFMEMORY;
        medium->tymed = TYMED_HGLOBAL;
        return S_OK;
    }

private:
    const std::vector<std::string> nativePaths_;
};

void Deliver(IDropTarget& target, POINT screen, const std::vector<std::string>& nativePaths) {
    const auto files = ComPtr<IDataObject>::Adopt(new DroppedFiles(nativePaths));
    DWORD effect = DROPEFFECT_COPY;
    target.DragEnter(files.Get(), MK_LBUTTON, screen, &effect);
    effect = DROPEFFECT_COPY;
    target.DragOver(MK_LBUTTON, screen, &effect);
    if (effect == DROPEFFECT_NONE) {
        target.DragLeave();
        return;
    }
    effect = DROPEFFECT_COPY;
    target.Drop(files.Get(), 0, screen, &effect);
}

}  // namespace

BOOL DragQueryPoint(HDROP drop, POINT* point) {
    const auto* const header = static_cast<const DROPFILES*>(GlobalLock(drop));
    if (!header) return FALSE;
    *point = header->pt;
    const BOOL isInClient = !header->fNC;
    GlobalUnlock(drop);
    return isInClient;
}

void DragFinish(HDROP drop) { GlobalFree(drop); }

HRESULT RegisterDragDrop(HWND window, IDropTarget* target) {
    if (!target) return E_INVALIDARG;
    const ComPtr<IDropTarget> held(target);
    HRESULT result = DRAGDROP_E_INVALIDHWND;
    WithWindow(window, [&](Window& record) {
        result = record.dropReceiver ? DRAGDROP_E_ALREADYREGISTERED : S_OK;
        if (!record.dropReceiver)
            record.dropReceiver = [held](POINT screen, const std::vector<std::string>& files) {
                const ComPtr<IDropTarget> receiver = held;  // the window may end in between
                Deliver(*receiver.Get(), screen, files);
            };
        return TRUE;
    });
    return result;
}

HRESULT RevokeDragDrop(HWND window) {
    HRESULT result = DRAGDROP_E_INVALIDHWND;
    WithWindow(window, [&](Window& record) {
        result = record.dropReceiver ? S_OK : DRAGDROP_E_NOTREGISTERED;
        record.dropReceiver = nullptr;
        return TRUE;
    });
    return result;
}

void ReleaseStgMedium(STGMEDIUM* medium) {
    if (medium->pUnkForRelease)
        medium->pUnkForRelease->Release();
    else if (medium->tymed == TYMED_HGLOBAL)
        GlobalFree(medium->hGlobal);
    *medium = {};
}
