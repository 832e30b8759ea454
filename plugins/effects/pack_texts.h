#pragma once

#include "platform/base/types.h"

// The pack's own texts, by number.

constexpr UINT TEXT_FIRST = 1000;
constexpr UINT TEXT_PRESETS = 1000;
constexpr UINT TEXT_HELP = 1001;
constexpr UINT TEXT_ABOUT = 1003;
constexpr UINT TEXT_PACKNAME = 1010;  ///< formats that the pack's name goes into: this, and the next for captions
constexpr UINT TEXT_ABOUTCAPTION = 1017;
constexpr UINT TEXT_LEGALNOTICE = 1019;
constexpr UINT TEXT_DEFAULT = 1020;
constexpr UINT TEXT_DEFAULTALL = 1021;

// Names of presets, in their order.
constexpr UINT TEXT_DCOFFSETPRESETS = 1022;
constexpr UINT TEXT_NORMALIZEPRESETS = 1023;
constexpr UINT TEXT_RESAMPLEPRESETS = 1027;
constexpr UINT TEXT_BITDEPTHPRESETS = 1049;
constexpr UINT TEXT_CHANNELPRESETS = 1054;
constexpr UINT TEXT_TRIMPRESETS = 1075;

// What combo boxes list, in their order.
constexpr UINT TEXT_SAMPLETYPES = 1034;
constexpr UINT TEXT_DITHERS = 1040;
constexpr UINT TEXT_NOISESHAPINGS = 1046;

constexpr UINT TEXT_TRIMENDS = 1069;
constexpr UINT TEXT_TRIMPAUSES = 1071;
constexpr UINT TEXT_TRIMLENGTH = 1073;
constexpr UINT TEXT_CUTSTART = 1080;
constexpr UINT TEXT_MOSTLENGTH = 1081;
constexpr UINT TEXT_LEASTPAUSE = 1082;
constexpr UINT TEXT_ANYLENGTH = 1083;

constexpr UINT TEXT_COUNT = 84;
extern const char* const PackTexts[TEXT_COUNT];
