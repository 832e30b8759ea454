#include "kernel/runtime/postext.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <string>

#include "kernel/runtime/field_text.h"
#include "kernel/runtime/numtext.h"
#include "kernel/runtime/printf.h"
#include "platform/base/text.h"

namespace {

constexpr double NanosPerMinute = 6e8;
constexpr LONG PositionRoom = 127;  // callers' buffers hold 128, and a sign may stand in front

struct PositionFormat {
    const char* full;
    const char* withoutFraction;
    DWORD smpteType;
};

constexpr PositionFormat Formats[] = {
    {"$I64d", "$I64d", 0},
    {"%02u$:%02u$:%02u$*%03u", "%02u$:%02u$:%02u", QVSMPTE_ANYRATE},
    {"$.3f", "$.0f", 0},
    {"%02u$:%02u$:%02u$*%02u", "%02u$:%02u$:%02u", QVSMPTE_ANYRATE},
    {"$.3f", "$.0f", 0},
    {"$u$&:%u$&.%03u", "$u$&:%u", 0},
    {"%02u:%02u:%02u:%02u", "%02u:%02u:%02u:%02u", QVSMPTE_2997},
    {"%02u:%02u:%02u:%02u", "%02u:%02u:%02u:%02u", QVSMPTE_30},
    {"%02u:%02u:%02u;%02u", "%02u:%02u:%02u;%02u", QVSMPTE_2997DROP},
    {"%02u:%02u:%02u:%02u", "%02u:%02u:%02u:%02u", QVSMPTE_25},
    {"%02u:%02u:%02u:%02u", "%02u:%02u:%02u:%02u", QVSMPTE_24},
    {"$I64d", "$I64d", 0},
    {"$I64d", "$I64d", 0},
    {"$u$&:%u$&.%03u", "$u$&:%u", 0},
    {"$.3f", "$.0f", 0},
    {"$I64d+$I64d", "$I64d+$I64d", 0},
    {"$I64d+$I64d", "$I64d+$I64d", 0},
};

bool IsKnown(LONG type) { return type >= 0 && type < static_cast<LONG>(std::size(Formats)); }

/// Files with sound only have no frame rate, and others no tempo: what depends on it is 0 then.
double Divide(double value, double divisor) { return divisor > 0 ? value / divisor : 0; }

/// Sums of positions are made in more bits than these have, and end where these do.
using Wide = __int128;
LONGLONG Limit(Wide value) { return static_cast<LONGLONG>(std::clamp<Wide>(value, INT64_MIN, INT64_MAX)); }

LONG PutNumber(LPSTR out, LPCSTR format, double value, double whole) {
    if (std::strcmp(format, "$.0f") == 0) return FormatText(out, PositionRoom, "$I64d", WholePart(whole));
    return FormatText(out, PositionRoom, format, value);
}

LONG PutClock(LPSTR out, LPCSTR format, LONGLONG time, DWORD smpteType, double rate) {
    _smpteval value{smpteType, 0, 0, 0, 0, 0};
    QvNanoTimeToHMSF(time, &value, rate);
    return FormatText(out, PositionRoom, format, value.hours, value.minutes, value.seconds, value.frames);
}

double ClampSeconds(double seconds) { return std::clamp(seconds, -0x1p62 / NanoUnits, 0x1p61 / NanoUnits); }

LONG FramesPerFoot(LONG type) { return type == QVPOS_FEET40 ? 40 : 16; }

LONGLONG ParsePosition(LPCSTR text, const _qvposfmt& format, DWORD flags, LPCSTR* end) {
    const DWORD withoutFraction = flags & QVPOS_WITHOUTFRACTION;
    switch (format.type) {
        case QVPOS_SAMPLES: {
            const double rate = format.sampleRate;
            const auto samples = static_cast<double>(QvTextToLongLongToken(text, end));
            return WholePart(Divide(std::clamp(samples, std::round(-rate * 0x1p62 / NanoUnits),
                                               std::round(rate * 0x1p61 / NanoUnits)),
                                    rate) *
                                 NanoUnits +
                             0.5);
        }
        case QVPOS_TIME:
            return Limit(Wide{QvTextToTimeToken(text, &format, withoutFraction, end)} * 10000);
        case QVPOS_SECONDS:
            return WholePart(ClampSeconds(QvTextToDoubleToken(text, end)) * NanoUnits);
        case QVPOS_TIMEFRAMES:
            return QvTextToHMSFToken(text, &format, withoutFraction, end);
        case QVPOS_FRAMES:
            return WholePart(ClampSeconds(Divide(QvTextToDoubleToken(text, end), format.frameRate)) * NanoUnits + 0.5);
        case QVPOS_MEASURES:
        case QVPOS_MEASURES0:
            return QvTextToMusicTimeToken(text, &format, flags, end);
        case QVPOS_SMPTE2997:
        case QVPOS_SMPTE30:
        case QVPOS_SMPTE2997DROP:
        case QVPOS_SMPTE25:
        case QVPOS_SMPTE24: {
            _smpteval value{Formats[format.type].smpteType, 0, 0, 0, 0, 0};
            QVSMPTE_TextToSMPTE(text, &value);
            return QVSMPTE_SMPTEToNanos(&value);
        }
        case QVPOS_NANOS:
            return QvTextToLongLongToken(text, end);
        case QVPOS_MICROSECONDS:
            return WholePart(static_cast<double>(QvTextToLongLongToken(text, end)) * 10);
        case QVPOS_FEET40:
        case QVPOS_FEET16:
            return QvTextToFeetAndFramesToken(text, &format, format.type == QVPOS_FEET40);
        default:
            return 0;
    }
}

/// `time` is not negative and counts from the origin.
LONG PutPosition(LPSTR out, const _qvposfmt& format, LONGLONG time, LPCSTR text, DWORD flags) {
    const double seconds = static_cast<double>(time) / NanoUnits;
    switch (format.type) {
        case QVPOS_SAMPLES:
            return FormatText(out, PositionRoom, text, WholePart(seconds * format.sampleRate + 0.5));
        case QVPOS_TIME:
            return PutClock(out, text, time, QVSMPTE_ANYRATE, 1000);
        case QVPOS_SECONDS:
            return PutNumber(out, text, seconds, std::trunc(seconds));
        case QVPOS_TIMEFRAMES:
            return PutClock(out, text, time, QVSMPTE_ANYRATE, format.frameRate);
        case QVPOS_FRAMES: {
            const double frames = seconds * format.frameRate + 0.00001;
            return PutNumber(out, text, frames, std::floor(frames));
        }
        case QVPOS_MEASURES:
        case QVPOS_MEASURES0: {
            DWORD measures = 0, beats = 0, ticks = 0;
            QvNanoTimeToMeasures(time, &format, &measures, &beats, &ticks);
            const DWORD first = format.type == QVPOS_MEASURES && !(flags & QVPOS_RAW) ? 1 : 0;
            return FormatText(out, PositionRoom, text, measures + first, beats + first, ticks);
        }
        case QVPOS_SMPTE2997:
        case QVPOS_SMPTE30:
        case QVPOS_SMPTE2997DROP:
        case QVPOS_SMPTE25:
        case QVPOS_SMPTE24:
            return PutClock(out, text, time, Formats[format.type].smpteType, 0);
        case QVPOS_MICROSECONDS:
            return FormatText(out, PositionRoom, text, time / 10 + (time % 10 >= 5));
        case QVPOS_BEATS: {
            const double beats = static_cast<double>(time) * format.tempo / NanosPerMinute;
            return PutNumber(out, text, beats, std::trunc(beats));
        }
        case QVPOS_FEET40:
        case QVPOS_FEET16: {
            const LONGLONG frames = WholePart(seconds * format.frameRate + 0.00001);
            const LONGLONG perFoot = FramesPerFoot(format.type);
            return FormatText(out, PositionRoom, text, frames / perFoot, frames % perFoot);
        }
        default:
            return FormatText(out, PositionRoom, text, time);
    }
}

}  // namespace

