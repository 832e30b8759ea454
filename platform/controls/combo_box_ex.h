#pragma once

#include "platform/controls/combo_box.h"
#include "platform/controls/notifications.h"
#include "platform/screen/image_list.h"

// The extended combo box: its items have a picture and an indent. It takes the messages of a combo box, too, and sends
// its notifications; Return in its edit is its own and never presses a dialog's button.

constexpr char WC_COMBOBOXEX[] = "ComboBoxEx32";

constexpr UINT CBEIF_TEXT = 0x01;
constexpr UINT CBEIF_IMAGE = 0x02;
constexpr UINT CBEIF_SELECTEDIMAGE = 0x04;
constexpr UINT CBEIF_INDENT = 0x10;
constexpr UINT CBEIF_LPARAM = 0x20;
struct COMBOBOXEXITEM {
    UINT mask;
    INT_PTR iItem;  ///< -1: the end
    LPSTR pszText;
    int cchTextMax;
    int iImage;
    int iSelectedImage;
    int iOverlay;
    int iIndent;
    LPARAM lParam;
};

constexpr UINT CBEM_INSERTITEM = WM_USER + 1;  ///< the place that it got, or -1
constexpr UINT CBEM_SETIMAGELIST = WM_USER + 2;
constexpr UINT CBEM_GETIMAGELIST = WM_USER + 3;
constexpr UINT CBEM_GETITEM = WM_USER + 4;
constexpr UINT CBEM_SETITEM = WM_USER + 5;
constexpr UINT CBEM_GETCOMBOCONTROL = WM_USER + 6;
constexpr UINT CBEM_GETEDITCONTROL = WM_USER + 7;
constexpr UINT CBEM_DELETEITEM = CB_DELETESTRING;

constexpr UINT CBEN_BEGINEDIT = static_cast<UINT>(-804);
constexpr UINT CBEN_ENDEDIT = static_cast<UINT>(-805);
constexpr int CBENF_KILLFOCUS = 1;
constexpr int CBENF_RETURN = 2;
struct NMCBEENDEDIT {
    NMHDR hdr;
    BOOL fChanged;
    int iNewSelection;  ///< -1 when the text is none of the items
    char szText[260];
    int iWhy;
};
