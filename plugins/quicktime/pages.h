#pragma once

#include <optional>

#include "plugins/framework/settings_page.h"
#include "plugins/quicktime/params.h"
#include "plugins/quicktime/session.h"

/// What the pages for the settings of movies share: they work on the atoms, which the plain formats follow.
class CQTSettingsPage : public SettingsPageBase {
protected:
    CQTSettingsPage(UINT dialog, UINT title, std::span<const HelpRow> help)
        : SettingsPageBase(dialog, title, "QVQTPLUG.HLP", help) {}

    HRESULT OnActivate() override;
    void OnDeactivate() override { session_.reset(); }
    HRESULT OnReload() override;
    HRESULT OnApply() override { return ApplyAtoms(Settings(), atoms_); }
    SettingsAtoms& Atoms() { return atoms_; }

private:
    std::optional<QuickTimeSession> session_;  ///< as long as the page is there
    SettingsAtoms atoms_;
};

class VideoPage final : public CQTSettingsPage {
public:
    VideoPage();

private:
    HRESULT OnActivate() override;
    void Fill() override;
    HRESULT Read() override;
    void OnCommand(WORD id, WORD notice) override;
    BOOL OnMessage(UINT message, WPARAM wParam, LPARAM lParam) override;

    const PictureCompressor& Compressor() const;
    void FillRateModes() const;
    bool HasDataRate() const;
    void ShowQuality() const;
    void KeepNumbersInRange() const;
    void ShowSize() const;
    void ShowFrameRate();
    void EnableControls() const;
    SIZE ChosenSize() const;
    double ProjectRate();

    double frameRate_ = 0;
    double shownRate_ = 0;        ///< holds again when the typed text is deleted
    bool wantsDataRate_ = false;  ///< where the compressor can keep to one
};

class AudioPage final : public CQTSettingsPage {
public:
    AudioPage();

private:
    HRESULT OnActivate() override;
    void Fill() override;
    HRESULT Read() override;
    void OnCommand(WORD id, WORD notice) override;
    void FillForms(DWORD bits, DWORD channels) const;
    void EnableControls() const;
};

class StreamingPage final : public CQTSettingsPage {
public:
    StreamingPage();

private:
    HRESULT OnActivate() override;
    void Fill() override;
    HRESULT Read() override;
    void OnCommand(WORD id, WORD notice) override;
    void EnableControls();
};
