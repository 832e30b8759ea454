#include <algorithm>
#include <bit>
#include <cmath>
#include <new>
#include <utility>

#include "kernel/controls/meter_record.h"
#include "kernel/controls/register_control.h"
#include "kernel/runtime/lang_windows.h"
#include "kernel/runtime/printf.h"
#include "kernel/runtime/strings.h"
#include "kernel/ui/ui_resources.h"
#include "platform/base/text.h"
#include "platform/window/dialog.h"
#include "platform/window/menu.h"

namespace {

constexpr int MeterMenu = 162;
constexpr int FirstRange = 40001, WholeRange = 40009, ShowLabels = 40010, ResetClips = 40011, HoldPeaks = 40012,
              HoldValleys = 40013;
constexpr LONG Ranges[] = {4, 16, 128, 1024, 8192, 32768, 1048576, 8388608};
constexpr UINT SilenceText = 4176, ClipText = 4177;
constexpr std::size_t FormatRoom = 16;
constexpr LONG FullFloat = std::bit_cast<LONG>(1.0f);

HQVLANG menuLanguage = nullptr;  // of this module's meters

/// As the C library writes it, with a point.
std::string PlainNumber(const std::string& format, double value) {
    char text[64];
    FormatBounded(text, sizeof text, format.c_str(), value);
    return text;
}

std::string Attenuation(double decibels) {
    return Formatted("$.1z", static_cast<LONG>(std::lround(std::clamp(-10 * decibels, -9999.0, 9999.0))));
}

/// Formats come from outside: they may hold one number and nothing else that reads an argument.
bool IsNumberFormat(std::string_view format) {
    const std::size_t percent = format.find('%');
    if (percent == format.npos || format.find('%', percent + 1) != format.npos) return percent == format.npos;
    const std::size_t type = format.find_first_not_of("+-0 #.123456789", percent + 1);
    return type != format.npos && std::string_view("feg").find(format[type]) != std::string_view::npos;
}

}  // namespace

// ---- Scale

int MeterScale::Decibels() const {
    return static_cast<int>(20 * std::log10(static_cast<double>(ShownPart() ? ShownPart() : range)));
}

void MeterScale::Fit(LONG pixels) {
    visible = length = std::max<LONG>(pixels, 0);
    const LONG part = ShownPart();
    if (!part || visible == 0) return;
    const double share = isLogarithmic ? 1 - std::log10(1.0 / part) / std::log10(Least()) : part * Least();
    const auto hidden = static_cast<LONG>(share * visible);
    if (hidden < visible) length += static_cast<LONG>(std::llround(double(hidden) * visible / (visible - hidden)));
}

LONG MeterScale::PositionOf(double amplitude) const {
    if (!isLogarithmic || range < 2) return static_cast<LONG>(length * std::clamp(amplitude, 0.0, 1.0));
    if (amplitude < Least() || length == 0) return 0;
    const double below = std::log10(amplitude) / std::log10(Least());
    return std::clamp<LONG>(length - static_cast<LONG>(length * below + 0.45), 2, length);
}

std::vector<MeterTick> TicksOf(const MeterScale& scale, LONG labelSize) {
    constexpr LONG LeastLength = 31;
    constexpr int Step = 3;  // dB
    const int span = scale.Decibels();
    if (span <= 0 || scale.length <= LeastLength) return {};
    const double perStep = double(Step) * scale.visible / span;  // pixels
    const int minor = Step * static_cast<int>(std::ceil(std::max(3.0, perStep) / perStep - 1e-6));
    const int wanted = Step * static_cast<int>(std::ceil((labelSize + 2) / perStep));
    const int major = minor * ((wanted + minor - 1) / minor);
    std::vector<MeterTick> ticks;
    int next = minor * static_cast<int>(std::ceil(std::max(wanted / 2.0, double(minor)) / minor));
    for (int decibels = minor; decibels <= span - minor; decibels += minor) {
        const bool hasLabel = decibels == next && decibels <= span - wanted / 2;
        if (hasLabel) next += major;
        ticks.push_back({decibels, scale.PositionOf(std::pow(10.0, -decibels / 20.0)), hasLabel});
    }
    return ticks;
}

// ---- Levels

