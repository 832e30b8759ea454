#pragma once

#include "plugins/framework/settings_page.h"
#include "plugins/mpeg1/page_ids.h"
#include "plugins/mpeg1/params.h"

/// What the pages for the settings of MPEG films share.
class CMpegSettingsPage : public SettingsPageBase {
protected:
    CMpegSettingsPage(UINT dialog, UINT title, std::span<const HelpRow> help)
        : SettingsPageBase(dialog, title, "vantrel.hlp", help) {}

    HRESULT OnReload() override;
    HRESULT OnApply() override;
    QVMPEG_PARAMS& Params() { return *MpegParamsOf(Settings().get()); }

    bool IsChecked(int button) const;
    /// One button of a group.
    void Check(std::initializer_list<int> group, int checked) const;
    /// Nobody is told of a number that stays.
    void ShowNumber(int edit, LONG number) const;
};

class MpegPage final : public CMpegSettingsPage {
public:
    MpegPage();

private:
    void Fill() override;
    HRESULT Read() override;
    void OnCommand(WORD id, WORD notice) override;
    BOOL OnMessage(UINT message, WPARAM wParam, LPARAM lParam) override;
    void FillLevels(DWORD level);
    void EnableControls();
    void ShowSize(PictureSize size) const;
    void LimitSize();
    void LimitFrameRate();
    bool IsMpeg2() const;
    bool HasOwnSize() const;  ///< and not that of each film
};

class SequencePage final : public CMpegSettingsPage {
public:
    SequencePage();

private:
    struct Choice;  ///< of "never", "always" and "one out of every"
    static const Choice Closed, Headers;

    void Fill() override;
    HRESULT Read() override;
    void OnCommand(WORD id, WORD notice) override;
    void ShowChoice(const Choice& choice, LONG value);
    void Take(const Choice& choice, LONG& value);
};

class AudioPage final : public CMpegSettingsPage {
public:
    AudioPage();

private:
    void Fill() override;
    HRESULT Read() override;
    void OnCommand(WORD id, WORD notice) override;
    void FillRates();
};

class BitratePage final : public CMpegSettingsPage {
public:
    BitratePage();

private:
    HRESULT OnActivate() override;
    void Fill() override;
    HRESULT Read() override;
    void OnCommand(WORD id, WORD notice) override;
    BOOL OnMessage(UINT message, WPARAM wParam, LPARAM lParam) override;
    void EnableControls();
    void LimitRates();

    int lastChosen_ = MaximumBox;  ///< of the rates
};
