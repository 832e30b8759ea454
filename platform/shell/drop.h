#pragma once

#include "platform/com/object.h"
#include "platform/window/drop_files.h"

// Files that the user drags onto a window.

using HDROP = HGLOBAL;  ///< of WM_DROPFILES; see DROPFILES

/// FALSE when the point lies outside the client area.
BOOL DragQueryPoint(HDROP drop, POINT* point);
void DragFinish(HDROP drop);

constexpr UINT CF_HDROP = 15;
constexpr DWORD DVASPECT_CONTENT = 1;
constexpr DWORD TYMED_HGLOBAL = 1;

constexpr DWORD DROPEFFECT_NONE = 0;
constexpr DWORD DROPEFFECT_COPY = 1;
constexpr DWORD DROPEFFECT_MOVE = 2;
constexpr DWORD DROPEFFECT_LINK = 4;

struct FORMATETC {
    UINT cfFormat;
    void* ptd;  ///< unused: nothing here is made for a device
    DWORD dwAspect;
    LONG lindex;
    DWORD tymed;
};

struct STGMEDIUM {
    DWORD tymed;
    HGLOBAL hGlobal;
    IUnknown* pUnkForRelease;
};

struct IDataObject : IUnknown {
    virtual HRESULT GetData(const FORMATETC* format, STGMEDIUM* medium) = 0;
    virtual HRESULT QueryGetData(const FORMATETC* format) = 0;

protected:
    ~IDataObject() = default;
};

struct IDropTarget : IUnknown {
    virtual HRESULT DragEnter(IDataObject* data, DWORD keys, POINT point, DWORD* effect) = 0;
    virtual HRESULT DragOver(DWORD keys, POINT point, DWORD* effect) = 0;
    virtual HRESULT DragLeave() = 0;
    virtual HRESULT Drop(IDataObject* data, DWORD keys, POINT point, DWORD* effect) = 0;

protected:
    ~IDropTarget() = default;
};

template <>
inline constexpr IID InterfaceId<IDataObject>{0x0000010E, 0x0000, 0x0000, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};
template <>
inline constexpr IID InterfaceId<IDropTarget>{0x00000122, 0x0000, 0x0000, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};

constexpr HRESULT DV_E_FORMATETC = static_cast<HRESULT>(0x80040064);
constexpr HRESULT DRAGDROP_E_NOTREGISTERED = static_cast<HRESULT>(0x80040100);
constexpr HRESULT DRAGDROP_E_ALREADYREGISTERED = static_cast<HRESULT>(0x80040101);
constexpr HRESULT DRAGDROP_E_INVALIDHWND = static_cast<HRESULT>(0x80040102);

/// The target hears of drags over the window and its children, in place of WM_DROPFILES. Points are the screen's. The
/// desktop tells only of the drop, so that enter, over and drop come together.
HRESULT RegisterDragDrop(HWND window, IDropTarget* target);
HRESULT RevokeDragDrop(HWND window);
void ReleaseStgMedium(STGMEDIUM* medium);
