language english

strings {
    1000, "DC Offset"
    1100, "Auto Trim/Crop"
    2000, "Normalize"
    3000, "Resample"
    3300, "Bit Depth Conversion"
    3400, "Channel Converter"
}

bitmap 5, "pictures/logo.svg#rest", 8
bitmap 6, "pictures/logo.svg#hot", 8
bitmap 7, "pictures/logo.svg#large", 8

dialog 710, "", 0, 0, 220, 112 {
    control  "", 2, "TarvexfxBld214_Logo_Class", 10, 10, 32, 30
    ltext    "", 711, 52, 10, 158, 10
    ltext    "", 712, 52, 22, 158, 8
    ltext    "", 713, 52, 32, 158, 8
    ltext    "", 718, 10, 48, 200, 34
    control  "", 8, "TarvexfxBld214_Static_Class", 10, 92, 100, 8
    defpushbutton "OK", IDOK, 160, 90, 50, 14
}

dialog 1001, "", 0, 0, 236, 84 {
    style WS_CHILD | WS_CLIPSIBLINGS | DS_CONTROL | DS_3DLOOK
    control  "", 2, "TarvexfxBld214_Logo_Class", 0, 0, 236, 15
    groupbox "DC offset", 1028, 6, 21, 224, 56
    radiobutton "Automatically detect and &remove", 1024, 14, 36, 200, 10, WS_GROUP
    radiobutton "Adjust &DC  offset by (-32,768 to 32,767):", 1025, 14, 54, 150, 10
    edittext 1026, 168, 53, 42, 13, ES_AUTOHSCROLL | WS_GROUP
    control  "", 1027, "TarvexfxBld214_Spinner_Class", 211, 53, 9, 13, 0x0011
}

dialog 1101, "", 0, 0, 236, 168 {
    style WS_CHILD | WS_CLIPSIBLINGS | DS_CONTROL | DS_3DLOOK
    control  "", 2, "TarvexfxBld214_Logo_Class", 0, 0, 236, 15
    ltext    "F&unction:", -1, 8, 24, 40, 8
    combobox 1130, 50, 22, 178, 80, CBS_DROPDOWNLIST
    ltext    "Fade &in (0 to 5,000 ms):", 1135, 8, 44, 160, 8
    edittext 1133, 176, 42, 42, 13, ES_AUTOHSCROLL
    control  "", 1131, "TarvexfxBld214_Spinner_Class", 219, 42, 9, 13, 0x0011
    ltext    "Fade &out (0 to 5,000 ms):", 1136, 8, 61, 160, 8
    edittext 1134, 176, 59, 42, 13, ES_AUTOHSCROLL
    control  "", 1132, "TarvexfxBld214_Spinner_Class", 219, 59, 9, 13, 0x0011
    ltext    "&Attack threshold:", 1145, 8, 82, 66, 8
    control  "", 1141, "TarvexfxBld214_Fader_Class", 76, 80, 104, 13, WS_TABSTOP
    ltext    "", 1143, 186, 78, 44, 18
    ltext    "&Release threshold:", 1144, 8, 105, 66, 8
    control  "", 1140, "TarvexfxBld214_Fader_Class", 76, 103, 104, 13, WS_TABSTOP
    ltext    "", 1142, 186, 101, 44, 18
    ltext    "", 1139, 8, 129, 166, 8
    edittext 1138, 176, 127, 42, 13, ES_AUTOHSCROLL
    control  "", 1137, "TarvexfxBld214_Spinner_Class", 219, 127, 9, 13, 0x0011
    ltext    "", 1148, 8, 146, 166, 8
    edittext 1147, 176, 144, 42, 13, ES_AUTOHSCROLL
    control  "", 1146, "TarvexfxBld214_Spinner_Class", 219, 144, 9, 13, 0x0011
}

dialog 2001, "", 0, 0, 236, 88 {
    style WS_CHILD | WS_CLIPSIBLINGS | DS_CONTROL | DS_3DLOOK
    control  "", 2, "TarvexfxBld214_Logo_Class", 0, 0, 236, 15
    radiobutton "Pea&k level", 2024, 8, 24, 200, 10, WS_GROUP
    radiobutton "Average &RMS power (loudness)", 2025, 8, 38, 200, 10
    ltext    "&Normalize to:", -1, 8, 60, 50, 8, WS_GROUP
    control  "", 2026, "TarvexfxBld214_Fader_Class", 60, 58, 118, 13, WS_TABSTOP
    ltext    "", 2027, 184, 56, 46, 18
}