tQVMETER::tQVMETER(const SliderSetup& setup)
    : style_(setup.style),
      window_(setup.window),
      owner_(setup.owner),
      id_(setup.id),
      isWindowless_(setup.isWindowless),
      area_(setup.area),
      isVertical_((setup.style & QVMES_VERTICAL) != 0) {
    Measure();
}

void tQVMETER::SetHost(HWND host) {
    if (isWindowless_) window_ = owner_ = host;
}

void tQVMETER::SetSkin(const BITMAPINFO* skin, const POINT* point) {
    if (skin || !point) skin_ = skin;
    if (point) skinPoint_ = *point;
}

void tQVMETER::Move(const RECT& area) {
    area_ = area;
    const LONG width = area.right - area.left, height = area.bottom - area.top;
    if (style_ & QVMES_FOLLOWSHAPE) isVertical_ = width < height;
    Measure();
    if (!(style_ & QVMES_LABELSBETWEEN)) return;
    LONG& end = isVertical_ ? area_.right : area_.bottom;
    end = std::max(end, (isVertical_ ? area_.left : area_.top) + SizeAcross());
}

double tQVMETER::AmplitudeOf(LONG value) const {
    return isFloat_ ? std::bit_cast<float>(value) : value * scale_.Least();
}

/// Bits of floats that aren't negative have the order of their values.
LONG tQVMETER::StoreLevel(MeterChannel& channel, LONG value) const {
    const bool isReverse = (style_ & QVMES_REVERSE) != 0;
    if (value <= 0) {
        channel.level = channel.peak = channel.valley = 0;
        if (value < 0) channel.maximum = isReverse ? clip_ : 0;
    } else {
        channel.level = std::min(value, clip_);
        channel.maximum =
            isReverse && !IsClip(value) ? std::min(channel.maximum, value) : std::max(channel.maximum, value);
    }
    return channel.level;
}

LRESULT tQVMETER::GetValues(LONG MeterChannel::*value, WPARAM wParam, LONG* values) const {
    const std::size_t count = std::min<std::size_t>(HIWORD(wParam), count_);
    if (HIWORD(wParam) == 0) return channels_[0].*value;
    for (std::size_t i = 0; i < count; ++i) values[i] = channels_[i].*value;
    return static_cast<LRESULT>(count);
}

template <typename Store>
LRESULT tQVMETER::SetValues(WPARAM wParam, LPARAM lParam, Store&& store) {
    if (HIWORD(wParam) == 0) return Changed(LOWORD(wParam), store(channels_[0], static_cast<LONG>(lParam)));
    const std::size_t count = std::min<std::size_t>(HIWORD(wParam), count_);
    for (std::size_t i = 0; i < count; ++i) store(channels_[i], reinterpret_cast<const LONG*>(lParam)[i]);
    return Changed(LOWORD(wParam), static_cast<LRESULT>(count));
}

LRESULT tQVMETER::SetRange(WPARAM wParam, LONG range) {
    const bool wantsFloat = (HIWORD(wParam) & 1) != 0;
    const bool changesKind = std::exchange(isFloat_, wantsFloat) != wantsFloat;
    scale_.range = std::max<LONG>(range, 1);
    clip_ = isFloat_ ? FullFloat : scale_.range - 1;
    for (MeterChannel& channel : channels_) {
        if (changesKind) channel.level = 0;
        channel.peak = channel.valley = 0;
        channel.maximum = style_ & QVMES_REVERSE ? clip_ : 0;
    }
    Measure();
    return Changed(LOWORD(wParam), scale_.range);
}

/// A meter without a window is drawn when its owner wants it.
LRESULT tQVMETER::Changed(WPARAM paints, LRESULT answer) const {
    if (isWindowless_) return answer;
    InvalidateRect(window_, &area_, FALSE);
    if (paints) UpdateWindow(window_);
    return answer;
}

void tQVMETER::ResetClip() {
    for (MeterChannel& channel : channels_) channel.maximum = channel.level;
    InvalidateRect(window_, &area_, FALSE);
}

std::string tQVMETER::PeakText(LONG maximum, LONG width) const {
    const double amplitude = AmplitudeOf(maximum);
    const bool isReverse = (style_ & QVMES_REVERSE) != 0;
    if (!isReverse && IsClip(maximum) && CanShowClip()) return KernelText(ClipText);
    if (!(amplitude >= scale_.Least())) return KernelText(SilenceText);
    const double decibels = 20 * std::log10(amplitude);
    std::string text = isReverse ? Attenuation(decibels) : PlainNumber(format_, decibels);
    if (canShorten_ && text.size() > 2 && width < static_cast<LONG>(text.size() - 1) * digit_.cx)
        text.resize(text.size() - 2);
    return text;
}