LONG QvNanoTimeToTextFormat(LPSTR out, const _qvposfmt* format, LONGLONG time, LPCSTR text, DWORD flags) {
    if (!(flags & QVPOS_RAW)) time = Limit(Wide{time} - format->origin);
    if (time < 0) {
        *out = '-';
        return 1 + PutPosition(out + 1, *format, Limit(-Wide{time}), text, flags);
    }
    return PutPosition(out, *format, time, text, flags);
}

LONG QvNanoTimeToTextEx(LPSTR out, const _qvposfmt* format, LONGLONG time, DWORD flags) {
    const PositionFormat& texts = Formats[IsKnown(format->type) ? format->type : QVPOS_NANOS];
    return QvNanoTimeToTextFormat(out, format, time, flags & QVPOS_WITHOUTFRACTION ? texts.withoutFraction : texts.full,
                                  flags);
}

LONG QvNanoTimeToText(LPSTR out, const _qvposfmt* format, LONGLONG time, BOOL withoutFraction) {
    return QvNanoTimeToTextEx(out, format, time, withoutFraction ? QVPOS_WITHOUTFRACTION : 0);
}

void QvNanoTimeToMeasures(LONGLONG time, const _qvposfmt* format, DWORD* measures, DWORD* beats, DWORD* ticks) {
    const double exact =
        Divide(static_cast<double>(time) * format->tempo, format->beatsPerMeasure) / NanosPerMinute + 0.00005;
    const double whole = std::trunc(exact);
    const double exactBeats = (exact - whole) * format->beatsPerMeasure;
    *measures = static_cast<DWORD>(WholePart(whole));
    *beats = static_cast<DWORD>(WholePart(exactBeats));
    *ticks = static_cast<DWORD>(WholePart((exactBeats - *beats) * format->ticksPerBeat));
}

