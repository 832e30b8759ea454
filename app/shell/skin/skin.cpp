#include "app/shell/skin/skin.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "app/preferences.h"
#include "kernel/controls/tab_control.h"
#include "kernel/runtime/chunks.h"
#include "kernel/runtime/lang_windows.h"
#include "platform/base/file.h"
#include "platform/base/registry.h"

namespace {

constexpr COLORREF Magenta = RGB(255, 0, 255);
constexpr DWORD WithoutProfile = 0x80000000;  ///< in the preference "Skin Option Flags"
constexpr UINT BackgroundPicture = 13;        ///< only language modules have one
constexpr UINT MainButtonPicture = 91;
constexpr UINT ExplorerButtonPicture = 385;
constexpr UINT ExplorerIconPicture = 386;
constexpr int ButtonSize = 18;
constexpr int IconSize = 16;
constexpr int LargestGlyph = 256;
constexpr std::size_t FileHeaderSize = 14;
constexpr LONGLONG LargestFile = 64 << 20;

// ---- Where the pictures come from

/// The section of "skins.ini" that describes the skin.
class Profile {
public:
    explicit Profile(bool isRead) {
        if (!isRead) return;
        folder_ = FromNativePath(DataFolder());
        if (!folder_.ends_with('\\')) folder_ += '\\';
        path_ = folder_ + "skins.ini";
        section_ = Text("skins", "UseSection", "skins");
    }
    std::string Text(const char* key) const { return Text(section_.c_str(), key, ""); }
    int Number(const std::string& key, int fallback) const {
        if (path_.empty()) return fallback;
        return static_cast<int>(GetPrivateProfileInt(section_.c_str(), key.c_str(), fallback, path_.c_str()));
    }
    /// Paths count from the folder of the profile.
    std::string Whole(const std::string& path) const {
        const bool isWhole = path.starts_with('/') || path.starts_with('\\') || path.substr(1, 1) == ":";
        return isWhole ? path : folder_ + path;
    }

private:
    std::string Text(const char* section, const char* key, const char* fallback) const {
        char text[MAX_PATH]{};
        if (!path_.empty()) GetPrivateProfileString(section, key, fallback, text, sizeof text, path_.c_str());
        return text;
    }

