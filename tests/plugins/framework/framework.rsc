language english

strings {
    70, "$d Bytes/Sec"
    71, "$d KBits/Sec"
    100, "Tape"
    101, "$d Hz, %s"
    102, "Mono"
    103, "Stereo"
    104, "%dx%d, %d bit"
    110, "Default"
    111, "As the source"
    112, "Speech"
    113, "Small and clear"
    120, "Sound"
}

dialog 200, "", 0, 0, 180, 62 {
    style WS_CHILD | WS_CLIPSIBLINGS | DS_CONTROL | DS_3DLOOK
    ltext    "&Rate:", -1, 7, 9, 50, 8
    edittext 201, 62, 7, 50, 13, ES_NUMBER
    checkbox "&Include sound", 202, 7, 26, 100, 10
    pushbutton "Re&set", 203, 7, 42, 50, 14
}

dialog 210, "Settings", 100, 100, 200, 80 {
    style WS_POPUP | WS_CAPTION | WS_VISIBLE | DS_3DLOOK
}
