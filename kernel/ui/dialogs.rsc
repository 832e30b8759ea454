// The pages of the About box and of a file's properties. A program adds its texts to the controls with numbers.

include "kernel/controls/static_control.h"

language english

dialog 100, "General", 0, 0, 290, 150 {
    style WS_CHILD | WS_VISIBLE | DS_CONTROL | DS_3DLOOK
    control "", 1004, "Static", 2, 0, 40, 44, WS_CHILD
    ltext   "", 1005, 52, 8, 200, 12, SS_NOPREFIX
    ltext   "", 1006, 52, 24, 200, 9, SS_NOPREFIX
    ltext   "", 1007, 52, 35, 200, 9, SS_NOPREFIX
    control "", 1014, "QvKrn_Static_Class", 51, 48, 114, 10, WS_CHILD | WS_VISIBLE | WS_TABSTOP | QVSTS_LINK | QVSTS_MOUSE
    control "", 1015, "QvKrn_Static_Class", 168, 48, 114, 10, WS_CHILD | WS_VISIBLE | WS_TABSTOP | QVSTS_LINK | QVSTS_MOUSE
    ltext   "", 1012, 52, 62, 200, 46, SS_NOPREFIX
    ltext   "", 1011, 8, 116, 274, 28, SS_NOPREFIX
}

dialog 113, "General", 0, 0, 290, 150 {
    style WS_CHILD | WS_VISIBLE | DS_CONTROL | DS_3DLOOK
    control "", 1004, "Static", 2, 0, 40, 44, WS_CHILD
    ltext   "", 1005, 52, 8, 200, 12, SS_NOPREFIX
    ltext   "", 1006, 52, 24, 200, 9, SS_NOPREFIX
    ltext   "", 1007, 52, 35, 200, 9, SS_NOPREFIX
    control "", 1014, "QvKrn_Static_Class", 51, 48, 114, 10, WS_CHILD | WS_VISIBLE | WS_TABSTOP | QVSTS_LINK | QVSTS_MOUSE
    control "", 1015, "QvKrn_Static_Class", 168, 48, 114, 10, WS_CHILD | WS_VISIBLE | WS_TABSTOP | QVSTS_LINK | QVSTS_MOUSE
    ltext   "", 1012, 52, 62, 200, 46, SS_NOPREFIX
    ltext   "", 1011, 8, 116, 274, 28, SS_NOPREFIX
}

dialog 101, "Computer", 0, 0, 290, 150 {
    style WS_CHILD | WS_VISIBLE | DS_CONTROL | DS_3DLOOK
    edittext 1013, 8, 8, 274, 134, ES_MULTILINE | ES_READONLY | ES_AUTOVSCROLL | ES_AUTOHSCROLL | WS_VSCROLL | WS_TABSTOP | WS_BORDER
}

dialog 102, "Performance", 0, 0, 290, 150 {
    style WS_CHILD | WS_VISIBLE | DS_CONTROL | DS_3DLOOK
}

dialog 105, "Libraries", 0, 0, 290, 150 {
    style WS_CHILD | WS_VISIBLE | DS_CONTROL | DS_3DLOOK
    ltext "This program stands on the work of others:", -1, 8, 8, 244, 9
    ltext "FFmpeg reads and writes sound and films.\n\nSDL shows windows on the desktop and hears what the user does.\n\nCairo, Pango, Fontconfig and pixman draw texts and pictures.\n\nICU knows the order of texts in every language.", -1, 8, 22, 274, 100
}

dialog 114, "Libraries", 0, 0, 290, 150 {
    style WS_CHILD | WS_VISIBLE | DS_CONTROL | DS_3DLOOK
    ltext "This program stands on the work of others:", -1, 8, 8, 244, 9
    ltext "SQLite keeps the settings.\n\nzlib, libpng and libjpeg pack and unpack pictures and files.", -1, 8, 22, 274, 100
}

dialog 107, "Surround Sound", 0, 0, 290, 150 {
    style WS_CHILD | WS_VISIBLE | DS_CONTROL | DS_3DLOOK
    ltext "An encoder for surround sound isn't included.", -1, 8, 8, 244, 18
}

dialog 108, "Music CDs", 0, 0, 290, 150 {
    style WS_CHILD | WS_VISIBLE | DS_CONTROL | DS_3DLOOK
    ltext "Looking up the titles of music CDs isn't included.", -1, 8, 8, 244, 18
}

dialog 111, "Portable Players", 0, 0, 290, 150 {
    style WS_CHILD | WS_VISIBLE | DS_CONTROL | DS_3DLOOK
    ltext "Copying music to portable players isn't included.", -1, 8, 8, 244, 18
}

dialog 112, "Skin", 0, 0, 290, 150 {
    style WS_CHILD | WS_VISIBLE | DS_CONTROL | DS_3DLOOK
    ltext "Title:", -1, 8, 8, 40, 9
    ltext "", 1000, 52, 8, 200, 9, SS_NOPREFIX
    ltext "Author:", -1, 8, 22, 40, 9
    ltext "", 1001, 52, 22, 200, 9, SS_NOPREFIX
    ltext "Copyright:", -1, 8, 36, 40, 9
    ltext "", 1002, 52, 36, 200, 9, SS_NOPREFIX
    ltext "About:", -1, 8, 50, 40, 9
    ltext "", 1003, 52, 50, 200, 90, SS_NOPREFIX
}

dialog 115, "File", 0, 0, 300, 180 {
    style WS_CHILD | WS_VISIBLE | DS_CONTROL | DS_3DLOOK
    edittext 1184, 8, 8, 284, 164, ES_MULTILINE | ES_READONLY | ES_AUTOVSCROLL | ES_AUTOHSCROLL | WS_VSCROLL | WS_TABSTOP | WS_BORDER
}
