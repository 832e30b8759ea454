#pragma once

#include <string>

#include "kernel/fileio/contract/host.h"

// What there is to know of a media file, as text in a sheet.

constexpr UINT QVFILEPROP_DIALOG = 115;  ///< the kernel's page for it

struct tPQVFILEPROPINFO {
    DWORD mode;   ///< 1: only when the page is among those wanted
    DWORD pages;  ///< bit 0 is the one page; 0 counts as 1
    LPCSTR path;
    LPCSTR title;
    IQvReadFile* file;     ///< when it is open already
    IQvFileIOManager* io;  ///< else opens it. Without either only the disk is asked
    UINT dialog;
};

extern "C" int QvFileProperties(HWND owner, const tPQVFILEPROPINFO* info, unsigned long size);

std::string FilePropertiesText(const tPQVFILEPROPINFO& info);
