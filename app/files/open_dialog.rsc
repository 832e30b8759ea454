// What the program adds to the dialog that opens media files.

language english

dialog 460, "", 0, 0, 280, 56 {
    style WS_CHILD | WS_VISIBLE | WS_CLIPSIBLINGS | DS_CONTROL | DS_3DLOOK
    ltext    "Re&cent:", -1, 7, 4, 38, 8
    combobox 40185, 53, 2, 214, 100, CBS_DROPDOWNLIST | WS_VSCROLL | WS_TABSTOP
    ltext    "File type:", -1, 7, 21, 44, 8
    ltext    "", 40186, 53, 21, 150, 8, SS_NOPREFIX
    ltext    "Streams:", -1, 207, 21, 36, 8
    rtext    "", 40188, 243, 21, 24, 8
    ltext    "Audio:", -1, 7, 32, 44, 8
    ltext    "", 40187, 53, 32, 166, 8, SS_NOPREFIX
    rtext    "", 40191, 219, 32, 48, 8
    ltext    "Video:", -1, 7, 43, 44, 8
    ltext    "", 40190, 53, 43, 166, 8, SS_NOPREFIX
    rtext    "", 40192, 219, 43, 48, 8
}
