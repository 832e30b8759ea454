language neutral

// The settings of the effect that adds.
dialog 700, "", 0, 0, 220, 90 {
    style WS_CHILD | WS_CLIPSIBLINGS | DS_CONTROL
    ltext    "&Number to add:", -1, 7, 9, 60, 8
    edittext 701, 70, 7, 40, 12, ES_NUMBER
    groupbox "Test", -1, 7, 26, 206, 57
}

strings {
    700, "Adding"
}
