language english

strings {
    70, "$d Bytes/Sec"
    71, "$d KBits/Sec"
    109, "*.mpg"
    413, "Save As MPEG"
    414, "MPEG"
    421, "*.mp2;*.mpg;*.mpeg;*.m1v;*.m1a;*.m2v;*.m2a"
    422, "Open MPEG"
    431, "$d Hz, %s"
    432, "Mono"
    433, "Stereo"
    435, "%dx%d, %d bit"
    481, "VideoCD NTSC"
    482, "Default"
    483, "VideoCD PAL"
    484, "SVCD NTSC"
    485, "SVCD PAL"
}

version {
    "CompanyName", "Quorvane"
    "FileDescription", "Quorvane MPEG File Format"
    "OLESelfRegister", ""
}
