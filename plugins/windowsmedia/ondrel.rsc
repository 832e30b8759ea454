include "plugins/windowsmedia/page_ids.h"

language english

strings {
    70, "$d Bytes/Sec"
    71, "$d KBits/Sec"
    109, "*.wmv"
    110, "*.wma"
    111, "*.wmv;*.asf"
    112, "*.wma"
    120, "(Keep Original Size)"
    121, "Animation small (246 X 243)"
    122, "MPEG-4/Fractal small (176 X 144)"
    123, "Presentation small (160 X 120)"
    124, "Animation (320 X 240)"
    125, "(Custom)"
    186, "%02u:%02u:%02u.%02u"
    288, "Encoding Template Wizard"
    413, "Save As Windows Media Format"
    414, "Windows Media Audio 7"
    415, "Open Windows Media Format"
    417, "Audio: 16 Kbps, 16 KHz, Mono.\r\nVideo: 15fps, 176x144.\r\nUse this setting for streaming video and audio over 56k modems."
    419, "Audio"
    422, "Video"
    423, "Bitrate"
    424, "Summary"
    425, "Audio: 32 Kbps, 22 KHz, Stereo.\r\nUse this setting for streaming stereo radio and music over 56k modems."
    427, "Audio: 6.5 Kbps, 8 KHz, Mono. Use this setting for streaming voice-only audio over 14.4 Kbps modems."
    434, "Audio: 5 Kbps, 8 KHz, Mono.\r\nVideo: 15 fps, 176x144.\r\nWindows Media Video 7 for streaming video and voice over 28.8k modems."
    436, "Audio: 128 Kbps, 44 KHz, Stereo.\r\nUse this setting to encode CD transparency audio for delivery over high-speed Internet and LAN connections."
    438, "Audio: 64 Kbps, 44 KHz, Stereo.\r\nVideo: 30 fps, 320x240.\r\nUse this setting for very high quality video and near-CD-quality audio delivered overhigh-speed Internet and LAN connections."
    440, "Windows Media Video 7"
    441, "$d Hz, %s"
    442, "Mono"
    443, "Stereo"
    445, "%dx%d, %d bit"
    446, "*.asx;*.wax;*.wvx;*.wma;*.wmv;*.asf"
    447, ""
    448, "Audio: 64 Kbps, 44 KHz, Stereo.\r\nUse this setting to encode stereo music at near CD quality."
    450, "Audio: 96 Kbps, 44 KHz, Stereo.\r\nUse this setting to encode stereo music at CD quality."
    452, "Audio: 160 Kbps, 44 KHz, Stereo.\r\nUse this setting to encode stereo music at CD transparency."
    455, "Audio: 16 Kbps, 16 KHz, Mono.\r\nVideo: 15fps, 320x240.\r\nUse this setting for video and audio delivered over corporate LAN or dual-channel ISDN."
    457, "Audio: 32 Kbps, 22 KHz, Stereo.\r\nVideo: 30 fps, 320x240.\r\nUse this setting for  video and audio delivered over DSL, LAN or cable modem."
    459, "Audio: 64 Kbps, 44 KHz, Stereo.\r\nVideo: 30 fps, 320x240.\r\nUse this setting for high quality video and near-CD-quality audio delivered over LAN or cable modem."
    461, "Audio: 20 Kbps, 22 KHz, Mono.\r\nUse this setting for streaming mono radio and music over 28.8 Kbps modems."
    462, "Quorvane Windows Media Plug-In"
    463, "Reads and writes Windows Media music and films."
    464, "Version 1.0"
    465, "Copyright by Quorvane"
    466, "Our web site"
    501, "28.8 Kbps Video"
    502, "56 Kbps Video"
    503, "100 Kbps Video"
    504, "256 Kbps Video"
    505, "512 Kbps Video"
    506, "1 Mbps Video"
    511, "6.5 Kbps Voice"
    512, "28.8 Kbps FM Radio Mono"
    513, "56 Kbps Stereo"
    514, "64 Kbps Stereo Music"
    515, "96 Kbps Stereo Music"
    516, "128 Kbps CD Transparency Audio"
    517, "160 Kbps Stereo Music"
    61295, "You must enter a valid file name for the template."
    61296, "mms:;mmst:;mmsu:;http:;https:"
    61297, "Backing up DRM licences"
    61298, "Restoring  DRM licences"
}

dialog AudioDialog, "", 0, 0, 236, 54 {
    style WS_CHILD | WS_CLIPSIBLINGS | DS_CONTROL | DS_3DLOOK
    ltext    "&Format:", -1, 8, 10, 50, 8
    combobox FormatBox, 62, 8, 166, 100, CBS_DROPDOWNLIST
    ltext    "&Attributes:", -1, 8, 29, 50, 8
    combobox AttributesBox, 62, 27, 166, 120, CBS_DROPDOWNLIST
}

