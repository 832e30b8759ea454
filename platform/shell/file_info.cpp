#include "platform/shell/file_info.h"

#include <algorithm>
#include <mutex>

#include "platform/base/sync.h"
#include "platform/base/text.h"
#include "platform/screen/icon_objects.h"
#include "platform/screen/sketch.h"
#include "platform/shell/file_type.h"

namespace {

using namespace icon_colours;

enum Picture { Sheet, ClosedFolder, OpenFolder, Sound, Film, Image, Text, Program, PictureCount };

constexpr COLORREF Paper = RGB(252, 252, 253);
constexpr COLORREF FolderBack = RGB(226, 168, 66);
constexpr COLORREF FolderFront = RGB(245, 198, 104);

/// A sheet with a folded corner; its sign goes below that.
void DrawSheet(Sketch& sketch) {
    constexpr std::array<PointF, 5> Outline{{{6, 2}, {19, 2}, {26, 9}, {26, 30}, {6, 30}}};
    sketch.Shape(Outline, Paper);
    sketch.Line({{6, 2}, {19, 2}, {26, 9}, {26, 30}, {6, 30}, {6, 2}}, Frame, 2);
    sketch.Line({{19, 2}, {19, 9}, {26, 9}}, Frame, 2);
}

void DrawNote(Sketch& sketch) {
    sketch.Line({{14, 24}, {14, 14}, {21, 12.5}, {21, 22}}, Blue, 2);
    sketch.Disc({12.5, 24}, 2.5, Blue);
    sketch.Disc({19.5, 22}, 2.5, Blue);
}

void DrawPlaySign(Sketch& sketch) {
    constexpr std::array<PointF, 3> Triangle{{{12, 13}, {22, 19}, {12, 25}}};
    sketch.Shape(Triangle, Blue);
}

void DrawMountains(Sketch& sketch) {
    constexpr std::array<PointF, 5> Mountains{{{9, 27}, {14, 18}, {17, 22}, {19, 20}, {23, 27}}};
    sketch.Shape(Mountains, Blue);
    sketch.Disc({20, 14.5}, 2, Amber);
}

void DrawLines(Sketch& sketch) {
    for (const double y : {14.0, 19.0, 24.0}) sketch.Line({{10, y}, {22, y}}, Frame, 2);
}

template <Picture Kind>
IconImage Draw(SIZE size, int scale) {
    Sketch sketch(size, scale);
    if constexpr (Kind == ClosedFolder || Kind == OpenFolder) {
        sketch.Box({2, 6, 14, 14}, 2, FolderBack);
        sketch.Box({2, 8, 30, 27}, 2, FolderBack);
        constexpr std::array<PointF, 4> Front{{{7, 14}, {32, 14}, {28, 27}, {2, 27}}};
        if constexpr (Kind == OpenFolder)
            sketch.Shape(Front, FolderFront);
        else
            sketch.Box({2, 11, 30, 27}, 2, FolderFront);
    } else if constexpr (Kind == Program) {
        sketch.Box({4, 6, 28, 26}, 3, Frame);
        sketch.Box({6, 8, 26, 24}, 1.5, White);
        sketch.Box({6, 8, 26, 12}, 1, Blue);
    } else {
        DrawSheet(sketch);
        if constexpr (Kind == Sound) DrawNote(sketch);
        if constexpr (Kind == Film) DrawPlaySign(sketch);
        if constexpr (Kind == Image) DrawMountains(sketch);
        if constexpr (Kind == Text) DrawLines(sketch);
    }
    return sketch.Finish();
}

constexpr std::array<IconObject::Drawer, PictureCount> Drawers{
    Draw<Sheet>, Draw<ClosedFolder>, Draw<OpenFolder>, Draw<Sound>, Draw<Film>, Draw<Image>, Draw<Text>, Draw<Program>};

Picture PictureOf(const FileType& type) {
    const std::string_view name = type.mediaType;
    if (name.starts_with("audio/")) return Sound;
    if (name.starts_with("video/")) return Film;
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
