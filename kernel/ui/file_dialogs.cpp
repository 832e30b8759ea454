#include "kernel/ui/file_dialogs.h"

#include "kernel/runtime/kernel_state.h"
#include "kernel/runtime/path.h"
#include "kernel/runtime/printf.h"
#include "kernel/runtime/strings.h"
#include "platform/base/text.h"

namespace {

constexpr UINT UnknownSpaceText = 4258;
constexpr UINT SpaceText = 4259;
constexpr DWORD TenthOfMegabyte = 102'400;
constexpr LONG TextRoom = 64;

}  // namespace

void QvFormatDiskFreeSpace(LPCSTR path, LPSTR out) {
    const DWORD space = path && *path ? QvGetDiskFreeSpace(path, TenthOfMegabyte) : 0;
    if (space)
        FormatText(out, TextRoom, QvGetString2(KernelLanguage(), SpaceText), space);
    else
        lstrcpyn(out, QvGetString2(KernelLanguage(), UnknownSpaceText), TextRoom);
}