dialog VideoDialog, "", 0, 0, 236, 170 {
    style WS_CHILD | WS_CLIPSIBLINGS | DS_CONTROL | DS_3DLOOK
    ltext    "&Format:", -1, 8, 10, 50, 8
    combobox FormatBox, 82, 8, 146, 100, CBS_DROPDOWNLIST
    ltext    "F&rames/Second (1 - 60):", -1, 8, 30, 170, 8
    edittext FramesEdit, 188, 28, 40, 13, ES_NUMBER
    ltext    "&Second / IFrame (1 - 1000):", -1, 8, 48, 170, 8
    edittext KeyFrameEdit, 188, 46, 40, 13, ES_NUMBER
    checkbox "&Override default compression buffer (1 - 30 s):", BufferCheck, 8, 66, 176, 10
    edittext BufferEdit, 188, 64, 40, 13, ES_NUMBER
    ltext    "&Image Size:", -1, 8, 87, 70, 8
    combobox SizeBox, 82, 85, 146, 100, CBS_DROPDOWNLIST
    ltext    "&Width (1 - 800):", -1, 8, 107, 70, 8
    edittext WidthEdit, 82, 105, 34, 13, ES_NUMBER
    ltext    "&Height (1 - 600):", -1, 124, 107, 66, 8
    edittext HeightEdit, 194, 105, 34, 13, ES_NUMBER
    ltext    "&Quality:", -1, 8, 131, 70, 8
    control  "", QualityBar, "QvKrn_Trackbar_Class", 82, 127, 116, 16, WS_TABSTOP
    rtext    "", QualityText, 200, 131, 28, 8
    ltext    "Smooth movement", -1, 82, 146, 62, 8
    rtext    "Sharp pictures", -1, 144, 146, 54, 8
}

dialog BitrateDialog, "", 0, 0, 236, 104 {
    style WS_CHILD | WS_CLIPSIBLINGS | DS_CONTROL | DS_3DLOOK
    checkbox "&28.8 Modem", ModemCheck, 8, 10, 130, 10
    edittext ModemEdit, 148, 8, 80, 13
    checkbox "Internet &56 Modem", FastModemCheck, 8, 28, 130, 10
    edittext FastModemEdit, 148, 26, 80, 13
    checkbox "I&SDN", IsdnCheck, 8, 46, 130, 10
    edittext IsdnEdit, 148, 44, 80, 13
    checkbox "&High Speed Internet", BroadbandCheck, 8, 64, 130, 10
    edittext BroadbandEdit, 148, 62, 80, 13
    checkbox "&Internet/LAN", LanCheck, 8, 82, 130, 10
    edittext LanEdit, 148, 80, 80, 13
}

dialog SummaryDialog, "", 0, 0, 236, 104 {
    style WS_CHILD | WS_CLIPSIBLINGS | DS_CONTROL | DS_3DLOOK
    ltext    "&Title:", -1, 8, 10, 50, 8
    edittext TitleEdit, 62, 8, 166, 13, ES_AUTOHSCROLL
    ltext    "&Author:", -1, 8, 28, 50, 8
    edittext AuthorEdit, 62, 26, 166, 13, ES_AUTOHSCROLL
    ltext    "Cop&yright:", -1, 8, 46, 50, 8
    edittext CopyrightEdit, 62, 44, 166, 13, ES_AUTOHSCROLL
    ltext    "&Description:", -1, 8, 64, 50, 8
    edittext DescriptionEdit, 62, 62, 166, 13, ES_AUTOHSCROLL
    ltext    "&Rating:", -1, 8, 82, 50, 8
    edittext RatingEdit, 62, 80, 166, 13, ES_AUTOHSCROLL
}

// The wizard's pages.

dialog WizardNameDialog, "", 0, 0, 252, 130 {
    style WS_CHILD | WS_CLIPSIBLINGS | DS_CONTROL | DS_3DLOOK
    ltext    "What is the template called, and what is it for?", -1, 12, 10, 228, 8
    ltext    "Na&me:", -1, 12, 32, 56, 8
    edittext WizardNameEdit, 72, 30, 168, 13, ES_AUTOHSCROLL
    ltext    "&Description:", -1, 12, 52, 56, 8
    edittext WizardDescriptionEdit, 72, 50, 168, 66, ES_MULTILINE | WS_VSCROLL
}

dialog WizardRatesDialog, "", 0, 0, 252, 130 {
    style WS_CHILD | WS_CLIPSIBLINGS | DS_CONTROL | DS_3DLOOK
    ltext       "One file can hold the pictures for several connections. Each viewer gets the best that their connection can take.", -1, 12, 10, 228, 18
    radiobutton "&Use multiple bit rate video", ManyRatesButton, 12, 38, 228, 10, WS_GROUP | WS_TABSTOP
    radiobutton "Use single bit rate &video", OneRateButton, 12, 54, 228, 10
}

