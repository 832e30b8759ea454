#include "app/conversion/script/installed_effects.h"

#include "app/program.h"
#include "platform/base/sync.h"
#include "platform/base/text.h"
#include "platform/base/thread.h"
#include "platform/window/window.h"

namespace {

/// A list that is stored comes within that time.
constexpr DWORD ShortSearch = 150;
/// So long a window stands still for a search. By then all effects are known, and one of them hangs as it is tried.
constexpr DWORD LongestSearch = 10'000;
/// So long a program that ends awaits a search: the next start has its list then.
constexpr DWORD LastSearch = 1500;

struct InstalledEffects {
    tQVPLUGIN_LIST_NODE* first = nullptr;
    bool isLoaded = false;
    UniqueHandle search;  ///< the thread that makes the list, until somebody takes it over
} installed;

DWORD SearchThread(void*) {
    LONG count = 0;
    installed.first = QvPlugIn_CreateList(&count, QVPLUGINLIST_PROGRAM, 0);
    NoteChange(0, SCRIPTCHANGE_NAMES);
    return 0;
}

/// False when the time is over first.
bool Search(DWORD longest) {
    if (installed.isLoaded) return true;
    if (!installed.search) installed.search.reset(CreateThread(nullptr, 0, SearchThread, nullptr, 0, nullptr));
    if (!installed.search)
        SearchThread(nullptr);
    else if (WaitServingMessages(installed.search.get(), longest) != WAIT_OBJECT_0)
        return false;
    installed.search.reset();
    installed.isLoaded = true;
    return true;
}

}  // namespace

bool PlugInList_IsReady() { return Search(ShortSearch); }

tQVPLUGIN_LIST_NODE* PlugInList_Load() {
    if (!Search(LongestSearch)) {
        QvPlugIn_EndSearch();
        Search(INFINITE);
    }
    return installed.first;
}

void PlugInList_Free() {
    if (installed.search) PlugInList_Load();
    QvPlugIn_FreeList(installed.first);
    installed = {};
}

void PlugInList_EndSearch() {
    if (installed.search && WaitServingMessages(installed.search.get(), LastSearch) != WAIT_OBJECT_0)
        QvPlugIn_EndSearch();
}

std::string PlugInList_GetName(REFCLSID clsid) {
    const tQVPLUGIN_LIST_NODE* const node = QvPlugIn_FindNode(PlugInList_Load(), clsid);
    return node ? node->name : "";
}

HRESULT PlugInList_Rename(REFCLSID clsid, const std::string& name) {
    tQVPLUGIN_LIST_NODE* const node = QvPlugIn_FindNode(PlugInList_Load(), clsid);
    if (!node) return E_INVALIDARG;
    const HRESULT hr = QvPlugIn_Rename(clsid, name.c_str());
    if (SUCCEEDED(hr)) lstrcpyn(node->name, name.c_str(), sizeof node->name);
    return hr;
}
