#include "platform/shell/file_info.h"

#include <algorithm>
#include <cmath>
#include <mutex>

#include "platform/base/sync.h"
#include "platform/base/text.h"
#include "platform/screen/icon_objects.h"
#include "platform/screen/sketch.h"
#include "platform/shell/file_type.h"

namespace {

using namespace icon_colours;

enum Picture { Sheet, ClosedFolder, OpenFolder, Sound, Film, Image, Text, Program, PictureCount };

// Like the program's own icons in lists: lines of 1.5 pixels in a picture of 16 x 16, filled with white so that they
// stay readable in a selected row, and one sign in blue.
constexpr double LineWidth = 3;

PointF Towards(PointF from, PointF to, double distance) {
    const double part = distance / std::hypot(to.x - from.x, to.y - from.y);
    return {from.x + (to.x - from.x) * part, from.y + (to.y - from.y) * part};
}

/// Corners are cut a little, which looks round at this size.
template <std::size_t Count>
void DrawOutlined(Sketch& sketch, const std::array<PointF, Count>& corners) {
    constexpr double Cut = 1.25;
    std::array<PointF, Count * 2> points;
    for (std::size_t i = 0; i < Count; ++i) {
        points[i * 2] = Towards(corners[i], corners[(i + Count - 1) % Count], Cut);
        points[i * 2 + 1] = Towards(corners[i], corners[(i + 1) % Count], Cut);
    }
    sketch.Shape(points, White);
    for (std::size_t i = 0; i < points.size(); ++i)
        sketch.Line({points[i], points[(i + 1) % points.size()]}, look::Glyph, LineWidth);
}

/// With a folded corner; its sign goes below that.
void DrawSheet(Sketch& sketch) {
    DrawOutlined(sketch, std::array<PointF, 5>{{{7.5, 3.5}, {18.5, 3.5}, {26.5, 11.5}, {26.5, 28.5}, {7.5, 28.5}}});
}

void DrawFolder(Sketch& sketch) {
    DrawOutlined(sketch,
                 std::array<PointF, 6>{{{3.5, 5.5}, {11.5, 5.5}, {14.5, 8.5}, {28.5, 8.5}, {28.5, 26.5}, {3.5, 26.5}}});
}

void DrawNote(Sketch& sketch) {
    sketch.Line({{15, 23}, {15, 14}, {21, 12.75}, {21, 21.5}}, Blue, 2);
    sketch.Disc({13.5, 23}, 2.25, Blue);
    sketch.Disc({19.5, 21.5}, 2.25, Blue);
}

void DrawPlaySign(Sketch& sketch) { sketch.Shape(std::array<PointF, 3>{{{13, 13}, {22, 19}, {13, 25}}}, Blue); }

void DrawMountains(Sketch& sketch) {
    sketch.Shape(std::array<PointF, 5>{{{10, 26}, {15, 17}, {18, 22}, {20, 19.5}, {24, 26}}}, Blue);
}

void DrawText(Sketch& sketch) {
    for (const double y : {17.0, 21.0}) sketch.Line({{13, y}, {21, y}}, Blue, 2);
}

template <Picture Kind>
IconImage Draw(SIZE size, int scale) {
    Sketch sketch(size, scale);
    if constexpr (Kind == ClosedFolder || Kind == OpenFolder) {
        DrawFolder(sketch);
        if constexpr (Kind == OpenFolder)
            DrawOutlined(sketch, std::array<PointF, 4>{{{8.5, 14.5}, {30, 14.5}, {26.5, 26.5}, {3.5, 26.5}}});
    } else if constexpr (Kind == Program) {
        DrawOutlined(sketch, std::array<PointF, 4>{{{3.5, 5.5}, {28.5, 5.5}, {28.5, 26.5}, {3.5, 26.5}}});
        sketch.Line({{3.5, 11.5}, {28.5, 11.5}}, look::Glyph, LineWidth);
    } else {
        DrawSheet(sketch);
        if constexpr (Kind == Sound) DrawNote(sketch);
        if constexpr (Kind == Film) DrawPlaySign(sketch);
        if constexpr (Kind == Image) DrawMountains(sketch);
        if constexpr (Kind == Text) DrawText(sketch);
    }
    return sketch.Finish();
}

constexpr std::array<IconObject::Drawer, PictureCount> Drawers{
    Draw<Sheet>, Draw<ClosedFolder>, Draw<OpenFolder>, Draw<Sound>, Draw<Film>, Draw<Image>, Draw<Text>, Draw<Program>};

Picture PictureOf(const FileType& type) {
    const std::string_view name = type.mediaType;
    if (name.starts_with("audio/")) return Sound;
    if (name.starts_with("video/") || name == "application/vnd.ms-asf") return Film;
    if (name.starts_with("image/")) return Image;
    if (name.starts_with("text/")) return Text;
    return name == "application/x-sharedlib" || name == "application/x-executable" ? Program : Sheet;
}

/// The place of a picture in the system's list, which gets it the first time.
int IconIndex(Picture picture) {
    static Lock lock;
    static std::array<int, PictureCount> places = [] {
        std::array<int, PictureCount> none;
        none.fill(-1);
        return none;
    }();
    const std::lock_guard guard(lock);
    int& place = places[picture];
    if (place >= 0) return place;
    const auto icon = std::make_shared<IconObject>();
    icon->size = {Sketch::Size, Sketch::Size};
    icon->draw = Drawers[picture];
    const auto handle = NewObjectHandle<HICON>(icon);
    place = ImageList_AddIcon(SystemImageList(), handle);
    DestroyIcon(handle);
    return place;
}

std::string_view ExtensionOf(std::string_view path) {
    const std::size_t name = path.find_last_of("\\/") + 1;
    const std::size_t dot = path.rfind('.');
    return dot == std::string_view::npos || dot < name ? std::string_view() : path.substr(dot + 1);
}

}  // namespace

HIMAGELIST SystemImageList() {
    constexpr int SmallIcon = 16;
    static const HIMAGELIST list = ImageList_Create(SmallIcon, SmallIcon, ILC_COLOR32 | ILC_MASK, PictureCount, 4);
    return list;
}

DWORD_PTR SHGetFileInfo(LPCSTR path, DWORD attributes, SHFILEINFO* information, UINT size, UINT flags) {
    if (!path || !information || size < sizeof *information) return 0;
    const bool isFolder = (attributes & FILE_ATTRIBUTE_DIRECTORY) != 0;
    const FileType type = isFolder ? FileType{{}, "Folder"} : LookUpFileType(ExtensionOf(path));
    if (flags & SHGFI_TYPENAME) {
        const std::size_t length = CutAtCharacter(type.name, sizeof information->szTypeName - 1);
        type.name.copy(information->szTypeName, length);
        information->szTypeName[length] = 0;
    }
    if (!(flags & SHGFI_SYSICONINDEX)) return TRUE;
    const Picture folder = flags & SHGFI_OPENICON ? OpenFolder : ClosedFolder;
    information->iIcon = IconIndex(isFolder ? folder : PictureOf(type));
    return reinterpret_cast<DWORD_PTR>(SystemImageList());
}
