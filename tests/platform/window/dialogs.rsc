language neutral

// The controls are of a class of the tests, which notes what it hears and answers as the test wants.
dialog 1, "Names", 0, 0, 120, 60 {
    control "&Name:", 0xFFFF, "Listener", 4, 4, 30, 10, WS_CHILD | WS_VISIBLE
    control "", 40185, "Listener", 40, 4, 70, 10, WS_CHILD | WS_VISIBLE | WS_TABSTOP
    control "&Add", 10, "Listener", 4, 40, 30, 14, WS_CHILD | WS_VISIBLE | WS_TABSTOP
    control "OK", IDOK, "Listener", 40, 40, 30, 14, WS_CHILD | WS_VISIBLE | WS_TABSTOP
    control "Cancel", IDCANCEL, "Listener", 76, 40, 30, 14, WS_CHILD | WS_VISIBLE | WS_TABSTOP
}

dialog 2, "Impossible", 0, 0, 120, 60 {
    control "", 1, "There is no such class", 0, 0, 10, 10, WS_CHILD
}
