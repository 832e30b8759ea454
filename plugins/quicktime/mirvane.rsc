include "kernel/controls/static_control.h"
include "plugins/quicktime/page_ids.h"

language english

strings {
    70, "$d Bytes/Sec"
    71, "$d KBits/Sec"
    109, "*.mov"
    413, "Save As QuickTime"
    414, "QuickTime"
    415, "Open QuickTime"
    416, "*.mov;*.qt;*.dv;*.gif;*.mp4;*.m4v;*.3gp;*.3g2;*.3gpp;*.3ga;*.m4a;*.m4b;*.mp3"
    417, "Uncompressed pictures as each film has them, and 16-bit sound in mono or stereo. The files are huge: an hour of a DVD takes 110 GB."
    418, "Default Template"
    419, "Version 1.2 (Build 202)"
    420, "Quorvane QuickTime File Format Plug-in"
    421, "Reads the films of phones, cameras and editing programs, and writes movies that every player opens. QuickTime is a trademark of its owner."
    422, "QuickTime on the web"
    423, "Support for QuickTime"
    424, "https://www.apple.com/quicktime/"
    425, "https://support.apple.com/quicktime"
    429, "Copyright by Quorvane"
    430, "Uncompressed"
    431, "$d Hz, %s"
    432, "Mono"
    433, "Stereo"
    434, "<unknown>"
    435, "%dx%d, %d bit"
    436, "Video"
    437, "Audio"
    438, "Unconstrained"
    439, "Flat"
    440, "Basic"
    441, "Rate-peak suppression"
    442, "Two-pass variable data rate"
    443, "Streaming"
    450, "Multimedia ($dx$d)"
    451, "MPEG-4/Fractal Small ($dx$d)"
    452, "Video CD ($dx$d)"
    453, "NTSC Square Pixel ($dx$d)"
    454, "NTSC DV ($dx$d)"
    455, "NTSC Standard ($dx$d)"
    456, "PAL Square Pixel ($dx$d)"
    457, "PAL DV/Standard ($dx$d)"
    458, "(Custom frame size)"
    459, "(Use project settings)"
    470, "%.3f (Slide Show)"
    471, "%.3f (Half Film)"
    472, "%.3f (Half PAL)"
    473, "%.3f (Half NTSC)"
    474, "%.3f (Multimedia)"
    475, "%.3f (Film)"
    476, "%.3f (PAL)"
    477, "%.3f (NTSC)"
    490, "None (progressive scan)"
    491, "Upper field first"
    492, "Lower field first"
    493, "Fast start with compressed header"
    494, "Hinted streaming"
    495, "Fast start"
    496, "28.8 Kbps Audio"
    497, "Audio: 16 bit 11 KHz Mono. IMA 4:1 compression.\r\nUse this setting for streaming audio-only over 28.8k modems"
    498, "56 Kbps Video"
    499, "Audio: 16 bit 11 KHz Mono. IMA 4:1 compression.\r\nVideo: 15 fps, 160x120.\r\nUse this setting for streaming video and audio over 56k modems"
    500, "100 Kbps Video"
    501, "Audio: 16 bit 16 KHz Mono. IMA 4:1 compression.\r\nVideo: 15 fps, 320x240.\r\nUse this setting for video and audio over dual-channel ISDN"
    502, "256 Kbps Video"
    503, "Audio: 64 Kbps, 32 KHz Stereo. MPEG Layer-3.\r\nVideo: 30 fps, 320x240.\r\nUse this setting for video and audio over DSL or cable modem"
    504, "512 Kbps Video"
    505, "Audio: 96 Kbps, 44 KHz Stereo. MPEG Layer-3.\r\nVideo: 30 fps, 320x240.\r\nUse this setting for good video and audio over DSL or cable modem"
    506, "1 Mbps Video"
    507, "Audio: 128 Kbps, 48 KHz Stereo. MPEG Layer-3.\r\nVideo: 30 fps, 320x240.\r\nUse this setting for high quality video and audio over fast connections"
    511, "3 Mbps Video"
    512, "Audio: 128 Kbps, 48 KHz Stereo. MPEG Layer-3.\r\nVideo: 30 fps, 640x480.\r\nUse this setting for large pictures that play from disk"
}

