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

/// How well pictures keep to the frames of a rate: 1 where none is ever off, and near 0 where they go by another one.
double Steadiness(std::span<const std::int64_t> times, AVRational rate, AVRational unit) {
    const double turn = 2 * std::numbers::pi * av_q2d(unit) * av_q2d(rate);
    std::complex<double> sum;
    for (const std::int64_t time : times)
        sum += std::polar(1.0, turn * (static_cast<double>(time) - static_cast<double>(times.front())));
    return std::abs(sum) / static_cast<double>(times.size());
}

/// Clocks with coarse units, and pictures that wander, make rates a little odd. A usual one is meant where both end at
/// the same picture, or where the pictures keep to it better.
AVRational SimpleRate(double rate, double seconds, std::span<const std::int64_t> times, AVRational unit) {
    const AVRational own = av_d2q(rate, 1'000'000);
    const int whole = static_cast<int>(std::lround(rate)), television = static_cast<int>(std::lround(rate * 1.001));
    if (whole < 1) return own;
    const auto steadiness = [&](AVRational other) { return Steadiness(times, other, unit); };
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

/// Pictures wander around their frames. How far most lie behind the frames that the first one begins: a whole frame
/// where one is missing, and 0 where they go by another rate.
double UsualDelay(std::span<const std::int64_t> times, double frameLength) {
    constexpr std::size_t enough = 200;
    std::vector<double> delays(std::min(times.size(), enough));
    for (std::size_t i = 0; i < delays.size(); ++i)
        delays[i] = static_cast<double>(times[i] - times.front()) - static_cast<double>(i) * frameLength;
    std::ranges::sort(delays);
    return delays.back() - delays.front() > frameLength * 1.1 ? 0 : delays[delays.size() / 2];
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
        else
            lost += static_cast<double>(times[i] - times[i - 1]) * unit > shortestSeen;
    }
    return lost * hardly <= std::ssize(times) && std::ranges::all_of(times, isInStep) && isInStep(end);
}

}  // namespace

/// A likely rate if the pictures keep to it, else the film's own one if that serves, and else the lowest usual one that
/// does: phones take fewer pictures when the light fades, recorders of screens as many as something moves, and slides
/// stay for any time.
SteadyRate SteadyRateOf(std::span<const std::int64_t> times, std::int64_t length, AVRational unit,
                        std::span<const AVRational> likely) {
    const AVRational own = OwnRate(times, unit);
    if (own.num == 0) return {own};
    const std::int64_t end = av_sat_add64(times.front(), std::max<std::int64_t>(length, 0));
    // Where pictures keep to a likely rate, it also has room for those that come faster where nobody looked.
    const auto isKept = [&](AVRational rate) { return rate.num > 0 && Steadiness(times, rate, unit) > 0.5; };
    std::vector<AVRational> rates;
    std::ranges::copy_if(likely, std::back_inserter(rates), isKept);
    rates.push_back(own);
    rates.insert(rates.end(), likely.begin(), likely.end());
    // Slow films whose end lies within a picture move evenly at a multiple of their rate.
    rates.push_back(av_mul_q(own, {static_cast<int>(std::ceil(10 / av_q2d(own))), 1}));
    rates.insert(rates.end(), std::begin(UsualRates), std::end(UsualRates));
    // Where none serves, most pictures are seen at the highest.
    rates.push_back(av_cmp_q(own, {60, 1}) > 0 ? own : AVRational{60, 1});
    const auto steadyAt = [&](AVRational rate) {
        return SteadyRate{rate, UsualDelay(times, 1 / (av_q2d(rate) * av_q2d(unit)))};
    };
    return steadyAt(*std::find_if(rates.begin(), rates.end() - 1, [&](AVRational rate) {
        return rate.num > 0 && Serves(steadyAt(rate), times, end, av_q2d(unit));
    }));
}
