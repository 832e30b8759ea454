#include "app/shell/chooser/storage.h"

#include <algorithm>

#include "app/conversion/script/installed_effects.h"
#include "app/program.h"
#include "app/program_texts.h"
#include "kernel/fxchain/fx_packages.h"
#include "kernel/runtime/lang_windows.h"
#include "kernel/ui/msgbox.h"
#include "platform/base/text.h"
#include "platform/shell/file_info.h"
#include "platform/shell/file_operation.h"

namespace {

constexpr IID ChooserStorageId{0x0F70828A, 0x9929, 0x11D2, {0x9D, 0xB0, 0x00, 0xC0, 0x4F, 0x8E, 0xDC, 0x1E}};

constexpr int IconSize = 16;
constexpr UINT IconPicture = 392;
constexpr int ClosedFolder = 0, OpenFolder = 1;
constexpr int OwnNameIcon = 4, PlugInIcon = 12, PackageIcon = 16;  // in the picture
constexpr DWORD LargestPackageType = 4;

void AddFolderIcon(HIMAGELIST images, UINT flags) {
    SHFILEINFO information{};
    const auto list = reinterpret_cast<HIMAGELIST>(
        SHGetFileInfo("", FILE_ATTRIBUTE_DIRECTORY, &information, sizeof information,
                      SHGFI_SYSICONINDEX | SHGFI_SMALLICON | SHGFI_USEFILEATTRIBUTES | flags));
    const HICON icon = list ? ImageList_GetIcon(list, information.iIcon, ILD_TRANSPARENT) : nullptr;
    if (!icon) return;
    ImageList_AddIcon(images, icon);
    DestroyIcon(icon);
}

}  // namespace

ChooserContents Chooser_Installed() {
    ChooserContents contents;
    for (const tQVPLUGIN_LIST_NODE* node = PlugInList_Load(); node; node = node->next)
        if (node->type == QVPLUGIN_TYPE_FILTER) contents.plugIns.push_back({node->clsid, node->name});
    ComPtr<IQvFXPackageEnum> packages;
    if (FAILED(FXPackage_CreateEnumerator(packages.Out()))) return contents;
    for (tQVFXPACKAGEINFO package; packages->Next(1, &package, nullptr) == S_OK;)
        if (package.type <= LargestPackageType) contents.packages.push_back({package.id, package.name});
    return contents;
}

ChooserNode* ChooserNode_Of(const ChooserTree& tree, const void* data) {
    return tree.Find(static_cast<DWORD>(reinterpret_cast<DWORD_PTR>(data)));
}

ChooserStorage::ChooserStorage(ChooserTree& tree, HWND host)
    : tree_(tree), host_(host), images_(ImageList_Create(IconSize, IconSize, ILC_COLOR24 | ILC_MASK, 20, 4)) {
    AddFolderIcon(images_, 0);
    AddFolderIcon(images_, SHGFI_OPENICON);
    firstIcon_ = ImageList_GetImageCount(images_);
    const HBITMAP icons = QvLoadBitmap(program.language, MAKEINTRESOURCE(IconPicture));
    ImageList_AddMasked(images_, icons, RGB(255, 0, 255));
    DeleteObject(icons);
}

ChooserStorage::~ChooserStorage() { ImageList_Destroy(images_); }

void* ChooserStorage::FindInterface(REFIID iid) {
    return iid == ChooserStorageId ? static_cast<IExpStorage*>(this) : nullptr;
}

int ChooserStorage::HandleMessage(_EXPMSG* message) {
    switch (message->code) {
        case EXPMSG_HASADDRESSES:
        case EXPMSG_ALWAYSMOVES:
            message->value = TRUE;
            return 0;
        case EXPMSG_JUDGESDRAGS:
        case EXPMSG_MAYCOPY:
            message->value = FALSE;
            return 0;
        case EXPMSG_LIST:
            return List(*message);
        case EXPMSG_GETADDRESS:
            lstrcpyn(message->text2, message->text1, EXPLORER_PATHROOM);
            return 0;
        case EXPMSG_GETIMAGES:
            *reinterpret_cast<HIMAGELIST*>(message->value) = images_;
            return 0;
        case EXPMSG_RENAME:
            return Rename(*message);
        case EXPMSG_DELETE:
            return Delete(*message);
        case EXPMSG_NEWFOLDER:
            return AddFolder(*message);
        case EXPMSG_MOVE:
            return Move(*message);
        case EXPMSG_MAYMOVE: {
            const auto* const target = reinterpret_cast<const _EXPITEM*>(message->index);
            message->value = target && MayMove(message->items, ChooserNode_Of(tree_, target->data));
            return 0;
        }
        default:
            return E_NOTIMPL;
    }
}

// ---- Items

bool ChooserStorage::Insert(tQVLIST* items, LONG_PTR index, const ChooserNode& node) const {
    _EXPITEM item{.data = reinterpret_cast<void*>(DWORD_PTR{node.id})};
    if (node.IsFolder()) {
        item.flags = EXPF_CONTAINER;
        item.image = ClosedFolder;
        item.openImage = OpenFolder;
        if (std::ranges::any_of(node.children, [](const auto& child) { return child->IsFolder(); }))
            item.flags |= EXPF_HASCHILDREN;
    } else {
        const int ofPlugIn = node.kind & CHOOSER_OWNNAME ? OwnNameIcon : PlugInIcon;
        item.image = item.openImage = firstIcon_ + (node.IsPackage() ? PackageIcon : ofPlugIn);
    }
    if (node.IsFixed()) item.flags |= EXPF_NORENAME | EXPF_NODELETE;
    if (node.IsPlugIn()) item.flags |= EXPF_NODELETE;
    if (!(node.kind & CHOOSER_TAKESITEMS)) item.flags |= EXPF_NONEWFOLDER;
    return ExpList_Insert(items, static_cast<LONG>(index), item, node.name);
}

