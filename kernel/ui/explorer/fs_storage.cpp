#include "kernel/ui/explorer/fs_storage.h"

#include <algorithm>

#include "kernel/runtime/kernel_state.h"
#include "kernel/runtime/path.h"
#include "kernel/runtime/registry.h"
#include "kernel/runtime/strings.h"
#include "kernel/ui/explorer/network.h"
#include "kernel/ui/explorer/typed_path.h"
#include "platform/base/clock.h"
#include "platform/base/locale.h"
#include "platform/base/text.h"
#include "platform/base/volume.h"
#include "platform/shell/file_info.h"

namespace {

constexpr DWORD PlaceFlags = EXPF_CONTAINER | EXPF_HASCHILDREN | EXPF_NONEWFOLDER | EXPF_NODELETE | EXPF_NORENAME;
constexpr DWORD EmptyPlaceFlags = PlaceFlags & ~EXPF_HASCHILDREN;
constexpr DWORD DriveFlags = EXPF_CONTAINER | EXPF_NODELETE | EXPF_NORENAME;

/// Our own icons, behind those of the system.
enum Icon {
    DesktopIcon,
    ComputerIcon,
    NetworkIcon,
    EntireNetworkIcon,
    ProviderIcon,
    DomainIcon,
    ServerIcon,
    DiscIcon,
    FavoriteIcon,
    OpenFavoriteIcon,
    ShareIcon,
    NoIcon,
    IconCount = 13
};
constexpr UINT IconStrip = 380;
constexpr COLORREF StripBackground = RGB(255, 0, 255);

constexpr char ComputerClass[] = "{20D04FE0-3AEA-1069-A2D8-08002B30309D}";
constexpr char NetworkClass[] = "{208D2C60-3AEA-1069-A2D7-08002B30309D}";

/// Where the system keeps the names of the local network.
constexpr char ProviderKey[] = "SYSTEM\\CurrentControlSet\\Services\\LanmanWorkstation\\networkprovider";
constexpr char LoginKey[] = "SOFTWARE\\Microsoft\\Windows NT\\CurrentVersion\\Winlogon";

/// The kinds of disks stand in their order.
constexpr UINT RemovableDiskText = 4234, DiscText = 4237, DiskText = 4238, FolderText = 4241;
static_assert(RemovableDiskText + static_cast<UINT>(DiskKind::Disc) == DiscText);

std::string TextOr(LPCSTR given, UINT id) {
    constexpr std::size_t Longest = 69;
    const std::string text = given ? given : KernelText(id);
    return text.substr(0, CutAtCharacter(text, Longest));
}

std::string ClassName(const char* id, UINT fallback) {
    for (const HKEY root : {HKEY_CURRENT_USER, HKEY_LOCAL_MACHINE}) {
        const UniqueKey key = OpenKey(root, std::string("Software\\Classes\\CLSID\\") + id);
        if (!key) continue;
        const std::string name = LoadText(key.get(), "");
        return name.empty() ? KernelText(fallback) : name;
    }
    return KernelText(fallback);
}

std::string SizeText(ULONGLONG size) {
    char text[64]{};
    QvGetByteSizeText(static_cast<LONGLONG>(size), text);
    return text;
}

std::string DateText(const FILETIME& utc) {
    FILETIME local{};
    SYSTEMTIME time{};
    char date[80]{}, clock[80]{};
    FileTimeToLocalFileTime(&utc, &local);
    FileTimeToSystemTime(&local, &time);
    GetDateFormat(LOCALE_SYSTEM_DEFAULT, DATE_SHORTDATE, &time, nullptr, date, sizeof date);
    GetTimeFormat(LOCALE_SYSTEM_DEFAULT, TIME_NOSECONDS, &time, nullptr, clock, sizeof clock);
    return std::string(date) + ' ' + clock;
}

ULONGLONG Whole(const FILETIME& time) { return static_cast<ULONGLONG>(time.dwHighDateTime) << 32 | time.dwLowDateTime; }

/// The n-th column, from 1.
std::string Column(const _EXPITEM& item, LONG_PTR number) {
    const char* text = item.Text();
    for (; number > 1 && *text; --number) {
        text += std::strcspn(text, "\t");
        if (*text) ++text;
    }
    return number > 1 ? "" : std::string(text, std::strcspn(text, "\t"));
}

int CompareColumns(const _EXPITEM& a, const _EXPITEM& b, LONG_PTR number) {
    return lstrcmp(Column(a, number).c_str(), Column(b, number).c_str());
}

const _EXPITEM* ItemOf(const _EXPMSG& message) {
    const auto index = static_cast<LONG>(message.index);
    return message.items && index >= 0 && index < message.items->count ? QvList_Item<_EXPITEM>(message.items, index)
                                                                       : nullptr;
}

FsNode NodeOf(const _EXPMSG& message) {
    const FsData* const data = DataOf(ItemOf(message));
    return data ? data->node : FsNode::Root;
}

int CompareNumbers(ULONGLONG a, ULONGLONG b) { return a < b ? -1 : a > b; }

int CompareDrives(const _EXPITEM& a, const _EXPITEM& b, LONG_PTR key, int direction) {
    const FsData &first = *DataOf(&a), &second = *DataOf(&b);
    const int byPlace = CompareNumbers(first.drive, second.drive);
    const int order = key == 1   ? byPlace
                      : key == 2 ? CompareColumns(a, b, 2)
                      : key == 3 ? CompareNumbers(first.size, second.size)
                      : key == 4 ? CompareNumbers(first.order, second.order)
                                 : 0;
    return order ? order * direction : byPlace;
}

int CompareFiles(const _EXPITEM& a, const _EXPITEM& b, LONG_PTR key, int direction) {
    const FsData &first = *DataOf(&a), &second = *DataOf(&b);
    const bool isFolder = a.flags & FILE_ATTRIBUTE_DIRECTORY, isOther = b.flags & FILE_ATTRIBUTE_DIRECTORY;
    if (isFolder != isOther) return isFolder ? -direction : direction;
    if (key > 4) return 0;
    const int order = key == 2   ? CompareNumbers(first.size, second.size)
                      : key == 3 ? CompareColumns(a, b, 3)
                      : key == 4 ? CompareNumbers(first.order, second.order)
                                 : 0;
    return (order ? order : CompareColumns(a, b, 1)) * direction;
}

}  // namespace

