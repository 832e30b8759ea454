language english

    menu 162 {
    popup "&Meter" {
        item "Reset Clip", 40011 separator item "-12 to 0 dB", 40001 item "-24 to 0 dB", 40002 item "-42 to 0 dB",
            40003 item "-60 to 0 dB", 40004 item "-78 to 0 dB", 40005 item "-90 to 0 dB", 40006 item "-120 to 0 dB",
            40007 item "-138 to 0 dB", 40008 separator item "Show Labels", 40010 item "Hold Peaks",
            40012 item "Hold Valleys", 40013
    }
}
