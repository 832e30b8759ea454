#include <gmock/gmock.h>

#include "kernel/controls/slider.h"
#include "kernel/runtime/registry.h"
#include "platform/controls/combo_box.h"
#include "platform/window/dialog.h"
#include "platform/window/headless.h"
#include "platform/window/menu.h"
#include "tests/plugins/effects/effect_pack.h"

namespace {

/// Pages in a window of a host, each with an effect that runs somewhere else.
class EffectPages : public EffectPack {
protected:
    void SetUp() override {
        user::StartHeadless();
        WNDCLASS host{};
        host.lpfnWndProc = DefWindowProc;
        host.hbrBackground = GetSysColorBrush(COLOR_BTNFACE);
        host.lpszClassName = "EffectPagesHost";
        RegisterClass(&host);
        frame = CreateWindowEx(0, host.lpszClassName, "Host", WS_VISIBLE, 100, 100, 640, 480, nullptr, nullptr, nullptr,
                               nullptr);
    }
    void TearDown() override {
        Close();
        DestroyWindow(frame);
    }

    template <typename Interface>
    ComPtr<Interface> Open(REFCLSID clsid) {
        Close();
        const auto effect = Make<Interface>(clsid);
        page = Make<IPropertyPage>(PageOfEffect(clsid));
        IUnknown* object = effect.Get();
        EXPECT_EQ(page->SetObjects(1, &object), S_OK);
        PROPPAGEINFO information{};
        EXPECT_EQ(page->GetPageInfo(&information), S_OK);
        title = FromWide(information.pszTitle);
        CoTaskMemFree(information.pszTitle);
        CoTaskMemFree(information.pszHelpFile);
        const RECT area{0, 0, information.size.cx, information.size.cy};
        EXPECT_EQ(page->Activate(frame, &area, FALSE), S_OK);
        EXPECT_EQ(page->Show(SW_SHOW), S_OK);
        user::ServeMessages();
        dialog = GetWindow(frame, GW_CHILD);
        return effect;
    }
    void Close() {
        if (!page) return;
        page->Deactivate();
        page->SetObjects(0, nullptr);
        page.Reset();
    }

    HWND Item(int id) const { return GetDlgItem(dialog, id); }
    std::string Text(int id) const {
        char text[256] = "";
        GetDlgItemText(dialog, id, text, sizeof text);
        return text;
    }
    void Click(int id) const {
        user::Click(Item(id), 6, 6);
        user::ServeMessages();
    }
    /// In place of what stands there.
    void Type(int id, const std::string& text) const {
        user::Click(Item(id), 8, 8);
        user::Key(VK_HOME);
        user::Key(VK_END, {VK_SHIFT});
        user::Type(text);
        user::ServeMessages();
    }
    void TypeAndLeave(int id, const std::string& text) const {
        Type(id, text);
        SetFocus(frame);
    }

