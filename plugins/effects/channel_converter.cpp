#include "plugins/effects/channel_converter.h"

#include <algorithm>

#include "kernel/audio/sample_types.h"

void ChannelConverterParams::Limit() {
    for (LONG* percent : {&leftFromLeft, &leftFromRight, &rightFromLeft, &rightFromRight})
        *percent = std::clamp(*percent, -200, 200);
    for (LONG* flag : {&stereo, &invertLeft, &invertRight, &noMix}) *flag = std::clamp(*flag, 0, 1);
}

WAVEFORMATEX ChannelConverterCore::OutputFormat(const WAVEFORMATEX& input, const Params& params) {
    return FormatOfSampleType(QvAudio_GetSampleType(&input), params.stereo ? 2 : 1, input.nSamplesPerSec);
}

LONG ChannelConverterCore::OutputBytes(LONG inputBytes, const WAVEFORMATEX& input, const Params& params) {
    return inputBytes / input.nChannels * OutputFormat(input, params).nChannels;
}

void ChannelConverterCore::Start(const WAVEFORMATEX& format, const Params& params) {
    inputs_ = format.nChannels;
    Change(params);
}

void ChannelConverterCore::Change(const Params& params) {
    outputs_ = params.stereo ? 2 : 1;
    if (params.noMix) {
        const bool isMonoMade = inputs_ == 2 && outputs_ == 1;
        mixes_[0] = isMonoMade ? Mix{0.5, 0.5} : Mix{1, 0};
        mixes_[1] = inputs_ == 1 ? Mix{1, 0} : Mix{0, 1};
        return;
    }
    const auto mix = [](LONG fromLeft, LONG fromRight, LONG invert) {
        const double scale = invert ? -0.01 : 0.01;
        return Mix{fromLeft * scale, fromRight * scale};
    };
    mixes_[0] = mix(params.leftFromLeft, params.leftFromRight, params.invertLeft);
    mixes_[1] = mix(params.rightFromLeft, params.rightFromRight, params.invertRight);
    // Who takes the right channel alone means the one with the sound: a mono recording would be silent on that side.
    if (inputs_ == 1)
        for (Mix& each : mixes_)
            if (each.fromLeft == 0) each.fromLeft = each.fromRight;
}

void ChannelConverterCore::Process(std::vector<double>& sound) {
    mixed_.resize(sound.size() / inputs_ * outputs_);
    auto out = mixed_.begin();
    for (std::size_t frame = 0; frame < sound.size(); frame += inputs_) {
        const double left = sound[frame], right = inputs_ == 2 ? sound[frame + 1] : 0;
        for (WORD channel = 0; channel < outputs_; ++channel)
            *out++ = mixes_[channel].fromLeft * left + mixes_[channel].fromRight * right;
    }
    std::swap(sound, mixed_);
}
