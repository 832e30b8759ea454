language english
rcdata 500, "plugin.map"
data "PALETTE", "grey", "plugin.map"
strings {
    15, "fifteen"
    16, "sixteen"
    31, "Größe"
}
version {
    "CompanyName", "Quorvane"
    "OLESelfRegister", ""
}

language german
strings { 16, "sechzehn" }