std::string tQVMETER::WidestText() const {
    std::string text = PlainNumber(format_, scale_.shown <= 32768 ? -90.0 : -138.0);
    const std::string clip = KernelText(ClipText);
    return CanShowClip() && clip.size() > text.size() ? clip : text;
}

// ---- Menu

LRESULT tQVMETER::TellOwner(NMHDR* record, int code) const {
    *record = {window_, static_cast<UINT_PTR>(id_), static_cast<UINT>(code)};
    return SendMessage(Target(), WM_NOTIFY, static_cast<WPARAM>(id_), record);
}

void tQVMETER::ShowMenu(LPARAM lParam) {
    POINT point{GET_X_LPARAM(lParam), GET_Y_LPARAM(lParam)};
    if (isWindowless_ && !PtInRect(&area_, point)) return;
    const bool isByKey = lParam == -1;
    if (isByKey) point = {16, 16};
    if (isByKey || isWindowless_) ClientToScreen(window_, &point);
    const HMENU bar = QvLoadMenu(menuLanguage, MAKEINTRESOURCE(MeterMenu)), menu = GetSubMenu(bar, 0);
    if (!menu) return;
    if (!(style_ & QVMES_PEAKBOX)) {
        DeleteMenu(menu, 0, MF_BYPOSITION);
        DeleteMenu(menu, 0, MF_BYPOSITION);
    }
    const auto check = [&](int item, bool isOn) {
        CheckMenuItem(menu, static_cast<UINT>(item), isOn ? MF_CHECKED : MF_UNCHECKED);
    };
    for (int i = 0; i < static_cast<int>(std::size(Ranges)); ++i) {
        const LONG share = scale_.range / Ranges[i];
        if (share < 1)
            DeleteMenu(menu, static_cast<UINT>(FirstRange + i), MF_BYCOMMAND);
        else if (share == 1 ? scale_.ShownPart() == 0 : scale_.shown == Ranges[i])
            CheckMenuRadioItem(menu, FirstRange, WholeRange, static_cast<UINT>(FirstRange + i), MF_BYCOMMAND);
    }
    check(ShowLabels, (style_ & QVMES_LABELS) != 0);
    check(HoldPeaks, (style_ & QVMES_HOLDPEAKS) != 0);
    check(HoldValleys, (style_ & QVMES_HOLDVALLEYS) != 0);
    const int command = static_cast<int>(
        TrackPopupMenu(menu, TPM_RETURNCMD | TPM_NONOTIFY | TPM_RIGHTBUTTON, point.x, point.y, 0, window_, nullptr));
    DestroyMenu(bar);
    if (command && IsWindow(window_)) DoCommand(command);
}

void tQVMETER::DoCommand(int command) {
    if (command >= FirstRange && command <= WholeRange) {
        const LONG wanted = command == WholeRange ? 0 : Ranges[command - FirstRange];
        scale_.shown = wanted < scale_.range ? wanted : 0;
        Measure();
        InvalidateRect(window_, &area_, FALSE);
        NMHDR record;
        if (command != WholeRange) TellOwner(&record, QVMEN_RANGE);
        return;
    }
    switch (command) {
        case ResetClips:
            return ResetClip();
        case ShowLabels:
            style_ ^= QVMES_LABELS;
            break;
        case HoldPeaks:
            style_ ^= QVMES_HOLDPEAKS;
            break;
        case HoldValleys:
            style_ ^= QVMES_HOLDVALLEYS;
            break;
        default:
            SendMessage(Target(), WM_COMMAND, static_cast<WPARAM>(command), 0);
            return;
    }
    InvalidateRect(window_, &area_, FALSE);
}