bitmap 1001, "pictures/movie.svg#movie", 8

dialog NoticeDialog, "Quorvane QuickTime File Format Plug-in", 0, 0, 276, 158 {
    style WS_POPUP | WS_CAPTION | WS_SYSMENU | DS_MODALFRAME | DS_3DLOOK
    control  "", NoticePicture, "QvKrn_Static_Class", 10, 10, 32, 30
    ltext    "The Quorvane QuickTime plug-in was not able to initialize the QuickTime components on your system.  It appears that QuickTime is not properly installed.", 1025, 52, 10, 214, 28
    ltext    "If you are connected to the internet,  QuickTime can be installed from the following location:", 1027, 52, 44, 214, 18
    control  "https://ffmpeg.org/download.html", NoticeLink, "QvKrn_Static_Class", 52, 66, 214, 10, WS_TABSTOP | QVSTS_LINK | QVSTS_MOUSE
    ltext    "QuickTime files can not be read or written without a full installation of the QuickTime components,  including the authoring components.", -1, 52, 82, 214, 26
    ltext    "QuickTime is a trademark of its owner.", 1026, 52, 114, 214, 10
    checkbox "&Do not show this message again", NoticeCheck, 10, 138, 180, 10
    defpushbutton "&OK", IDOK, 216, 136, 50, 14
}

dialog VideoDialog, "", 0, 0, 252, 214 {
    style WS_CHILD | WS_CLIPSIBLINGS | DS_CONTROL | DS_3DLOOK
    checkbox   "&Include video", VideoCheck, 8, 8, 120, 10
    ltext      "&Format:", VideoFormatLabel, 8, 26, 56, 8
    combobox   VideoFormatBox, 68, 24, 116, 120, CBS_DROPDOWNLIST
    pushbutton "&Configure...", ConfigureButton, 190, 23, 54, 14
    ltext      "&Quality:", QualityLabel, 8, 46, 56, 8
    control    "", QualityBar, "QvKrn_Trackbar_Class", 68, 42, 140, 16, WS_TABSTOP
    rtext      "", QualityText, 210, 46, 34, 8
    checkbox   "&Keyframe every (frames):", KeyFrameCheck, 8, 64, 110, 10
    edittext   KeyFrameEdit, 122, 62, 34, 13, ES_NUMBER
    ltext      "&Data rate:", ControlLabel, 8, 84, 56, 8
    combobox   ControlBox, 68, 82, 88, 60, CBS_DROPDOWNLIST
    ltext      "KBytes/&Sec:", TargetLabel, 162, 84, 44, 8
    edittext   TargetEdit, 210, 82, 34, 13, ES_NUMBER
    checkbox   "&Peak (KBytes/Sec):", PeakCheck, 68, 102, 100, 10
    edittext   PeakEdit, 210, 100, 34, 13, ES_NUMBER
    ltext      "Frame si&ze:", SizeLabel, 8, 122, 56, 8
    combobox   SizeBox, 68, 120, 176, 140, CBS_DROPDOWNLIST
    ltext      "&Width:", WidthLabel, 68, 140, 30, 8
    edittext   WidthEdit, 100, 138, 34, 13, ES_NUMBER
    ltext      "&Height:", HeightLabel, 150, 140, 32, 8
    edittext   HeightEdit, 184, 138, 34, 13, ES_NUMBER
    ltext      "Frame &rate:", RateLabel, 8, 159, 56, 8
    combobox   RateBox, 68, 157, 88, 120, CBS_DROPDOWN
    ltext      "Pi&xels:", AspectLabel, 164, 159, 28, 8
    combobox   AspectBox, 194, 157, 50, 80, CBS_DROPDOWN
    ltext      "Field &order:", OrderLabel, 8, 178, 56, 8
    combobox   OrderBox, 68, 176, 116, 60, CBS_DROPDOWNLIST
    checkbox   "Render &alpha channel (uncompressed video formats only)", AlphaCheck, 8, 197, 236, 10
}

