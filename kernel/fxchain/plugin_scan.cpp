#include "kernel/fxchain/plugin_scan.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string>

#include "kernel/fxchain/effect_interfaces.h"
#include "kernel/runtime/kernel_state.h"
#include "kernel/runtime/lang_windows.h"
#include "kernel/runtime/path.h"
#include "kernel/runtime/registry.h"
#include "kernel/runtime/strings.h"
#include "kernel/ui/dialog_template.h"
#include "platform/base/fault.h"
#include "platform/base/memory.h"
#include "platform/base/module.h"
#include "platform/base/sync.h"
#include "platform/base/text.h"
#include "platform/com/com.h"
#include "platform/filters/graph.h"
#include "platform/window/window.h"

namespace {

constexpr char Maker[] = "Quorvane";
constexpr DWORD SystemFilter = 0x81000000;
constexpr DWORD Synthesizer = 0xC0400000 | QVPLUGIN_SYNTHESIZER;
constexpr int ProgressText = 19999;

/// Filters of the system itself, which nobody would call effects.
constexpr CLSID SystemFilters[] = {
    {0x4A2286E0, 0x7BEF, 0x11CE, {0x9B, 0xD9, 0x00, 0x00, 0xE2, 0x02, 0x59, 0x9C}},
    {0x52B63860, 0xDC93, 0x11CE, {0xA0, 0x99, 0x00, 0xAA, 0x00, 0x47, 0x9A, 0x58}},
    {0x6A08CF80, 0x0E18, 0x11CF, {0xA2, 0x4D, 0x00, 0x20, 0xAF, 0xD7, 0x97, 0x67}},
    {0xB4CA2970, 0xDD2B, 0x11D0, {0x9D, 0xFA, 0x00, 0xAA, 0x00, 0xAF, 0x34, 0x94}},
    {0xF8388A40, 0xD5BB, 0x11D0, {0xBE, 0x5A, 0x00, 0x80, 0xC7, 0x06, 0x56, 0x8E}},
    {0x022B8142, 0x0946, 0x11CF, {0xBC, 0xB1, 0x44, 0x45, 0x53, 0x54, 0x00, 0x00}},
    {0x08AF6540, 0x4F21, 0x11CF, {0xAA, 0xCB, 0x00, 0x20, 0xAF, 0x0B, 0x99, 0xA3}},
    {0x46E32B01, 0xA465, 0x11D1, {0xB5, 0x50, 0x00, 0x60, 0x97, 0x24, 0x2D, 0x8D}},
    {0x73F7A062, 0x8829, 0x11D1, {0xB5, 0x50, 0x00, 0x60, 0x97, 0x24, 0x2D, 0x8D}},
    {0x86D0F280, 0x2510, 0x11D1, {0x9B, 0x67, 0x00, 0x60, 0x97, 0xBA, 0x97, 0x7C}},
    {0x4009F700, 0xAEBA, 0x11D1, {0x83, 0x44, 0x00, 0xC0, 0x4F, 0xB9, 0x2E, 0xB7}},
    {0x38BE3000, 0xDBF4, 0x11D0, {0x86, 0x0E, 0x00, 0xA0, 0x24, 0xCF, 0xEF, 0x6D}},
    {0xDA6B07A0, 0xAB5D, 0x11D0, {0x9D, 0xD3, 0x00, 0xAA, 0x00, 0x6B, 0xA2, 0xBA}},
    {0xDA6B07B0, 0xAB5D, 0x11D0, {0x9D, 0xD3, 0x00, 0xAA, 0x00, 0x6B, 0xA2, 0xBA}},
    {0x202BCCFB, 0x8003, 0x11D3, {0x8A, 0x9F, 0x00, 0xC0, 0x4F, 0x8E, 0xF3, 0x56}},
    {0x17CCA71B, 0xECD7, 0x11D0, {0xB9, 0x08, 0x00, 0xA0, 0xC9, 0x22, 0x31, 0x96}},
    {0x7E2E0DC1, 0x31FD, 0x11D2, {0x9C, 0x21, 0x00, 0x10, 0x4B, 0x38, 0x01, 0xF6}},
    {0xAF7D8180, 0xA8F9, 0x11CF, {0x9A, 0x46, 0x00, 0xAA, 0x00, 0xB7, 0xDA, 0xD1}},
    {0x1AE60860, 0x8297, 0x11D0, {0x96, 0x43, 0x00, 0xAA, 0x00, 0xA8, 0x9C, 0x1D}},
    {0x22E24591, 0x49D0, 0x11D2, {0xBB, 0x50, 0x00, 0x60, 0x08, 0x32, 0x00, 0x64}},
    {0xCDCDD6A0, 0xC016, 0x11D0, {0x82, 0xA4, 0x00, 0xAA, 0x00, 0xB5, 0xCA, 0x1B}},
    {0x26721E10, 0x390C, 0x11D0, {0x8A, 0x22, 0x00, 0xA0, 0xC9, 0x0C, 0x91, 0x56}},
    {0xA3BBEF80, 0xC3FD, 0x11D1, {0x9A, 0x70, 0x00, 0xA0, 0xC9, 0x0D, 0xA1, 0xEF}},
    {0x145BC782, 0xFC0C, 0x11CF, {0xBE, 0x4B, 0x00, 0xAA, 0x00, 0x3F, 0x29, 0xA1}},
    {0xDEDDFB70, 0x8E98, 0x11D0, {0x85, 0x42, 0x00, 0xA0, 0x24, 0xD1, 0x81, 0xB8}},
    {0xDEDDFB71, 0x8E98, 0x11D0, {0x85, 0x42, 0x00, 0xA0, 0x24, 0xD1, 0x81, 0xB8}},
    {0xDEDDFB72, 0x8E98, 0x11D0, {0x85, 0x42, 0x00, 0xA0, 0x24, 0xD1, 0x81, 0xB8}},
    {0xDEDDFB73, 0x8E98, 0x11D0, {0x85, 0x42, 0x00, 0xA0, 0x24, 0xD1, 0x81, 0xB8}},
    {0xDEDDFB74, 0x8E98, 0x11D0, {0x85, 0x42, 0x00, 0xA0, 0x24, 0xD1, 0x81, 0xB8}},
    {0xDEDDFB75, 0x8E98, 0x11D0, {0x85, 0x42, 0x00, 0xA0, 0x24, 0xD1, 0x81, 0xB8}},
    {0xDEDDFB76, 0x8E98, 0x11D0, {0x85, 0x42, 0x00, 0xA0, 0x24, 0xD1, 0x81, 0xB8}},
    {0xE1DA0800, 0x4A4F, 0x11D2, {0xA8, 0xDC, 0x00, 0xE0, 0x29, 0x22, 0x5A, 0x70}},
    {0xE1F79440, 0x812F, 0x11D1, {0xBF, 0xA2, 0x00, 0xA0, 0x24, 0xEC, 0x9D, 0xA6}},
    {0xC1F400A0, 0x3F08, 0x11D3, {0x9F, 0x0B, 0x00, 0x60, 0x08, 0x03, 0x9E, 0x37}},
    {0x781313A1, 0x4E0A, 0x11D0, {0xB1, 0x6C, 0x44, 0x45, 0x53, 0x54, 0x00, 0x00}},
};

HWND scanWindow = nullptr;

std::string ClassKey(REFCLSID clsid) { return "CLSID\\" + BracedGuid(clsid); }

std::string DefaultValue(const std::string& key) {
    LONG size = 0;
    if (RegQueryValue(HKEY_CLASSES_ROOT, key.c_str(), nullptr, &size) != ERROR_SUCCESS || size <= 0) return {};
    std::string text(static_cast<std::size_t>(size), '\0');
    if (RegQueryValue(HKEY_CLASSES_ROOT, key.c_str(), text.data(), &size) != ERROR_SUCCESS) return {};
    return text.c_str();
}

/// Sound goes in and comes out, and there is nothing else.
bool HasOnlySound(const std::string& classKey) {
    static const std::string audio = "\\Types\\" + BracedGuid(MEDIATYPE_Audio) + '\\' + BracedGuid(GUID_NULL);
    const UniqueKey pins = OpenKey(HKEY_CLASSES_ROOT, classKey + "\\Pins");
    if (!pins) return false;
    int inputs = 0, outputs = 0;
    char name[MAX_PATH];
    for (DWORD i = 0; RegEnumKey(pins.get(), i, name, sizeof name) == ERROR_SUCCESS; ++i) {
        const UniqueKey pin = OpenKey(pins.get(), name);
        DWORD direction = 0, type = REG_NONE, size = sizeof direction;
        const bool isValid = pin &&
                             RegQueryValueEx(pin.get(), "Direction", nullptr, &type,
                                             reinterpret_cast<BYTE*>(&direction), &size) == ERROR_SUCCESS &&
                             type == REG_DWORD && size == sizeof direction;
        if (!isValid || direction > 1) continue;
        if (!OpenKey(pins.get(), name + audio)) return false;
        inputs += direction == 0;
        outputs += direction == 1;
    }
    return inputs > 0 && outputs > 0;
}

tQVPLUGIN_LIST_NODE* NoteFound(tQVPLUGIN_LIST_NODE* list, REFCLSID clsid, const std::string& name) {
    if (tQVPLUGIN_LIST_NODE* known = QvPlugIn_FindNode(list, clsid)) {
        known->flags &= ~QVPLUGIN_REMOVED;
        return list;
    }
    return NewPlugInNode(clsid, name.c_str(), QVPLUGIN_FOUND | QVPLUGIN_UNTESTED, list);
}

tQVPLUGIN_LIST_NODE* AskFilterMapper(tQVPLUGIN_LIST_NODE* list) {
    ComPtr<IFilterMapper> mapper;
    ComPtr<IEnumRegFilters> filters;
    if (FAILED(
            CoCreateInstance(CLSID_FilterMapper, nullptr, CLSCTX_ALL, InterfaceId<IFilterMapper>, mapper.OutVoid())) ||
        FAILED(mapper->EnumMatchingFilters(filters.Out(), MERIT_DO_NOT_USE, TRUE, MEDIATYPE_Audio, GUID_NULL, FALSE,
                                           TRUE, MEDIATYPE_Audio, GUID_NULL)))
        return list;
    for (REGFILTER* filter = nullptr; filters->Next(1, &filter, nullptr) == S_OK; CoTaskMemFree(filter))
        list = NoteFound(list, filter->Clsid, FromWide(filter->Name));
    ResetFloatingPoint();
    CoFreeUnusedLibraries();
    return list;
}

tQVPLUGIN_LIST_NODE* WalkFilterKeys(tQVPLUGIN_LIST_NODE* list) {
    for (const std::string& id : ClassKeysIn(OpenKey(HKEY_CLASSES_ROOT, "Filter").get())) {
        const std::string name = DefaultValue("Filter\\" + id);
        CLSID clsid{};
        const bool isEffect =
            !name.empty() && CLSIDFromString(ToWide(id).c_str(), &clsid) == S_OK && HasOnlySound("CLSID\\" + id);
        if (isEffect) list = NoteFound(list, clsid, name);
    }
    return list;
}

/// Only effects of the maker can have the track interface, and only those are worth the risk of making one.
bool IsOfMaker(const tQVPLUGIN_LIST_NODE& node) {
    if (std::strstr(node.name, Maker)) return true;
    const std::string path = DefaultValue(ClassKey(node.clsid) + "\\InprocServer32");
    const DWORD size = path.empty() ? 0 : GetFileVersionInfoSize(path.c_str(), nullptr);
    std::vector<BYTE> version(size);
    if (size == 0 || !GetFileVersionInfo(path.c_str(), 0, size, version.data())) return false;
    void* value = nullptr;
    UINT length = 0;
    if (!VerQueryValue(version.data(), "\\VarFileInfo\\Translation", &value, &length) || length < 2 * sizeof(WORD))
        return false;
    WORD translation[2];
    std::memcpy(translation, value, sizeof translation);
    char entry[64];
    FormatBounded(entry, sizeof entry, "\\StringFileInfo\\%04X%04X\\CompanyName", translation[0], translation[1]);
    if (!VerQueryValue(version.data(), entry, &value, &length)) return false;
    return std::string_view(static_cast<const char*>(value), length).find(Maker) != std::string_view::npos;
}

INT_PTR ScanWindowProc(HWND dialog, UINT message, WPARAM, LPARAM) {
    if (message != WM_INITDIALOG) return FALSE;
    QvSetEditCtrlFont(dialog, nullptr);
    RECT frame;
    GetWindowRect(dialog, &frame);
    const int left = (GetSystemMetrics(SM_CXSCREEN) - (frame.right - frame.left)) / 2;
    const int top = (GetSystemMetrics(SM_CYSCREEN) - (frame.bottom - frame.top)) / 3;
    SetWindowPos(dialog, HWND_TOPMOST, left, top, 0, 0, SWP_NOSIZE | SWP_SHOWWINDOW);
    SetDlgItemText(dialog, ProgressText, "");
    return TRUE;
}

HWND CreateUsualScanWindow() {
    const QVDLGTEMPLATEITEM items[] = {
        {WS_CHILD | WS_VISIBLE, 0, 7, 7, 172, 8, 0xFFFF, MAKEINTRESOURCE(QVDLGCLASS_STATIC),
         "Scanning for audio plug-ins..."},
        {WS_CHILD | WS_VISIBLE, 0, 7, 23, 172, 8, ProgressText, MAKEINTRESOURCE(QVDLGCLASS_STATIC), ""}};
    const QVDLGTEMPLATEHEADER header{.style = WS_POPUP | DS_MODALFRAME | DS_3DLOOK | DS_SETFONT,
                                     .exStyle = 0,
                                     .itemCount = std::size(items),
                                     .x = 0,
                                     .y = 0,
                                     .width = 186,
                                     .height = 38,
                                     .menu = 0,
                                     .windowClass = 0,
                                     .title = "",
                                     .pointSize = 0,
                                     .face = nullptr};
    DLGTEMPLATE* dialog = QvCreateDialogTemplate(KernelLanguage(), &header, items);
    const HWND window =
        dialog ? CreateDialogIndirectParam(KernelModule(), dialog, nullptr, ScanWindowProc, 0) : nullptr;
    GlobalFree(dialog);
    return window;
}

}  // namespace

