language english

version {
    "CompanyName", "Quorvane"
    "FileDescription", "Quorvane Tarvex"
}
