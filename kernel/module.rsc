// The kernel library's own: every module that builds the kernel in has a version of its own.

language english

version {
    "CompanyName", "Quorvane"
    "FileDescription", "Quorvane Kernel"
}