std::string NameOfComputer() { return ClassName(ComputerClass, 4246); }
std::string NameOfNetwork() { return ClassName(NetworkClass, 4247); }

std::string ShownName(const std::string& name) {
    std::string shown = ReadablePath(name);
    std::ranges::replace_if(
        shown, [](char character) { return character > 0 && character < ' '; }, ' ');
    return shown;
}

const FsData* DataOf(const _EXPITEM* item) { return item ? static_cast<const FsData*>(item->data) : nullptr; }

void SortItems(tQVLIST* items) {
    // What is compared again and again is taken out once.
    struct Entry {
        bool isFolder;
        std::string name;
        void* item;
    };
    std::vector<Entry> entries;
    void** const slots = static_cast<void**>(items->items);
    for (LONG i = 0; i < items->count; ++i) {
        const auto& item = *static_cast<const _EXPITEM*>(slots[i]);
        entries.push_back({(item.flags & FILE_ATTRIBUTE_DIRECTORY) != 0, item.Name(), slots[i]});
    }
    std::ranges::stable_sort(entries, [](const Entry& a, const Entry& b) {
        return a.isFolder != b.isFolder ? a.isFolder : lstrcmp(a.name.c_str(), b.name.c_str()) < 0;
    });
    for (std::size_t i = 0; i < entries.size(); ++i) slots[i] = entries[i].item;
}

// ---- The object

FileStorage::FileStorage(EXPSTORAGEPROC hook, DWORD_PTR value, const _initexpstorage* init)
    : hook_(hook), hookValue_(value) {
    const _initexpstorage given = init ? *init : _initexpstorage{};
    names_.desktop = TextOr(given.desktop, 4229);
    names_.documents = TextOr(given.documents, 4230);
    names_.favorites = TextOr(given.favorites, 4231);
    names_.entireNetwork = TextOr(given.entireNetwork, 4232);
    names_.systemFolder = TextOr(given.systemFolder, 4233);
    for (std::size_t i = 0; i < columns_.size(); ++i)
        columns_[i] = TextOr(given.columns[i], 4243 + static_cast<UINT>(i));
    names_.computer = NameOfComputer();
    names_.network = NameOfNetwork();
    names_.desktopFolder = DesktopFolder();
    names_.documentsFolder = DocumentsFolder();
    names_.provider = LoadText(HKEY_LOCAL_MACHINE, ProviderKey, "name");
    names_.domain = LoadText(HKEY_LOCAL_MACHINE, LoginKey, "DefaultDomainName");

    ImageFor("", FILE_ATTRIBUTE_DIRECTORY, false);  // the system's list begins with folders
    ImageFor("", FILE_ATTRIBUTE_DIRECTORY, true);
    images_ = QvImageList_Duplicate(SystemImageList());
    baseImage_ = systemImages_ = ImageList_GetImageCount(images_);
    const HIMAGELIST own =
        given.icons ? given.icons
                    : ImageList_LoadImage(KernelModule(), MAKEINTRESOURCE(IconStrip), 16, 0, StripBackground, 0, 0);
    for (int i = 0; i < IconCount; ++i) {
        const HICON icon = ImageList_GetIcon(own, std::min(i, std::max(ImageList_GetImageCount(own) - 1, 0)), 0);
        ImageList_AddIcon(images_, icon);
        DestroyIcon(icon);
    }
    if (!given.icons) ImageList_Destroy(own);
}

