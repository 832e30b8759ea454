#include "app/shell/fonts.h"

#include <string>
#include <utility>

#include "app/program.h"
#include "kernel/runtime/results.h"
#include "platform/base/file.h"
#include "platform/base/resource.h"
#include "platform/base/text.h"
#include "platform/window/window.h"

namespace {

constexpr struct {
    UINT resource;
    const char* file;
} Files[] = {{1, "QvHandle.fnt"}, {2, "QvLogo.ttf"}};
constexpr char CheckedFace[] = "QvLogo";

/// Of this process alone, since the program's own folder can't be written to.
std::string folder;

std::string MakeFolder() {
    char parent[MAX_PATH], path[MAX_PATH];
    if (!GetTempPath(sizeof parent, parent) || !GetTempFileName(parent, "QvF", 0, path)) return {};
    DeleteFile(path);
    return CreateDirectory(path, nullptr) ? std::string(path) + '\\' : std::string();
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

HRESULT Resource_WriteToFile(UINT id, LPCSTR type, LPCSTR path) {
    const HRSRC resource = QvFindResource(program.language, MAKEINTRESOURCE(id), type);
    if (!resource) return QV_E_NOTFOUND;
    const void* const bytes = LockResource(QvLoadResource(program.language, resource));
    const DWORD size = QvSizeofResource(program.language, resource);
    if (!bytes || !size) return E_UNEXPECTED;
    const UniqueFile file(CreateFile(path, GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ, nullptr, OPEN_ALWAYS,
                                     FILE_ATTRIBUTE_NORMAL, nullptr));
    if (!file) return QV_E_OPEN;
    DWORD written = 0;
    const bool isWhole = WriteFile(file.get(), bytes, size, &written, nullptr) && written == size;
    return isWhole && SetEndOfFile(file.get()) ? S_OK : QV_E_WRITE;
}

HRESULT Fonts_Install() {
    folder = MakeFolder();
    if (folder.empty()) return QV_E_OPEN;
    for (const auto& [resource, name] : Files) {
        const std::string path = folder + name;
        if (const HRESULT hr = Resource_WriteToFile(resource, RT_FONT, path.c_str()); FAILED(hr)) return hr;
        AddFontResource(path.c_str());
    }
    return IsInstalled(CheckedFace) ? S_OK : S_FALSE;
}

void Fonts_Remove() {
    const std::string old = std::exchange(folder, {});
    if (old.empty()) return;
    for (const auto& [resource, name] : Files) {
        const std::string path = old + name;
        RemoveFontResource(path.c_str());
        DeleteFile(path.c_str());
    }
    RemoveDirectory(old.c_str());
}
