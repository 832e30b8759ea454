#include "platform/media/ffmpeg/steady_rate.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <iterator>
#include <numbers>
#include <numeric>
#include <vector>

namespace {

constexpr double LowestRate = 1e-6;
constexpr double HighestRate = 1000;

/// Those of television come second: films with 30 a second would lose one every half a minute.
constexpr AVRational UsualRates[] = {{10, 1}, {12, 1},       {15, 1}, {24, 1}, {24000, 1001}, {25, 1},
                                     {30, 1}, {30000, 1001}, {50, 1}, {60, 1}, {60000, 1001}};

/// Where pictures lie in the frames that the first one begins: the mean of their places on a circle that is one frame
/// around. It has the length 1 where none is ever off, and nearly 0 where they go by another rate.
std::complex<double> MeanPlace(std::span<const std::int64_t> times, AVRational rate, AVRational unit) {
    const double turn = 2 * std::numbers::pi * av_q2d(unit) * av_q2d(rate);
    std::complex<double> sum;
    for (const std::int64_t time : times)
        sum += std::polar(1.0, turn * (static_cast<double>(time) - static_cast<double>(times.front())));
    return sum / static_cast<double>(times.size());
}

/// Clocks with coarse units, and pictures that wander, make rates a little odd. A usual one is meant where both end at
/// the same picture, or where the pictures keep to it better.
AVRational SimpleRate(double rate, double seconds, std::span<const std::int64_t> times, AVRational unit) {
    const AVRational own = av_d2q(rate, 1'000'000);
    const int whole = static_cast<int>(std::lround(rate)), television = static_cast<int>(std::lround(rate * 1.001));
    if (whole < 1) return own;
    const auto steadiness = [&](AVRational other) { return std::abs(MeanPlace(times, other, unit)); };
    AVRational usual{whole, 1};
    if (television % 12 == 0 || television % 15 == 0)
        usual = std::ranges::max(usual, {television * 1000, 1001}, {}, steadiness);
    const bool isMeant = std::abs(av_q2d(usual) - rate) * seconds <= 0.25 || steadiness(usual) > steadiness(own);
    return isMeant ? usual : own;
}

/// The mean of a film without its pauses and bursts.
AVRational OwnRate(std::span<const std::int64_t> times, AVRational unit) {
    std::vector<double> gaps(times.begin(), times.end());
    std::adjacent_difference(gaps.begin(), gaps.end(), gaps.begin());
    gaps.erase(gaps.begin());
    const auto middle = gaps.begin() + std::ssize(gaps) / 2;
    std::ranges::nth_element(gaps, middle);
    // Half a gap, or one and a half, can be a unit of the clock longer or shorter.
    const double usual = *middle, farthest = std::max(usual * 0.5 - 1, 0.0);
    std::erase_if(gaps, [&](double gap) { return std::abs(gap - usual) > farthest; });
    const double seconds = std::accumulate(gaps.begin(), gaps.end(), 0.0) * av_q2d(unit);
    const double mean = static_cast<double>(gaps.size()) / seconds;
    return mean >= LowestRate && mean <= HighestRate ? SimpleRate(mean, seconds, times, unit) : AVRational{0, 1};
}

/// Whether SteadyPictures loses hardly a picture, and all come about when they shall, also the end.
bool Serves(const SteadyRate& steady, std::span<const std::int64_t> times, std::int64_t end, double unit) {
    constexpr std::ptrdiff_t hardly = 300;  // one in so many: every ten seconds of most films
    constexpr double latestShown = 0.75;    // in frames, of one that the next has overtaken
    constexpr double latest = 0.06;         // in seconds
    // Phones leave what surrounds slow motion with all that the camera took. No screen shows that.
    constexpr double shortestSeen = 0.01;
    const double length = 1 / (unit * av_q2d(steady.rate)), begin = static_cast<double>(times.front()) + steady.delay;
    const auto placeOf = [&](std::int64_t time) { return (static_cast<double>(time) - begin) / length; };
    const auto isInStep = [&](std::int64_t time) {
        return std::abs(std::remainder(placeOf(time), 1)) * length * unit < latest;
    };
    std::ptrdiff_t lost = 0;
    double last = std::round(placeOf(times.front()));
    for (std::size_t i = 1; i < times.size(); ++i) {
        const double place = placeOf(times[i]), frame = std::max(std::round(place), last + 1);
        if (frame - place <= latestShown)
            last = frame;
        else  // what a cut has left of the first picture isn't missed
            lost += i > 1 && static_cast<double>(times[i] - times[i - 1]) * unit > shortestSeen;
    }
    return lost * hardly <= std::ssize(times) && std::ranges::all_of(times, isInStep) && isInStep(end);
}

}  // namespace

/// The first choice that serves. Often that isn't the film's own rate: phones take fewer pictures when the light fades,
/// recorders of screens as many as something moves, and slides stay for any time.
SteadyRate SteadyRateOf(std::span<const std::int64_t> times, std::int64_t length, AVRational unit,
                        std::span<const AVRational> likely) {
    const AVRational own = OwnRate(times, unit);
    if (own.num == 0) return {own};
    const std::int64_t end = av_sat_add64(times.front(), std::max<std::int64_t>(length, 0));
    const auto steadyAt = [&](AVRational rate) {
        // Pictures that wander by most of a frame still have a middle. What is shorter comes by chance.
        constexpr double shortest = 0.1;
        const std::complex<double> place = MeanPlace(times, rate, unit);
        const double frames = std::abs(place) > shortest ? std::arg(place) / (2 * std::numbers::pi) : 0;
        return SteadyRate{rate, frames / (av_q2d(rate) * av_q2d(unit))};
    };
    // Slow films whose end lies within a picture move evenly at a multiple of their rate.
    const AVRational multiple = av_mul_q(own, {static_cast<int>(std::ceil(10 / av_q2d(own))), 1});
    // Where pictures keep to a likely rate, it also has room for those that come faster where nobody looked. Recorders
    // of screens leave pictures out, and the others only move evenly at the rate that nearly all keep to.
    const struct {
        std::span<const AVRational> rates;
        double steadiness;         ///< at least, at this part of the rate: see MeanPlace
        AVRational part = {1, 1};  ///< half, as pictures wander by half as much of a frame there
    } choices[] = {{likely, 0.5},       {{&own, 1}, 0},    {likely, 0},
                   {{&multiple, 1}, 0}, {UsualRates, 0.8}, {UsualRates, 0.8, {1, 2}},
                   {UsualRates, 0}};
    for (const auto& [rates, steadiness, part] : choices)
        for (const AVRational rate : rates) {
            if (rate.num <= 0 || std::abs(MeanPlace(times, av_mul_q(rate, part), unit)) < steadiness) continue;
            const SteadyRate steady = steadyAt(rate);
            if (Serves(steady, times, end, av_q2d(unit))) return steady;
        }
    // Where none serves, most pictures are seen at the highest.
    return steadyAt(av_cmp_q(own, {60, 1}) > 0 ? own : AVRational{60, 1});
}
