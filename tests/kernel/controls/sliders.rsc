// The sliders as dialogs have them, beside a field for the Spinner and one more to tab to.

language english

dialog 900, "Sliders", 0, 0, 200, 120 {
    style WS_POPUP | WS_VISIBLE | WS_CAPTION
    control "", 10, "QvKrn_Trackbar_Class", 10, 10, 80, 12, WS_CHILD | WS_VISIBLE | WS_TABSTOP
    control "", 11, "QvKrn_Spinner_Class", 100, 10, 9, 14, WS_CHILD | WS_VISIBLE | WS_TABSTOP | 0x0011
    control "", 12, "QvKrn_Fader_Class", 10, 80, 80, 12, WS_CHILD | WS_VISIBLE | WS_TABSTOP
    edittext 20, 10, 40, 40, 12, WS_TABSTOP
    control "", 21, "QvKrn_Spinner_Class", 60, 40, 9, 12, WS_CHILD | WS_VISIBLE | 0x0011
    edittext 22, 10, 60, 40, 12, WS_TABSTOP
}
