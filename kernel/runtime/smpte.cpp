#include "kernel/runtime/smpte.h"

#include <cstring>
#include <string>

#include "kernel/runtime/field_text.h"
#include "kernel/runtime/numtext.h"

namespace {

constexpr double Rate2997 = 30000.0 / 1001.0;
constexpr DWORD DropFramesPerDay = 2589408;

DWORD LabelRate(DWORD type) { return type == QVSMPTE_25 ? 25 : type == QVSMPTE_24 ? 24 : 30; }

double RealRate(DWORD type) {
    return type == QVSMPTE_2997DROP || type == QVSMPTE_2997 ? Rate2997 : static_cast<double>(LabelRate(type));
}

bool IsType(DWORD type) { return type >= QVSMPTE_30 && type <= QVSMPTE_2997; }

DWORD FramesPerDay(DWORD type) { return type == QVSMPTE_2997DROP ? DropFramesPerDay : LabelRate(type) * 86400; }

/// Labels 00 and 01 don't exist at the start of a minute, but for every tenth.
bool IsDroppedMinute(const _smpteval& value) {
    return value.type == QVSMPTE_2997DROP && value.seconds == 0 && value.minutes % 10 != 0;
}

DWORD LabelsSkippedBefore(DWORD label) {
    const DWORD minute = label % 108000 / 1800;
    return 108 * (label / 108000) + 2 * (minute - minute / 10);
}

void SplitLabel(_smpteval* value, DWORD label, DWORD rate) {
    value->hours = label / (rate * 3600);
    value->minutes = label / (rate * 60) % 60;
    value->seconds = label / rate % 60;
    value->frames = label % rate;
}

}  // namespace

DWORD QVSMPTE_SMPTEToFrameCount(const _smpteval* value) {
    if (!IsType(value->type)) return 0;
    DWORD frames = value->frames;
    DWORD skipped = 0;
    if (value->type == QVSMPTE_2997DROP) {
        if (IsDroppedMinute(*value) && frames < 2) frames = 2;
        skipped = value->hours * 108 + (value->minutes - value->minutes / 10) * 2;
    }
    return LabelRate(value->type) * (value->seconds + value->minutes * 60 + value->hours * 3600) + frames - skipped;
}

_smpteval* QVSMPTE_FrameCountToSMPTE(_smpteval* value, DWORD frames) {
    if (IsType(value->type) && value->type != QVSMPTE_2997DROP) {
        SplitLabel(value, frames % FramesPerDay(value->type), LabelRate(value->type));
        return value;
    }
    const DWORD count = frames % DropFramesPerDay;
    DWORD label = count;
    for (DWORD skipped = 0, now; (now = LabelsSkippedBefore(label)) != skipped; skipped = now) label += now - skipped;
    SplitLabel(value, label, 30);
    if (IsDroppedMinute(*value) && value->frames < 2) value->frames = 2;
    return value;
}

_smpteval* QVSMPTE_AddSMPTE(_smpteval* a, const _smpteval* b) {
    const DWORD sum = QVSMPTE_SMPTEToFrameCount(a) + QVSMPTE_SMPTEToFrameCount(b);
    return QVSMPTE_FrameCountToSMPTE(a, sum % FramesPerDay(a->type));
}

_smpteval* QVSMPTE_SubtractSMPTE(_smpteval* a, const _smpteval* b) {
    const DWORD day = FramesPerDay(a->type);
    const DWORD from = QVSMPTE_SMPTEToFrameCount(a) % day;
    const DWORD less = QVSMPTE_SMPTEToFrameCount(b) % day;
    return QVSMPTE_FrameCountToSMPTE(a, from >= less ? from - less : from + day - less);
}

_smpteval* QVSMPTE_NanoToSMPTE(LONGLONG time, _smpteval* value) {
    const auto frames = static_cast<LONGLONG>(RealRate(value->type) * static_cast<double>(time) / NanoUnits + 0.000005);
    return QVSMPTE_FrameCountToSMPTE(value, static_cast<DWORD>(frames));
}

LONGLONG QVSMPTE_SMPTEToNanos(const _smpteval* value) {
    // Rounded up, so that the way back gives the same label.
    return static_cast<LONGLONG>(QVSMPTE_SMPTEToFrameCount(value) / RealRate(value->type) * NanoUnits + 0.999);
}

LONGLONG QVSMPTE_SmpteLikeToNanos(double rate, const _smpteval* value) {
    if (!(rate > 0)) return 0;
    const double seconds = value->seconds + value->minutes * 60.0 + value->hours * 3600.0;
    return WholePart((seconds * rate + value->frames) / rate * NanoUnits + 0.999);
}

LONG QVSMPTE_TextToSMPTE(LPCSTR text, _smpteval* value) {
    value->hours = value->minutes = value->seconds = value->frames = value->reserved = 0;
    FieldText fields(text);
    fields.SplitIntoPairs();
    DWORD number = 0;
    for (int count = 0; count < 4 && fields.Next(&number); ++count) {
        value->hours = value->minutes;
        value->minutes = value->seconds;
        value->seconds = value->frames;
        value->frames = number;
    }
    if (IsType(value->type)) {
        value->seconds += value->frames / LabelRate(value->type);
        value->frames %= LabelRate(value->type);
    }
    value->minutes += value->seconds / 60;
    value->seconds %= 60;
    value->hours = (value->hours + value->minutes / 60) % 24;
    value->minutes %= 60;
    return fields.Rest();
}

LONG QVSMPTE_SMPTECompare(const _smpteval* a, const _smpteval* b) {
    const DWORD left[] = {a->hours, a->minutes, a->seconds, a->frames};
    const DWORD right[] = {b->hours, b->minutes, b->seconds, b->frames};
    for (int i = 0; i < 4; ++i)
        if (left[i] != right[i]) return left[i] > right[i] ? 1 : -1;
    return 0;
}

void QVSMPTE_IncrementByFrame(_smpteval* value, DWORD) {
    if (++value->frames >= LabelRate(value->type)) {
        value->frames = 0;
        if (++value->seconds == 60) {
            value->seconds = 0;
            if (++value->minutes == 60) {
                value->minutes = 0;
                value->hours = (value->hours + 1) % 24;
            }
        }
    }
    if (IsDroppedMinute(*value) && value->frames < 2) value->frames = 2;
}

void QVSMPTE_DeccrementByFrame(_smpteval* value, DWORD) {
    const DWORD first = IsDroppedMinute(*value) ? 2 : 0;
    if (value->frames > first) {
        --value->frames;
        return;
    }
    value->frames = LabelRate(value->type) - 1;
    if (value->seconds-- != 0) return;
    value->seconds = 59;
    if (value->minutes-- != 0) return;
    value->minutes = 59;
    value->hours = (value->hours + 23) % 24;
}
