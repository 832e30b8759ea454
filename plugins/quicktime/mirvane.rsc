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
    416, "*.mov;*.qt;*.dv;*.gif"
    417, ""
    418, "Default Template"
    419, "Version 1.2 (Build 202)"
    420, "Quorvane QuickTime File Format Plug-in"
    421, "Reads the films of phones, cameras and editing programs, and writes movies that every player opens. QuickTime is a trademark of its owner."
    422, "Our web site"
    429, "Copyright by Quorvane"
    430, "Uncompressed"
    431, "$d Hz, %s"
    432, "Mono"
    433, "Stereo"
    434, "<unknown>"
    435, "%dx%d, %d bit"
    496, "28.8 Kbps Audio"
    497, "Audio: 16 bit 11 KHz Mono. IMA 4:1 compression.\r\nUse this setting for streaming audio-only over 28.8k modems"
    498, "56 Kbps Video"
    499, "Audio: 16 bit 11 KHz Mono. IMA 4:1 compression.\r\nVideo: 15 fps, 160x120.\r\nUse this setting for streaming video and audio over 56k modems"
    500, "100 Kbps Video"
    501, "Audio: 16 bit 16 KHz Mono. IMA 4:1 compression.\r\nVideo: 15 fps, 320x240.\r\nUse this setting for video and audio over dual-channel ISDN"
    502, "256 Kbps Video"
    503, "Audio: 32 Kbps, 32 KHz Stereo. MPEG Layer-3.\r\nVideo: 30 fps, 320x240.\r\nUse this setting for video and audio over DSL or cable modem"
    504, "512 Kbps Video"
    505, "Audio: 48 Kbps, 44 KHz Stereo. MPEG Layer-3.\r\nVideo: 30 fps, 320x240.\r\nUse this setting for good video and audio over DSL or cable modem"
    506, "1 Mbps Video"
    507, "Audio: 56 Kbps, 48 KHz Stereo. MPEG Layer-3.\r\nVideo: 30 fps, 320x240.\r\nUse this setting for high quality video and audio over fast connections"
    508, "Render $s, $.3f fps video with $s audio"
    509, "Render $s, $.3f fps  video"
    510, "Render $s audio"
    511, "3 Mbps Video"
    512, "Audio: 56 Kbps, 48 KHz Stereo. MPEG Layer-3.\r\nVideo: 30 fps, 640x480.\r\nUse this setting for large pictures that play from disk"
}

bitmap 1001, "pictures/movie.svg#movie", 8

dialog NoticeDialog, "Quorvane QuickTime File Format Plug-in", 0, 0, 276, 158 {
    style WS_POPUP | WS_CAPTION | WS_SYSMENU | DS_MODALFRAME | DS_3DLOOK
    control  "", NoticePicture, "QvKrn_Static_Class", 10, 10, 32, 30
    ltext    "The Quorvane QuickTime plug-in was not able to initialize the QuickTime components on your system.  It appears that QuickTime for Windows is not properly installed. ", 1025, 52, 10, 214, 28
    ltext    "If you are connected to the internet,  QuickTime can be installed from the following location:", 1027, 52, 44, 214, 18
    control  "Support on our web site", NoticeLink, "QvKrn_Static_Class", 52, 66, 214, 10, WS_TABSTOP | QVSTS_LINK | QVSTS_MOUSE
    ltext    "QuickTime files can not be read or written without a full installation of the QuickTime components,  including the authoring components.", -1, 52, 82, 214, 26
    ltext    "QuickTime is a trademark of its owner.", 1026, 52, 114, 214, 10
    checkbox "&Do not show this message again", NoticeCheck, 10, 138, 180, 10
    defpushbutton "&OK", IDOK, 216, 136, 50, 14
}

version {
    "CompanyName", "Quorvane"
    "FileDescription", "Quorvane QuickTime File Format"
    "OLESelfRegister", ""
}
