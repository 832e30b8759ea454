#include <gmock/gmock.h>

#include "kernel/fxchain/audio_graph.h"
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