dialog AudioDialog, "", 0, 0, 252, 100 {
    style WS_CHILD | WS_CLIPSIBLINGS | DS_CONTROL | DS_3DLOOK
    checkbox   "&Include audio", AudioCheck, 8, 8, 120, 10
    ltext      "&Format:", AudioFormatLabel, 8, 26, 56, 8
    combobox   AudioFormatBox, 68, 24, 116, 100, CBS_DROPDOWNLIST
    pushbutton "&Configure...", ConfigureButton, 190, 23, 54, 14
    ltext      "&Rate (Hz):", SoundRateLabel, 8, 45, 56, 8
    combobox   SoundRateBox, 68, 43, 88, 120, CBS_DROPDOWNLIST
    ltext      "&Bits:", BitsLabel, 8, 64, 56, 8
    combobox   BitsBox, 68, 62, 88, 60, CBS_DROPDOWNLIST
    ltext      "C&hannels:", ChannelsLabel, 8, 83, 56, 8
    combobox   ChannelsBox, 68, 81, 88, 60, CBS_DROPDOWNLIST
}

dialog StreamingDialog, "", 0, 0, 252, 90 {
    style WS_CHILD | WS_CLIPSIBLINGS | DS_CONTROL | DS_3DLOOK
    checkbox   "&Prepare for streaming", StreamedCheck, 8, 8, 140, 10
    ltext      "&Method:", StyleLabel, 8, 26, 32, 8
    combobox   StyleBox, 42, 24, 142, 60, CBS_DROPDOWNLIST
    pushbutton "&Configure", ConfigureButton, 190, 23, 54, 14
    checkbox   "Optimize hints for &server (creates larger file)", OptimizeCheck, 8, 44, 236, 10
    ltext      "The formats of these settings have no hints. Choose H.264, MPEG-4 or JPEG pictures, and sound other than IMA 4:1 and aLaw 2:1.", NoHintsText, 8, 62, 236, 18
}

dialog TwoPassBox, "Two Pass Algorithm", 0, 0, 344, 232 {
    style WS_POPUP | WS_CAPTION | WS_SYSMENU | DS_MODALFRAME | DS_CENTER | DS_3DLOOK
    ltext      "Src Graph", -1, 8, 8, 60, 8
    rtext      "", SourceNow, 108, 8, 60, 8
    ltext      "", SourceLowest, 8, 72, 60, 8
    control    "", SourceGraph, "Static", 8, 18, 160, 52
    rtext      "", SourceHighest, 108, 72, 60, 8
    ltext      "Dst Graph", -1, 176, 8, 60, 8
    rtext      "", ResultNow, 276, 8, 60, 8
    ltext      "", ResultLowest, 176, 72, 60, 8
    control    "", ResultGraph, "Static", 176, 18, 160, 52
    rtext      "", ResultHighest, 276, 72, 60, 8
    ltext      "Integral", -1, 8, 86, 60, 8
    control    "", IntegralGraph, "Static", 8, 96, 160, 36
    ltext      "Derivative", -1, 176, 86, 60, 8
    control    "", DerivativeGraph, "Static", 176, 96, 160, 36
    ltext      "&Zoom:", -1, 8, 144, 54, 8
    control    "", ZoomBar, "QvKrn_Trackbar_Class", 64, 140, 228, 16, WS_TABSTOP
    rtext      "", ZoomText, 296, 144, 40, 8
    ltext      "&Position:", -1, 8, 164, 54, 8
    control    "", PositionBar, "QvKrn_Trackbar_Class", 64, 160, 228, 16, WS_TABSTOP
    rtext      "", PositionText, 296, 164, 40, 8
    ltext      "&Eccentricity:", -1, 8, 184, 54, 8
    control    "", EccentricityBar, "QvKrn_Trackbar_Class", 64, 180, 228, 16, WS_TABSTOP
    rtext      "", EccentricityText, 296, 184, 40, 8
    defpushbutton "&Compress", IDOK, 232, 210, 50, 14
    pushbutton "Cancel", IDCANCEL, 286, 210, 50, 14
}

version {
    "CompanyName", "Quorvane"
    "FileDescription", "Quorvane QuickTime File Format"
    "OLESelfRegister", ""
}
