#pragma once

#include "app/shell/chooser/tree.h"
#include "kernel/ui/explorer/storage.h"

// The plug-in chooser's folders as an explorer window sees them. The data of its items are the ids of their nodes:
// whoever still holds one finds out that the node is gone.

constexpr UINT CHOOSER_REFRESH = 600;  ///< the command that the host gets when names or places have changed

/// What is installed now.
ChooserContents Chooser_Installed();
/// The node that an item's data stand for; NULL when it is gone.
ChooserNode* ChooserNode_Of(const ChooserTree& tree, const void* data);

class ChooserStorage final : public ComObject<IExpStorage> {
public:
    /// The host keeps the tree, which must outlive its explorer window.
    ChooserStorage(ChooserTree& tree, HWND host);

    int HandleMessage(_EXPMSG* message) override;

private:
    ~ChooserStorage() override;
    void* FindInterface(REFIID iid) override;

    bool Insert(tQVLIST* items, LONG_PTR index, const ChooserNode& node) const;
    ChooserNode* NodeAt(const _EXPMSG& message, LONG_PTR index) const;
    int List(_EXPMSG& message) const;
    int Rename(const _EXPMSG& message);
    int Delete(const _EXPMSG& message);
    int DeleteNode(ChooserNode* node, const _EXPMSG& message);
    int AddFolder(const _EXPMSG& message);
    int Move(const _EXPMSG& message);
    bool MayMove(const tQVLIST* items, const ChooserNode* folder) const;
    void RefreshLater() const;

    ChooserTree& tree_;
    const HWND host_;
    const HIMAGELIST images_;
    int firstIcon_ = 0;
};
