#include "app/shell/skin/fonts.h"

#include "app/program.h"
#include "platform/base/resource.h"
#include "platform/base/text.h"
#include "platform/window/window.h"

namespace {

constexpr UINT FontResources[] = {1, 2};
constexpr char CheckedFace[] = "QvLogo";

HANDLE AddFont(UINT id) {
    const HRSRC resource = QvFindResource(program.language, MAKEINTRESOURCE(id), RT_FONT);
    const void* const bytes = resource ? LockResource(QvLoadResource(program.language, resource)) : nullptr;
    DWORD count = 0;
    return bytes ? AddFontMemResourceEx(bytes, QvSizeofResource(program.language, resource), nullptr, &count) : nullptr;
}

bool IsInstalled(const char* name) {
    const HFONT font = CreateFont(10, 10, 0, 0, FW_BOLD, 0, 0, 0, ANSI_CHARSET, OUT_TT_PRECIS, CLIP_DEFAULT_PRECIS,
                                  PROOF_QUALITY, FF_MODERN, name);
    const HDC screen = GetDC(nullptr);
    const HGDIOBJ old = SelectObject(screen, font);
    char face[LF_FACESIZE]{};
    GetTextFace(screen, sizeof face, face);
    SelectObject(screen, old);
    ReleaseDC(nullptr, screen);
    DeleteObject(font);
    return EqualNoCase(face, name);
}

}  // namespace

ProgramFonts::ProgramFonts() {
    for (const UINT id : FontResources) fonts_.push_back(AddFont(id));
}

ProgramFonts::~ProgramFonts() {
    for (const HANDLE font : fonts_) RemoveFontMemResourceEx(font);
}

bool ProgramFonts::AreUsable() { return IsInstalled(CheckedFace); }
