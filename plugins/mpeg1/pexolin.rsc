include "plugins/mpeg1/page_ids.h"

language english

strings {
    70, "$d Bytes/Sec"
    71, "$d KBits/Sec"
    109, "*.mpg"
    413, "Save As MPEG"
    414, "MPEG"
    421, "*.mp2;*.mpg;*.mpeg;*.m1v;*.m1a;*.m2v;*.m2a;*.vob;*.vro;*.mod;avseq*.dat"
    422, "Open MPEG"
    425, "MPEG"
    431, "$d Hz, %s"
    432, "Mono"
    433, "Stereo"
    435, "%dx%d, %d bit"
    436, "Sequence"
    437, "Audio"
    438, "Square Sample"
    439, "1.4848"
    440, "1.4222 (16:9, PAL)"
    441, "1.3132"
    442, "1.1853 (16:9, NTSC)"
    462, "Quorvane MPEG Plug-In"
    463, "Reads and writes MPEG-1 and MPEG-2 films and sound."
    464, "Version 1.0"
    465, "Copyright by Quorvane"
    466, "Our web site"
    477, "%d"
    480, "Bitrate Control"
    481, "VideoCD NTSC"
    482, "Default"
    483, "VideoCD PAL"
    484, "SVCD NTSC"
    485, "SVCD PAL"
    488, "1.2415"
    489, "1.1192"
    490, "1.0921 (4:3, PAL)"
    491, "1.0188"
    492, "0.9751"
    493, "0.9350"
    494, "0.9132 (4:3, NTSC)"
    495, "0.8639"
    496, "0.8323"
    497, "(Use project settings)"
    498, "(Custom frame size)"
}

dialog MpegDialog, "", 0, 0, 236, 170 {
    style WS_CHILD | WS_CLIPSIBLINGS | DS_CONTROL | DS_3DLOOK
    radiobutton "MPEG-&1", Mpeg1Button, 8, 6, 56, 10, WS_GROUP | WS_TABSTOP
    radiobutton "MPEG-&2", Mpeg2Button, 68, 6, 56, 10
    ltext       "Frame si&ze:", -1, 8, 24, 70, 8
    combobox    SizeBox, 82, 22, 90, 100, CBS_DROPDOWNLIST
    edittext    WidthEdit, 176, 22, 22, 12, ES_NUMBER
    ctext       "x", -1, 199, 24, 6, 8
    edittext    HeightEdit, 206, 22, 22, 12, ES_NUMBER
    ltext       "Frame &rate:", -1, 8, 40, 70, 8
    combobox    FrameRateBox, 82, 38, 90, 100, CBS_DROPDOWNLIST | WS_VSCROLL
    ltext       "Pi&xel aspect:", -1, 8, 56, 70, 8
    combobox    PixelAspectBox, 82, 54, 146, 120, CBS_DROPDOWNLIST | WS_VSCROLL
    ltext       "D&isplay aspect:", -1, 8, 72, 70, 8
    combobox    DisplayAspectBox, 82, 70, 146, 100, CBS_DROPDOWNLIST | WS_VSCROLL
    ltext       "Pro&file:", -1, 8, 88, 70, 8
    combobox    ProfileBox, 82, 86, 146, 100, CBS_DROPDOWNLIST | WS_VSCROLL
    ltext       "&Level:", -1, 8, 104, 70, 8
    combobox    LevelBox, 82, 102, 146, 100, CBS_DROPDOWNLIST | WS_VSCROLL
    ltext       "&Video format:", -1, 8, 120, 70, 8
    combobox    VideoFormatBox, 82, 118, 146, 100, CBS_DROPDOWNLIST | WS_VSCROLL
    ltext       "&Motion estimation:", -1, 8, 138, 70, 8
    control     "", QualityBar, "QvKrn_Trackbar_Class", 82, 134, 122, 16, WS_TABSTOP
    rtext       "", QualityText, 206, 138, 22, 8
    checkbox    "&Save as separate streams", SeparateCheck, 8, 156, 220, 10
}

