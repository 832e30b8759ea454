#pragma once

// The widths and result codes that every part of the program is written to.

#include <cstddef>
#include <cstdint>

using BYTE = std::uint8_t;
using WORD = std::uint16_t;
using DWORD = std::uint32_t;
using UINT = std::uint32_t;
using ULONG = std::uint32_t;
using LONG = std::int32_t;
using SHORT = std::int16_t;
using BOOL = std::int32_t;
using HRESULT = std::int32_t;
using LONGLONG = std::int64_t;
using ULONGLONG = std::uint64_t;
using WCHAR = char16_t;

using UINT_PTR = std::uintptr_t;
using INT_PTR = std::intptr_t;
using DWORD_PTR = std::uintptr_t;
using LONG_PTR = std::intptr_t;
using WPARAM = std::uintptr_t;
using LPARAM = std::intptr_t;
using LRESULT = std::intptr_t;

using LPSTR = char*;
using LPCSTR = const char*;
using LPWSTR = WCHAR*;
using LPCWSTR = const WCHAR*;

using LCID = DWORD;
using LANGID = WORD;
using ATOM = WORD;
using COLORREF = DWORD;

constexpr BOOL FALSE = 0;
constexpr BOOL TRUE = 1;
constexpr DWORD INFINITE = 0xFFFFFFFF;
constexpr std::size_t MAX_PATH = 260;
constexpr std::size_t MAX_PATH_UTF8 = 3 * MAX_PATH;  ///< of the same path: a UTF-16 unit takes up to three bytes

// Handles are opaque, and each kind is a type of its own.
using HANDLE = void*;
using HGLOBAL = void*;
using HLOCAL = void*;
using HMODULE = struct ModuleHandle*;
using HINSTANCE = HMODULE;
using HRSRC = struct ResourceHandle*;
using HKEY = struct RegistryKeyHandle*;
using HWND = struct WindowHandle*;
using HMENU = struct MenuHandle*;
using HACCEL = struct AcceleratorHandle*;
using HMONITOR = struct MonitorHandle*;
using HDC = struct DeviceContextHandle*;
using HGDIOBJ = void*;  ///< any of the drawing objects below
using HBITMAP = struct BitmapHandle*;
using HBRUSH = struct BrushHandle*;
using HPEN = struct PenHandle*;
using HFONT = struct FontHandle*;
using HRGN = struct RegionHandle*;
using HCURSOR = struct CursorHandle*;
using HICON = HCURSOR;
using HIMAGELIST = struct ImageListHandle*;

inline const HANDLE INVALID_HANDLE_VALUE = reinterpret_cast<HANDLE>(INT_PTR{-1});

using FARPROC = void (*)();

struct FILETIME {
    DWORD dwLowDateTime;
    DWORD dwHighDateTime;
};

struct SYSTEMTIME {
    WORD wYear, wMonth, wDayOfWeek, wDay, wHour, wMinute, wSecond, wMilliseconds;
};

struct POINT {
    LONG x, y;
};

struct SIZE {
    LONG cx, cy;
};

struct RECT {
    LONG left, top, right, bottom;
};

struct GUID {
    DWORD Data1;
    WORD Data2;
    WORD Data3;
    BYTE Data4[8];
};
static_assert(sizeof(GUID) == 16);

using IID = GUID;
using CLSID = GUID;
using REFGUID = const GUID&;
using REFIID = const IID&;
using REFCLSID = const CLSID&;

constexpr bool operator==(const GUID& a, const GUID& b) {
    if (a.Data1 != b.Data1 || a.Data2 != b.Data2 || a.Data3 != b.Data3) return false;
    for (int i = 0; i < 8; ++i)
        if (a.Data4[i] != b.Data4[i]) return false;
    return true;
}

constexpr GUID GUID_NULL{};

// Words and their parts. Coordinates are signed 16-bit words.
constexpr WORD LOWORD(std::uint64_t value) { return static_cast<WORD>(value); }
constexpr WORD HIWORD(std::uint64_t value) { return static_cast<WORD>(value >> 16); }
constexpr BYTE LOBYTE(DWORD value) { return static_cast<BYTE>(value); }
constexpr BYTE HIBYTE(DWORD value) { return static_cast<BYTE>(value >> 8); }
constexpr DWORD MAKELONG(DWORD low, DWORD high) { return (low & 0xFFFF) | (high & 0xFFFF) << 16; }
constexpr WPARAM MAKEWPARAM(DWORD low, DWORD high) { return MAKELONG(low, high); }
constexpr LPARAM MAKELPARAM(DWORD low, DWORD high) { return static_cast<LPARAM>(MAKELONG(low, high)); }
constexpr LPARAM MAKELPARAM(POINT point) {
    return MAKELPARAM(static_cast<DWORD>(point.x), static_cast<DWORD>(point.y));
}
constexpr int GET_X_LPARAM(LPARAM value) { return static_cast<SHORT>(LOWORD(static_cast<UINT_PTR>(value))); }
constexpr int GET_Y_LPARAM(LPARAM value) { return static_cast<SHORT>(HIWORD(static_cast<UINT_PTR>(value))); }
constexpr POINT PointFromLParam(LPARAM value) { return {GET_X_LPARAM(value), GET_Y_LPARAM(value)}; }

