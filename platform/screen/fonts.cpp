#include "platform/screen/fonts.h"

#include <fontconfig/fontconfig.h>

#include <algorithm>
#include <mutex>
#include <vector>

#include "platform/base/file.h"
#include "platform/base/sync.h"
#include "platform/base/text.h"
#include "platform/screen/device_context.h"
#include "platform/screen/typeface.h"

namespace {

constexpr int InterfaceHeight = -11;  // 8 points

struct AddedFonts {
    Lock lock;
    std::vector<std::string> files;  // fontconfig can only forget all at once
};

AddedFonts& TheAddedFonts() {
    static AddedFonts& fonts = *new AddedFonts;
    return fonts;
}

bool AddToProcess(const std::string& file) {
    return FcConfigAppFontAddFile(nullptr, reinterpret_cast<const FcChar8*>(file.c_str())) == FcTrue;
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

int AddFontResource(LPCSTR path) {
    const std::string file = ToNativePath(path);
    if (file.empty()) return 0;
    AddedFonts& added = TheAddedFonts();
    std::lock_guard guard(added.lock);
    if (!AddToProcess(file)) return 0;
    added.files.push_back(file);
    Typeface::ForgetAll();
    return 1;
}

BOOL RemoveFontResource(LPCSTR path) {
    const std::string file = ToNativePath(path);
    AddedFonts& added = TheAddedFonts();
    std::lock_guard guard(added.lock);
    const auto place = std::find(added.files.begin(), added.files.end(), file);
    if (place == added.files.end()) return FALSE;
    added.files.erase(place);
    FcConfigAppFontClear(nullptr);
    for (const std::string& other : added.files) AddToProcess(other);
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
