language english

strings {
    1000, "DC Offset"
    1100, "Auto Trim/Crop"
    2000, "Normalize"
    3000, "Resample"
    3300, "Bit Depth Conversion"
    3400, "Channel Converter"
}

version {
    "CompanyName", "Quorvane"
    "FileDescription", "Tarvex Plug-In Pack"
    "OLESelfRegister", ""
}
