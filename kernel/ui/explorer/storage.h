#pragma once

#include <algorithm>
#include <cstring>
#include <string>
#include <string_view>

#include "kernel/runtime/list.h"
#include "platform/com/object.h"
#include "platform/window/window.h"

// Where the items of an explorer window come from. The window knows nothing of them: it asks its storage, by one call
// with many codes.
//
// A tree path names an item: the components from the top down, with backslashes between them. A component that begins
// with "*" runs to the next "*" and may hold backslashes. An address is the storage's own name for the item.

struct _EXPMSG;

struct IExpStorage : IUnknown {
    /// 0 for success. A storage that doesn't serve a code answers E_NOTIMPL and leaves the message as it is.
    virtual int HandleMessage(_EXPMSG* message) = 0;
};
template <>
inline constexpr IID InterfaceId<IExpStorage>{
    0x36AB925D, 0x079A, 0x11D2, {0x8F, 0x84, 0x00, 0x00, 0xB4, 0x52, 0x9B, 0x0F}};

constexpr int EXPLORER_PATHROOM = 520;

struct _EXPMSG {
    DWORD code;
    HWND hwnd;       ///< the explorer window, where the code uses one
    tQVLIST* items;  ///< a children list, records of _EXPSELITEM, or a list to fill
    LONG_PTR index;  ///< of the item in `items`, or what the code says
    LONG_PTR value;  ///< in and out
    char* text1;     ///< a tree path or an address
    char* text2;     ///< usually a buffer of EXPLORER_PATHROOM bytes
    DWORD_PTR flag;
};

// ---- Items

constexpr DWORD EXPF_ATTRIBUTES = 0x0000FFFF;   ///< of files; folders sort before the others
constexpr DWORD EXPF_CONTAINER = 0x00010000;    ///< stands in the tree and takes drops
constexpr DWORD EXPF_HASCHILDREN = 0x00020000;  ///< has containers in it: the tree shows a button
constexpr DWORD EXPF_NONEWFOLDER = 0x00040000;
constexpr DWORD EXPF_NODELETE = 0x00080000;
constexpr DWORD EXPF_NORENAME = 0x00100000;
constexpr DWORD EXPF_REORDER = 0x00200000;  ///< dragging it changes the order of the list

/// An element of a children list. The key and the text follow, each with its NUL. The key up to its first tab is the
/// item's component in a tree path; the text, or the key where there is none, holds the columns with tabs between them.
struct _EXPITEM {
    DWORD flags;
    int image;
    int openImage;
    void* data;  ///< the storage's own, which frees it when it is told to
    WORD keyLength;
    WORD textLength;  ///< both with the NUL; 0 without a text of its own

    const char* Key() const { return reinterpret_cast<const char*>(this + 1); }
    const char* Text() const { return textLength ? Key() + keyLength : Key(); }
    std::string Component() const { return FirstField(Key()); }
    std::string Name() const { return FirstField(Text()); }
    bool IsContainer() const { return (flags & EXPF_CONTAINER) != 0; }

private:
    static std::string FirstField(const char* text) { return std::string(text, std::strcspn(text, "\t")); }
};

/// The first element of the children lists that a window keeps. A list to fill has none.
struct _EXPLISTHEAD {
    DWORD flags;  ///< EXPHEAD_ values
    LONG index;   ///< of the owning item in its own list
    LONG view;    ///< of the columns, as the storage chose it
};
constexpr DWORD EXPHEAD_MARK = 0x10000000;
constexpr DWORD EXPHEAD_LISTED = 0x00000001;

/// An empty list for items.
inline tQVLIST* ExpList_Create() {
    tQVLIST* list = nullptr;
    QvList_CreateExZ(&list, sizeof(void*), 1, 64, QVLIST_HEAP | QVLIST_ANYTHREAD, 0, 0, 0);
    return list;
}

/// Puts an item into a list; index -1 is the end. False when it is too long or there is no memory.
inline bool ExpList_Insert(tQVLIST* list, LONG index, _EXPITEM item, std::string_view key, std::string_view text = {}) {
    constexpr std::size_t Longest = 0xFFFF - 1, Spare = 3;
    if (key.size() > Longest || text.size() > Longest) return false;
    item.keyLength = static_cast<WORD>(key.size() + 1);
    item.textLength = static_cast<WORD>(text.empty() ? 0 : text.size() + 1);
    std::string bytes(sizeof item + item.keyLength + item.textLength + Spare, '\0');
    std::memcpy(bytes.data(), &item, sizeof item);
    key.copy(bytes.data() + sizeof item, key.size());
    text.copy(bytes.data() + sizeof item + item.keyLength, text.size());
    return SUCCEEDED(QvList_AllocAndInsertItem(list, bytes.data(), static_cast<LONG>(bytes.size()),
                                               index < 0 ? list->count : index, nullptr));
}