    std::string folder_, path_, section_;
};

std::vector<BYTE> BytesOf(const std::string& path) {
    const UniqueFile file(CreateFile(path.c_str(), GENERIC_READ, FILE_SHARE_READ, nullptr, OPEN_EXISTING,
                                     FILE_ATTRIBUTE_NORMAL, nullptr));
    const LONGLONG size = file ? GetFileSize64(file.get()) : 0;
    if (size <= 0 || size > LargestFile) return {};
    std::vector<BYTE> bytes(static_cast<std::size_t>(size));
    if (FAILED(ReadWhole(file.get(), bytes.data(), static_cast<DWORD>(size)))) return {};
    return bytes;
}

void LoadFile(const std::string& path, SkinBitmap& entry) {
    std::vector<BYTE> bytes = BytesOf(path);
    if (bytes.size() <= FileHeaderSize + sizeof(BITMAPINFOHEADER) || std::memcmp(bytes.data(), "BM", 2) != 0) return;
    DWORD told = 0;
    std::memcpy(&told, bytes.data() + 2, sizeof told);
    if (told > bytes.size()) return;
    bytes.erase(bytes.begin(), bytes.begin() + FileHeaderSize);
    entry.hasPalette = reinterpret_cast<const BITMAPINFOHEADER*>(bytes.data())->biBitCount <= 8;
    entry.bitmap.reset(BitmapFromPackedDib(bytes.data(), bytes.size()));
}

/// Three digits name a picture of the program, everything else a file.
std::optional<UINT> PictureNumber(const std::string& value) {
    const bool isNumber = value.size() == 3 && value[0] >= '1' &&
                          std::ranges::all_of(value, [](char digit) { return digit >= '0' && digit <= '9'; });
    return isNumber ? std::optional<UINT>(std::stoi(value)) : std::nullopt;
}

UniqueBitmap LoadPicture(UINT id) {
    return UniqueBitmap(id ? QvLoadBitmap(program.language, MAKEINTRESOURCE(id)) : nullptr);
}

SkinBitmap LoadEntry(const Profile& profile, const char* key, UINT usual, SkinBitmap entry) {
    const std::string value = profile.Text(key);
    if (const std::optional<UINT> number = PictureNumber(value)) entry.bitmap = LoadPicture(*number);
    if (!entry.bitmap && !value.empty()) LoadFile(profile.Whole(value), entry);
    if (entry.bitmap) {
        entry.isTiled = profile.Number(std::string("Tile") + key, entry.isTiled) != 0;
        entry.isColorized = profile.Number(std::string("Colorize") + key, entry.isColorized) != 0;
        entry.keepsMagenta = profile.Number(std::string("Mask") + key, entry.keepsMagenta) != 0;
    } else {
        entry.bitmap = LoadPicture(usual);
    }
    return entry;
}

// ---- Pictures of buttons

SIZE SizeOf(HBITMAP bitmap) {
    BITMAP description{};
    GetObject(bitmap, sizeof description, &description);
    return {description.bmWidth, description.bmHeight};
}

/// Runs with a bitmap selected into a context of its own.
template <typename Action>
void WithBitmap(HBITMAP bitmap, Action action) {
    const HDC dc = CreateCompatibleDC(nullptr);
    const HGDIOBJ old = SelectObject(dc, bitmap);
    action(dc);
    SelectObject(dc, old);
    DeleteDC(dc);
}

UniqueBitmap NewBitmap(SIZE size) {
    const HDC screen = GetDC(nullptr);
    UniqueBitmap bitmap(CreateCompatibleBitmap(screen, size.cx, size.cy));
    ReleaseDC(nullptr, screen);
    return bitmap;
}

/// The variants of the glyphs stand in rows from the top.
HIMAGELIST MakeImageList(HBITMAP strip, int size, int row, int* height) {
    const SIZE whole = SizeOf(strip);
    if (whole.cx <= 0 || whole.cy <= 0) return nullptr;
    const int rows = std::max<int>((whole.cy + size / 2) / size, 1);
    *height = std::max<int>(whole.cy / rows, 1);
    if (row >= rows) return nullptr;
    const UniqueBitmap part = NewBitmap({whole.cx, *height});
    WithBitmap(strip, [&](HDC source) {
        WithBitmap(part.get(),
                   [&](HDC target) { BitBlt(target, 0, 0, whole.cx, *height, source, 0, row * *height, SRCCOPY); });
    });
    const HIMAGELIST list =
        ImageList_Create(size, *height, ILC_MASK | ILC_COLOR24, std::max<int>(whole.cx / size, 1), 4);
    ImageList_AddMasked(list, part.get(), Magenta);
    return list;
}

GlyphStrip MakeStrip(const SkinBitmap& entry, int size, bool hasStates) {
    GlyphStrip strip{.size = {std::clamp(size, 1, LargestGlyph), 0}};
    if (!entry.bitmap) return strip;
    int height = 0;
    const auto row = [&](int number) { return MakeImageList(entry.bitmap.get(), strip.size.cx, number, &height); };
    strip.normal = row(0);
    if (strip.normal && hasStates) {
        strip.hot = row(1);
        strip.disabled = row(2);
    }
    strip.size.cy = height;
    return strip;
}

void Free(TabEdges& edges) {
    if (edges.images) ImageList_Destroy(edges.images);
    edges = {};
}

void Free(GlyphStrip& strip) {
    for (const HIMAGELIST list : {strip.normal, strip.hot, strip.disabled})
        if (list) ImageList_Destroy(list);
    strip = {};
}

void Free(Skin& skin) {
    for (GlyphStrip* const strip : {&skin.mainButtons, &skin.explorerButtons, &skin.explorerIcons}) Free(*strip);
    for (TabEdges& edges : skin.tabEdges) Free(edges);
    skin.background = {};
    skin.shown.reset();
}

// ---- The background in the user's colours

/// From black over the shadow and face colours to white.
BYTE Ramp(int grey, BYTE shadow, BYTE face) {
    if (grey <= 128) return static_cast<BYTE>(grey == 128 ? shadow : grey * shadow / 129);
    if (grey <= 192) return static_cast<BYTE>(grey == 192 ? face : shadow + (grey - 128) * (face - shadow) / 65);
    return static_cast<BYTE>(grey == 255 ? 255 : face + (grey - 192) * (255 - face) / 64);
}

COLORREF Colorized(COLORREF colour) {
    const COLORREF shadow = GetSysColor(COLOR_BTNSHADOW), face = GetSysColor(COLOR_BTNFACE);
    const int grey = (GetRValue(colour) + GetGValue(colour) + GetBValue(colour)) / 3;
    return RGB(Ramp(grey, GetRValue(shadow), GetRValue(face)), Ramp(grey, GetGValue(shadow), GetGValue(face)),
               Ramp(grey, GetBValue(shadow), GetBValue(face)));
}

/// The user's colours are put in anew each time, so they always start from those of the picture.
UniqueBitmap ColorizedCopy(const SkinBitmap& entry) {
    const SIZE size = SizeOf(entry.bitmap.get());
    BITMAPINFO info{.bmiHeader = {.biSize = sizeof(BITMAPINFOHEADER),
                                  .biWidth = size.cx,
                                  .biHeight = size.cy,
                                  .biPlanes = 1,
                                  .biBitCount = 32}};
    std::vector<RGBQUAD> pixels(static_cast<std::size_t>(size.cx) * size.cy);
    const HDC screen = GetDC(nullptr);
    GetDIBits(screen, entry.bitmap.get(), 0, static_cast<UINT>(size.cy), pixels.data(), &info, DIB_RGB_COLORS);
    for (RGBQUAD& pixel : pixels) {
        const COLORREF colour = RGB(pixel.rgbRed, pixel.rgbGreen, pixel.rgbBlue);
        if (entry.keepsMagenta && colour == Magenta) continue;
        const COLORREF shown = Colorized(colour);
        pixel = {GetBValue(shown), GetGValue(shown), GetRValue(shown), 0};
    }
    UniqueBitmap copy(CreateDIBitmap(screen, &info.bmiHeader, CBM_INIT, pixels.data(), &info, DIB_RGB_COLORS));
    ReleaseDC(nullptr, screen);
    return copy;
}

/// Tile after tile, the first one from the point where the rectangle cuts it.
void Tile(HDC dc, const RECT& rectangle, POINT origin, HBITMAP picture) {
    const SIZE size = SizeOf(picture);
    const auto startOf = [](LONG offset, LONG length) { return (offset % length + length) % length; };
    WithBitmap(picture, [&](HDC source) {
        for (LONG y = rectangle.top, fromY = startOf(origin.y, size.cy); y < rectangle.bottom; fromY = 0) {
            const LONG height = std::min(size.cy - fromY, rectangle.bottom - y);
            for (LONG x = rectangle.left, fromX = startOf(origin.x, size.cx); x < rectangle.right; fromX = 0) {
                const LONG width = std::min(size.cx - fromX, rectangle.right - x);
                BitBlt(dc, x, y, width, height, source, fromX, fromY, SRCCOPY);
                x += width;
            }
            y += height;
        }
    });
}

/// Once, and stretched where the rectangle is larger.
void Stretch(HDC dc, const RECT& rectangle, POINT origin, HBITMAP picture) {
    const SIZE size = SizeOf(picture);
    const LONG width = rectangle.right - rectangle.left, height = rectangle.bottom - rectangle.top;
    const LONG left = std::clamp<LONG>(origin.x, 0, size.cx - 1), top = std::clamp<LONG>(origin.y, 0, size.cy - 1);
    WithBitmap(picture, [&](HDC source) {
        StretchBlt(dc, rectangle.left, rectangle.top, width, height, source, left, top, std::min(width, size.cx - left),
                   std::min(height, size.cy - top), SRCCOPY);
    });
}

}  // namespace

