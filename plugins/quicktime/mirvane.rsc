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
    430, "Uncompressed"
    431, "$d Hz, %s"
    432, "Mono"
    433, "Stereo"
    434, "<unknown>"
    435, "%dx%d, %d bit"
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
