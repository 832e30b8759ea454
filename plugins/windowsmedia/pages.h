#pragma once

#include "plugins/framework/settings_page.h"
#include "plugins/windowsmedia/page_ids.h"
#include "plugins/windowsmedia/params.h"

/// What the pages for the settings of Windows Media files share.
class CWMSettingsPage : public SettingsPageBase {
protected:
    CWMSettingsPage(UINT dialog, UINT title, std::span<const HelpRow> help)
        : SettingsPageBase(dialog, title, "QVWMF.HLP", help) {}

    HRESULT OnReload() override;
    HRESULT OnApply() override;
    QVWMF_PARAMS& Params() { return *WMParamsOf(Settings().get()); }
};

class AudioPage final : public CWMSettingsPage {
public:
    AudioPage();

private:
    void Fill() override;
    HRESULT Read() override;
    void OnCommand(WORD id, WORD notice) override;
    void FillAttributes();
    QVWMF_AUDIO_PART Chosen() const;

    std::vector<WAVEFORMATEX> formats_;  ///< of the chosen codec
    QVWMF_AUDIO_PART wanted_{};          ///< also while the codec has no such attributes
};

class VideoPage final : public CWMSettingsPage {
public:
    VideoPage();

private:
    HRESULT OnActivate() override;
    void Fill() override;
    HRESULT Read() override;
    void OnCommand(WORD id, WORD notice) override;
    BOOL OnMessage(UINT message, WPARAM wParam, LPARAM lParam) override;
    void KeepNumbersInRange();
    void ShowQuality() const;
    void ShowSize();
};

class BitratePage final : public CWMSettingsPage {
public:
    BitratePage();

private:
    HRESULT OnActivate() override;
    void Fill() override;
    HRESULT Read() override;
    void OnCommand(WORD id, WORD notice) override;
    void ShowRates();
};

class SummaryPage final : public CWMSettingsPage {
public:
    SummaryPage();

private:
    HRESULT OnActivate() override;
    void Fill() override;
    HRESULT Read() override;
};