HWND ScanWindow() { return scanWindow; }

DWORD IgnoredClasses(REFCLSID clsid) {
    const bool isSystemFilter =
        std::find(std::begin(SystemFilters), std::end(SystemFilters), clsid) != std::end(SystemFilters);
    return isSystemFilter ? SystemFilter : 0;
}

tQVPLUGIN_LIST_NODE* NewPlugInNode(REFCLSID clsid, LPCSTR name, DWORD flags, tQVPLUGIN_LIST_NODE* next) {
    auto* node = static_cast<tQVPLUGIN_LIST_NODE*>(std::calloc(1, sizeof(tQVPLUGIN_LIST_NODE)));
    if (!node) return next;
    node->next = next;
    node->type = QVPLUGIN_TYPE_FILTER;
    node->index = next ? next->index + 1 : 0;
    node->flags = flags;
    node->clsid = clsid;
    lstrcpyn(node->name, name, sizeof node->name);
    return node;
}

tQVPLUGIN_LIST_NODE* DiscoverPlugIns(tQVPLUGIN_LIST_NODE* list) {
    QvPlugIn_InitRemovedFlags(list);
    list = WalkFilterKeys(AskFilterMapper(list));
    QvPlugIn_UpdateIgnoreFlags(list);
    return list;
}

void* QvPlugIn_InitRemovedFlags(tQVPLUGIN_LIST_NODE* list) {
    for (; list; list = list->next) list->flags |= QVPLUGIN_REMOVED;
    return nullptr;
}

