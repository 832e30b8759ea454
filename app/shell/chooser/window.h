#pragma once

#include "app/shell/chooser/chain.h"
#include "app/shell/chooser/dialog.h"
#include "app/shell/chooser/storage.h"
#include "app/shell/panes/pane.h"
#include "kernel/ui/explorer/window.h"
#include "platform/window/dialog.h"

// The plug-in chooser's own record: folders of effects in an explorer window, and below them the chain as a strip of
// tabs.

// Its controls and commands.
constexpr int CHOOSER_EXPLORER = 212;
constexpr int CHOOSER_OK = 214;
constexpr int CHOOSER_CANCEL = 213;
constexpr int CHOOSER_ADD = 210;
constexpr int CHOOSER_REMOVE = 402;
constexpr int CHOOSER_SAVEAS = 209;
constexpr int CHOOSER_BUTTONS[] = {CHOOSER_OK, CHOOSER_CANCEL, CHOOSER_ADD, CHOOSER_REMOVE,
                                   CHOOSER_SAVEAS};  ///< one below the other
constexpr int CHOOSER_STRIP = 205;
constexpr int CHOOSER_TOOLBAR = 217;
constexpr UINT CHOOSER_SHIFTLEFT = 403;
constexpr UINT CHOOSER_SHIFTRIGHT = 404;

struct ChooserPlaces {
    RECT explorer, box, strip, toolbar;
    RECT buttons[std::size(CHOOSER_BUTTONS)];  ///< those without room are empty
};

struct PlugInChooser : Pane {
    PlugInChooser(const ChooserRequest& opened, ChosenChain&& chosen);

    LRESULT Create();
    void CreateExplorer();
    void Destroy();
    void Place();
    void Paint(HDC dc) const;
    void PressReturn();
    void Command(UINT id, UINT notice, bool isFromControl);
    LRESULT Hear(const NMHDR& header);
    LRESULT HearExplorer(const _EXPNOTIFY& notice);

    // The chain
    void ShowChain(int select);
    void Apply(int select);
    bool Add();  ///< whether anything has come into the chain
    void Choose();
    void Remove();
    void Shift(int from, int to);
    bool LoadPackage(const ChooserNode& package);
    void SavePackage();
    void Cancel();
    void Accept();
    void Escape();

    // What is chosen in the folders
    std::vector<ChooserNode*> Selection() const;
    std::vector<ChooserNode*> NodesOf(const tQVLIST* records) const;
    ChooserNode* CurrentFolder() const;
    void UpdateButtons();
    void ShowMenu(UINT menu, const _EXPNOTIFY& notice);
    void RunMenuCommand(UINT command);
    int GapAt(POINT screen) const;
    UINT DragOver(const _EXPNOTIFY& notice);
    void Drop(const _EXPNOTIFY& notice);
    void ClearMarks();

    HWND Item(int id) const { return GetDlgItem(window, id); }

    const ChooserRequest& request;
    IQvAudioGraph& graph;
    const ChosenChain initial;
    ChosenChain chain;
    int selected;
    ChooserTree tree;
    HWND explorer = nullptr;
    HWND strip = nullptr;
    HWND toolbar = nullptr;
    ChooserPlaces places{};
    bool isTouched = false;  ///< the chain was edited
    bool isBoxMarked = false;
};
