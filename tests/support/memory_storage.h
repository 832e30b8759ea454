#pragma once

#include <algorithm>
#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "kernel/ui/explorer/storage.h"
#include "kernel/ui/explorer/typed_path.h"
#include "platform/base/text.h"
#include "platform/screen/image_list.h"

/// A storage for explorer windows that lives in memory: tests change what is in it, let it fail, and make it slow. The
/// address of an item is its tree path. It counts the data of items that is out.
class MemoryStorage : public ComObject<IExpStorage> {
public:
    struct Node {
        std::string name;
        bool isFolder = true;
        DWORD flags = 0;
        std::string details;  ///< the further columns
        std::vector<std::unique_ptr<Node>> nodes;
    };

    MemoryStorage() : images_(ImageList_Create(16, 16, ILC_COLOR32 | ILC_MASK, 3, 1)) {
        for (const COLORREF colour : {RGB(224, 178, 80), RGB(240, 205, 120), RGB(139, 147, 158)}) {
            const HDC screen = GetDC(nullptr), dc = CreateCompatibleDC(screen);
            const HBITMAP picture = CreateCompatibleBitmap(screen, 16, 16);
            const HGDIOBJ old = SelectObject(dc, picture);
            const RECT whole{0, 0, 16, 16}, inner{2, 3, 14, 13};
            FillRect(dc, &whole, static_cast<HBRUSH>(GetStockObject(WHITE_BRUSH)));
            const HBRUSH brush = CreateSolidBrush(colour);
            FillRect(dc, &inner, brush);
            SelectObject(dc, old);
            ImageList_AddMasked(images_, picture, RGB(255, 255, 255));
            DeleteObject(brush);
            DeleteObject(picture);
            DeleteDC(dc);
            ReleaseDC(nullptr, screen);
        }
    }
    ~MemoryStorage() override { ImageList_Destroy(images_); }

    /// Makes what is missing of a tree path. The last component is a folder when it ends with a backslash.
    Node& Add(std::string path, const std::string& details = "") {
        const bool isFolder = path.ends_with('\\');
        if (isFolder) path.pop_back();
        Node* node = &root;
        for (const std::string& name : SplitTreePath(path)) {
            Node* const found = Find(*node, name);
            if (!found) node->nodes.push_back(std::make_unique<Node>(Node{name}));
            node = found ? found : node->nodes.back().get();
        }
        node->isFolder = isFolder;
        node->details = details;
        return *node;
    }
    Node* At(const std::string& path) {
        Node* node = &root;
        for (const std::string& name : SplitTreePath(path))
            if (node = Find(*node, name); !node) return nullptr;
        return node;
    }

    int HandleMessage(_EXPMSG* message) override {
        if (fails && fails(message->code)) return E_FAIL;
        codes.push_back(message->code);
        switch (message->code) {
            case EXPMSG_HASADDRESSES:
                message->value = hasAddresses;
                return 0;
            case EXPMSG_LIST:
                return List(*message);
            case EXPMSG_GETADDRESS:
            case EXPMSG_GETADDRESSTEXT:
                lstrcpyn(message->text2, message->text1, EXPLORER_PATHROOM);
                return 0;
            case EXPMSG_GETIMAGES:
                *reinterpret_cast<HIMAGELIST*>(message->value) = images_;
                *reinterpret_cast<HIMAGELIST*>(message->flag) = images_;
                return 0;
            case EXPMSG_FREEDATA:
                hasFreedTwice |=
                    data_.erase(QvList_Item<_EXPITEM>(message->items, static_cast<LONG>(message->index))->data) != 1;
                return 0;
            case EXPMSG_RENAME:
                return Rename(*message);
            case EXPMSG_DELETE:
                return Delete(message->text1);
            case EXPMSG_NEWFOLDER: {
                Node& made = Add(std::string(message->text1) + "\\New Folder\\");
                return Insert(message->items, -1, made) ? 0 : E_FAIL;
            }
            case EXPMSG_MOVE:
                return Move(*message);
            case EXPMSG_GETCOLUMNS:
                message->text2 = columns_;
                return 0;
            case EXPMSG_COMPARE:
                message->value = Compare(*message);
                return 0;
            default:
                codes.pop_back();
                return E_NOTIMPL;
        }
    }

