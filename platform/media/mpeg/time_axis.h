#pragma once

#include <cstdlib>

#include "platform/media/mpeg/mpeg_headers.h"
#include "platform/media/mpeg/program_stream.h"

/// Fine enough for the fields of every frame rate.
constexpr std::int64_t TicksPerSecond = 54000000;
constexpr std::int64_t TicksPerStamp = TicksPerSecond / StampsPerSecond;

/// Time stamps further off are no loss of data but another count.
constexpr std::int64_t LongestGap = 10 * TicksPerSecond;

/// The one time of a film. It begins with the first whole picture, or with sound that is heard long before, and runs on
/// where the time stamps start anew, as they do where films were joined.
class TimeAxis {
public:
    bool IsPlaced() const { return isPlaced_; }
    std::int64_t Now() const { return now_; }
    std::int64_t FilmBegin() const { return filmBegin_; }
    int FilmNumber() const { return filmNumber_; }

    /// What comes next has another count of time stamps.
    void BeginFilm() {
        isPlaced_ = false;
        soundBegin_ = NoStamp;
        isCut_ = false;
        filmBegin_ = now_;
        ++filmNumber_;
    }
    /// The film goes on with another count of time stamps.
    void BeginCount() { isPlaced_ = false; }
    /// From now on this stamp means this time. `agrees`: with the clock of its packet.
    void Place(std::int64_t stamp, std::int64_t ticks, bool agrees) {
        shift_ = ticks - stamp * TicksPerStamp;
        isPlaced_ = true;
        isSure_ = agrees;
    }
    void MoveTo(std::int64_t ticks) { now_ = ticks; }
    void SetSoundBegin(std::int64_t stamp) { soundBegin_ = stamp; }
    /// The film begins with what is left of another one: the sound in front of the first picture belongs to pictures
    /// that are gone.
    void SetCut() { isCut_ = true; }
    /// The first stamp of the sound, unless the film was cut.
    std::int64_t SoundBegin() const { return isCut_ ? NoStamp : soundBegin_; }
    void SetClock(std::int64_t stamp) { clock_ = stamp; }
    /// Whether a stamp can belong to a packet that comes now.
    bool Agrees(std::int64_t stamp) const {
        return clock_ != NoStamp && std::abs(stamp - clock_) * TicksPerStamp < LongestGap;
    }
    /// Whether a long way to a stamp means a long gap. Else the stamp, or the one that placed the axis, is damaged or
    /// of another count.
    bool HasGapBefore(bool agrees) const { return agrees && isSure_; }

    std::int64_t TimeOf(std::int64_t stamp) const { return TimeOf(stamp, now_); }
    /// Stamps begin anew after a day: this one means the time that is nearest.
    std::int64_t TimeOf(std::int64_t stamp, std::int64_t nearest) const {
        constexpr std::int64_t cycle = StampCycle * TicksPerStamp;
        std::int64_t time = stamp * TicksPerStamp + shift_;
        while (time < nearest - cycle / 2) time += cycle;
        while (time > nearest + cycle / 2) time -= cycle;
        return time;
    }
    /// The stamp of a time, which may have more than 33 bits or be negative.
    std::int64_t StampOf(std::int64_t ticks) const { return (ticks - shift_) / TicksPerStamp; }

private:
    bool isPlaced_ = false;
    bool isSure_ = false;
    std::int64_t shift_ = 0;
    std::int64_t clock_ = NoStamp;  ///< of the last pack
    std::int64_t now_ = 0;          ///< the end of what was shown last
    std::int64_t filmBegin_ = 0;
    int filmNumber_ = 0;
    std::int64_t soundBegin_ = NoStamp;
    bool isCut_ = false;
};