constexpr COLORREF RGB(DWORD red, DWORD green, DWORD blue) {
    return (red & 0xFF) | (green & 0xFF) << 8 | (blue & 0xFF) << 16;
}
constexpr BYTE GetRValue(COLORREF colour) { return static_cast<BYTE>(colour); }
constexpr BYTE GetGValue(COLORREF colour) { return static_cast<BYTE>(colour >> 8); }
constexpr BYTE GetBValue(COLORREF colour) { return static_cast<BYTE>(colour >> 16); }

/// A four-character code in file order: the first character in the lowest byte.
constexpr DWORD FourCC(const char (&code)[5]) {
    return static_cast<BYTE>(code[0]) | static_cast<DWORD>(static_cast<BYTE>(code[1])) << 8 |
           static_cast<DWORD>(static_cast<BYTE>(code[2])) << 16 | static_cast<DWORD>(static_cast<BYTE>(code[3])) << 24;
}

// Text, name and class arguments below 0x10000 are numbers in place of a text.
inline bool IS_INTRESOURCE(const void* name) { return reinterpret_cast<UINT_PTR>(name) < 0x10000; }
inline LPCSTR MAKEINTRESOURCE(DWORD id) { return reinterpret_cast<LPCSTR>(static_cast<UINT_PTR>(id & 0xFFFF)); }

constexpr HRESULT MakeHresult(DWORD code) { return static_cast<HRESULT>(code); }
constexpr bool SUCCEEDED(HRESULT hr) { return hr >= 0; }
constexpr bool FAILED(HRESULT hr) { return hr < 0; }

constexpr HRESULT S_OK = 0;
constexpr HRESULT S_FALSE = 1;
constexpr HRESULT E_UNEXPECTED = MakeHresult(0x8000FFFF);
constexpr HRESULT E_NOTIMPL = MakeHresult(0x80004001);
constexpr HRESULT E_NOINTERFACE = MakeHresult(0x80004002);
constexpr HRESULT E_POINTER = MakeHresult(0x80004003);
constexpr HRESULT E_ABORT = MakeHresult(0x80004004);
constexpr HRESULT E_FAIL = MakeHresult(0x80004005);
constexpr HRESULT E_ACCESSDENIED = MakeHresult(0x80070005);
constexpr HRESULT E_HANDLE = MakeHresult(0x80070006);
constexpr HRESULT E_OUTOFMEMORY = MakeHresult(0x8007000E);
constexpr HRESULT E_INVALIDARG = MakeHresult(0x80070057);
constexpr HRESULT CLASS_E_NOAGGREGATION = MakeHresult(0x80040110);
constexpr HRESULT CLASS_E_CLASSNOTAVAILABLE = MakeHresult(0x80040111);
constexpr HRESULT REGDB_E_CLASSNOTREG = MakeHresult(0x80040154);
constexpr HRESULT CO_E_CLASSSTRING = MakeHresult(0x800401F3);

// What GetLastError and the registry calls answer.
constexpr DWORD ERROR_SUCCESS = 0;
constexpr DWORD ERROR_INVALID_FUNCTION = 1;
constexpr DWORD ERROR_FILE_NOT_FOUND = 2;
constexpr DWORD ERROR_PATH_NOT_FOUND = 3;
constexpr DWORD ERROR_TOO_MANY_OPEN_FILES = 4;
constexpr DWORD ERROR_ACCESS_DENIED = 5;
constexpr DWORD ERROR_INVALID_HANDLE = 6;
constexpr DWORD ERROR_NOT_ENOUGH_MEMORY = 14;
constexpr DWORD ERROR_NOT_SAME_DEVICE = 17;
constexpr DWORD ERROR_NO_MORE_FILES = 18;
constexpr DWORD ERROR_SHARING_VIOLATION = 32;
constexpr DWORD ERROR_FILE_EXISTS = 80;
constexpr DWORD ERROR_INVALID_PARAMETER = 87;
constexpr DWORD ERROR_DISK_FULL = 112;
constexpr DWORD ERROR_INSUFFICIENT_BUFFER = 122;
constexpr DWORD ERROR_INVALID_NAME = 123;
constexpr DWORD ERROR_MOD_NOT_FOUND = 126;
constexpr DWORD ERROR_PROC_NOT_FOUND = 127;
constexpr DWORD ERROR_DIR_NOT_EMPTY = 145;
constexpr DWORD ERROR_ALREADY_EXISTS = 183;
constexpr DWORD ERROR_ENVVAR_NOT_FOUND = 203;
constexpr DWORD ERROR_MORE_DATA = 234;
constexpr DWORD ERROR_NO_MORE_ITEMS = 259;
constexpr DWORD ERROR_NOT_OWNER = 288;
constexpr DWORD ERROR_FILE_INVALID = 1006;
constexpr DWORD ERROR_BADDB = 1009;  ///< the registry is damaged
constexpr DWORD ERROR_KEY_DELETED = 1018;
constexpr DWORD ERROR_DLL_INIT_FAILED = 1114;
constexpr DWORD ERROR_IO_DEVICE = 1117;
constexpr DWORD ERROR_INVALID_WINDOW_HANDLE = 1400;
constexpr DWORD ERROR_CANNOT_FIND_WND_CLASS = 1407;
constexpr DWORD ERROR_CLASS_ALREADY_EXISTS = 1410;
constexpr DWORD ERROR_RESOURCE_TYPE_NOT_FOUND = 1813;
constexpr DWORD ERROR_RESOURCE_NAME_NOT_FOUND = 1814;

/// The last error of the calling thread. Success leaves it alone.
DWORD GetLastError();
void SetLastError(DWORD code);