dialog SequenceDialog, "", 0, 0, 236, 150 {
    style WS_CHILD | WS_CLIPSIBLINGS | DS_CONTROL | DS_3DLOOK
    ltext       "&P-Frames between I-Frames:", -1, 8, 8, 120, 8
    edittext    PFramesEdit, 132, 6, 34, 12, ES_NUMBER
    ltext       "&B-Frames between P-Frames:", -1, 8, 24, 120, 8
    edittext    BFramesEdit, 132, 22, 34, 12, ES_NUMBER
    groupbox    "Closed groups of pictures", -1, 8, 42, 220, 50
    radiobutton "&All GOPs open", AllOpenButton, 14, 53, 200, 10, WS_GROUP | WS_TABSTOP
    radiobutton "&Every GOP closed", AllClosedButton, 14, 65, 200, 10
    radiobutton "&One out of every", SomeClosedButton, 14, 77, 78, 10
    edittext    SomeClosedEdit, 94, 76, 28, 12, ES_NUMBER
    ltext       "GOPs closed", -1, 126, 78, 80, 8
    groupbox    "Sequence headers", -1, 8, 96, 220, 50
    radiobutton "At be&ginning only", OneHeaderButton, 14, 107, 200, 10, WS_GROUP | WS_TABSTOP
    radiobutton "Be&fore every GOP", AllHeadersButton, 14, 119, 200, 10
    radiobutton "Before one out of e&very", SomeHeadersButton, 14, 131, 102, 10
    edittext    SomeHeadersEdit, 118, 130, 28, 12, ES_NUMBER
    ltext       "GOPs", -1, 150, 132, 60, 8
}

dialog AudioDialog, "", 0, 0, 236, 54 {
    style WS_CHILD | WS_CLIPSIBLINGS | DS_CONTROL | DS_3DLOOK
    ltext    "&Mode:", -1, 8, 8, 60, 8
    combobox ModeBox, 72, 6, 100, 100, CBS_DROPDOWNLIST | WS_VSCROLL
    ltext    "&Bit rate:", -1, 8, 24, 60, 8
    combobox AudioRateBox, 72, 22, 100, 120, CBS_DROPDOWNLIST | WS_VSCROLL
    ltext    "kbits/sec", -1, 176, 24, 52, 8
    ltext    "&Frequency:", -1, 8, 40, 60, 8
    combobox FrequencyBox, 72, 38, 100, 100, CBS_DROPDOWNLIST | WS_VSCROLL
    ltext    "Hz", -1, 176, 40, 52, 8
}

dialog BitrateDialog, "", 0, 0, 236, 150 {
    style WS_CHILD | WS_CLIPSIBLINGS | DS_CONTROL | DS_3DLOOK
    radiobutton "&Constant bitrate:", ConstantButton, 8, 6, 80, 10, WS_GROUP | WS_TABSTOP
    radiobutton "&Variable bitrate:", VariableButton, 8, 18, 80, 10
    combobox    MaximumBox, 92, 11, 80, 120, CBS_DROPDOWN | WS_VSCROLL
    ltext       "bits/sec", -1, 176, 13, 52, 8
    radiobutton "Maintain &specified average bitrate", AverageModeButton, 8, 36, 220, 10, WS_GROUP | WS_TABSTOP
    combobox    AverageBox, 20, 48, 80, 120, CBS_DROPDOWN | WS_VSCROLL
    checkbox    "VBV &protected from underflow", AverageVbvCheck, 118, 50, 112, 10
    radiobutton "Constant &Quantization Scale", ScaleModeButton, 8, 68, 220, 10
    control     "", ScaleBar, "QvKrn_Trackbar_Class", 20, 80, 80, 16, WS_TABSTOP
    ltext       "", ScaleText, 102, 84, 14, 8
    checkbox    "VBV p&rotected from underflow", ScaleVbvCheck, 118, 84, 112, 10
    radiobutton "&Optimized Quantization", OptimizedModeButton, 8, 102, 220, 10
    ltext       "Ma&ximum average:", -1, 20, 117, 78, 8
    combobox    LargestAverageBox, 118, 115, 80, 120, CBS_DROPDOWN | WS_VSCROLL
    ltext       "Mi&nimum average:", -1, 20, 133, 78, 8
    combobox    SmallestAverageBox, 118, 131, 80, 120, CBS_DROPDOWN | WS_VSCROLL
}

version {
    "CompanyName", "Quorvane"
    "FileDescription", "Quorvane MPEG File Format"
    "OLESelfRegister", ""
}
