#pragma once

#include <gtest/gtest.h>

#include "kernel/fileio/file_io_manager.h"
#include "kernel/runtime/lang_windows.h"
#include "platform/controls/edit.h"
#include "platform/window/headless.h"
#include "plugins/framework/render_class.h"

/// A writer's pages in a window of the host's, as a template editor has them.
class SettingsPages : public testing::Test {
protected:
    SettingsPages(RenderClassBase* writer, LONG firstTemplate, SIZE area)
        : renderer(ComPtr<RenderClassBase>::Adopt(writer)),
          firstTemplate_(firstTemplate),
          area_{0, 0, area.cx, area.cy} {}

    void SetUp() override {
        ASSERT_EQ(QvFileIOManager_CreateDefault(nullptr, InterfaceId<IQvFileIOManager>, host.OutVoid(), 0, 0), S_OK);
        user::StartHeadless();
        renderer->SetSite(host.Get());
        renderer->SelectTemplate(firstTemplate_);
        const auto leave = [](HWND, UINT, WPARAM, LPARAM) -> INT_PTR { return FALSE; };
        frame = QvCreateDialogParam(PlugInLanguage(), MAKEINTRESOURCE(900), nullptr, leave, 0);
        ASSERT_NE(frame, nullptr);
        ShowWindow(frame, SW_SHOW);
    }
    void TearDown() override {
        Leave();
        DestroyWindow(frame);
        renderer->SetSite(nullptr);
        renderer.Reset();
        host->Uninitialize();
    }

    HWND Open(LONG index) {
        Leave();
        EXPECT_EQ(renderer->CreatePage(index, page.Out()), S_OK);
        IUnknown* object = static_cast<IQvRenderFileClass*>(renderer.Get());
        EXPECT_EQ(page->SetObjects(1, &object), S_OK);
        EXPECT_EQ(page->Activate(frame, &area_, FALSE), S_OK);
        user::ServeMessages();
        return GetWindow(frame, GW_CHILD);
    }
    void Leave() {
        if (page) page->SetObjects(0, nullptr);
        page.Reset();
    }
    /// What the host gets once the page is applied, as `read` sees it.
    template <typename Read>
    auto Applied(Read read) {
        EXPECT_EQ(page->Apply(), S_OK);
        QVRENDER_SETTINGS* settings = nullptr;
        renderer->GetSettings(&settings);
        const auto found = read(settings);
        renderer->FreeSettings(settings);
        return found;
    }

    static void Press(HWND dialog, int control, int key) {
        SetFocus(GetDlgItem(dialog, control));
        user::Key(key);
        user::ServeMessages();
    }
    static void Type(HWND dialog, int edit, const char* text) {
        SetFocus(GetDlgItem(dialog, edit));
        SendDlgItemMessage(dialog, edit, EM_SETSEL, 0, -1);
        user::Key(VK_DELETE);
        user::Type(text);
        user::ServeMessages();
    }

    ComPtr<IQvFileIOManager> host;
    ComPtr<RenderClassBase> renderer;
    ComPtr<IPropertyPage> page;
    HWND frame = nullptr;

private:
    const LONG firstTemplate_;
    const RECT area_;
};