void QvNanoTimeToHMSF(LONGLONG time, _smpteval* value, double rate) {
    if (value->type >= QVSMPTE_30 && value->type <= QVSMPTE_2997) {
        QVSMPTE_NanoToSMPTE(time, value);
        return;
    }
    double seconds = static_cast<double>(time) / NanoUnits + Divide(0.5, rate);
    const double hours = std::trunc(seconds / 3600);
    seconds -= hours * 3600;
    value->hours = static_cast<DWORD>(WholePart(hours) % 24);
    value->minutes = static_cast<DWORD>(WholePart(seconds / 60));
    seconds -= value->minutes * 60;
    value->seconds = static_cast<DWORD>(WholePart(seconds));
    value->frames = static_cast<DWORD>(WholePart(std::max(rate, 0.0) * (seconds - value->seconds)));
}

LONGLONG QvHMSFToNanoTime(const _smpteval* value, double rate) {
    if (value->type >= QVSMPTE_30 && value->type <= QVSMPTE_2997) return QVSMPTE_SMPTEToNanos(value);
    return WholePart((value->hours * 3600.0 + value->minutes * 60.0 + value->seconds + Divide(value->frames, rate)) *
                         NanoUnits +
                     0.5);
}

LONGLONG QvTextToNanoTimeToken2(LPCSTR text, const _qvposfmt* format, LONGLONG fallback, LONGLONG minimum,
                                LONGLONG maximum, DWORD flags, LPCSTR* end) {
    text = SkipSpace(text);
    const bool isNegative = *text == '-';
    if (isNegative) ++text;
    LPCSTR stop = text + std::strlen(text);
    LONGLONG time = ParsePosition(text, *format, flags, &stop);
    time = Limit(Wide{isNegative ? -1 : 1} * time + (flags & QVPOS_RAW ? 0 : format->origin));
    if (end) *end = stop;
    if (!(flags & QVPOS_LIMITED)) return time;
    if (time == 0 && *stop && !IsSpaceCharacter(DecodeCharacter(stop))) time = fallback;
    return time < minimum ? minimum : time > maximum ? maximum : time;
}

LONGLONG QvTextToNanoTimeToken(LPCSTR text, const _qvposfmt* format, BOOL withoutFraction, LPCSTR* end) {
    return QvTextToNanoTimeToken2(text, format, 0, 0, 0, withoutFraction ? QVPOS_WITHOUTFRACTION : 0, end);
}

LONGLONG QvTextToNanoTimeTokenEx(LPCSTR text, const _qvposfmt* format, BOOL withoutFraction, LONGLONG fallback,
                                 LONGLONG minimum, LONGLONG maximum, LPCSTR* end) {
    return QvTextToNanoTimeToken2(text, format, fallback, minimum, maximum,
                                  QVPOS_LIMITED | (withoutFraction ? QVPOS_WITHOUTFRACTION : 0), end);
}

LONGLONG QvTextToTimeToken(LPCSTR text, const _qvposfmt*, DWORD flags, LPCSTR* end) {
    const bool hasFraction = !(flags & QVPOS_WITHOUTFRACTION);
    FieldText fields(text);
    std::string read[4];
    int count = 0;
    while (count < (hasFraction ? 4 : 3) && fields.Next(&read[count])) ++count;
    if (end) *end = fields.End();

    LONGLONG fraction = 0;
    // A number alone means seconds, unless a separator in front makes it a fraction.
    const bool isSeconds = count == 1 && IsDigitCharacter(*text);
    if (hasFraction && count > 0 && !isSeconds) {
        std::string digits = read[--count].substr(0, 3);
        digits.resize(3, '0');
        fraction = QvTextToLongToken(digits.c_str(), nullptr);
    }
    LONGLONG seconds = 0;
    for (int i = 0; i < count; ++i) seconds = seconds * 60 + QvTextToLongToken(read[i].c_str(), nullptr);
    return seconds * 1000 + fraction;
}

