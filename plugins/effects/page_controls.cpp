#include "plugins/effects/page_controls.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <optional>
#include <utility>

#include "kernel/controls/spinner.h"
#include "kernel/runtime/numtext.h"
#include "platform/base/text.h"
#include "platform/controls/button.h"
#include "platform/controls/combo_box.h"
#include "platform/controls/edit.h"
#include "plugins/effects/pack.h"

namespace {

constexpr LONG LongestNumber = 8 * 3;  ///< digits of some scripts have three bytes
constexpr LONG SpinnerPageStep = 10;
constexpr LONG Kilo = 1000;

/// Nothing without a number at the beginning.
std::optional<double> NumberIn(const std::string& text) {
    const std::string own = WithOwnDecimals(text);
    LPCSTR end = own.c_str();
    const double number = QvTextToDoubleToken(own.c_str(), &end);
    return end == own.c_str() ? std::nullopt : std::optional(number);
}

/// There may be '.', ',' and blanks between the thousands. Where all numbers are in the thousands, "44.1 kHz" and "48"
/// are meant so, too.
std::optional<double> WholeNumberIn(std::string text, LONG minimum, LONG maximum) {
    std::erase(text, ' ');
    const double thousands = NumberIn(text).value_or(0) * Kilo;
    const bool isInThousands = minimum >= Kilo && thousands >= minimum && thousands <= maximum;
    return isInThousands ? thousands : NumberIn(WithoutThousands(text));
}

/// In seconds, of a time with another unit than its field's: "1:30", "2 min", "1.5 s" among milliseconds.
std::optional<double> SecondsIn(const std::string& text, double fieldUnit) {
    const auto numberAt = [&](std::size_t start) { return NumberIn(text.substr(start)).value_or(0); };
    double number = numberAt(0);
    const std::size_t name = text.find_first_not_of("0123456789., ");
    if (name == 0 || name == std::string::npos) return std::nullopt;
    if (text[name] == ':') {
        for (std::size_t colon = name; colon != std::string::npos; colon = text.find(':', colon + 1))
            number = number * 60 + numberAt(colon + 1);
        return number;
    }
    constexpr std::pair<const char*, double> Units[] = {{"ms", 0.001}, {"s", 1}, {"m", 60}, {"h", 3600}};
    for (const auto& [unit, seconds] : Units)
        if (EqualNoCase(text.substr(name, std::strlen(unit)), unit))
            return seconds == fieldUnit ? std::nullopt : std::optional(number * seconds);
    return std::nullopt;
}

}  // namespace

void SetSliderRange(HWND page, int slider, LONG minimum, LONG maximum) {
    SendDlgItemMessage(page, slider, QVSLIDERM_SETMINIMUM, FALSE, minimum);
    SendDlgItemMessage(page, slider, QVSLIDERM_SETMAXIMUM, FALSE, maximum);
}

void EnableRange(HWND page, int first, int last, bool isEnabled) {
    for (int id = first; id <= last; ++id)
        if (const HWND control = GetDlgItem(page, id)) EnableWindow(control, isEnabled);
}

// ---- Buttons

void ChoiceButtons::Show(HWND page) const {
    const LONG value = value_.get();
    for (const Button& button : buttons_) CheckDlgButton(page, button.id, button.value == value);
}

bool ChoiceButtons::OnCommand(HWND, int id, WORD notice) {
    if (notice != BN_CLICKED) return false;
    for (const Button& button : buttons_) {
        if (button.id != id) continue;
        value_.set(button.value);
        return true;
    }
    return false;
}

void CheckButton::Show(HWND page) const { CheckDlgButton(page, id_, value_.get() != 0); }

bool CheckButton::OnCommand(HWND page, int id, WORD notice) {
    if (id != id_ || notice != BN_CLICKED) return false;
    value_.set(IsDlgButtonChecked(page, id_) != 0);
    return true;
}

// ---- Lists

