#include "plugins/windowsmedia/pages.h"

#include <gtest/gtest.h>

#include "kernel/controls/control_classes.h"
#include "platform/controls/button.h"
#include "platform/controls/combo_box.h"
#include "plugins/windowsmedia/render_class.h"
#include "plugins/windowsmedia/wizard.h"
#include "tests/plugins/framework/settings_pages.h"

namespace {

class WMPages : public SettingsPages {
protected:
    WMPages() : SettingsPages(new CWMRenderClass(WMFormat::Video), 4, {420, 300}) {}

    QVWMF_PARAMS Stored() {
        return Applied([](const QVRENDER_SETTINGS* settings) { return *WMParamsOf(settings); });
    }
};

TEST_F(WMPages, LookAsTheyShould) {
    const char* const names[] = {"wm-audio", "wm-video", "wm-bitrate", "wm-summary"};
    for (LONG i = 0; i < 4; ++i) {
        Open(i);
        user::SavePicture(frame, names[i]);
    }
}

TEST_F(WMPages, TheVideoPageKeepsNumbersInTheirRange) {
    const HWND dialog = Open(1);
    EXPECT_EQ(GetDlgItemInt(dialog, WidthEdit, nullptr, FALSE), 320u);
    EXPECT_FALSE(IsWindowEnabled(GetDlgItem(dialog, WidthEdit)));
    Press(dialog, SizeBox, VK_END);
    EXPECT_TRUE(IsWindowEnabled(GetDlgItem(dialog, WidthEdit)));
    Type(dialog, WidthEdit, "0");
    Type(dialog, HeightEdit, "601");
    Type(dialog, FramesEdit, "99");
    Press(dialog, BufferCheck, VK_SPACE);
    Type(dialog, BufferEdit, "45");
    Press(dialog, QualityBar, VK_END);
    const QVWMF_PARAMS params = Stored();
    EXPECT_EQ(params.video.sizeChoice, WMSizeCustom);
    EXPECT_EQ(params.video.width, 1u);
    EXPECT_EQ(params.video.height, 600u);
    EXPECT_EQ(params.video.framesPerSecond, 60u);
    EXPECT_EQ(params.video.quality, 100u);
    EXPECT_EQ(params.optionBytes, 40u);
    for (const int edit : {WidthEdit, FramesEdit}) Type(dialog, edit, "");
    EXPECT_EQ(GetDlgItemInt(dialog, WidthEdit, nullptr, FALSE), 1u) << "its last number is back";
    EXPECT_EQ(Stored().video.framesPerSecond, 60u) << "the focus is still there";
    Open(1);
    EXPECT_EQ(GetDlgItemInt(GetWindow(frame, GW_CHILD), BufferEdit, nullptr, FALSE), 30u);
}

TEST_F(WMPages, TheBitratePageReadsRatesAsPeopleWriteThem) {
    const HWND dialog = Open(2);
    const HWND lan = GetDlgItem(dialog, LanCheck);
    SendMessage(lan, BM_CLICK, 0, 0);
    EXPECT_TRUE(IsDlgButtonChecked(dialog, LanCheck)) << "one there must be";
    SendDlgItemMessage(dialog, ModemCheck, BM_CLICK, 0, 0);
    Type(dialog, ModemEdit, "220K");
    Type(dialog, LanEdit, "2 m ");
    const QVWMF_PARAMS params = Stored();
    EXPECT_EQ(params.bandUsed[0], 1u);
    EXPECT_EQ(params.bandTotal[0], 225280u);
    EXPECT_EQ(params.bandTotal[4], 2097152u);
    char text[20];
    GetDlgItemText(Open(2), LanEdit, text, sizeof text);
    EXPECT_STREQ(text, "2 M");
    for (const char* rate :
         {"1.5 M", "1,5 M", "1.536 K", "1,536 K", "1 536 K", "1536", "۱۵۳۶", "1572864", "1.5 Mbps"}) {
        Type(Open(2), LanEdit, rate);
        EXPECT_EQ(Stored().bandTotal[4], 1572864u) << rate;
    }
    Type(Open(2), LanEdit, "");
    EXPECT_EQ(Stored().bandTotal[4], 1572864u) << "no film can be written with none";
}

TEST_F(WMPages, BetterSoundLeavesThePicturesTheirRate) {
    Type(Open(2), LanEdit, "150 K");
    const DWORD pictures = Stored().bandTotal[4] - Stored().audio.bitrate;
    for (const int key : {VK_DOWN, VK_END}) {
        Press(Open(0), AttributesBox, key);
        const QVWMF_PARAMS params = Stored();
        EXPECT_GT(params.audio.bitrate, key == VK_DOWN ? 96'000u : 150u * 1024);
        EXPECT_EQ(params.bandTotal[4], params.audio.bitrate + pictures) << "a slide show, or no film at all";
        EXPECT_EQ(params.bandTotal[0], 22528u) << "not in use";
    }
}

TEST_F(WMPages, SlowConnectionsHaveRoomForTheSoundToo) {
    const HWND dialog = Open(2);
    SendDlgItemMessage(dialog, ModemCheck, BM_CLICK, 0, 0);
    char text[20];
    GetDlgItemText(dialog, ModemEdit, text, sizeof text);
    EXPECT_STREQ(text, "86,568") << "no film could be written with less than the sound takes";
    Type(dialog, LanEdit, "0");
    const QVWMF_PARAMS params = Stored();
    EXPECT_EQ(params.bandTotal[0], params.audio.bitrate + 22528);
    EXPECT_EQ(params.bandTotal[4], params.audio.bitrate + 10000);
}

TEST_F(WMPages, AudioAndSummaryComeBack) {
    HWND dialog = Open(0);
    EXPECT_EQ(Stored().audio.bitrate, 64040u);
    Press(dialog, FormatBox, VK_DOWN);
    EXPECT_EQ(Stored().audio.tag, DWORD{WAVE_FORMAT_MSAUDIO1});
    dialog = Open(3);
    Type(dialog, TitleEdit, "Möwen");
    EXPECT_EQ(Stored().optionBytes, 2620u);
    char text[40];
    GetDlgItemText(Open(3), TitleEdit, text, sizeof text);
    EXPECT_STREQ(text, "Möwen");
}

TEST_F(WMPages, AnotherFormatKeepsTheChosenAttributes) {
    const HWND dialog = Open(0);
    const auto attributes = [&] {
        char text[60];
        GetDlgItemText(dialog, AttributesBox, text, sizeof text);
        return std::string(text);
    };
    for (const int key : {VK_DOWN, VK_DOWN}) Press(dialog, AttributesBox, key);
    const std::string chosen = attributes();
    Press(dialog, FormatBox, VK_DOWN);
    EXPECT_EQ(attributes(), chosen);
    Press(dialog, FormatBox, VK_END);
    EXPECT_NE(attributes(), chosen) << "speech has none like them";
    Press(dialog, FormatBox, VK_HOME);
    EXPECT_EQ(attributes(), chosen);
}

TEST_F(WMPages, TheAboutBoxNamesThePlugIn) {
    user::Then([] {
        const HWND box = GetActiveWindow();
        char title[100];
        GetWindowText(box, title, sizeof title);
        EXPECT_NE(std::string(title).find("Windows Media"), std::string::npos);
        user::SavePicture(box, "wm-about");
        PostMessage(box, WM_COMMAND, IDOK, 0);
    });
    EXPECT_EQ(renderer->ShowAbout(frame), S_OK);
}

/// Acts on the wizard's buttons, one after the other, while it is open.
void WalkThrough(std::vector<int> buttons, std::vector<std::string>* titles) {
    user::Then([buttons = std::move(buttons), titles]() mutable {
        const HWND sheet = GetActiveWindow();
        const HWND page = PropSheet_GetCurrentPageHwnd(sheet);
        for (HWND child = GetWindow(page, GW_CHILD); child; child = GetWindow(child, GW_HWNDNEXT)) {
            char text[200];
            GetWindowText(child, text, sizeof text);
            if (!*text) continue;
            titles->emplace_back(text);
            break;
        }
        user::SavePicture(sheet, "wm-wizard-" + std::to_string(titles->size()));
        if (titles->size() == 1) SetDlgItemText(page, WizardNameEdit, "Mine");
        const int button = buttons.front();
        buttons.erase(buttons.begin());
        PostMessage(GetDlgItem(sheet, button), BM_CLICK, 0, 0);
        if (!buttons.empty()) WalkThrough(std::move(buttons), titles);
    });
}

TEST_F(WMPages, TheWizardLeadsThroughItsPages) {
    constexpr int Next = 0x3024, Finish = 0x3025;
    std::vector<std::string> titles;
    QVASF3_PARAMS params{};
    QVASF3_TEMPLATE_INFO information{};
    CEncodeWizard film(frame, TRUE);
    WalkThrough({Next, Next, Next, Next, Next, Next, Finish}, &titles);
    EXPECT_EQ(film.DoEncodeWizard(&params, &information), S_OK);
    EXPECT_STREQ(information.name, "Mine");
    EXPECT_EQ(titles.size(), 7u) << "one of the two pages for bit rates";
    titles.clear();
    CEncodeWizard music(frame, FALSE);
    WalkThrough({Next, Next, Next, Next, Finish}, &titles);
    EXPECT_EQ(music.DoEncodeWizard(&params, &information), S_OK) << "sound ends with its rate";
    WalkThrough({IDCANCEL}, &titles);
    EXPECT_EQ(music.DoEncodeWizard(&params, &information), E_FAIL);
}

}  // namespace
