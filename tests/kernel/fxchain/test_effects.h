#pragma once

#include <functional>

#include "kernel/fxchain/effect_interfaces.h"
#include "platform/filters/transform_filter.h"

// Effects that the tests describe, registered like those of the layer.

constexpr CLSID AddOneClass{0x11111111, 1, 1, {1}};       ///< adds one to every 16-bit sample, or what its settings say
constexpr CLSID BytesOnlyClass{0x11111111, 1, 2, {1}};    ///< 8-bit sound only; changes nothing
constexpr CLSID HalfRateClass{0x11111111, 1, 3, {1}};     ///< every second frame
constexpr CLSID HoldBackClass{0x11111111, 1, 4, {1}};     ///< one buffer behind; the last comes at the end
constexpr CLSID MonoClass{0x11111111, 1, 5, {1}};         ///< one channel only; changes nothing
constexpr CLSID MissingClass{0x11111111, 1, 6, {1}};      ///< not registered
constexpr CLSID FailingClass{0x11111111, 1, 7, {1}};      ///< refuses every sample
constexpr CLSID NothingFitsClass{0x11111111, 1, 8, {1}};  ///< takes no format at all
constexpr CLSID SlowRateClass{0x11111111, 1, 9, {1}};     ///< 22050 Hz only; changes nothing

constexpr CLSID LoudestClass{0x11111111, 1, 10, {1}};     ///< hears all of the sound, then brings it to full scale
constexpr CLSID CrashingClass{0x11111111, 1, 11, {1}};    ///< fails hard while it works, or when its settings say
constexpr CLSID ThreadedClass{0x11111111, 1, 12, {1}};    ///< delivers on a thread of its own, one buffer at a time
constexpr CLSID TurnsMonoClass{0x11111111, 1, 14, {1}};   ///< drops the right channel from its third buffer on
constexpr CLSID FailsAtEndClass{0x11111111, 1, 16, {1}};  ///< changes nothing, and fails at the end of the sound
constexpr CLSID TwoPagesClass{0x11111111, 1, 15, {1}};    ///< changes nothing, and has two pages for it
constexpr CLSID BrokenPageClass{0x11111111, 1, 13, {1}};  ///< has a page that fails hard when it is shown
constexpr CLSID UnlicensedClass{0x11111111, 1, 17, {1}};  ///< fails hard while it is made

void RegisterTestEffects();

/// Of the live effects: the sizes of the samples that came, in bytes.
std::vector<LONG>& SeenSizes();
