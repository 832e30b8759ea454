#pragma once

#include "platform/window/window.h"

// What the common controls tell their parents with WM_NOTIFY.

constexpr UINT NM_CLICK = static_cast<UINT>(-2);
constexpr UINT NM_DBLCLK = static_cast<UINT>(-3);
constexpr UINT NM_RETURN = static_cast<UINT>(-4);
constexpr UINT NM_RCLICK = static_cast<UINT>(-5);  ///< nonzero: no WM_CONTEXTMENU follows
constexpr UINT NM_SETFOCUS = static_cast<UINT>(-7);
constexpr UINT NM_KILLFOCUS = static_cast<UINT>(-8);
constexpr UINT NM_CUSTOMDRAW = static_cast<UINT>(-12);

/// In place of a text: the parent is asked for it each time.
inline const LPSTR LPSTR_TEXTCALLBACK = reinterpret_cast<LPSTR>(INT_PTR{-1});

// Custom draw: the control asks before it draws itself, and before each item when the first answer wants that.
constexpr DWORD CDDS_PREPAINT = 0x00001;
constexpr DWORD CDDS_POSTPAINT = 0x00002;
constexpr DWORD CDDS_ITEM = 0x10000;
constexpr DWORD CDDS_ITEMPREPAINT = CDDS_ITEM | CDDS_PREPAINT;
constexpr DWORD CDDS_ITEMPOSTPAINT = CDDS_ITEM | CDDS_POSTPAINT;
constexpr LRESULT CDRF_DODEFAULT = 0x00;
constexpr LRESULT CDRF_NEWFONT = 0x02;
constexpr LRESULT CDRF_SKIPDEFAULT = 0x04;
constexpr LRESULT CDRF_NOTIFYPOSTPAINT = 0x10;
constexpr LRESULT CDRF_NOTIFYITEMDRAW = 0x20;
constexpr UINT CDIS_SELECTED = 0x01;
constexpr UINT CDIS_DISABLED = 0x04;
constexpr UINT CDIS_FOCUS = 0x10;

struct NMCUSTOMDRAW {
    NMHDR hdr;
    DWORD dwDrawStage;
    HDC hdc;
    RECT rc;
    DWORD_PTR dwItemSpec;
    UINT uItemState;
    LPARAM lItemlParam;
};
