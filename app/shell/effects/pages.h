#pragma once

#include <span>

#include "kernel/fxchain/audio_graph.h"
#include "platform/window/window.h"

// The pages with the settings of an effect, one of them at a time. They change the effect itself, at once.

class FxPages {
public:
    static constexpr int SiteId = 200;
    static constexpr int TabsId = 201;
    static constexpr std::size_t MostTabs = 32;

    ~FxPages() { Release(); }

    /// Of this effect from now on, without any window yet. An effect that fails hard has none.
    void Load(IQvFilterWrapper& effect);
    void Create(HWND parent);
    void Activate(int index);
    void Release();
    /// Pages give the effect a number that is typed only when the keyboard leaves it, which Enter and toolbars don't
    /// cause.
    void TakeTyped() const;
    /// The page reads the effect's values anew.
    void Refresh();

    SIZE Size() const;  ///< of the largest
    bool HasTabs() const { return pages_.size() > 1; }
    int Current() const { return current_; }
    const FxPageInfo* Shown() const;  ///< NULL without a page
    HRESULT ShowHelp(LPCWSTR folder) const;

    void Place(const RECT& site, const RECT& tabs) const;
    HWND Site() const { return site_; }

private:
    static LRESULT PageProcedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam);
    void GuardWindow();

    std::span<FxPageInfo> pages_;  ///< the effect's
    int current_ = -1;
    IPropertyPage* page_ = nullptr;
    HWND site_ = nullptr;
    HWND tabs_ = nullptr;
};