FileStorage::~FileStorage() { ImageList_Destroy(images_); }

HRESULT FileStorage::QueryInterface(REFIID iid, void** object) {
    *object = nullptr;
    if (iid != InterfaceId<IExpStorage>) return E_NOINTERFACE;
    AddRef();
    *object = static_cast<IExpStorage*>(this);
    return S_OK;
}

ULONG FileStorage::Release() {
    const ULONG left = --references_;
    if (left == 0) delete this;
    return left;
}

int FileStorage::HandleMessage(_EXPMSG* message) {
    int result = 0;
    if (hook_ && hook_(this, message, hookValue_, &result)) return result;
    return Serve(*message);
}

int FileStorage::Serve(_EXPMSG& message) {
    // An address that was cut would be that of something else.
    const auto write = [&](const std::string& text) -> int {
        if (text.size() >= EXPLORER_PATHROOM) return ERROR_INSUFFICIENT_BUFFER;
        lstrcpyn(message.text2, text.c_str(), EXPLORER_PATHROOM);
        return 0;
    };
    switch (message.code) {
        case EXPMSG_HASADDRESSES:
        case EXPMSG_JUDGESDRAGS:
            message.value = 1;
            return 0;
        case EXPMSG_ALWAYSMOVES:
            message.value = 0;
            return 0;
        case EXPMSG_LIST: {
            const int result = List(message);
            FollowSystemIcons();
            return result;
        }
        case EXPMSG_GETADDRESS:
            return write(AddressOf(message));
        case EXPMSG_GETADDRESSTEXT:
            return write(FsAddressText(NodeOf(message), message.text1, names_));
        case EXPMSG_READTYPED:
            if (NodeOf(message) == FsNode::Favorite) return write(message.text1);
            return write(message.items ? FromNativePath(message.text1) : TypedPath(message.text1));
        case EXPMSG_GETIMAGES:
            *reinterpret_cast<HIMAGELIST*>(message.value) = images_;
            return 0;
        case EXPMSG_FREEDATA:
            delete DataOf(ItemOf(message));
            return 0;
        case EXPMSG_RENAME:
            return Rename(message);
        case EXPMSG_DELETE:
            return Delete(message);
        case EXPMSG_NEWFOLDER:
            return NewFolder(message);
        case EXPMSG_COPY:
        case EXPMSG_MOVE:
            return Drop(message);
        case EXPMSG_JUDGEDRAG:
            JudgeDrag(message);
            return 0;
        case EXPMSG_MAYCOPY:
        case EXPMSG_MAYMOVE:
            message.value = MayDrop(message);
            return 0;
        case EXPMSG_GETCOLUMNS:
            if (message.index >= 0 && message.index < std::ssize(columns_))
                message.text2 = columns_[static_cast<std::size_t>(message.index)].data();
            return 0;
        case EXPMSG_COMPARE:
            message.value = Compare(message);
            return 0;
        case EXPMSG_ADDFAVORITE:
            return AddFavorite(message);
        case EXPMSG_MAKELINKS:
            return MakeLinks(message);
        case EXPMSG_SETTOPFOLDER:
            names_.extraName = TextOr(message.text1, 0);
            names_.extraFolder = message.text2;
            return 0;
        case EXPMSG_GETFAVORITES:
            favourites_.CopyTo(message.items);
            return 0;
        case EXPMSG_SETFAVORITES:
            favourites_.Replace(message.hwnd, message.items);
            return 0;
        case EXPMSG_COMPUTERPATH:
            return write(names_.desktop + '\\' + names_.computer);
        case EXPMSG_NETWORKPATH:
            return write(names_.desktop + '\\' + names_.network);
        case EXPMSG_ENTIRENETWORKPATH:
            return write(names_.desktop + '\\' + names_.network + '\\' + names_.entireNetwork);
        case EXPMSG_FINDSERVER:
            return write(FindDomainOf(message.text1));
        case EXPMSG_MAYBEFAVORITE: {
            const _EXPITEM* const item = ItemOf(message);
            message.value = item && MayBeFavorite(DataOf(item), item->flags);
            return 0;
        }
        case EXPMSG_CANBEFAVORITE:
            message.value =
                MayBeFavorite(reinterpret_cast<const FsData*>(message.value), static_cast<DWORD>(message.index));
            return 0;
        default:
            return E_NOTIMPL;
    }
}

