#include "app/shell/chooser/chain.h"

#include <algorithm>
#include <climits>
#include <memory>

#include "app/conversion/script/installed_effects.h"
#include "app/program.h"
#include "app/program_texts.h"
#include "platform/base/memory.h"
#include "platform/base/text.h"

namespace {

std::vector<BYTE> TakeBlock(void* block, DWORD size) {
    const auto* const bytes = static_cast<const BYTE*>(block);
    std::vector<BYTE> copy(bytes, bytes + (block ? size : 0));
    GlobalFree(block);
    return copy;
}

}  // namespace

ChosenChain ChosenChain::Take(ChooserChain& chain) {
    ChosenChain taken;
    taken.maximum = chain.maximum;
    for (LONG i = 0; i < chain.entries->count; ++i) {
        const ChooserChainEntry& entry = *QvList_Record<ChooserChainEntry>(chain.entries, i);
        const std::string name = PlugInList_GetName(entry.classId);
        taken.effects.push_back({entry.classId, name.empty() ? ProgramText(TEXT_UNREGISTERED) : name,
                                 TakeBlock(entry.settings, entry.settingsSize),
                                 TakeBlock(entry.flags, entry.flagsSize)});
    }
    return taken;
}

ChosenChain ChosenChain::Of(IQvAudioGraph& graph) {
    ChosenChain chain;
    graph.SaveToMemCallback(
        [](void* context, ChooserChain* memory) -> HRESULT {
            *static_cast<ChosenChain*>(context) = Take(*memory);
            return S_OK;
        },
        &chain, 0, 0);
    return chain;
}

HRESULT ChosenChain::PutInto(IQvAudioGraph& graph) const {
    tQVLIST* entries = nullptr;
    HRESULT hr = QvList_CreateExZ(&entries, sizeof(ChooserChainEntry), Count(), 8, QVLIST_ARRAY, 0, 0, 0);
    if (FAILED(hr)) return hr;
    // The graph only reads the blocks, so they can stay where they are.
    for (const ChosenEffect& effect : effects) {
        const auto data = [](const std::vector<BYTE>& bytes) {
            return bytes.empty() ? nullptr : const_cast<BYTE*>(bytes.data());
        };
        ChooserChainEntry entry{.classId = effect.classId,
                                .settingsSize = static_cast<DWORD>(effect.settings.size()),
                                .settings = data(effect.settings),
                                .flagsSize = static_cast<DWORD>(effect.flags.size()),
                                .flags = reinterpret_cast<DWORD*>(data(effect.flags))};
        lstrcpyn(entry.name, effect.name.c_str(), sizeof entry.name);
        QvList_InsertList(entries, entries->count, &entry, 1);
    }
    const ChooserChain chain{maximum, Count(), entries};
    hr = graph.LoadFromMem(&chain);
    QvList_Destroy(entries);
    return hr;
}

int ChosenChain::Room() const { return maximum == Unlimited ? INT_MAX : std::max(maximum - Count(), 0); }