void tQVMETER::TellMenuItem(WPARAM wParam, LPARAM lParam) const {
    constexpr UINT WithoutHelp = MF_SYSMENU | MF_POPUP | MF_DISABLED;
    const UINT item = LOWORD(wParam), flags = HIWORD(wParam);
    char help[256] = "";
    if (item && !(flags & WithoutHelp)) QvLoadString(menuLanguage, item, help, sizeof help);
    QVMETERMENUNOTIFY record{
        {}, reinterpret_cast<HMENU>(lParam), static_cast<int>(item), static_cast<int>(flags), help};
    TellOwner(&record.hdr, QVMEN_MENUSELECT);
}

// ---- Messages

LRESULT tQVMETER::HandlePrivate(UINT message, WPARAM wParam, LPARAM lParam) {
    const auto value = static_cast<LONG>(lParam);
    switch (message) {
        case QVMEM_GETLEVELS:
            return GetValues(&MeterChannel::level, wParam, reinterpret_cast<LONG*>(lParam));
        case QVMEM_SETLEVELS:
            return SetValues(wParam, lParam, [this](auto& channel, LONG level) { return StoreLevel(channel, level); });
        case QVMEM_GETMAXIMA:
            return GetValues(&MeterChannel::maximum, wParam, reinterpret_cast<LONG*>(lParam));
        case QVMEM_SETMAXIMA:
            return SetValues(wParam, lParam,
                             [](auto& channel, LONG maximum) { return channel.maximum = std::max<LONG>(maximum, 0); });
        case QVMEM_GETRANGE:
            if (!lParam) return scale_.range;
            *reinterpret_cast<LONG*>(lParam) =
                isFloat_ ? std::bit_cast<LONG>(static_cast<float>(scale_.Least())) : scale_.range;
            if (wParam) *reinterpret_cast<LONG*>(wParam) = isFloat_ ? -1 : 0;
            return 0;
        case QVMEM_SETRANGE:
            return SetRange(wParam, value);
        case QVMEM_GETSHOWNRANGE:
            return scale_.shown;
        case QVMEM_SETSHOWNRANGE:
            scale_.shown = value;
            Measure();
            return Changed(LOWORD(wParam), value);
        case QVMEM_GETSTYLE:
            return LOWORD(style_);
        case QVMEM_SETSTYLE:
            style_ = lParam ? style_ | LOWORD(wParam) : style_ & ~DWORD{LOWORD(wParam)};
            Measure();
            return Changed(FALSE, LOWORD(style_));
        case QVMEM_GETCHANNELS:
            return static_cast<LRESULT>(count_);
        case QVMEM_SETCHANNELS:
            count_ = std::min<std::size_t>(static_cast<DWORD>(lParam), QVMETER_CHANNELS);
            Measure();
            return Changed(LOWORD(wParam), static_cast<LRESULT>(count_));
        case QVMEM_GETFORMAT:
            if (wParam) lstrcpyn(reinterpret_cast<LPSTR>(lParam), format_.c_str(), static_cast<int>(wParam));
            return static_cast<LRESULT>(wParam);
        case QVMEM_SETFORMAT: {
            const std::string_view format = reinterpret_cast<LPCSTR>(lParam);
            canShorten_ = (HIWORD(wParam) & 1) != 0;
            const std::string cut(format.substr(0, CutAtCharacter(format, FormatRoom - 1)));
            if (IsNumberFormat(cut)) format_ = cut;
            return Changed(LOWORD(wParam), 0);
        }
        case QVMEM_RESETCLIP:
            ResetClip();
            return 0;
        case QVMEM_RESETHOLDS:
            for (MeterChannel& channel : channels_)
                channel.peak = channel.valley = style_ & QVMES_REVERSE ? FullFloat : 0;
            return Changed(LOWORD(wParam), 0);
        case QVMEM_GETSIZE:
            return SizeAcross();
        case QVMEM_SETCOLOURS: {
            const std::size_t kind = LOWORD(wParam) ? 1 : 0;
            colours_[kind] = reinterpret_cast<const QVMETERCOLOUR*>(lParam);
            colourCounts_[kind] = lParam ? HIWORD(wParam) : 0;
            return 0;
        }
        case QVMEM_GETBAR: {
            const std::vector<MeterBar> bars = Bars();
            if (LOWORD(wParam) == 2 && HIWORD(wParam) < bars.size())
                *reinterpret_cast<RECT*>(lParam) = AreaOf(bars[HIWORD(wParam)]);
            return 0;
        }
        case QVMEM_SETBLANK:
            return std::exchange(isBlank_, (lParam & 1) != 0) ? -1 : 0;
        case QVMEM_SHOWCLIPVALUE:
            showsClipText_ = wParam == 0;
            return 0;
        default:
            return 0;
    }
}