Skin::~Skin() { Free(*this); }

void Skin_Load(Skin& skin, DWORD base) {
    Free(skin);
    const Profile profile(!(preferences.skinOptions & WithoutProfile));
    if (const int other = profile.Number("BaseSkin", -1); base != 0 && (other == 1 || other == 2))
        base = static_cast<DWORD>(other);
    skin.background = LoadEntry(profile, "Background", base == 1 || base == 2 ? BackgroundPicture : 0,
                                {.isTiled = true, .isColorized = true});
    const auto strip = [&](const std::string& key, const std::string& sizeKey, UINT picture, int size, bool hasStates) {
        return MakeStrip(LoadEntry(profile, key.c_str(), picture, {.keepsMagenta = true}),
                         profile.Number(sizeKey, size), hasStates);
    };
    skin.mainButtons = strip("MainButtonGlyphs", "MainButtonGlyphSize", MainButtonPicture, ButtonSize, true);
    skin.explorerButtons =
        strip("ExplorerButtonGlyphs", "ExplorerButtonGlyphSize", ExplorerButtonPicture, ButtonSize, true);
    skin.explorerIcons = strip("ExplorerIcons", "ExplorerIconSize", ExplorerIconPicture, IconSize, false);
    Skin_Colorize(skin);
}

void Skin_Colorize(Skin& skin) {
    const SkinBitmap& background = skin.background;
    if (background.bitmap && background.isColorized && background.hasPalette) skin.shown = ColorizedCopy(background);
    for (const BOOL shape : {FALSE, TRUE}) {
        TabEdges& edges = skin.tabEdges[shape];
        Free(edges);
        edges.images = TabControl_GenerateTransitions(shape, &edges.size);
    }
}