void ChoiceList::SetUp(HWND page) {
    for (const Item& item : items_) {
        const LRESULT index = SendDlgItemMessage(page, id_, CB_ADDSTRING, 0, PackText(item.text));
        SendDlgItemMessage(page, id_, CB_SETITEMDATA, static_cast<WPARAM>(index), item.value);
    }
}

void ChoiceList::Show(HWND page) const {
    const LONG value = value_.get();
    for (std::size_t i = 0; i < items_.size(); ++i)
        if (SendDlgItemMessage(page, id_, CB_GETITEMDATA, i, 0) == value)
            SendDlgItemMessage(page, id_, CB_SETCURSEL, i, 0);
}

bool ChoiceList::OnCommand(HWND page, int id, WORD notice) {
    if (id != id_ || notice != CBN_SELCHANGE) return false;
    const LRESULT index = SendDlgItemMessage(page, id_, CB_GETCURSEL, 0, 0);
    if (index < 0) return false;
    value_.set(static_cast<LONG>(SendDlgItemMessage(page, id_, CB_GETITEMDATA, static_cast<WPARAM>(index), 0)));
    return true;
}

// ---- Numbers

void NumberField::SetUp(HWND page) {
    SetSliderRange(page, setup_.spinner, setup_.minimum, setup_.maximum);
    SendDlgItemMessage(page, setup_.spinner, QVSPINM_SETBUDDY, reinterpret_cast<WPARAM>(GetDlgItem(page, setup_.edit)),
                       LongestNumber);
}

void NumberField::Show(HWND page) const {
    const LONG value = value_.get();
    char text[64], shown[64];
    QvDoubleToText(text, value / std::pow(10, setup_.decimals), setup_.decimals, TRUE);
    GetDlgItemText(page, setup_.edit, shown, sizeof shown);
    // The same text anew would lose its selection: what is typed next would join the number, not take its place.
    if (std::strcmp(text, shown) != 0) SetDlgItemText(page, setup_.edit, text);
    SendDlgItemMessage(page, setup_.spinner, QVSPINM_SETPOSITION, TRUE, value);
}

/// What isn't a number changes nothing.
LONG NumberField::Typed(HWND page) const {
    char typed[64];
    GetDlgItemText(page, setup_.edit, typed, sizeof typed);
    const std::string text = WithPlainDigits(typed);
    std::optional<double> number;
    if (setup_.seconds > 0)
        if (const auto seconds = SecondsIn(text, setup_.seconds)) number = *seconds / setup_.seconds;
    if (!number) number = setup_.decimals > 0 ? NumberIn(text) : WholeNumberIn(text, setup_.minimum, setup_.maximum);
    if (!number) return value_.get();
    const double highest = INT32_MAX;
    return static_cast<LONG>(std::lround(std::clamp(*number * std::pow(10, setup_.decimals), -highest, highest)));
}

bool NumberField::OnCommand(HWND page, int id, WORD notice) {
    if (id != setup_.edit || notice != EN_KILLFOCUS) return false;
    value_.set(Typed(page));
    return true;
}

bool NumberField::OnScroll(HWND page, HWND slider, UINT message, WPARAM wParam) {
    if (GetDlgCtrlID(slider) != setup_.spinner) return false;
    value_.set(Spinner_DefScrollProc(message, wParam, slider, 1, SpinnerPageStep, Typed(page)));
    return true;
}

// ---- Sliders

void ValueSlider::SetUp(HWND page) {
    SetSliderRange(page, setup_.slider, setup_.minimum, setup_.maximum);
    SendDlgItemMessage(page, setup_.slider, QVSLIDERM_SETHOME, 0, setup_.home);
}

void ValueSlider::Show(HWND page) const {
    const LONG value = value_.get();
    SendDlgItemMessage(page, setup_.slider, QVSLIDERM_SETPOSITION, TRUE, value);
    SetDlgItemText(page, setup_.label, setup_.text(value).c_str());
}

bool ValueSlider::OnScroll(HWND, HWND slider, UINT message, WPARAM wParam) {
    if (GetDlgCtrlID(slider) != setup_.slider) return false;
    value_.set(setup_.scroll(message, wParam, slider, 1, setup_.pageStep));
    return true;
}
