#pragma once

#include <functional>
#include <string>
#include <vector>

#include "platform/window/dialog.h"

// Controls of a page, each with the setting that it shows and changes.

struct EffectValue {
    std::function<LONG()> get;
    std::function<void(LONG)> set;
};

class PageControl {
public:
    explicit PageControl(EffectValue value) : value_(std::move(value)) {}
    virtual ~PageControl() = default;

    virtual void SetUp(HWND) {}
    virtual void Show(HWND page) const = 0;
    // Both answer whether the setting was written.
    virtual bool OnCommand(HWND, int /*id*/, WORD /*notice*/) { return false; }
    virtual bool OnScroll(HWND /*page*/, HWND /*slider*/, UINT, WPARAM) { return false; }

protected:
    const EffectValue value_;
};

/// Buttons of which one is chosen.
class ChoiceButtons final : public PageControl {
public:
    struct Button {
        int id;
        LONG value;
    };
    ChoiceButtons(std::vector<Button> buttons, EffectValue value)
        : PageControl(std::move(value)), buttons_(std::move(buttons)) {}
    void Show(HWND page) const override;
    bool OnCommand(HWND page, int id, WORD notice) override;

private:
    const std::vector<Button> buttons_;
};

class CheckButton final : public PageControl {
public:
    CheckButton(int id, EffectValue value) : PageControl(std::move(value)), id_(id) {}
    void Show(HWND page) const override;
    bool OnCommand(HWND page, int id, WORD notice) override;

private:
    const int id_;
};

class ChoiceList final : public PageControl {
public:
    struct Item {
        UINT text;  ///< of the pack's texts
        LONG value;
    };
    ChoiceList(int id, std::vector<Item> items, EffectValue value)
        : PageControl(std::move(value)), id_(id), items_(std::move(items)) {}
    void SetUp(HWND page) override;
    void Show(HWND page) const override;
    bool OnCommand(HWND page, int id, WORD notice) override;

private:
    const int id_;
    const std::vector<Item> items_;
};

/// An edit control with a spinner beside it. What is typed counts when the edit loses the focus.
class NumberField final : public PageControl {
public:
    struct Setup {
        int edit;
        int spinner;
        LONG minimum;
        LONG maximum;
        LONG decimals = 0;   ///< of the text; the setting counts in steps of the last one
        double seconds = 0;  ///< that a 1 in the text stands for, where it is a time
    };
    NumberField(const Setup& setup, EffectValue value) : PageControl(std::move(value)), setup_(setup) {}
    void SetUp(HWND page) override;
    void Show(HWND page) const override;
    bool OnCommand(HWND page, int id, WORD notice) override;
    bool OnScroll(HWND page, HWND slider, UINT message, WPARAM wParam) override;

private:
    LONG Typed(HWND page) const;

    const Setup setup_;
};

/// A fader or a trackbar with its value written beside it.
class ValueSlider final : public PageControl {
public:
    using Scroll = LONG (*)(UINT message, WPARAM wParam, HWND slider, LONG lineStep, LONG pageStep);
    struct Setup {
        int slider;
        int label;
        LONG minimum;
        LONG maximum;
        LONG home;
        LONG pageStep;
        Scroll scroll;
        std::string (*text)(LONG value);
    };
    ValueSlider(const Setup& setup, EffectValue value) : PageControl(std::move(value)), setup_(setup) {}
    void SetUp(HWND page) override;
    void Show(HWND page) const override;
    bool OnScroll(HWND page, HWND slider, UINT message, WPARAM wParam) override;

private:
    const Setup setup_;
};

void SetSliderRange(HWND page, int slider, LONG minimum, LONG maximum);
/// From the first id to the last.
void EnableRange(HWND page, int first, int last, bool isEnabled);
