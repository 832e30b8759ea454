#pragma once

#include <string>
#include <vector>

#include "kernel/fxchain/audio_graph.h"

/// The effects that are chosen, with the settings that they had. Copies are independent of each other, and of the
/// graph.
struct ChosenEffect {
    CLSID classId{};
    std::string name;
    std::vector<BYTE> settings;
    std::vector<BYTE> flags;

    /// Whatever they are called.
    bool operator==(const ChosenEffect& other) const {
        return classId == other.classId && settings == other.settings && flags == other.flags;
    }
};

class ChosenChain {
public:
    static constexpr int Unlimited = -1;

    /// Takes over what a graph hands out, and names it as it is installed.
    static ChosenChain Take(ChooserChain& chain);
    static ChosenChain Of(IQvAudioGraph& graph);
    /// A graph that can't take all of it keeps the rest.
    HRESULT PutInto(IQvAudioGraph& graph) const;

    int Count() const { return static_cast<int>(effects.size()); }
    int Room() const;

    int maximum = Unlimited;
    std::vector<ChosenEffect> effects;
};