LONGLONG QvTextToHMSFToken(LPCSTR text, const _qvposfmt* format, DWORD flags, LPCSTR* end) {
    const bool hasFrames = !(flags & QVPOS_WITHOUTFRACTION);
    FieldText fields(text);
    DWORD read[4]{};
    DWORD number = 0;
    for (int count = 0; count < (hasFrames ? 4 : 3) && fields.Next(&number); ++count) {
        std::copy(read + 1, read + 4, read);
        read[3] = number;
    }
    if (end) *end = fields.End();
    if (!hasFrames) {
        std::copy(read + 1, read + 4, read);
        read[3] = 0;
    }
    const _smpteval value{QVSMPTE_ANYRATE, read[0], read[1], read[2], read[3], 0};
    return QvHMSFToNanoTime(&value, format->frameRate);
}

LONGLONG QvTextToMusicTimeToken(LPCSTR text, const _qvposfmt* format, DWORD flags, LPCSTR*) {
    const bool hasTicks = !(flags & QVPOS_WITHOUTFRACTION);
    FieldText fields(text);
    fields.JoinThousands(hasTicks ? 3 : 2);
    LONG read[3]{};
    LONG number = 0;
    for (int count = 0; count < (hasTicks ? 3 : 2) && fields.Next(&number); ++count) {
        std::copy(read + 1, read + 3, read);
        read[2] = number;
    }
    if (!hasTicks) {
        std::copy(read + 1, read + 3, read);
        read[2] = 0;
    }
    if (format->type == QVPOS_MEASURES && !(flags & QVPOS_RAW)) {
        for (int i = 0; i < 2; ++i)
            if (read[i] > 0) --read[i];
    }
    const double beats = Divide(read[2], format->ticksPerBeat) +
                         static_cast<double>(read[0]) * format->beatsPerMeasure + static_cast<double>(read[1]);
    return WholePart(Divide(beats, format->tempo) * NanosPerMinute);
}

LONGLONG QvTextToFeetAndFramesToken(LPCSTR text, const _qvposfmt* format, BOOL fortyFrames) {
    FieldText fields(text);
    fields.JoinThousands(2);
    LONG feet = 0, frames = 0, number = 0;
    for (int count = 0; count < 2 && fields.Next(&number); ++count) {
        feet = frames;
        frames = number;
    }
    const double total = static_cast<double>(feet) * (fortyFrames ? 40 : 16) + frames;
    return WholePart(Divide(total, format->frameRate) * NanoUnits + 0.5);
}

LONG QvTicksToText(LPSTR out, const _qvposfmt* format, LONGLONG ticks, LONG oneBased, BOOL withoutTicks, LONG unit) {
    const LONGLONG perBeat = format->ticksPerBeat;
    const LONGLONG perMeasure = perBeat * format->beatsPerMeasure;
    LONGLONG measure = 0, beat = 0, tick = 0;
    if (perMeasure > 0 && unit != 0) {
        LONGLONG rest = ticks % perMeasure;
        measure = ticks / perMeasure - (rest < 0);
        if (rest < 0) rest += perMeasure;
        beat = rest / perBeat;
        tick = rest % perBeat / unit;
    }
    if (oneBased == 1) {
        if (measure >= 0) ++measure;
        ++beat;
    }
    if (withoutTicks)
        return FormatText(out, PositionRoom, "%d$&:%1u", static_cast<LONG>(measure), static_cast<DWORD>(beat));
    return FormatText(out, PositionRoom, "%d$&:%u$&.%03u", static_cast<LONG>(measure), static_cast<DWORD>(beat),
                      static_cast<DWORD>(tick));
}

LONGLONG QvTextToTicks(LPCSTR text, const _qvposfmt* format, LONG oneBased, LONG unit) {
    text = SkipSpace(text);
    const bool isNegative = *text == '-';
    FieldText fields(text);
    LONG measure = 0, beat = 0, tick = 0;
    fields.Next(&measure) && fields.Next(&beat) && fields.Next(&tick);
    if (oneBased == 1) {
        if (!isNegative && measure > 0) --measure;
        if (beat > 0) --beat;
    }
    if (isNegative) measure = -measure;
    return Limit((Wide{format->beatsPerMeasure} * measure + beat) * format->ticksPerBeat + Wide{tick} * unit);
}
