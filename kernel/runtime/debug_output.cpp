#include "kernel/runtime/system.h"
#include "platform/base/file.h"
#include "platform/base/registry.h"
#include "platform/base/text.h"
#include "platform/window/window.h"

namespace {

HANDLE OpenDebugFile() {
    char path[MAX_PATH_UTF8];
    GetProfileString("Debug", "LogToFilePath", "COM1", path, sizeof path);
    // The default names a serial port, which opens nothing here: without the setting there is no log.
    return CreateFile(path, GENERIC_WRITE, 0, nullptr, OPEN_ALWAYS, FILE_ATTRIBUTE_NORMAL, nullptr);
}

void WriteToFile(LPCSTR text, BOOL newLine) {
    static const HANDLE file = OpenDebugFile();
    if (file == INVALID_HANDLE_VALUE) return;
    WriteFile(file, text, static_cast<DWORD>(lstrlen(text)), nullptr, nullptr);
    if (newLine) WriteFile(file, "\r\n", 2, nullptr, nullptr);
}

/// Lines at the bottom of the screen, over the program's own windows.
class ScreenBox {
public:
    ScreenBox() {
        const HDC dc = Open();
        GetClipBox(dc, &box_);
        box_.left = 1;
        box_.right -= 80;
        SIZE digit{};
        GetTextExtentPoint32(dc, "0", 1, &digit);
        const UINT lines = GetProfileInt("Debug", "LogToScreenLines", 5);
        if (lines > 0) box_.top = box_.bottom - static_cast<LONG>(lines) * digit.cy;
        FillRect(dc, &box_, Brush(LTGRAY_BRUSH));
        FrameRect(dc, &box_, Brush(BLACK_BRUSH));
        InflateRect(&box_, -1, -1);
        next_ = {box_.left, box_.top};
        ReleaseDC(nullptr, dc);
    }

    void Write(LPCSTR text, BOOL newLine) {
        const HDC dc = Open();
        SIZE size{};
        GetTextExtentPoint32(dc, text, lstrlen(text), &size);
        const RECT place{next_.x, next_.y, next_.x + size.cx + 2, next_.y + size.cy};
        FillRect(dc, &place, Brush(WHITE_BRUSH));
        TextOut(dc, next_.x, next_.y, text, lstrlen(text));
        next_ = newLine ? POINT{box_.left, next_.y + size.cy} : POINT{next_.x + size.cx, next_.y};
        if (!PtInRect(&box_, next_) || next_.y + size.cy > box_.bottom) next_ = {box_.left, box_.top};
        if (box_.bottom - box_.top > 2 * size.cy) {
            const RECT rest{next_.x, next_.y, box_.right, next_.y + size.cy};
            FillRect(dc, &rest, Brush(LTGRAY_BRUSH));
        }
        ReleaseDC(nullptr, dc);
    }

private:
    static HBRUSH Brush(int stock) { return static_cast<HBRUSH>(GetStockObject(stock)); }
    static HDC Open() {
        const HDC dc = GetDC(nullptr);
        SelectObject(dc, GetStockObject(ANSI_FIXED_FONT));
        return dc;
    }

    RECT box_{};
    POINT next_{};
};

}  // namespace

void QvDebugString(LPCSTR text, BOOL newLine, LONG mode) {
    if (mode == QVDEBUG_FILE) {
        WriteToFile(text, newLine);
        return;
    }
    static ScreenBox box;
    box.Write(text, newLine);
}