std::string FileStorage::AddressOf(const _EXPMSG& message) const {
    return FsAddress(NodeOf(message), message.text1, names_);
}

LONG_PTR FileStorage::Compare(const _EXPMSG& message) const {
    const auto& a = *reinterpret_cast<const _EXPITEM*>(message.text1);
    const auto& b = *reinterpret_cast<const _EXPITEM*>(message.text2);
    const int direction = message.value < 0 ? -1 : 1;
    const LONG_PTR key = std::abs(message.value);
    const FsNode node = DataOf(&a)->node;
    if (node < FsNode::Computer) return 0;
    if (node == FsNode::Drive && DataOf(&b)->node == FsNode::Drive) return CompareDrives(a, b, key, direction);
    if (node >= FsNode::EntireNetwork && node <= FsNode::Share) {
        if (node == FsNode::EntireNetwork) return -direction;
        if (DataOf(&b)->node == FsNode::EntireNetwork) return direction;
        return CompareColumns(a, b, key) * direction;
    }
    return CompareFiles(a, b, key, direction);
}

// ---- Icons

/// A system icon keeps its number as long as it was there from the beginning; our own stand before the later ones.
int FileStorage::ImageFor(const std::string& path, DWORD attributes, bool isOpen) {
    SHFILEINFO facts{};
    const UINT flags = SHGFI_SYSICONINDEX | SHGFI_SMALLICON | (isOpen ? SHGFI_OPENICON : 0);
    if (!SHGetFileInfo(path.c_str(), attributes, &facts, sizeof facts, flags)) return baseImage_ + NoIcon;
    return !images_ || facts.iIcon < baseImage_ ? facts.iIcon : facts.iIcon + IconCount;
}

void FileStorage::FollowSystemIcons() {
    for (const int count = ImageList_GetImageCount(SystemImageList()); systemImages_ < count; ++systemImages_) {
        const HICON icon = ImageList_GetIcon(SystemImageList(), systemImages_, 0);
        ImageList_AddIcon(images_, icon);
        DestroyIcon(icon);
    }
}

const FileStorage::TypeFacts& FileStorage::TypeOf(const std::string& name) {
    const std::size_t dot = name.rfind('.');
    const std::string extension = dot == std::string::npos ? "" : name.substr(dot + 1);
    if (const auto known = types_.find(extension); known != types_.end()) return known->second;
    SHFILEINFO facts{};
    SHGetFileInfo(name.c_str(), 0, &facts, sizeof facts, SHGFI_TYPENAME);
    std::string type = facts.szTypeName;
    if (type.empty()) {
        std::string upper;
        for (const char c : extension) upper += static_cast<char>(c >= 'a' && c <= 'z' ? c - 'a' + 'A' : c);
        type = KernelText(4242);
        type.replace(type.find("%s"), 2, upper.empty() ? "" : upper + ' ');
    }
    return types_.emplace(extension, TypeFacts{type, ImageFor(name, 0, false)}).first->second;
}

// ---- Listing

bool FileStorage::Add(tQVLIST* items, LONG index, FsNode node, DWORD flags, int image, int openImage,
                      const std::string& key, const std::string& text, const FsData& data) {
    auto own = std::make_unique<FsData>(data);
    own->node = node;
    const _EXPITEM item{.flags = flags, .image = image, .openImage = openImage, .data = own.get()};
    if (!ExpList_Insert(items, index, item, key, text)) return false;
    own.release();
    return true;
}

