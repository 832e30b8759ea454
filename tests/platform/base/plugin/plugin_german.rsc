language german
rcdata 501, "plugin.rsc"
version {
    "QvLangID", "SBCS:0407"
    "QvLangName", "Deutsch"
}