dialog WizardBandsDialog, "", 0, 0, 252, 130 {
    style WS_CHILD | WS_CLIPSIBLINGS | DS_CONTROL | DS_3DLOOK
    ltext    "Which connections is the film for, and how much can each take?", -1, 12, 10, 228, 8
    checkbox "&28.8 Modem", ModemCheck, 12, 30, 140, 10
    edittext ModemEdit, 160, 28, 80, 13
    checkbox "Internet &56 Modem", FastModemCheck, 12, 48, 140, 10
    edittext FastModemEdit, 160, 46, 80, 13
    checkbox "I&SDN", IsdnCheck, 12, 66, 140, 10
    edittext IsdnEdit, 160, 64, 80, 13
    checkbox "&High Speed Internet", BroadbandCheck, 12, 84, 140, 10
    edittext BroadbandEdit, 160, 82, 80, 13
    checkbox "Internet/&LAN", LanCheck, 12, 102, 140, 10
    edittext LanEdit, 160, 100, 80, 13
}

dialog WizardNetworkDialog, "", 0, 0, 252, 130 {
    style WS_CHILD | WS_CLIPSIBLINGS | DS_CONTROL | DS_3DLOOK
    ltext       "Which connection is the film for?", -1, 12, 10, 228, 8
    radiobutton "&28.8 Modem", FirstNetworkButton + 0, 12, 30, 228, 10, WS_GROUP | WS_TABSTOP
    radiobutton "Internet &56 Modem", FirstNetworkButton + 1, 12, 46, 228, 10
    radiobutton "I&SDN", FirstNetworkButton + 2, 12, 62, 228, 10
    radiobutton "&High Speed Internet", FirstNetworkButton + 3, 12, 78, 228, 10
    radiobutton "Internet/&LAN", FirstNetworkButton + 4, 12, 94, 228, 10
}

dialog WizardSoundDialog, "", 0, 0, 252, 130 {
    style WS_CHILD | WS_CLIPSIBLINGS | DS_CONTROL | DS_3DLOOK
    ltext    "How is the sound coded?", -1, 12, 10, 228, 8
    ltext    "&Format:", -1, 12, 32, 56, 8
    combobox FormatBox, 72, 30, 168, 100, CBS_DROPDOWNLIST
    ltext    "&Attributes:", -1, 12, 52, 56, 8
    combobox AttributesBox, 72, 50, 168, 120, CBS_DROPDOWNLIST
}

dialog WizardResampleDialog, "", 0, 0, 252, 130 {
    style WS_CHILD | WS_CLIPSIBLINGS | DS_CONTROL | DS_3DLOOK
    ltext    "Sound that comes in another rate can be brought to the codec's own before.", -1, 12, 10, 228, 18
    checkbox "&Resample audio prior to encode", ResampleCheck, 12, 38, 228, 10
    ltext    "Ra&te (Hz):", ResampleLabel, 24, 58, 48, 8
    combobox ResampleBox, 76, 56, 70, 80, CBS_DROPDOWNLIST
}

dialog WizardVideoDialog, "", 0, 0, 252, 130 {
    style WS_CHILD | WS_CLIPSIBLINGS | DS_CONTROL | DS_3DLOOK
    ltext    "How are the pictures coded?", -1, 12, 10, 228, 8
    checkbox "&Store Video in File", StoreVideoCheck, 12, 30, 228, 10
    ltext    "&Format:", -1, 12, 52, 56, 8
    combobox FormatBox, 72, 50, 168, 100, CBS_DROPDOWNLIST
}

dialog WizardPicturesDialog, "", 0, 0, 252, 130 {
    style WS_CHILD | WS_CLIPSIBLINGS | DS_CONTROL | DS_3DLOOK
    ltext    "How large are the pictures, and what matters more?", -1, 12, 10, 228, 8
    ltext    "&Width:", -1, 12, 32, 56, 8
    edittext WidthEdit, 72, 30, 40, 13, ES_NUMBER
    ltext    "&Height:", -1, 124, 32, 40, 8
    edittext HeightEdit, 168, 30, 40, 13, ES_NUMBER
    ltext    "&Quality:", -1, 12, 56, 56, 8
    control  "", QualityBar, "QvKrn_Trackbar_Class", 72, 52, 136, 16, WS_TABSTOP
    ltext    "Smooth movement", -1, 72, 72, 68, 8
    rtext    "Sharp pictures", -1, 148, 72, 60, 8
}

dialog ChooserDialog, "", 0, 0, 252, 40 {
    style WS_CHILD | WS_CLIPSIBLINGS | DS_CONTROL | DS_3DLOOK
    ltext      "&Template:", -1, 8, 10, 44, 8
    combobox   TemplateBox, 56, 8, 188, 120, CBS_DROPDOWNLIST
    pushbutton "C&ustom...", CustomButton, 140, 25, 50, 14
    pushbutton "&Edit...", EditButton, 194, 25, 50, 14
}

version {
    "CompanyName", "Quorvane"
    "FileDescription", "Quorvane Windows Media File Format"
    "OLESelfRegister", ""
}
