#include "platform/screen/fonts.h"

#include <fontconfig/fontconfig.h>
#include <sys/mman.h>

#include <algorithm>
#include <list>
#include <mutex>

#include "platform/base/native.h"
#include "platform/base/sync.h"
#include "platform/base/text.h"
#include "platform/screen/device_context.h"
#include "platform/screen/typeface.h"

namespace {

constexpr int InterfaceHeight = -11;  // 8 points

/// Fontconfig reads files only. These have no name, so whatever ends the process ends them, too.
struct AddedFonts {
    Lock lock;
    std::list<Descriptor> files;
};

AddedFonts& TheAddedFonts() {
    static AddedFonts& fonts = *new AddedFonts;
    return fonts;
}

bool AddToProcess(const Descriptor& file) {
    const std::string path = "/proc/self/fd/" + std::to_string(file.Get());
    return FcConfigAppFontAddFile(nullptr, reinterpret_cast<const FcChar8*>(path.c_str())) == FcTrue;
}

}  // namespace

LOGFONT InterfaceFont(int weight) {
    return {.lfHeight = InterfaceHeight,
            .lfWeight = weight,
            .lfCharSet = DEFAULT_CHARSET,
            .lfPitchAndFamily = VARIABLE_PITCH | FF_SWISS,
            .lfFaceName = "MS Shell Dlg"};
}

std::shared_ptr<FontObject> NewFontObject(const LOGFONT& description) {
    const auto font = std::make_shared<FontObject>();
    font->description = description;
    font->description.lfFaceName[LF_FACESIZE - 1] = 0;
    font->typeface = Typeface::Find(font->description);
    return font;
}

HFONT CreateFontIndirect(const LOGFONT* description) { return NewObjectHandle<HFONT>(NewFontObject(*description)); }

HFONT CreateFont(int height, int width, int escapement, int orientation, int weight, DWORD italic, DWORD underline,
                 DWORD strikeOut, DWORD charSet, DWORD outPrecision, DWORD clipPrecision, DWORD quality,
                 DWORD pitchAndFamily, LPCSTR face) {
    LOGFONT description{height,
                        width,
                        escapement,
                        orientation,
                        weight,
                        italic != 0,
                        underline != 0,
                        strikeOut != 0,
                        static_cast<BYTE>(charSet),
                        static_cast<BYTE>(outPrecision),
                        static_cast<BYTE>(clipPrecision),
                        static_cast<BYTE>(quality),
                        static_cast<BYTE>(pitchAndFamily),
                        {}};
    lstrcpyn(description.lfFaceName, face ? face : "", LF_FACESIZE);
    return CreateFontIndirect(&description);
}

HANDLE AddFontMemResourceEx(const void* bytes, DWORD size, void*, DWORD* count) {
    Descriptor file(memfd_create("font", MFD_CLOEXEC));
    if (!file || !WriteWhole(file.Get(), bytes, size)) return nullptr;
    AddedFonts& added = TheAddedFonts();
    std::lock_guard guard(added.lock);
    if (!AddToProcess(file)) return nullptr;
    added.files.push_back(std::move(file));
    Typeface::ForgetAll();
    *count = 1;
    return &added.files.back();
}

BOOL RemoveFontMemResourceEx(HANDLE font) {
    AddedFonts& added = TheAddedFonts();
    std::lock_guard guard(added.lock);
    if (added.files.remove_if([&](const Descriptor& file) { return &file == font; }) == 0) return FALSE;
    FcConfigAppFontClear(nullptr);  // it can only forget all at once
    for (const Descriptor& other : added.files) AddToProcess(other);
    Typeface::ForgetAll();
    return TRUE;
}

BOOL GetTextMetrics(HDC handle, TEXTMETRIC* out) {
    const auto dc = FindDeviceContext(handle);
    if (!dc) return FALSE;
    const FontObject& font = *dc->state.font.object;
    const FontMetrics& metrics = font.typeface->Metrics();
    *out = {};
    out->tmAscent = metrics.ascent;
    out->tmDescent = metrics.descent;
    out->tmHeight = metrics.ascent + metrics.descent;
    out->tmInternalLeading = std::max(0, out->tmHeight - metrics.emHeight);
    out->tmAveCharWidth = metrics.averageWidth;
    out->tmMaxCharWidth = metrics.maximumWidth;
    out->tmWeight = font.description.lfWeight == FW_DONTCARE ? FW_NORMAL : font.description.lfWeight;
    out->tmDigitizedAspectX = out->tmDigitizedAspectY = GetDeviceCaps(handle, LOGPIXELSY);
    out->tmItalic = font.description.lfItalic;
    out->tmUnderlined = font.description.lfUnderline;
    out->tmStruckOut = font.description.lfStrikeOut;
    // In a text metric the bit means the opposite of its name: set for variable widths.
    out->tmPitchAndFamily = font.typeface->IsFixedPitch() ? BYTE{FF_MODERN} : static_cast<BYTE>(FIXED_PITCH | FF_SWISS);
    out->tmCharSet = ANSI_CHARSET;
    return TRUE;
}

int GetTextFace(HDC handle, int size, LPSTR out) {
    const auto dc = FindDeviceContext(handle);
    if (!dc) return 0;
    const std::string& family = dc->state.font.object->typeface->Family();
    if (!out) return static_cast<int>(family.size()) + 1;
    if (size <= 0) return 0;
    lstrcpyn(out, family.c_str(), size);
    return lstrlen(out);
}

int GetTextCharset(HDC) { return ANSI_CHARSET; }
