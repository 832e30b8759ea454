#pragma once

#include "platform/base/types.h"

// The system's own result codes. Each has its text in the kernel string table.

constexpr HRESULT QV_E_DISKFULL = MakeHresult(0x8004E002);
constexpr HRESULT QV_E_BUSY = MakeHresult(0x8004E005);
constexpr HRESULT QV_E_CREATE = MakeHresult(0x8004E006);  ///< the file can't be created
constexpr HRESULT QV_E_OPEN = MakeHresult(0x8004E007);    ///< the file can't be opened
constexpr HRESULT QV_E_READ = MakeHresult(0x8004E008);
constexpr HRESULT QV_E_WRITE = MakeHresult(0x8004E009);
constexpr HRESULT QV_E_NOTFOUND = MakeHresult(0x8004E00A);
constexpr HRESULT QV_E_FORMAT = MakeHresult(0x8004E00B);  ///< corrupt, or of an unknown format
constexpr HRESULT QV_E_CANCELLED = MakeHresult(0x8004E00C);
constexpr HRESULT QV_E_FILENAME = MakeHresult(0x8004E00D);
constexpr HRESULT QV_E_NORESOURCE = MakeHresult(0x8004E00E);
constexpr HRESULT QV_E_EXCEPTION = MakeHresult(0x8004E017);
constexpr HRESULT QV_E_DELETE = MakeHresult(0x8004E019);
constexpr HRESULT QV_E_NOAUDIO = MakeHresult(0x8004E01A);
constexpr HRESULT QV_E_NOVIDEO = MakeHresult(0x8004E01D);
constexpr HRESULT QV_E_AUDIOCODEC = MakeHresult(0x8004E01E);  ///< there is sound, but none that can be read
constexpr HRESULT QV_E_VIDEOCODEC = MakeHresult(0x8004E01F);  ///< the same of pictures
constexpr HRESULT QV_E_RENAME = MakeHresult(0x8004E020);
constexpr HRESULT QV_E_TOOMANYFILES = MakeHresult(0x8004E026);
constexpr HRESULT QV_E_FILEEXISTS = MakeHresult(0x8004E032);
constexpr HRESULT QV_E_FILETYPE = MakeHresult(0x8004E033);  ///< not handled by this program
constexpr HRESULT QV_E_SAMPLES = MakeHresult(0x8004E038);   ///< the file has fewer than it says
constexpr HRESULT QV_E_BUFFERSIZE = MakeHresult(0x8004E03C);
constexpr HRESULT QV_E_NORIFF = MakeHresult(0x8004E080);
constexpr HRESULT QV_E_NOLIST = MakeHresult(0x8004E081);
constexpr HRESULT QV_E_EMPTYCHUNK = MakeHresult(0x8004E082);
constexpr HRESULT QV_E_CHUNKSIZE = MakeHresult(0x8004E083);
constexpr HRESULT QV_E_NOPLUGIN = MakeHresult(0x8004E084);
constexpr HRESULT QV_E_NORENDERER = MakeHresult(0x8004E162);

/// After a file call that failed: a full disk has a code of its own, everything else the usual one of that step.
inline HRESULT FileFailure(HRESULT usual) { return GetLastError() == ERROR_DISK_FULL ? QV_E_DISKFULL : usual; }