    std::size_t DataOut() const { return data_.size(); }
    int Count(DWORD code) const { return static_cast<int>(std::ranges::count(codes, code)); }

    Node root;
    bool hasAddresses = true;
    std::function<bool(DWORD code)> fails;
    std::chrono::milliseconds delay{};  ///< of each listing
    std::vector<DWORD> codes;           ///< served
    bool hasFreedTwice = false;

private:
    static Node* Find(const Node& parent, const std::string& name) {
        for (const std::unique_ptr<Node>& node : parent.nodes)
            if (EqualNoCase(node->name, name)) return node.get();
        return nullptr;
    }

    bool Insert(tQVLIST* list, LONG index, const Node& node) {
        const bool hasFolders =
            std::ranges::any_of(node.nodes, [](const std::unique_ptr<Node>& child) { return child->isFolder; });
        void* const data = reinterpret_cast<void*>(++lastData_);
        const _EXPITEM item{
            .flags = node.flags | (node.isFolder ? EXPF_CONTAINER : 0) | (hasFolders ? EXPF_HASCHILDREN : 0),
            .image = node.isFolder ? 0 : 2,
            .openImage = node.isFolder ? 1 : 2,
            .data = data};
        if (!ExpList_Insert(list, index, item, node.name, node.name + '\t' + node.details)) return false;
        data_.insert(data);
        return true;
    }

    int List(_EXPMSG& message) {
        if (delay.count()) std::this_thread::sleep_for(delay);
        const Node* const node = At(message.text1);
        if (!node) return E_FAIL;
        for (const std::unique_ptr<Node>& child : node->nodes)
            Insert(reinterpret_cast<tQVLIST*>(message.value), -1, *child);
        message.index = 0;
        return 0;
    }

    int Rename(const _EXPMSG& message) {
        Node* const node = At(message.text1);
        if (!node || At(message.text2)) return E_FAIL;
        node->name = SplitTreePath(message.text2).back();
        const auto index = static_cast<LONG>(message.index);
        data_.erase(QvList_Item<_EXPITEM>(message.items, index)->data);
        QvList_DeleteList(message.items, index, 1, FALSE);
        return Insert(message.items, index, *node) ? 0 : E_FAIL;
    }

    int Delete(const char* addresses) {
        bool hasDeleted = false;
        for (const char* address = addresses; *address; address += std::strlen(address) + 1)
            hasDeleted |= Take(address) != nullptr;
        return hasDeleted ? 0 : E_FAIL;
    }

    std::unique_ptr<Node> Take(const std::string& path) {
        Node* const parent = At(ParentTreePath(path));
        const Node* const node = At(path);
        if (!parent || !node) return nullptr;
        const auto place =
            std::ranges::find_if(parent->nodes, [&](const std::unique_ptr<Node>& each) { return each.get() == node; });
        std::unique_ptr<Node> taken = std::move(*place);
        parent->nodes.erase(place);
        return taken;
    }

    int Move(const _EXPMSG& message) {
        for (LONG i = 0; i < message.items->count; ++i) {
            const std::string path = QvList_Item<_EXPSELITEM>(message.items, i)->path, target = message.text2;
            if ((target + '\\').starts_with(path + '\\')) continue;
            if (std::unique_ptr<Node> node = Take(path)) {
                Node* const parent = At(target);
                (parent ? *parent : root).nodes.push_back(std::move(node));
            }
        }
        return 0;
    }

    static LONG_PTR Compare(const _EXPMSG& message) {
        const auto field = [&](const char* item) {
            std::string text = reinterpret_cast<const _EXPITEM*>(item)->Text();
            for (LONG_PTR i = 1; i < std::abs(message.value); ++i)
                text.erase(0, std::min(text.find('\t'), text.size() - 1) + 1);
            return text.substr(0, text.find('\t'));
        };
        const int order = lstrcmpi(field(message.text1).c_str(), field(message.text2).c_str());
        return message.value < 0 ? -order : order;
    }

    HIMAGELIST images_;
    std::set<void*> data_;
    UINT_PTR lastData_ = 0;
    char columns_[32] = "\rName\tSize\t\rType";
};