dialog 3001, "", 0, 0, 236, 118 {
    style WS_CHILD | WS_CLIPSIBLINGS | DS_CONTROL | DS_3DLOOK
    control  "", 2, "TarvexfxBld214_Logo_Class", 0, 0, 236, 15
    ltext    "&New sample rate (2,000 to 192,000 Hz):", 3028, 8, 25, 160, 8
    edittext 3186, 176, 23, 42, 13, ES_AUTOHSCROLL
    control  "", 3185, "TarvexfxBld214_Spinner_Class", 219, 23, 9, 13, 0x0011
    checkbox "S&et the sample rate only (do not resample)", 3187, 8, 43, 220, 10
    checkbox "Apply an anti-alias &filter during resample", 3188, 8, 58, 220, 10
    ltext    "Interpolation &accuracy (1 to 4):", 3193, 8, 80, 110, 8
    control  "", 3189, "TarvexfxBld214_Trackbar_Class", 118, 77, 94, 15, WS_TABSTOP
    ltext    "", 3190, 218, 80, 12, 8
    ltext    "Medium", 3191, 120, 95, 40, 8
    rtext    "High", 3192, 170, 95, 40, 8
}

dialog 3301, "", 0, 0, 236, 80 {
    style WS_CHILD | WS_CLIPSIBLINGS | DS_CONTROL | DS_3DLOOK
    control  "", 2, "TarvexfxBld214_Logo_Class", 0, 0, 236, 15
    ltext    "&Bit depth:", 3302, 8, 25, 60, 8
    combobox 3303, 72, 23, 156, 100, CBS_DROPDOWNLIST
    ltext    "&Dither:", 3304, 8, 43, 60, 8
    combobox 3305, 72, 41, 156, 100, CBS_DROPDOWNLIST
    ltext    "&Noise shaping:", 3306, 8, 61, 60, 8
    combobox 3307, 72, 59, 156, 100, CBS_DROPDOWNLIST
}

dialog 3401, "", 0, 0, 236, 190 {
    style WS_CHILD | WS_CLIPSIBLINGS | DS_CONTROL | DS_3DLOOK
    control  "", 2, "TarvexfxBld214_Logo_Class", 0, 0, 236, 15
    ltext    "Output channels:", -1, 8, 24, 62, 8
    radiobutton "&Mono", 3479, 74, 23, 40, 10, WS_GROUP
    radiobutton "&Stereo", 3480, 118, 23, 50, 10
    checkbox "&Convert to specified output channels only (no custom mixing)", 3481, 8, 38, 222, 10, WS_GROUP
    groupbox "Ne&w left channel", 3478, 6, 53, 224, 63
    ltext    "From left (or mono):", 3474, 14, 68, 74, 8
    control  "", 3472, "TarvexfxBld214_Fader_Class", 88, 66, 94, 13, WS_TABSTOP
    ltext    "", 3473, 186, 64, 42, 18
    ltext    "From right:", 3477, 14, 86, 74, 8
    control  "", 3475, "TarvexfxBld214_Fader_Class", 88, 84, 94, 13, WS_TABSTOP
    ltext    "", 3476, 186, 82, 42, 18
    checkbox "&Invert left channel mix", 3471, 14, 101, 160, 10
    groupbox "New ri&ght channel", 3470, 6, 120, 224, 63
    ltext    "From left (or mono):", 3466, 14, 135, 74, 8
    control  "", 3464, "TarvexfxBld214_Fader_Class", 88, 133, 94, 13, WS_TABSTOP
    ltext    "", 3465, 186, 131, 42, 18
    ltext    "From right:", 3469, 14, 153, 74, 8
    control  "", 3467, "TarvexfxBld214_Fader_Class", 88, 151, 94, 13, WS_TABSTOP
    ltext    "", 3468, 186, 149, 42, 18
    checkbox "In&vert right channel mix", 3463, 14, 168, 160, 10
}

version {
    "CompanyName", "Quorvane"
    "FileDescription", "Tarvex Plug-In Pack"
    "OLESelfRegister", ""
}
