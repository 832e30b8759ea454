#include "app/conversion/installed_effects.h"

#include "platform/base/text.h"

namespace {

struct InstalledEffects {
    tQVPLUGIN_LIST_NODE* first = nullptr;
    bool isLoaded = false;
} installed;

}  // namespace

tQVPLUGIN_LIST_NODE* PlugInList_Load() {
    if (installed.isLoaded) return installed.first;
    LONG count = 0;
    installed = {QvPlugIn_CreateList(&count, QVPLUGINLIST_PROGRAM, 0), true};
    return installed.first;
}

void PlugInList_Free() {
    QvPlugIn_FreeList(installed.first);
    installed = {};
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