void Skin_FillRect(const Skin& skin, HDC dc, const RECT& rectangle, const POINT* origin) {
    if (IsRectEmpty(&rectangle)) return;
    const HBITMAP picture = skin.shown ? skin.shown.get() : skin.background.bitmap.get();
    const POINT from = origin ? *origin : POINT{rectangle.left, rectangle.top};
    if (!picture)
        FillRect(dc, &rectangle, Skin_GetBackgroundBrush());
    else if (skin.background.isTiled)
        Tile(dc, rectangle, from, picture);
    else
        Stretch(dc, rectangle, from, picture);
}

void Skin_DrawEdge(const Skin& skin, HDC dc, RECT* rectangle, UINT edge, UINT flags) {
    if (!skin.background.bitmap || !(flags & BF_MIDDLE)) {
        DrawEdge(dc, rectangle, edge, flags);
        return;
    }
    const UINT edges = flags & ~BF_MIDDLE;
    if (edges & BF_ADJUST) {
        DrawEdge(dc, rectangle, edge, edges);
        Skin_FillRect(skin, dc, *rectangle);
    } else {
        Skin_FillRect(skin, dc, *rectangle);
        if (edges) DrawEdge(dc, rectangle, edge, edges);
    }
}

void Draw_FrameRect(HDC dc, const RECT& rectangle, int width, int height, DWORD operation) {
    const int left = rectangle.left, top = rectangle.top;
    const int across = rectangle.right - left, down = rectangle.bottom - top;
    if (2 * width >= across || 2 * height >= down) {
        PatBlt(dc, left, top, across, down, operation);
        return;
    }
    // Each pixel once: some operations undo themselves.
    PatBlt(dc, left, top, across, height, operation);
    PatBlt(dc, left, rectangle.bottom - height, across, height, operation);
    PatBlt(dc, left, top + height, width, down - 2 * height, operation);
    PatBlt(dc, rectangle.right - width, top + height, width, down - 2 * height, operation);
}

HBRUSH Skin_GetBackgroundBrush() { return GetSysColorBrush(COLOR_BTNFACE); }