bool FileStorage::ListFolder(tQVLIST* items, const std::string& folder) {
    WIN32_FIND_DATA found;
    const HANDLE find = FindFirstFile((folder + "\\*.*").c_str(), &found);
    if (find == INVALID_HANDLE_VALUE) return false;
    const int closed = ImageFor("", FILE_ATTRIBUTE_DIRECTORY, false),
              open = ImageFor("", FILE_ATTRIBUTE_DIRECTORY, true);
    const std::string folderType = KernelText(FolderText);
    do {
        const std::string name = found.cFileName;
        if (name == "." || name == "..") continue;
        const FsData data{.size = static_cast<ULONGLONG>(found.nFileSizeHigh) << 32 | found.nFileSizeLow,
                          .order = Whole(found.ftLastWriteTime)};
        const std::string date = DateText(found.ftLastWriteTime), shown = ShownName(name);
        if (!(found.dwFileAttributes & FILE_ATTRIBUTE_DIRECTORY)) {
            const TypeFacts& type = TypeOf(name);
            Add(items, -1, FsNode::File, found.dwFileAttributes & EXPF_ATTRIBUTES, type.image, type.image, name,
                shown + '\t' + SizeText(data.size) + '\t' + type.name + '\t' + date, data);
        } else if (!(found.dwFileAttributes & FILE_ATTRIBUTE_HIDDEN)) {
            const bool hasFolders = HasSubFolder(folder + '\\' + name);
            const DWORD flags = (found.dwFileAttributes & EXPF_ATTRIBUTES) | EXPF_CONTAINER;
            Add(items, -1, FsNode::File, flags | (hasFolders ? EXPF_HASCHILDREN : 0), closed, open, name,
                shown + "\t\t" + folderType + '\t' + date, {.order = data.order});
        }
    } while (FindNextFile(find, &found));
    FindClose(find);
    SortItems(items);
    return true;
}

void FileStorage::ListDesktop(tQVLIST* items) {
    ListFolder(items, names_.desktopFolder);
    // A tree path with one of these names leads to that place, not to the user's own folder.
    for (LONG i = items->count; i-- > 0;) {
        const _EXPITEM& item = *QvList_Item<_EXPITEM>(items, i);
        const std::string name = item.Component();
        const std::string* const taken[] = {&names_.computer, &names_.documents, &names_.network, &names_.extraName};
        if (std::ranges::none_of(taken, [&](const std::string* place) { return EqualNoCase(name, *place); })) continue;
        delete DataOf(&item);
        QvList_DeleteList(items, i, 1, FALSE);
    }
    LONG place = 0;
    const auto add = [&](FsNode node, DWORD flags, int image, int openImage, const std::string& name) {
        Add(items, place++, node, flags, image, openImage, name + "\t\t" + names_.systemFolder);
    };
    const int favorite = baseImage_ + FavoriteIcon, openFavorite = baseImage_ + OpenFavoriteIcon;
    add(FsNode::Computer, PlaceFlags, baseImage_ + ComputerIcon, baseImage_ + ComputerIcon, names_.computer);
    if (!names_.documentsFolder.empty())
        add(FsNode::Documents, EmptyPlaceFlags, ImageFor("", FILE_ATTRIBUTE_DIRECTORY, false),
            ImageFor("", FILE_ATTRIBUTE_DIRECTORY, true), names_.documents);
    if (GetSystemMetrics(SM_NETWORK) & 1)
        add(FsNode::Network, PlaceFlags, baseImage_ + NetworkIcon, baseImage_ + NetworkIcon, names_.network);
    if (favourites_.AreSet())
        Add(items, place++, FsNode::Favorites, favourites_.Entries().empty() ? EmptyPlaceFlags : PlaceFlags, favorite,
            openFavorite, FAVORITES_KEY, names_.favorites);
    if (!names_.extraFolder.empty()) add(FsNode::ExtraFolder, PlaceFlags, favorite, openFavorite, names_.extraName);
}