void* QvPlugIn_UpdateIgnoreFlags(tQVPLUGIN_LIST_NODE* list) {
    for (; list; list = list->next) list->flags |= IgnoredClasses(list->clsid);
    return nullptr;
}

void* QvPlugIn_UpdateDXiFlags(tQVPLUGIN_LIST_NODE* list) {
    for (; list; list = list->next) {
        if (list->flags & (QVPLUGIN_REMOVED | QVPLUGIN_IGNORED)) continue;
        QvPlugIn_MiniProg_UpdateMiniProgress(list->name);
        if (OpenKey(HKEY_CLASSES_ROOT, "MfxSoftSynths\\" + BracedGuid(list->clsid)))
            list->flags |= Synthesizer;
        else
            list->flags &= ~QVPLUGIN_SYNTHESIZER;
    }
    return nullptr;
}

void* QvPlugIn_UpdateTrackFlags(tQVPLUGIN_LIST_NODE* list, BOOL persist) {
    for (; list; list = list->next) {
        list->flags &= ~QVPLUGIN_UNTESTED;
        if (list->flags & (QVPLUGIN_NOTRACKTEST | QVPLUGIN_REMOVED | QVPLUGIN_IGNORED)) continue;
        QvPlugIn_MiniProg_UpdateMiniProgress(list->name);
        if (persist) QvPlugIn_SetFlags(list->clsid, list->flags | QVPLUGIN_NOTRACKTEST, TRUE);
        ComPtr<IQvTrackPlugIn> effect;
        if (IsOfMaker(*list))
            CoCreateInstance(list->clsid, nullptr, CLSCTX_ALL, InterfaceId<IQvTrackPlugIn>, effect.OutVoid());
        list->flags = effect ? list->flags | QVPLUGIN_TRACK : list->flags & ~QVPLUGIN_TRACK;
        effect.Reset();
        if (persist) QvPlugIn_SetFlags(list->clsid, list->flags, TRUE);
    }
    ResetFloatingPoint();
    return nullptr;
}

