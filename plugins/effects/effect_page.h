#pragma once

#include <memory>

#include "platform/com/class_table.h"
#include "platform/filters/dialog_page.h"
#include "plugins/effects/page_controls.h"

/// What the pages of all effects have in common. Each shows the settings of a running effect and changes them at once.
class EffectPage : public DialogPage {
public:
    /// `help`: pairs of a control's id and the number of its text, ended by a 0.
    EffectPage(int dialog, UINT title, const CLSID& effect, const DWORD* help);

    HRESULT GetPageInfo(PROPPAGEINFO* information) override;

protected:
    /// Controls follow each other in the order in which they are shown.
    template <typename Kind, typename... Arguments>
    void Add(Arguments&&... arguments) {
        controls_.push_back(std::make_unique<Kind>(std::forward<Arguments>(arguments)...));
    }
    /// Which controls can be used, and what else depends on the settings.
    virtual void Adapt(HWND) {}
    virtual bool IsConnected() const = 0;
    /// Begins or ends to hear of changes that others make.
    virtual void Listen(HWND page, WORD id) = 0;

    HRESULT OnConnect(IUnknown& effect) override;
    HRESULT OnDisconnect() override;
    HRESULT OnActivate() override;
    HRESULT OnDeactivate() override;

private:
    INT_PTR OnMessage(HWND page, UINT message, WPARAM wParam, LPARAM lParam) override;
    void SetUp(HWND page);
    void ShowSettings(HWND page);
    bool OnCommand(HWND page, int id, WORD notice);
    bool OnScroll(HWND page, HWND slider, UINT message, WPARAM wParam);
    void ShowMenu(HWND page, POINT point);
    HMENU MakePresetMenu() const;
    void SelectPreset(HWND page, int index);
    void ShowControlHelp(const HELPINFO& help) const;

    const ModuleReference reference_;
    const CLSID effectId_;
    const DWORD* const help_;
    std::vector<std::unique_ptr<PageControl>> controls_;
    ComPtr<IUnknown> effect_;
};

/// `Interface` is how the page reaches the settings.
template <typename Interface>
class SettingsPage : public EffectPage {
public:
    using EffectPage::EffectPage;

protected:
    EffectValue Value(HRESULT (Interface::*get)(LONG*), HRESULT (Interface::*set)(LONG)) {
        return {[this, get] {
                    LONG value = 0;
                    (params_.Get()->*get)(&value);
                    return value;
                },
                [this, set](LONG value) { (params_.Get()->*set)(value); }};
    }
    LONG Get(HRESULT (Interface::*get)(LONG*)) const {
        LONG value = 0;
        (params_.Get()->*get)(&value);
        return value;
    }

    bool IsConnected() const override { return static_cast<bool>(params_); }
    void Listen(HWND page, WORD id) override { params_->RegisterNotify(page, id); }
    HRESULT OnConnect(IUnknown& effect) override {
        if (IsConnected()) EffectPage::OnDisconnect();
        params_ = ComPtr(&effect).template As<Interface>();
        return params_ ? EffectPage::OnConnect(effect) : E_NOINTERFACE;
    }
    HRESULT OnDisconnect() override {
        const HRESULT hr = EffectPage::OnDisconnect();
        params_.Reset();
        return hr;
    }

    ComPtr<Interface> params_;
};
