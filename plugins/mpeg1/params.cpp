#include "plugins/mpeg1/params.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace {

constexpr std::array<FrameRate, 5> FrameRates{{{24000, 1001}, {24, 1}, {25, 1}, {30000, 1001}, {30, 1}}};
constexpr std::array<double, 14> PelAspects{1.0,    0.6735, 0.7031, 0.7615, 0.8055, 0.8437, 0.8935,
                                            0.9157, 0.9815, 1.0255, 1.0695, 1.095,  1.1575, 1.2015};
constexpr std::array<LONG, 10> MonoBitrates{32, 48, 56, 64, 80, 96, 112, 128, 160, 192};
constexpr std::array<LONG, 10> StereoBitrates{64, 96, 112, 128, 160, 192, 224, 256, 320, 384};

constexpr double ScreenShapes[] = {4.0 / 3, 16.0 / 9, 2.21};  ///< MPEG-2's codes from 2 on

constexpr LONG BestMotionQuality = 20;
constexpr LONG SmallestBitrate = 400000;
constexpr LONG SmallestAverage = 100000;
constexpr LONG BitrateStep = 400;

/// The clocks of phones and of screen recorders make rates a little odd. At the next higher one films would stutter.
constexpr double RateTolerance = 0.015;

/// Pixels a second.
struct LevelLimit {
    LONG profile, level;
    double pixelRate;
};
constexpr LevelLimit LevelLimits[] = {
    {4, 8, 10368000}, {4, 10, 3041280}, {4, 6, 47001600}, {4, 4, 62668800},
    {5, 8, 10368000}, {1, 8, 11059200}, {1, 6, 47001600}, {1, 4, 62668800},
};

}  // namespace

QVMPEG_PARAMS* MpegParamsOf(const QVRENDER_SETTINGS* settings) {
    if (!settings || !settings->audio || settings->audio->ownSize < sizeof(QVMPEG_PARAMS)) return nullptr;
    return static_cast<QVMPEG_PARAMS*>(settings->audio->own);
}

FrameRate FrameRateOfCode(LONG code) {
    return code >= 1 && code <= 5 ? FrameRates[static_cast<std::size_t>(code - 1)] : FrameRate{0, 1};
}

LONG CodeOfFrameRate(double rate) {
    while (std::isfinite(rate) && rate > FrameRateOfCode(5).Value() * 1.5) rate /= 2;
    // The slow films of old cameras have each picture equally often, or they would jerk.
    const auto distance = [&](LONG code) {
        const double times = FrameRateOfCode(code).Value() / rate;
        return std::abs(times / std::max(1.0, std::round(times)) - 1);
    };
    const LONG nearest = std::ranges::min({1, 2, 3, 4, 5}, {}, distance);
    if (distance(nearest) < RateTolerance) return nearest;
    for (LONG code = 1; code < 5; ++code)
        if (rate <= FrameRateOfCode(code).Value()) return code;
    return 5;
}

bool IsForDvd(LONG width, LONG height, LONG rateCode) {
    const LONG lines = rateCode == 4 ? 480 : rateCode == 3 ? 576 : 0;
    return IsDvdSize(width, height) && (height == lines || height == lines / 2);
}

HRESULT QvMpeg_CheckLevelRate(LONG profile, LONG level, LONG width, LONG height, LONG* code) {
    const auto* const limit = std::find_if(std::begin(LevelLimits), std::end(LevelLimits), [&](const LevelLimit& row) {
        return row.profile == profile && row.level == level;
    });
    if (limit == std::end(LevelLimits) || *code < 1 || *code > 5) return E_INVALIDARG;
    const double pixels = static_cast<double>(width) * height;
    const auto fits = [&](LONG candidate) {
        return static_cast<LONGLONG>(pixels * FrameRateOfCode(candidate).Value()) <=
               static_cast<LONGLONG>(limit->pixelRate);
    };
    if (fits(*code)) return S_OK;
    for (LONG lower = *code - 1; lower >= 1; --lower) {
        if (!fits(lower)) continue;
        *code = lower;
        return S_FALSE;
    }
    return E_FAIL;
}

LONG QvMpeg_MaxBitrate(LONG profile, LONG level, LONG streamType) {
    constexpr LONG HighProfile = 1;
    if (streamType != 0) return 1856000;
    switch (level) {
        case 4:
            return profile == HighProfile ? 100000000 : 80000000;
        case 6:
            return profile == HighProfile ? 80000000 : 50000000;
        case 8:
            return profile == HighProfile ? 20000000 : 15000000;
        case 10:
            return profile == HighProfile ? 0 : 4000000;
        default:
            return 0;
    }
}

LONG QvMpeg_ClampBitrate(LONG profile, LONG level, LONG streamType, LONG rate) {
    return std::max(std::min(rate, QvMpeg_MaxBitrate(profile, level, streamType)), SmallestBitrate);
}