void* QvPlugIn_DontQueryFirstUntested(tQVPLUGIN_LIST_NODE* list) {
    constexpr DWORD settled = QVPLUGIN_NOTRACKTEST | QVPLUGIN_REMOVED | QVPLUGIN_IGNORED;
    while (list && (list->flags & (QVPLUGIN_UNTESTED | settled)) != QVPLUGIN_UNTESTED) list = list->next;
    if (list) list->flags |= QVPLUGIN_NOTRACKTEST;
    return nullptr;
}

// The window that tells of a scan in the program's own process

void* QvPlugIn_MiniProg_Create(HQVLANG lang, LONG id) {
    constexpr LONG Usual = -1;
    scanWindow = id == Usual
                     ? CreateUsualScanWindow()
                     : QvCreateDialogParam(lang, MAKEINTRESOURCE(static_cast<WORD>(id)), nullptr, ScanWindowProc, 0);
    if (scanWindow) UpdateWindow(scanWindow);
    return nullptr;
}

void* QvPlugIn_MiniProg_UpdateMiniProgress(LPCSTR text) {
    if (!scanWindow) return nullptr;
    SetDlgItemText(scanWindow, ProgressText, text);
    UpdateWindow(GetDlgItem(scanWindow, ProgressText));  // no messages are served during a scan
    return nullptr;
}

void* QvPlugIn_MiniProg_Destroy() {
    if (scanWindow) DestroyWindow(std::exchange(scanWindow, nullptr));
    return nullptr;
}

LONG QvPlugIn_Grovel(HWND, HINSTANCE, LPSTR commandLine, int) {
    constexpr DWORD everything = QVPLUGIN_CLASSES | QVPLUGINLIST_ALWAYS | QVPLUGINLIST_SCAN | QVPLUGINLIST_INPROCESS;
    CoInitialize(nullptr);
    char* rest = commandLine;
    std::strtol(commandLine, &rest, 10);  // the window's number: there is none here
    char eventName[MAX_PATH];
    lstrcpyn(eventName, rest, sizeof eventName);
    QvStripWhiteSpace(eventName);
    const UniqueHandle event(*eventName ? CreateEvent(nullptr, TRUE, FALSE, eventName) : nullptr);
    LONG count = 0;
    QvPlugIn_FreeList(QvPlugIn_CreateList(&count, everything, 0));
    if (event) SetEvent(event.get());
    CoUninitialize();
    return 0;
}
