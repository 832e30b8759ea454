language english

dialog 900, "Settings", 0, 0, 240, 180 {
    style WS_POPUP | WS_CAPTION | DS_3DLOOK
}