void QvMpeg_LimitParams(QVMPEG_PARAMS& params) {
    GOMOTION_VIDEO_BLOCK& video = params.video;
    const auto oneOf = [](LONG& value, std::initializer_list<LONG> allowed) {
        if (std::ranges::find(allowed, value) == allowed.end()) value = *allowed.begin();
    };
    const auto within = [](LONG& value, LONG lowest, LONG highest) { value = std::clamp(value, lowest, highest); };
    oneOf(video.nStreamType, {0, 1, 2});
    within(video.nFrameRateCode, 1, 5);
    oneOf(video.nProfile, {4, 1, 5});
    oneOf(video.nLevel, {8, 10, 6, 4});
    if (QvMpeg_MaxBitrate(video.nProfile, video.nLevel, 0) == 0) video.nLevel = 8;
    within(video.nAspectCode, 1, video.nStreamType == 0 ? 4 : 14);
    within(video.nVideoFormat, 0, 5);
    within(video.nMotionQuality, 1, BestMotionQuality);
    within(video.nAnchorDistance, 1, 16);
    within(video.nGopSize, 1, 1616);
    within(video.nClosedGop, 0, 100);
    within(video.nSequenceHeaderPeriod, 0, 100);

    for (LONG* const rate : {&video.nVideoBitrate, &video.nMaxBitrate})
        *rate = QvMpeg_ClampBitrate(video.nProfile, video.nLevel, video.nStreamType, *rate);
    const auto below = [](LONG& rate, LONG limit) {
        if (rate >= limit) rate = limit - BitrateStep;
        rate = std::max(rate, SmallestAverage);
    };
    oneOf(video.nBitrateType, {1, 2});
    within(video.nVbrMode, 0, 5);
    within(video.nQuantScale, 1, 10);
    if (video.nBitrateType == 2) {
        below(video.nAvgBitrate, video.nMaxBitrate);
        below(video.nMaxAvgBitrate, video.nMaxBitrate);
        below(video.nMinAvgBitrate, video.nMaxAvgBitrate);
    }

    within(video.nAudioMode, 0, 3);
    // Above the places in the table it is the rate itself.
    const auto& rates = video.nAudioMode == 0 ? MonoBitrates : StereoBitrates;
    if (video.nAudioBitrateIndex > 9)
        video.nAudioBitrateIndex =
            static_cast<LONG>(std::ranges::lower_bound(rates, video.nAudioBitrateIndex) - rates.begin());
    within(video.nAudioBitrateIndex, 0, 9);
    oneOf(video.nAudioRate, {44100, 48000});
}

void QvMpeg_UpdateParams(QVMPEG_PARAMS& params) {
    GOMOTION_VIDEO_BLOCK& video = params.video;
    if (video.reserved1 & QVMPEG_SAYSEACH) return;
    video.reserved1 = QVMPEG_SAYSEACH | (video.reserved1 == 1 ? QVMPEG_KEEPSALL : 0);
    video.nSequenceHeaderPeriod = 1;
    video.nClosedGop = std::min<LONG>(video.nClosedGop, 1);
    video.nMotionQuality = BestMotionQuality;
}

PictureSize LargestPicture(LONG level) {
    if (level == 10) return {352, 228};
    if (level == 8) return {720, 576};
    return {800, 592};
}

double PixelAspectOf(const GOMOTION_VIDEO_BLOCK& video, PictureSize size) {
    const double heightToWidth = PelAspectOfCode(static_cast<DWORD>(video.nAspectCode));
    if (video.nStreamType != 0) return heightToWidth > 0 ? 1 / heightToWidth : 1;
    const bool isSquare = video.nAspectCode < 2 || video.nAspectCode > 4;
    return isSquare ? 1 : ScreenShapes[video.nAspectCode - 2] * size.height / size.width;
}

double PelAspectOfCode(DWORD code) { return code >= 1 && code <= 14 ? PelAspects[code - 1] : 0; }

LONG CodeOfPelAspect(double heightToWidth) {
    const auto nearest = std::ranges::min_element(
        PelAspects, {}, [&](double aspect) { return std::abs(std::log(aspect / heightToWidth)); });
    return static_cast<LONG>(nearest - PelAspects.begin()) + 1;
}

LONG AudioBitrate(const QVMPEG_PARAMS& params, bool isMono) {
    const LONG index = params.video.nAudioBitrateIndex;
    if (index < 0) return 0;
    if (index > 9) return index;
    return (isMono ? MonoBitrates : StereoBitrates)[static_cast<std::size_t>(index)];
}

LONG IndexOfAudioBitrate(LONG rate, bool isMono) {
    const auto& rates = isMono ? MonoBitrates : StereoBitrates;
    const auto found = std::find(rates.begin(), rates.end(), rate);
    return found == rates.end() ? -1 : static_cast<LONG>(found - rates.begin());
}