/// A selected or dragged item. Lists of these hold one in each element.
struct _EXPSELITEM {
    char path[EXPLORER_PATHROOM];  ///< its address
    void* data;
    DWORD flags;
    DWORD state;
    LONGLONG start;  ///< of a region, in 100-ns units
    LONGLONG length;
};
constexpr DWORD EXPSEL_FOCUSED = 0x20;
constexpr DWORD EXPSEL_REGION = 0x08;

// ---- Codes

constexpr DWORD EXPMSG_HASADDRESSES = 0;  ///< value: the window shows its top band, and addresses in it
constexpr DWORD EXPMSG_LIST = 1;          ///< of the item, into the list in `value`; index: the view of its columns
constexpr DWORD EXPMSG_GETADDRESS = 2;
constexpr DWORD EXPMSG_GETIMAGES = 3;  ///< value and flag: where the small and the large image list go
constexpr DWORD EXPMSG_FREEDATA = 4;
constexpr DWORD EXPMSG_RENAME = 8;  ///< from the address text1 to text2
constexpr DWORD EXPMSG_DELETE = 9;  ///< index -1: those in the list of positions in `value`
constexpr DWORD EXPMSG_NEWFOLDER = 10;
constexpr DWORD EXPMSG_COPY = 11;
constexpr DWORD EXPMSG_MOVE = 12;
constexpr DWORD EXPMSG_ALWAYSMOVES = 13;
constexpr DWORD EXPMSG_JUDGESDRAGS = 14;
constexpr DWORD EXPMSG_JUDGEDRAG = 15;  ///< index: the target. value: an EXPDRAG
constexpr DWORD EXPMSG_GETCOLUMNS = 16;
constexpr DWORD EXPMSG_COMPARE = 17;
constexpr DWORD EXPMSG_MAYCOPY = 18;
constexpr DWORD EXPMSG_MAYMOVE = 19;
constexpr DWORD EXPMSG_ADDFAVORITE = 20;
constexpr DWORD EXPMSG_MAKELINKS = 21;     ///< sent by hosts
constexpr DWORD EXPMSG_SETTOPFOLDER = 22;  ///< sent by hosts
constexpr DWORD EXPMSG_SELECTSFULLROWS = 23;
constexpr DWORD EXPMSG_GETFAVORITES = 1024;  ///< sent by hosts
constexpr DWORD EXPMSG_SETFAVORITES = 1025;  ///< sent by hosts
constexpr DWORD EXPMSG_COMPUTERPATH = 1026;  ///< sent by hosts, as the next two
constexpr DWORD EXPMSG_NETWORKPATH = 1027;
constexpr DWORD EXPMSG_ENTIRENETWORKPATH = 1028;
constexpr DWORD EXPMSG_FINDSERVER = 1029;
constexpr DWORD EXPMSG_GETADDRESSTEXT = 1030;
constexpr DWORD EXPMSG_DRAWSITEMS = 1031;
constexpr DWORD EXPMSG_REORDER = 1032;
constexpr DWORD EXPMSG_CLICK = 1033;
constexpr DWORD EXPMSG_HASROOTLINES = 1034;
constexpr DWORD EXPMSG_DRAWITEM = 1035;
constexpr DWORD EXPMSG_MEASUREITEM = 1036;
constexpr DWORD EXPMSG_SMALLTOOLBAR = 1039;
constexpr DWORD EXPMSG_MAYBEFAVORITE = 1040;
constexpr DWORD EXPMSG_CANBEFAVORITE = 1042;  ///< index: the item's flags. value: its data
constexpr DWORD EXPMSG_WANTSCUSTOMDRAW = 1043;
constexpr DWORD EXPMSG_READTYPED = 1044;  ///< text1, a name for the item or a path, as tree paths have it

/// What a storage that judges drags reads and writes.
struct EXPDRAG {
    HWND tree;
    DWORD flags;
    const char* address;  ///< of the target
};
constexpr DWORD EXPDRAG_COPY = 0x004;  ///< written, else the drop moves
constexpr DWORD EXPDRAG_SHIFT = 0x040;
constexpr DWORD EXPDRAG_CONTROL = 0x080;
constexpr DWORD EXPDRAG_ALLOWED = 0x100;  ///< written
constexpr DWORD EXPDRAG_FROMLIST = 0x200;
constexpr DWORD EXPDRAG_OVERLIST = 0x400;
