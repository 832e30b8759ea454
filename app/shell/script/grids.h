#pragma once

#include <string>
#include <utility>
#include <vector>

#include "app/conversion/script/script_document.h"
#include "app/shell/toolbars/toolbars.h"
#include "kernel/controls/spread/spread.h"

// The two lists of the Script pane: the effects that films go through, and the texts that are written into them.

constexpr int SCRIPT_CHAINTOOLBAR = 2000;
constexpr int SCRIPT_CHAINGRID = 50000;
constexpr int SCRIPT_METADATAGRID = 50002;

/// One entry of the chain, as the list shows it.
struct ChainRow {
    bool isBypassed = false;
    std::string plugIn;  ///< empty when it isn't installed
    std::string preset;
};

class ScriptGrids {
public:
    /// Hidden and without a place.
    void Create(HWND parent);

    HWND Toolbar() const { return toolbar_; }
    HWND Chain() const { return chain_; }
    HWND Metadata() const { return metadata_; }

    /// While films are converted the lists can be read and scrolled, but nothing in them changes.
    void SetLocked(bool isLocked);
    void FillChainRows(const FxChain& chain);
    /// Asks for the rows only when there are other fields: a list that is being read or edited stays as it is.
    void ShowMetadata(const MetadataFields& fields);
    bool IsEditing() const;
    void EndEdit() const;

    void OnButton(UINT command);  ///< of the toolbar
    void OnCommand(UINT command);
    LRESULT OnNotify(const NMHDR* header);

private:
    static ScriptGrids& Of(const QVSPREADSOURCE* source) { return *static_cast<ScriptGrids*>(source->client[0]); }
    QVSPREADCELL* ChainCell(QVSPREADSOURCE* source, DWORD row, DWORD column) const;
    QVSPREADCELL* MetadataCell(QVSPREADSOURCE* source, DWORD row, DWORD column) const;
    DWORD SetMetadataText(DWORD row, DWORD column, LPCSTR text);

    int CurrentRow() const;
    bool IsPossible(UINT command) const;
    void UpdateToolbar() const;
    void ShowMenu(POINT point);
    void OnCheckBox(HWND grid, DWORD row);

    void SelectFirstPlugIn() const;
    void EditChain();
    void RemovePlugIns();
    void MovePlugIn(bool up);
    void ShowPlugInProperties(int row);

    HWND toolbar_ = nullptr;
    DoubleClickGuard removeButton_;
    HWND chain_ = nullptr;
    HWND metadata_ = nullptr;
    std::vector<_spreadcol> chainColumns_, metadataColumns_;  ///< the grids write the widths into them
    std::vector<ChainRow> rows_;
    const ScriptDocument* document_ = nullptr;  ///< whose effects these are
    std::vector<DWORD> fields_;                 ///< the ids of the metadata that are shown
    bool isLocked_ = false;
    std::pair<DWORD, LONG> forcedByText_{QVSPREAD_ALL, 0};  ///< the row whose "Force" a text changed last, and when
    bool isForcePressed_ = false;                           ///< by the press that is still held
};