ChooserNode* ChooserStorage::NodeAt(const _EXPMSG& message, LONG_PTR index) const {
    if (!message.items || index < 0 || index >= message.items->count) return nullptr;
    return ChooserNode_Of(tree_, QvList_Item<_EXPITEM>(message.items, static_cast<LONG>(index))->data);
}

int ChooserStorage::List(_EXPMSG& message) const {
    auto* const items = reinterpret_cast<tQVLIST*>(message.value);
    std::vector<const ChooserNode*> nodes;
    if (message.items) {
        const ChooserNode* const folder = NodeAt(message, message.index);
        if (!folder) return E_INVALIDARG;
        for (const auto& child : folder->children) nodes.push_back(child.get());
        std::ranges::stable_sort(nodes, [](const ChooserNode* a, const ChooserNode* b) {
            return a->IsFolder() != b->IsFolder() ? a->IsFolder() : lstrcmpi(a->name.c_str(), b->name.c_str()) < 0;
        });
    } else {
        nodes.push_back(&tree_.Top());
    }
    for (const ChooserNode* node : nodes)
        if (!Insert(items, -1, *node)) return E_OUTOFMEMORY;
    message.index = 0;
    return 0;
}

// ---- Changes

void ChooserStorage::RefreshLater() const { PostMessage(host_, WM_COMMAND, CHOOSER_REFRESH, 0); }

int ChooserStorage::Rename(const _EXPMSG& message) {
    ChooserNode* const node = NodeAt(message, message.index);
    if (!node) return E_INVALIDARG;
    const std::string address = message.text2;
    std::string name = address.substr(address.rfind('\\') + 1);
    if (!tree_.MayRename(*node, name)) return E_INVALIDARG;
    HRESULT hr = S_OK;
    if (node->IsPackage()) {
        tQVFXPACKAGEINFO package{.id = node->guid};
        lstrcpyn(package.name, name.c_str(), sizeof package.name);
        hr = FXPackage_RenamePackage(&package);
    } else if (node->IsPlugIn()) {
        hr = PlugInList_Rename(node->guid, name);
        name = PlugInList_GetName(node->guid);
    }
    if (FAILED(hr)) return hr;
    tree_.Rename(*node, name);
    QvList_DeleteList(message.items, static_cast<LONG>(message.index), 1, FALSE);
    Insert(message.items, message.index, *node);
    RefreshLater();
    return 0;
}

/// Success when anything was deleted: the explorer then looks again.
int ChooserStorage::Delete(const _EXPMSG& message) {
    if (message.index >= 0) return DeleteNode(NodeAt(message, message.index), message);
    std::vector<ChooserNode*> nodes;
    const auto* const positions = reinterpret_cast<const tQVLIST*>(message.value);
    for (LONG i = 0; i < positions->count; ++i) nodes.push_back(NodeAt(message, *QvList_Record<LONG>(positions, i)));
    int result = E_INVALIDARG;
    for (ChooserNode* const node : nodes) {
        const int own = DeleteNode(node, message);
        if (result != 0) result = own;
        if (own != 0) break;
    }
    return result;
}

/// A package is somebody's work, and the dialog's Cancel doesn't bring it back.
int ChooserStorage::DeleteNode(ChooserNode* node, const _EXPMSG& message) {
    if (!node) return E_INVALIDARG;
    if (node->IsPackage()) {
        if (!message.flag && !AskDeleteForGood(message.hwnd, node->name)) return E_ABORT;
        const HRESULT hr = FXPackage_DeletePackage(node->guid);
        if (FAILED(hr)) return hr;
        RefreshLater();
    } else if (!tree_.MayDelete(*node)) {
        return E_INVALIDARG;
    }
    tree_.Delete(*node);
    return 0;
}

int ChooserStorage::AddFolder(const _EXPMSG& message) {
    ChooserNode* const folder = ChooserNode_Of(tree_, reinterpret_cast<void*>(message.value));
    if (!folder || !(folder->kind & CHOOSER_TAKESITEMS)) return E_INVALIDARG;
    return Insert(message.items, -1, tree_.AddFolder(*folder)) ? 0 : E_OUTOFMEMORY;
}

bool ChooserStorage::MayMove(const tQVLIST* items, const ChooserNode* folder) const {
    for (LONG i = 0; folder && items && i < items->count; ++i) {
        const ChooserNode* const node = ChooserNode_Of(tree_, QvList_Item<_EXPSELITEM>(items, i)->data);
        if (!node || !tree_.MayMove(*folder, *node)) return false;
    }
    return folder && items && items->count > 0;
}

int ChooserStorage::Move(const _EXPMSG& message) {
    ChooserNode* const folder = ChooserNode_Of(tree_, reinterpret_cast<void*>(message.value));
    if (!MayMove(message.items, folder)) return E_FAIL;
    bool isAnySkipped = false;
    for (LONG i = 0; i < message.items->count; ++i) {
        ChooserNode& node = *ChooserNode_Of(tree_, QvList_Item<_EXPSELITEM>(message.items, i)->data);
        if (ChooserNode_HasChild(*folder, node.name))
            isAnySkipped = true;
        else
            tree_.Move(*folder, node);
    }
    RefreshLater();
    if (isAnySkipped)
        QvMessageBox(message.hwnd ? message.hwnd : host_, ProgramText(TEXT_NAMESTAKEN), ProgramText(TEXT_NOTALLMOVED),
                     MB_ICONSTOP);
    return 0;
}
