#pragma once

#include <string>
#include <vector>

#include "kernel/fxchain/audio_graph.h"
#include "platform/window/window.h"

// The presets of an effect in the chain editor: a list to choose from and type into, and the buttons beside it.

/// Whether the effect has exactly the settings of its preset with this name.
bool FxPreset_IsShown(IQvFilterWrapper& effect, const std::string& name);
/// The preset whose settings the effect has; empty for none. The first one only stands for what it begins with.
std::string FxPreset_Find(IQvFilterWrapper& effect);

class FxPresetRow {
public:
    static constexpr int ComboId = 207;
    static constexpr int ToolbarId = 208;
    static constexpr UINT SaveCommand = 404;
    static constexpr UINT DeleteCommand = 405;
    static constexpr UINT HelpCommand = 406;

    void Create(HWND parent);
    /// Shows the effect's presets, NULL for none, with this one selected.
    void Fill(IQvFilterWrapper* effect, const std::string& name);
    void Apply();  ///< the one that was selected
    void Save();
    void Delete();
    std::string Name() const;
    /// Whether the effect came with the name of a preset that isn't here, and still has those settings.
    bool HasUnknown() const;

    HWND Combo() const { return combo_; }
    HWND Toolbar() const { return toolbar_; }

private:
    IQvFilterWrapper* effect_ = nullptr;
    HWND combo_ = nullptr;
    HWND toolbar_ = nullptr;
    std::vector<BYTE> unnamed_;  ///< the effect's settings when they last were no preset's
    std::vector<BYTE> unknown_;  ///< those of a preset that isn't here
};