void FileStorage::ListDrives(tQVLIST* items) {
    DWORD number = 0;
    const auto add = [&](const std::string& key, const std::string& folder, const std::string& name, UINT type) {
        ULONGLONG free = 0, total = 0;
        GetDiskFreeSpaceEx(folder.c_str(), &free, &total, nullptr);
        const bool isDisc = type == DiscText;
        const int image = isDisc ? baseImage_ + DiscIcon : ImageFor(folder, FILE_ATTRIBUTE_DIRECTORY, false);
        Add(items, -1, FsNode::Drive, DriveFlags | (HasSubFolder(folder) ? EXPF_HASCHILDREN : 0), image, image, key,
            name + '\t' + KernelText(type) + '\t' + SizeText(total) + '\t' + SizeText(free),
            {.drive = number++, .size = total, .order = free});
        if (!isDisc || !hook_) return;
        _EXPMSG message{.code = EXPMSG_ADDINGDISC,
                        .value = reinterpret_cast<LONG_PTR>(QvList_Item<_EXPITEM>(items, items->count - 1))};
        int ignored = 0;
        hook_(this, &message, hookValue_, &ignored);
    };
    const auto addFolder = [&](const std::string& folder, UINT type) {
        add('*' + folder + '*', folder, ShownName(folder.substr(folder.rfind('\\') + 1)), type);
    };
    add("C:", "C:\\", "/", DiskText);
    if (const std::string home = HomeFolder(); !home.ends_with('\\')) addFolder(home, FolderText);
    for (const std::string& disk : PluggedInDisks())
        addFolder(disk, RemovableDiskText + static_cast<UINT>(KindOfDisk(disk)));
}

void FileStorage::ListFavorites(tQVLIST* items) {
    for (const Favourites::Entry& entry : favourites_.Entries()) {
        const std::string target = entry.Target();
        const bool isPlace = IsDrivePath(target) || IsNetworkPath(target);
        Add(items, -1, FsNode::Favorite, EXPF_CONTAINER | (!isPlace || HasSubFolder(target) ? EXPF_HASCHILDREN : 0),
            baseImage_ + FavoriteIcon, baseImage_ + OpenFavoriteIcon, entry.key, entry.name);
    }
}

void FileStorage::ListPlaces(tQVLIST* items, const std::string& path, FsNode node) {
    const int icon = baseImage_ + ProviderIcon + static_cast<int>(node) - static_cast<int>(FsNode::Provider);
    for (const NetworkPlace& place : ListNetwork(path)) {
        std::string name = NetworkName(place.name);
        if (node != FsNode::Provider) name = FixCase(name);
        if (node == FsNode::Share)
            Add(items, -1, node, DriveFlags | (HasSubFolder(place.name) ? EXPF_HASCHILDREN : 0), baseImage_ + ShareIcon,
                baseImage_ + ShareIcon, name + '\t' + place.comment);
        else
            Add(items, -1, node, PlaceFlags, icon, icon, name + '\t' + place.comment);
    }
    SortItems(items);
}

int FileStorage::List(_EXPMSG& message) {
    constexpr int DriveView = 1, NetworkView = 2;
    auto* const items = reinterpret_cast<tQVLIST*>(message.value);
    const std::string address = AddressOf(message);
    const FsNode node = NodeOf(message);
    const _EXPITEM* const item = ItemOf(message);
    message.index = 0;
    switch (node) {
        case FsNode::Root:
            Add(items, -1, FsNode::Desktop, PlaceFlags, baseImage_, baseImage_, names_.desktop);
            return 0;
        case FsNode::Desktop:
            ListDesktop(items);
            return 0;
        case FsNode::Computer:
            message.index = DriveView;
            ListDrives(items);
            return 0;
        case FsNode::Favorites:
            ListFavorites(items);
            return 0;
        case FsNode::Network:
            message.index = NetworkView;
            ListPlaces(items, names_.provider + '\\' + names_.domain, FsNode::Server);
            Add(items, 0, FsNode::EntireNetwork, PlaceFlags, baseImage_ + EntireNetworkIcon,
                baseImage_ + EntireNetworkIcon, names_.entireNetwork + '\t' + names_.entireNetwork);
            return 0;
        case FsNode::EntireNetwork:
        case FsNode::Provider:
        case FsNode::Domain:
        case FsNode::Server:
            message.index = NetworkView;
            ListPlaces(items, node == FsNode::EntireNetwork ? "" : address,
                       static_cast<FsNode>(static_cast<int>(node) + 1));
            return 0;
        case FsNode::Favorite: {
            const std::string target = Favourites::Entry{item->Key(), ""}.Target();
            if (IsDrivePath(target) || IsNetworkPath(target)) break;
            ListPlaces(items, target, FsNode::Share);
            return 0;
        }
        default:
            break;
    }
    return ListFolder(items, address) ? 0 : ERROR_PATH_NOT_FOUND;
}

IExpStorage* GetCExpStorageFS(EXPSTORAGEPROC hook, DWORD_PTR value, const _initexpstorage* init) {
    return new FileStorage(hook, value, init);
}

HIMAGELIST QvImageList_Duplicate(HIMAGELIST list) { return ImageList_Duplicate(list); }
