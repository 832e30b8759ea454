#pragma once

#include "kernel/fileio/contract/host.h"
#include "kernel/runtime/metric.h"
#include "platform/base/types.h"

// Choosing files and folders, and what such dialogs show.

/// When the notice of a format plug-in that needs another component comes.
enum _FioWizardContext_ : int {
    FIOWIZARD_FIRSTTIME = 1,
    FIOWIZARD_ONCE = 2,  ///< in each process
    FIOWIZARD_ENABLED = 3,
    FIOWIZARD_ONCEIFENABLED = 4,
};

extern "C" {
/// S_OK with the file in `path`, which also says where to begin; E_FAIL when none was chosen. The topic `helpId` of
/// `helpFile` opens by the button that OFN_SHOWHELP adds; without a file it is one of the module's help.
HRESULT QvSelectFileDlg(HWND owner, LPCSTR title, LPSTR path, unsigned maxPath, LPCSTR filter, int* filterIndex,
                        HQVMETRIC store, unsigned long helpId, LPSTR helpFile, unsigned long reserved,
                        int showFileTypes);
HRESULT QvSelectFileDlgEx(HWND owner, LPCSTR title, LPSTR path, unsigned maxPath, LPCSTR filter, int* filterIndex,
                          HQVMETRIC store, unsigned long helpId, LPSTR helpFile, unsigned long reserved,
                          int showFileTypes, unsigned long flags);
/// A file that may be there already: the user is asked before it is replaced.
HRESULT QvGetFileNameForWriteDlg(HWND owner, LPCSTR title, LPSTR path, unsigned maxPath, LPCSTR filter,
                                 int* filterIndex, HQVMETRIC store, unsigned long helpId, LPSTR helpFile,
                                 unsigned long reserved, int showFileTypes);

/// The folder with a backslash at its end. `path` has room for MAX_PATH and stays as it is after a cancel.
HRESULT QvSelectDirectoryDlg(HWND owner, LPCSTR title, LPSTR path, unsigned len);
HRESULT QvSelectDirectoryDlgEx(HWND owner, LPCSTR title, LPSTR path, unsigned len, int startAtPath, int rootDesktop);

unsigned long QvGetDllVersion(LPCSTR dll);
/// Puts "..." in the place of folders until the path fits.
BOOL QvCalcPathEllipsis(HDC dc, LPSTR path, int width);
/// "52.6 GB free" on the disk of the path, or "Free space unknown". `out` holds 64 bytes.
void QvFormatDiskFreeSpace(LPCSTR path, LPSTR out);
/// A control of a side panel comes to stand below one of the dialog, `extra` wider on each side.
BOOL QvSetPosHookControl(HWND hookDlg, HWND dlg, UINT refId, UINT ctrlId, int extra);
}

/// What the plug-in answers; 1 when there was nothing to show.
int QvShowFioInstallWizard(HWND parent, IQvFileIOManager* fio, unsigned long index, int isReader,
                           _FioWizardContext_ context, int offer);
int QvShowFioInstallWizard(HWND parent, IQvFileIOManager* fio, LPCSTR path, _FioWizardContext_ context, int offer);
