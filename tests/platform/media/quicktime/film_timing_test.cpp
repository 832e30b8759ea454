#include "platform/media/quicktime/film_timing.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <vector>

namespace {

constexpr int Ticks = 600;  ///< a second, as cameras count them

/// `times`: when the pictures begin, in seconds, and when the last one ends, or no number where nothing says so.
PictureTiming TimingFor(const std::vector<double>& times, int ticks = Ticks) {
    AVFormatContext* container = avformat_alloc_context();
    AVStream& stream = *avformat_new_stream(container, nullptr);
    stream.time_base = {1, ticks};
    stream.start_time = 0;
    stream.nb_frames = std::ssize(times) - 1;
    stream.avg_frame_rate = {7, 1};  // as far as the header knows
    stream.duration = std::isnan(times.back()) ? AV_NOPTS_VALUE : std::llround(times.back() * ticks);
    for (int i = 0; i < stream.nb_frames; ++i)
        av_add_index_entry(&stream, i, std::llround(times[static_cast<std::size_t>(i)] * ticks), 1, 0,
                           AVINDEX_KEYFRAME);
    const PictureTiming timing = TimingOf(*container, stream, EndOf(*container, stream, 0));
    avformat_free_context(container);
    return timing;
}

std::vector<double> Times(int count, double (*begin)(int)) {
    std::vector<double> times;
    for (int i = 0; i <= count; ++i) times.push_back(begin(i));
    return times;
}

TEST(FilmTiming, FindsTheRateThatLosesNothing) {
    std::vector<double> longer = Times(100, [](int n) { return n / 25.0; });
    std::vector<double> cut = longer, damaged = Times(100, [](int n) { return n / 25.0 + (n >= 50) * 60; });
    std::vector<double> slow = Times(18, [](int n) { return n / 3.0; });
    slow.back() = 5.75;
    longer.back() = 2;
    std::vector<double> joined = Times(1000, [](int n) { return n / 25.0; });
    joined.back() = 2;
    std::vector<double> unknown = Times(20, [](int n) { return n / 25.0; });
    unknown.back() = 0;
    cut.back() = 3.92;
    damaged.back() = 4;
    const struct {
        const char* what;
        std::vector<double> times;
        AVRational rate;
        LONGLONG count;
        int ticks = Ticks;
    } films[] = {
        {"steady", Times(100, [](int n) { return n / 25.0; }), {25, 1}, 100},
        {"television on a coarse clock", Times(300, [](int n) { return n * 1.001 / 30; }), {30000, 1001}, 300},
        {"a rate that isn't whole", Times(100, [](int n) { return n / 12.5; }), {25, 2}, 100},
        {"a phone that stores four at once",
         Times(61, [](int n) { return (n - (n + 3) % 4 * 0.997) / 30; }),
         {30, 1},
         61,
         90000},
        {"a phone that stores pairs",
         Times(240, [](int n) { return n / 2 / 15.0 + n % 2 / 90000.0; }),
         {30, 1},
         240,
         90000},
        {"a phone that stores pairs behind its first picture",
         Times(60, [](int n) { return (n + 1) / 2 * 2 / 30.0 - (n > 0) / 30.0 + (n > 0 && n % 2 == 0) / 90000.0; }),
         {30, 1},
         60,
         90000},
        {"slow, with a shorter last picture", slow, {12, 1}, 69},
        {"a pause", Times(100, [](int n) { return n / 25.0 + (n >= 50) * 4; }), {25, 1}, 200},
        {"longer than its header says", longer, {25, 1}, 100},
        {"without a length in its header", unknown, {25, 1}, 20},
        {"many clips, with the length of the first", joined, {25, 1}, 1000},
        {"cut before its last pictures", cut, {25, 1}, 98},
        {"with a damaged table of times", damaged, {25, 1}, 100},
        {"a phone in fading light",
         Times(300, [](int n) { return n / 30.0 + std::max(n - 120, 0) / 120.0; }),
         {30, 1},
         345},
        {"the moment around a photo in fading light",
         Times(80, [](int n) { return n / 30.0 + std::max(n - 64, 0) / 60.0; }),
         {30, 1},
         88},
        {"a webcam in the dark, and then in the light",
         Times(300, [](int n) { return std::min(n, 160) / 12.0 + std::max(n - 160, 0) / 30.0; }),
         {60, 1},
         1080},
        {"a camera that takes more in the light",
         Times(100, [](int n) { return std::min(n, 40) / 15.0 + std::max(n - 40, 0) / 20.0; }),
         {60, 1},
         340},
        {"a clip with 30 pictures a second, and one with 25 behind it",
         Times(400, [](int n) { return std::min(n, 150) / 30.0 + std::max(n - 150, 0) / 25.0; }),
         {30, 1},
         450},
        {"a recorder that leaves out each third picture",
         Times(200, [](int n) { return (n / 2 * 3 + n % 2) / 30.0; }),
         {30, 1},
         300},
        {"a clip that was cut within its first picture",
         Times(49, [](int n) { return std::max(n / 30.0 - 0.02, 0.0); }),
         {30, 1},
         48},
        {"a recorder that leaves out three pictures of eight",
         Times(100, [](int n) { return (n / 5 * 8 + n % 5 * 2 - n % 5 / 4) / 50.0; }),
         {50, 1},
         160},
        {"slow motion of a phone",
         Times(400, [](int n) { return std::min(n, 100) / 200.0 + std::max(n - 100, 0) / 30.0; }),
         {30, 1},
         315},
        {"a browser whose times wander",
         Times(900, [](int n) { return n / 30.0 + std::sin(n % 900 * n) * 0.01; }),
         {30, 1},
         900},
        {"a webcam whose pictures come late, but for the first",
         Times(302, [](int n) { return (n + std::fmod(n * n * 0.618, 0.8)) / 30; }),
         {30, 1},
         302},
        {"a webcam whose pictures wander, and come late now and then",
         Times(900, [](int n) { return (n + std::sin(n * n) * 0.1 + (n % 50 == 49) * 0.6) / 30; }),
         {60, 1},
         1800},
        {"steady slides", {0, 5, 10, 15, 20}, {1, 5}, 4},
        {"slides that stay for different times", {0, 4, 11.4, 15.4, 16.4}, {10, 1}, 164},
        {"a screen on which something moves now and then",
         Times(100, [](int n) { return n / 20 * 4 + n % 20 / 60.0 + std::max(n % 20 - 8, 0) * 0.25; }),
         {60, 1},
         1200},
        {"the last one stored for a moment", {0, 4, 11.4, 15.4, 15.41}, {10, 1}, 155},
        {"a still", {0, 40}, {1, 40}, 1},
        {"a still without a length", {0, 0}, {0, 1}, 1},
    };
    for (const auto& film : films) {
        SCOPED_TRACE(film.what);
        const PictureTiming timing = TimingFor(film.times, film.ticks);
        EXPECT_EQ(av_cmp_q(timing.rate, film.rate), 0) << timing.rate.num << '/' << timing.rate.den;
        EXPECT_EQ(timing.count, film.count);
    }
    const std::vector<double> recording =
        Times(200, [](int n) { return std::max(n / 2 * 3 + n % 2 - 0.6, 0.0) / 30; });  // of each third picture none
    EXPECT_NEAR(TimingFor(recording).delay, 0.4 / 30 * Ticks, 0.1) << "all but the first move evenly";
}

TEST(FilmTiming, SoundIsHeardFromItsBeginningToItsEnd) {
    constexpr int rate = 44100, frame = 1024;
    const struct {
        const char* what;
        int sound, pictures;  ///< when they begin, in samples
        int first;            ///< the time of the first packet
        int begin, end;       ///< of the film, and of the sound from there
    } films[] = {
        {"sound that began a packet too early", 0, frame, 0, frame, 9 * frame},
        {"sound that plays before the pictures come", 0, 3 * frame, 0, 0, 10 * frame},
        {"a song that notes what isn't to be heard", 2 * frame, -1, 0, 2 * frame, 8 * frame},
        {"a song with an edit for that", 0, -1, -2 * frame, 0, 10 * frame},
    };
    for (const auto& film : films) {
        SCOPED_TRACE(film.what);
        AVFormatContext* container = avformat_alloc_context();
        container->start_time = av_rescale(film.sound, AV_TIME_BASE, rate);
        for (const auto& [kind, start] :
             {std::pair{AVMEDIA_TYPE_AUDIO, film.sound}, {AVMEDIA_TYPE_VIDEO, film.pictures}}) {
            if (start < 0) continue;
            AVStream& stream = *avformat_new_stream(container, nullptr);
            stream.time_base = {1, rate};
            stream.start_time = start;
            stream.duration = std::int64_t{10} * frame;
            stream.codecpar->codec_type = kind;
        }
        AVStream& sound = *container->streams[0];
        for (int i = 0; i < 10; ++i) av_add_index_entry(&sound, i, film.first + i * frame, 1, 0, AVINDEX_KEYFRAME);
        const LONGLONG begin = BeginOf(*container);
        EXPECT_NEAR(static_cast<double>(begin) / 1e6, static_cast<double>(film.begin) / rate, 1e-4);
        EXPECT_NEAR(EndOf(*container, sound, begin), static_cast<double>(film.end) / rate, 1e-4);
        avformat_free_context(container);
    }
}

/// Readers count in quarters of a picture. The last film has none in its index.
TEST(FilmTiming, DamageLeadsToNumbersThatCanBeCountedWith) {
    constexpr double year = 365.0 * 24 * 3600;
    for (const std::vector<double>& times :
         {std::vector{0.0, year, 2 * year, 3 * year + 1, 3 * year + 2}, {0.0, 1.0, double{NAN}}, {5.07}}) {
        const PictureTiming timing = TimingFor(times);
        EXPECT_LE(timing.rate.num, std::numeric_limits<int>::max() / 4);
        EXPECT_GE(timing.count, 1);
    }
}

TEST(FilmTiming, SongsEndWithTheirLastSample) {
    constexpr int rate = 44100, delay = 0x840, padding = 0x37C;
    for (const auto& [length, end] :
         {std::pair{delay + rate + padding, rate}, {rate / 2, rate / 2 - delay}}) {  // whole, cut
        AVFormatContext* container = avformat_alloc_context();
        av_dict_set(&container->metadata, "iTunSMPB", " 00000000 00000840 0000037C 000000000000AC44 00000000", 0);
        AVStream& stream = *avformat_new_stream(container, nullptr);
        stream.codecpar->codec_type = AVMEDIA_TYPE_AUDIO;
        stream.codecpar->sample_rate = rate;
        stream.time_base = {1, rate};
        stream.start_time = delay;
        stream.duration = length;
        av_add_index_entry(&stream, 0, 0, 1, 0, AVINDEX_KEYFRAME);
        const LONGLONG begin = av_rescale(delay, 1'000'000, rate);
        EXPECT_EQ(std::llround(EndOf(*container, stream, begin) * rate), end);
        avformat_free_context(container);
    }
}

}  // namespace
