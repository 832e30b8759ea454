#include <gmock/gmock.h>

#include <cstring>

#include "kernel/fxchain/filter_wrapper.h"
#include "kernel/fxchain/plugin_scan.h"
#include "kernel/runtime/kernel_state.h"
#include "kernel/runtime/registry.h"
#include "platform/base/module.h"
#include "platform/com/com.h"
#include "platform/controls/combo_box.h"
#include "platform/controls/tab_control.h"
#include "platform/window/dialog.h"
#include "platform/window/headless.h"
#include "tests/kernel/fxchain/test_effects.h"

namespace {

constexpr int BypassAll = 71, EffectTabs = 1072, BypassEffect = 1074;

struct ChainDialogs : testing::Test {
    void SetUp() override {
        user::StartHeadless();
        RegisterTestEffects();
        QvAudio_CreateGraphObject(graph.Out());
        graph->SetCallback(
            0,
            [](IQvAudioGraph*, UINT event, void* context, IUnknown*, BYTE*, DWORD, DWORD) {
                static_cast<std::vector<UINT>*>(context)->push_back(event);
            },
            &events);
        graph->AddPlugIn(AddOneClass, u"Adding", effect.Out());
        graph->AddPlugIn(MonoClass, u"Mono", nullptr);
    }
    ComPtr<IQvAudioGraph> graph;
    ComPtr<IQvFilterWrapper> effect;
    std::vector<UINT> events;
};

HWND Middle(HWND dialog, int id, void (*act)(HWND, int, int)) {
    const HWND control = GetDlgItem(dialog, id);
    act(control, 6, 6);
    return control;
}

TEST_F(ChainDialogs, ShowThePagesOfTheEffects) {
    HWND dialog = nullptr;
    ASSERT_EQ(graph->ShowChainDialog(1, nullptr, &dialog), S_OK);
    EXPECT_EQ(graph->ShowChooser(nullptr, nullptr, 0), S_FALSE);
    user::ServeMessages();
    user::SavePicture(dialog, "effect_chain");
    Middle(dialog, BypassEffect, user::Click);
    user::ServeMessages();
    EXPECT_EQ(effect->IsBypassed(), S_OK);
    Middle(dialog, BypassAll, user::Click);
    user::ServeMessages();
    BOOL isAll = FALSE;
    graph->GetProperty(QVGRAPHPROPERTY_BYPASSALL, &isAll);
    EXPECT_TRUE(isAll);
    user::Click(GetDlgItem(dialog, EffectTabs), 75, 8);
    user::ServeMessages();
    EXPECT_EQ(TabCtrl_GetCurSel(GetDlgItem(dialog, EffectTabs)), 1);
    user::SavePicture(dialog, "effect_chain_second");
    Middle(dialog, IDOK, user::Click);
    user::ServeMessages();
    EXPECT_FALSE(IsWindow(dialog));
    EXPECT_EQ(events.back(), QVGRAPHEVENT_DIALOGCLOSED);
}

TEST_F(ChainDialogs, ShowSeveralPagesOfOneEffect) {
    constexpr int PageTabs = 1078, Number = 701;
    const auto shownPage = [](HWND dialog) {
        HWND page = GetWindow(dialog, GW_CHILD);
        while (page && !(IsWindowVisible(page) && GetDlgItem(page, Number))) page = GetWindow(page, GW_HWNDNEXT);
        return page;
    };
    ComPtr<IQvFilterWrapper> several;
    graph->RemoveAll();
    ASSERT_EQ(graph->AddPlugIn(TwoPagesClass, u"Two Pages", several.Out()), S_OK);
    const auto turnPages = [&](HWND window, const char* picture) {
        user::ServeMessages();
        const HWND first = shownPage(window);
        ASSERT_TRUE(first);
        user::Click(GetDlgItem(window, PageTabs), 75, 8);
        user::ServeMessages();
        EXPECT_FALSE(IsWindow(first));
        EXPECT_TRUE(shownPage(window));
        user::SavePicture(window, picture);
        Middle(window, IDOK, user::Click);
        user::ServeMessages();
        EXPECT_FALSE(IsWindow(window));
    };
    HWND dialog = nullptr;
    ASSERT_EQ(graph->ShowChainDialog(1, nullptr, &dialog), S_OK);
    turnPages(dialog, "effect_chain_pages");
    const HWND host =
        CreateWindow("Static", "", WS_POPUP | WS_VISIBLE, 50, 50, 420, 260, nullptr, nullptr, nullptr, nullptr);
    turnPages(static_cast<FilterWrapper*>(several.Get())->ShowPages(host), "effect_pages_embedded");
    DestroyWindow(host);
}

TEST_F(ChainDialogs, OutliveWhatTheyShow) {
    constexpr int EffectPresets = 60;
    HWND dialog = nullptr;
    ASSERT_EQ(graph->ShowChainDialog(1, nullptr, &dialog), S_OK);
    user::ServeMessages();
    EXPECT_EQ(graph->RemovePlugIn(effect.Get()), S_OK);
    SendMessage(dialog, WM_COMMAND, MAKELONG(EffectPresets, CBN_SELCHANGE), 0);
    graph.Reset();
    for (const int id : {BypassAll, IDOK}) Middle(dialog, id, user::Click);
    user::ServeMessages();
    EXPECT_FALSE(IsWindow(dialog));
    EXPECT_EQ(events.back(), QVGRAPHEVENT_DIALOGCLOSED);
}

constexpr CLSID Normalize{0x236EEBDC, 0xC7A6, 0x4C79, {0x9C, 0xBA, 0x00, 0xAA, 0x00, 0x6B, 0xA2, 0xBA}};

/// One of the program's own effects, which are always looked for.
void InstallNormalize() {
    const std::string key = "CLSID\\" + BracedGuid(Normalize);
    char program[MAX_PATH];
    GetModuleFileName(nullptr, program, sizeof program);
    RegSetValue(HKEY_CLASSES_ROOT, key.c_str(), REG_SZ, "Quorvane Normalize", 19);
    RegSetValue(HKEY_CLASSES_ROOT, (key + "\\InprocServer32").c_str(), REG_SZ, program,
                static_cast<DWORD>(std::strlen(program) + 1));
    ComPtr<IClassFactory> factory;
    CoGetClassObject(HoldBackClass, CLSCTX_ALL, nullptr, IID_IClassFactory, factory.OutVoid());
    RegisterLayerClass(Normalize, factory.Get());
}

TEST_F(ChainDialogs, ChooseTheOnlyEffect) {
    constexpr int EffectCombo = 1059;
    const int one = 1;
    InstallNormalize();
    graph->RemoveAll();
    graph->SetProperty(QVGRAPHPROPERTY_MAXIMUM, &one);
    user::Then([] {
        const HWND dialog = user::FrontWindow();
        SendDlgItemMessage(dialog, EffectCombo, CB_SETCURSEL, 1, 0);
        SendMessage(dialog, WM_COMMAND, MAKELONG(EffectCombo, CBN_SELCHANGE), 0);
        user::SavePicture(dialog, "effect_chooser");
        SendMessage(dialog, WM_COMMAND, IDOK, 0);
    });
    ComPtr<IQvFilterWrapper> chosen;
    ASSERT_EQ(graph->ShowChooser(nullptr, chosen.Out(), 0), S_OK);
    CLSID clsid = GUID_NULL;
    EXPECT_EQ(chosen->GetCLSID(&clsid), S_OK);
    EXPECT_EQ(clsid, Normalize);
    QvPlugIn_MiniProg_Create(KernelLanguage(), -1);
    QvPlugIn_MiniProg_UpdateMiniProgress("Quorvane Normalize");
    user::SavePicture(ScanWindow(), "effect_scan");
    QvPlugIn_MiniProg_Destroy();
}

TEST_F(ChainDialogs, PutTheChainTogether) {
    constexpr int RemoveButton = 1033, NameEdit = 1060, UpButton = 1083, DownButton = 1084;
    user::Then([] {
        const HWND dialog = user::FrontWindow();
        EXPECT_FALSE(IsWindowEnabled(GetDlgItem(dialog, UpButton)));  // the first is selected
        user::SavePicture(dialog, "effect_organizer");
        for (const int id : {DownButton, RemoveButton}) SendMessage(dialog, WM_COMMAND, static_cast<WPARAM>(id), 0);
        SetDlgItemText(dialog, NameEdit, "Mine");
        SendMessage(dialog, WM_COMMAND, IDOK, 0);
    });
    ComPtr<IQvFilterWrapper> none;
    EXPECT_EQ(graph->ShowChooser(nullptr, none.Out(), 0), S_OK);
    int count = 0;
    graph->GetProperty(QVGRAPHPROPERTY_COUNT, &count);
    EXPECT_EQ(count, 1);
    CLSID clsid = GUID_NULL;
    EXPECT_EQ(effect->GetCLSID(&clsid), E_UNEXPECTED) << "it was moved down, and then removed";
    WCHAR name[256];
    graph->GetName(name);
    EXPECT_EQ(std::u16string_view(name), u"Mine");
}

}  // namespace
