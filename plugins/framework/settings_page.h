#pragma once

#include <array>
#include <span>
#include <string>

#include "platform/window/dialog.h"
#include "plugins/framework/render_class.h"

/// A control, and the number of its text in the plug-in's book.
struct HelpRow {
    int control;
    DWORD text;
};

/// A page on which a writer's settings are edited: a dialog of the plug-in's that works on a copy of its class's
/// current settings, and gives it back when the host applies it.
class SettingsPageBase : public ComObject<IQvPropertyPage> {
public:
    /// The dialog's number, that of the text which is its title, the name of the plug-in's help file, and what that
    /// says of the controls.
    SettingsPageBase(UINT dialog, UINT title, LPCSTR helpFile, std::span<const HelpRow> help = {})
        : dialog_(dialog), title_(title), helpFile_(helpFile), help_(help) {}

    HRESULT SetPageSite(IPropertyPageSite* site) override;
    HRESULT Activate(HWND parent, const RECT* rectangle, BOOL modal) override;
    HRESULT Deactivate() override;
    HRESULT GetPageInfo(PROPPAGEINFO* information) override;
    HRESULT SetObjects(ULONG count, IUnknown** objects) override;
    HRESULT Show(UINT command) override;
    HRESULT Move(const RECT* rectangle) override;
    HRESULT IsPageDirty() override { return isChanged_ ? S_OK : S_FALSE; }
    HRESULT Apply() override;
    HRESULT Help(LPCWSTR) override { return E_NOTIMPL; }
    HRESULT TranslateAccelerator(MSG*) override { return E_NOTIMPL; }
    HRESULT SetPageValues(DWORD_PTR value1, DWORD_PTR value2, DWORD_PTR value3, DWORD_PTR value4,
                          DWORD_PTR value5) override;
    HRESULT Refresh() override;

protected:
    ~SettingsPageBase() override;
    void* FindInterface(REFIID iid) override;

    // What a page adds.

    /// The settings were copied anew.
    virtual HRESULT OnReload() { return S_OK; }
    /// The window was made, and nothing is in its controls yet. A failure closes it again.
    virtual HRESULT OnActivate() { return S_OK; }
    /// The window goes, also after a failure. Its controls are still there.
    virtual void OnDeactivate() {}
    virtual void Fill() = 0;     ///< the controls from the settings
    virtual HRESULT Read() = 0;  ///< the settings from the controls
    /// The notice of a control. What the user types, ticks and chooses has marked the page as changed already.
    virtual void OnCommand(WORD, WORD) {}
    /// Any other message: TRUE when it is dealt with.
    virtual BOOL OnMessage(UINT, WPARAM, LPARAM) { return FALSE; }
    /// The controls were read: what follows from them goes into the settings before the class gets them.
    virtual HRESULT OnApply() { return S_OK; }

    HWND Window() const { return window_; }
    HostSettings& Settings() { return settings_; }
    DWORD_PTR PageValue(std::size_t number) const { return values_[number]; }
    void MarkChanged() { isChanged_ = true; }

    // Controls by their numbers.
    void Enable(int control, bool isEnabled) const;
    std::string TextOf(int control) const;
    void LimitText(int edit, WPARAM characters) const;
    /// Out of its range a number becomes the nearest one that is allowed.
    DWORD NumberOf(int edit, DWORD lowest, DWORD highest) const;
    /// Shows the number that counts. `usual`: for an edit without one.
    void KeepInRange(int edit, DWORD lowest, DWORD highest, DWORD usual) const;
    void EmptyBox(int box) const;
    void AddItem(int box, const std::string& text, DWORD data) const;
    DWORD ChosenData(int box) const;
    /// The first item when none has it.
    void ChooseData(int box, DWORD data) const;

private:
    static INT_PTR DialogProcedure(HWND dialog, UINT message, WPARAM wParam, LPARAM lParam);
    void TakeCommand(WORD id, WORD notice, HWND control);
    void FillAnew();
    BOOL ShowHelp(const HELPINFO* request) const;

    const UINT dialog_;
    const UINT title_;
    const LPCSTR helpFile_;
    const std::span<const HelpRow> help_;
    ComPtr<IPropertyPageSite> site_;
    ComPtr<IQvRenderFileClass> class_;
    HostSettings settings_;
    HWND window_ = nullptr;
    bool isFilling_ = false;
    bool isChanged_ = false;
    std::array<DWORD_PTR, 5> values_{0, 0, 200000, 64, 0};
};