/// Where the boxes of all channels lie side by side.
bool tQVMETER::IsInBoxes(POINT point) const {
    if (!(style_ & QVMES_PEAKBOX) || !PtInRect(&area_, point)) return false;
    return isVertical_ ? point.y < area_.top + boxLength_ : point.x >= area_.right - boxLength_;
}

void tQVMETER::Click(POINT point) {
    if (!IsInBoxes(point)) return;
    const LONG at = isVertical_ ? point.x - area_.left : point.y - area_.top;
    const std::size_t index =
        count_ * static_cast<std::size_t>(at) / static_cast<std::size_t>(std::max<LONG>(Across(), 1));
    if (SharesBox()) return ResetClip();
    if (index < count_) channels_[index].maximum = channels_[index].level;
    InvalidateRect(window_, &area_, FALSE);
}

std::optional<LRESULT> tQVMETER::Handle(UINT message, WPARAM wParam, LPARAM lParam) {
    POINT point{GET_X_LPARAM(lParam), GET_Y_LPARAM(lParam)};
    switch (message) {
        case WM_SYSCOLORCHANGE:
        case WM_SETTINGCHANGE:
            Measure();
            return Changed(FALSE, 0);
        case WM_SETFONT:
            font_ = reinterpret_cast<HFONT>(wParam);
            return 0;
        case WM_GETFONT:
            return reinterpret_cast<LRESULT>(font_);
        case WM_CONTEXTMENU:
            if (!(style_ & QVMES_MENU)) return SendMessage(Target(), message, wParam, lParam);
            if (reinterpret_cast<HWND>(wParam) == window_) ShowMenu(lParam);
            return 0;
        case WM_NCHITTEST:
            if (style_ & QVMES_MENU) return HTCLIENT;
            ScreenToClient(window_, &point);
            return IsInBoxes(point) ? HTCLIENT : HTTRANSPARENT;
        case WM_MENUSELECT:
            if (style_ & QVMES_MENU) TellMenuItem(wParam, lParam);
            return 0;
        case WM_ENTERIDLE:
            return SendMessage(Target(), message, wParam, lParam);
        case WM_LBUTTONDOWN:
            Click(point);
            return std::nullopt;
        default:
            if (message < QVMEM_GETLEVELS || message > QVMEM_SHOWCLIPVALUE) return std::nullopt;
            return HandlePrivate(message, wParam, lParam);
    }
}

// ---- Without a window

int MeterInst_GetSize() { return sizeof(tQVMETER); }

BOOL MeterInst_Init(tQVMETER* meter, DWORD style, const RECT* area, HWND host, int id) {
    new (meter) tQVMETER({style, *area, host, host, id, nullptr, true});
    return TRUE;
}

void MeterInst_Deinit(tQVMETER* meter) {
    if (meter) meter->~tQVMETER();
}

tQVMETER* MeterInst_SetOwnerHwnd(tQVMETER* meter, HWND host) {
    meter->SetHost(host);
    return meter;
}

void MeterInst_SetSkinDib(tQVMETER* meter, const BITMAPINFO* skin, const POINT* point) { meter->SetSkin(skin, point); }

BOOL MeterInst_Draw(tQVMETER* meter, HDC dc, QVMETERGROUND ground, void* userData) {
    meter->Draw(dc, ground, userData);
    return TRUE;
}

int MeterInst_Move(tQVMETER* meter, const RECT* area) {
    meter->Move(*area);
    return 0;
}

LRESULT MeterInst_Message(tQVMETER* meter, UINT message, WPARAM wParam, LPARAM lParam) {
    return HandleWindowless(meter, message, wParam, lParam);
}

// ---- With a window

BOOL MeterInitialize(HINSTANCE module, HQVLANG lang, LPCSTR className) {
    menuLanguage = lang;
    return RegisterControl<SliderWindow<tQVMETER>>(module, className, CS_DBLCLKS | CS_HREDRAW | CS_VREDRAW,
                                                   COLOR_BTNFACE);
}

BOOL MeterTerminate(HINSTANCE module, LPCSTR className) { return UnregisterClass(className, module); }