    HWND frame = nullptr, dialog = nullptr;
    ComPtr<IPropertyPage> page;
    std::string title;
};

TEST_F(EffectPages, LookRight) {
    for (const ClassTableRow& row : PackClasses()) {
        if (!row.setup) continue;
        Open<IUnknown>(row.clsid);
        EXPECT_FALSE(title.empty());
        user::SavePicture(frame, "effect " + FromWide(row.name));
    }
}

TEST_F(EffectPages, ChangeTheEffectAtOnce) {
    LONG value = 0;
    const auto offset = Open<IQvDCOffsetParams>(CLSID_QvDCOffset);
    EXPECT_FALSE(IsWindowEnabled(Item(1026)));
    Click(1025);
    EXPECT_TRUE(IsWindowEnabled(Item(1026)));
    TypeAndLeave(1026, "1234");
    offset->GetOffset(&value);
    EXPECT_EQ(value, 1234);
    EXPECT_EQ(Text(1026), "1,234");
    TypeAndLeave(1026, "no number");
    EXPECT_EQ(Text(1026), "1,234");
    user::Click(Item(1027), 5, 3);
    user::ServeMessages();
    EXPECT_EQ(Text(1026), "1,235");

    const auto normalize = Open<IQvNormalizeParams>(CLSID_QvNormalize);
    Click(2025);
    normalize->GetMode(&value);
    EXPECT_EQ(value, 1);
    RECT track;
    GetClientRect(Item(2026), &track);
    user::Drag(Item(2026), {track.right - 8, track.bottom / 2}, {track.right / 2, track.bottom / 2});
    user::ServeMessages();
    normalize->GetLevel(&value);
    EXPECT_NEAR(value, -3000, 200);
    EXPECT_THAT(Text(2027), testing::StartsWith("-"));

    const auto trim = Open<IQvAutoTrimCropParams>(CLSID_QvAutoTrimCrop);
    SetFocus(Item(1130));
    user::Key(VK_END);
    user::ServeMessages();
    trim->GetFunction(&value);
    EXPECT_EQ(value, TRIM_LENGTH);
    trim->GetLength(&value);
    EXPECT_EQ(value, 1) << "nothing would be left";
    TypeAndLeave(1138, "12.5");
    trim->GetSilence(&value);
    EXPECT_EQ(value, 125);
}

TEST_F(EffectPages, KeepWhatWasTypedLast) {
    for (const char* const typed : {"32000", "32,000", "32.000", "32 000", "32", "32.0 kHz"}) {
        const auto resample = Open<IQvResampleParams>(CLSID_QvResample);
        Type(3186, typed);
        Close();
        LONG rate = 0;
        resample->GetRate(&rate);
        EXPECT_EQ(rate, 32000) << typed;
    }
}

TEST_F(EffectPages, TakeTimesInOtherUnits) {
    Open<IQvAutoTrimCropParams>(CLSID_QvAutoTrimCrop);
    SetFocus(Item(1130));
    user::Key(VK_END);  // limits the length
    user::ServeMessages();
    constexpr int FadeEdit = 1133, LengthEdit = 1147;
    const struct {
        int edit;
        const char *typed, *shown;
    } times[] = {{LengthEdit, "1:30", "90"},   {LengthEdit, "1:00:00", "3,600"}, {LengthEdit, "2 Min.", "120"},
                 {LengthEdit, "90 s", "90"},   {LengthEdit, "1,200 s", "1,200"}, {LengthEdit, "7.5", "8"},
                 {FadeEdit, "1,5 s", "1,500"}, {FadeEdit, "1,200 ms", "1,200"}};
    for (const auto& [edit, typed, shown] : times) {
        TypeAndLeave(edit, typed);
        EXPECT_EQ(Text(edit), shown) << typed;
    }
}

TEST_F(EffectPages, OfferPresets) {
    const auto normalize = Open<IQvNormalizeParams>(CLSID_QvNormalize);
    normalize.As<IQvPlugInPresets>()->Select(4);
    user::ServeMessages();
    EXPECT_EQ(Text(2027), "-6.00 dB\n(50.12 %)") << "chosen elsewhere";
    user::RightClick(dialog, 300, 60);
    for (const int key : {VK_DOWN, VK_RIGHT, VK_DOWN, VK_DOWN, VK_RETURN}) user::Key(key);
    user::ServeMessages();
    EXPECT_EQ(Text(2027), "-16.00 dB\n(15.85 %)");
}

TEST_F(EffectPages, SayWhoMadeThem) {
    Open<IUnknown>(CLSID_QvResample);
    const HWND logo = Item(2);
    RECT area;
    GetClientRect(logo, &area);
    bool wasShown = false;
    user::Click(logo, area.right - 30, area.bottom / 2);
    user::Then([&wasShown] {
        const HWND box = user::FrontWindow();
        wasShown = GetDlgItem(box, 718) != nullptr;
        user::SavePicture(box, "effect-about");
    });
    user::Key(VK_RETURN);
    user::ServeMessages();
    EXPECT_TRUE(wasShown);
}

TEST_F(EffectPages, LeadToTheWebSiteIfThereIsOne) {
    Open<IUnknown>(CLSID_QvResample);
    const auto isLink = [this] {
        user::MoveTo(Item(2), 60, 8);
        user::MoveTo(Item(2), 8, 8);
        user::ServeMessages();
        return GetCursor() != LoadCursor(nullptr, MAKEINTRESOURCE(IDC_ARROW));
    };
    EXPECT_FALSE(isLink());
    StoreSharedInformation(SHARED_WEBSITE, "http://localhost");
    EXPECT_TRUE(isLink());
    StoreSharedInformation(SHARED_WEBSITE, "");
}

}  // namespace
