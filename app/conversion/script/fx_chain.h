#pragma once

#include <string>
#include <vector>

#include "kernel/fxchain/effect_interfaces.h"
#include "platform/filters/graph.h"

// The effects of a script, in the order in which the sound goes through them. The calls are kept whole for all windows
// that show or change a chain, though those of today don't need each of them.

struct ScriptDocument;

constexpr int FXCHAIN_MAXIMUM = 32;
constexpr HRESULT FXCHAIN_FULL = 1404;  ///< also the text that says so
constexpr DWORD FXENTRY_BYPASSED = 2;

/// The effect itself, by the interface that it has.
struct FxChainEntry {
    DWORD flags = 0;
    CLSID classId{};
    std::string name;  ///< as the Script pane shows it
    ComPtr<IQvTrackPlugIn> effect;
    ComPtr<IBaseFilter> filter;
};

/// An effect of a script that isn't installed here, as the script's file has it.
struct FxMissing {
    std::size_t place = 0;  ///< among all effects of the file
    std::vector<BYTE> chunk;
};

struct FxChain {
    ScriptDocument* document = nullptr;  ///< whose lock guards the entries
    std::vector<FxChainEntry> entries;
    std::vector<FxMissing> missing;  ///< goes back into the file until somebody changes the chain
};

/// What a job needs to know of an effect. The worker makes effects of its own from it.
struct FxCopy {
    CLSID classId{};
    bool isBypassed = false;
    std::string name;
    std::vector<BYTE> settings;
    HRESULT failure = S_OK;  ///< of an effect that couldn't tell its settings
    bool operator==(const FxCopy&) const = default;
};

// Changes are for the window's thread alone. An index that isn't there changes nothing.
HRESULT FxChain_AddPlugin(ScriptDocument* document, FxChain* chain, REFCLSID clsid, int position);
/// For an effect that was made already.
HRESULT FxChain_AddPluginObject(ScriptDocument* document, FxChain* chain, IUnknown* plugIn, REFCLSID clsid,
                                BOOL bypassed, LPCSTR name);
HRESULT FxChain_RemovePlugin(ScriptDocument* document, FxChain* chain, int index);
HRESULT FxChain_Clear(FxChain* chain);
BOOL FxChain_CanAddPlugin(const FxChain* chain);
BOOL FxChain_HasPlugins(const FxChain* chain);
BOOL FxChain_IsPluginBypassed(const FxChain* chain, int index);
void FxChain_SetPluginBypass(FxChain* chain, int index, BOOL bypassed);
BOOL FxChain_CanMovePlugin(const FxChain* chain, int index, BOOL up);
void FxChain_MovePluginUpDown(FxChain* chain, int index, BOOL up);
HRESULT FxChain_MovePlugin(FxChain* chain, int from, int to);
HRESULT FxChain_GetPluginClsid(const FxChain* chain, int index, CLSID* clsid);
ComPtr<IBaseFilter> FxChain_GetPluginFilter(const FxChain* chain, int index);

std::vector<FxCopy> FxChain_Copy(const FxChain* chain);

/// The effect's settings in a new stream, which stands at its end.
HRESULT FxChainEntry_SaveState(const FxChainEntry& entry, IStream** state);
/// Makes an entry of what a script has stored. `name` gets the registered name, also when the effect isn't installed.
HRESULT FxChainEntry_Load(FxChainEntry* entry, const BYTE* record, DWORD size, std::string* name);
HRESULT FxChainEntry_Save(const FxChainEntry& entry, std::vector<BYTE>* record);
