#include "plugins/quicktime/pages.h"

#include <gtest/gtest.h>

#include "kernel/controls/static_control.h"
#include "platform/controls/button.h"
#include "platform/controls/combo_box.h"
#include "platform/controls/property_sheet.h"
#include "plugins/quicktime/install_notice.h"
#include "plugins/quicktime/page_ids.h"
#include "plugins/quicktime/render_class.h"
#include "plugins/quicktime/two_pass_dialog.h"
#include "tests/plugins/framework/settings_pages.h"
#include "tests/support/opener.h"

namespace {

class QTPages : public SettingsPages {
protected:
    QTPages() : SettingsPages(new CQTRenderClass, 3, {440, 380}) {}

    SettingsAtoms Stored() {
        return Applied([&](const QVRENDER_SETTINGS* settings) {
            extra = settings->video->extra;
            return *AtomsOf(settings);
        });
    }

    QVVIDEO_FORMAT_EXTRA extra{};
};

TEST_F(QTPages, LookAsTheyShould) {
    const char* const names[] = {"qt-video", "qt-audio", "qt-streaming"};
    for (LONG i = 0; i < 3; ++i) {
        Open(i);
        user::SavePicture(frame, names[i]);
    }
}

TEST_F(QTPages, TheVideoPageOffersWhatTheCompressorCan) {
    const HWND dialog = Open(0);
    const auto isEnabled = [&](int control) { return IsWindowEnabled(GetDlgItem(dialog, control)) != FALSE; };
    EXPECT_TRUE(isEnabled(TargetEdit)) << "the template has a data rate";
    EXPECT_FALSE(isEnabled(QualityBar)) << "which leaves it no say";
    EXPECT_FALSE(isEnabled(AlphaCheck));
    Press(dialog, ControlBox, VK_HOME);
    EXPECT_TRUE(isEnabled(QualityBar));
    Press(dialog, VideoFormatBox, VK_END);
    EXPECT_FALSE(isEnabled(TargetEdit)) << "the choice holds for the next compressor, too";
    Press(dialog, VideoFormatBox, VK_HOME);
    EXPECT_EQ(SendDlgItemMessage(dialog, ControlBox, CB_GETCOUNT, 0, 0), 1);
    EXPECT_FALSE(isEnabled(TargetEdit));
    EXPECT_FALSE(isEnabled(KeyFrameCheck));
    EXPECT_TRUE(isEnabled(AlphaCheck));
    SendDlgItemMessage(dialog, AlphaCheck, BM_CLICK, 0, 0);
    const QTVideoParams video = VideoParamsOf(Stored());
    EXPECT_EQ(video.code, MovieCode("raw "));
    EXPECT_EQ(video.depth, 32U);
    EXPECT_EQ(video.dataRate, 0U);
}

TEST_F(QTPages, TheAboutBoxHasItsOwnPictureAndTwoLinks) {
    user::Then([] {
        const HWND box = GetActiveWindow(), page = PropSheet_GetCurrentPageHwnd(box);
        for (const int link : {1014, 1015}) EXPECT_TRUE(IsWindowVisible(GetDlgItem(page, link)));
        POINT middle{8 + 24, 13 + 24};
        MapWindowPoints(GetDlgItem(page, 1004), page, &middle, 1);
        const HDC dc = GetDC(page);
        EXPECT_EQ(GetPixel(dc, middle.x - 18, middle.y), RGB(0x2C, 0x6B, 0xD6)) << "the ground of the movie's mark";
        ReleaseDC(page, dc);
        user::SavePicture(box, "quicktime-about");
        PostMessage(box, WM_COMMAND, IDOK, 0);
    });
    EXPECT_EQ(renderer->ShowAbout(frame), S_OK);
}

TEST_F(QTPages, SettingsMadeFromTheDefaultFollowEachFilmInWhatNobodyChose) {
    const auto propose = [&](LONG width, LONG height, double rate, LONG fields, WORD channels, DWORD soundRate) {
        const auto block = static_cast<WORD>(2 * channels);
        QVAUDIO_SETTINGS audio{.format = {WAVE_FORMAT_PCM, channels, soundRate, soundRate * block, block, 16, 0},
                               .value = 1};
        BITMAPINFOHEADER picture{};
        QvVideo_InitBitmapInfo(&picture, QVPIXEL_RGB24, width, height, nullptr, 0, nullptr);
        QVVIDEO_SETTINGS video{.format = &picture, .value = 1, .secondFormat = &picture, .secondValue = 1};
        video.extra = video.secondExtra = {
            .size = sizeof video.extra, .pictureProperty = fields, .frameRate = rate, .pixelAspect = 1};
        const QVRENDER_SETTINGS source{.size = QVRENDER_SETTINGS_SIZE, .audio = &audio, .video = &video};
        EXPECT_EQ(renderer->SetDefaultSettings(&source), S_OK);
    };
    const struct {
        LONG index, tab;
        std::function<void(HWND)> change;
        const char* converted;
    } templates[] = {
        {0, 0, [](HWND dialog) { Press(dialog, VideoFormatBox, VK_END); }, "720x576 25 1, 48000 1"},
        {0, 2, [](HWND dialog) { Press(dialog, StyleBox, VK_END); }, "720x576 25 1, 48000 1"},
        {0, 0, [](HWND dialog) { Type(dialog, RateBox, "12"); }, "720x576 12 1, 48000 1"},
        {0, 0, [](HWND dialog) { Type(dialog, RateBox, "23,976"); }, "720x576 23.976 1, 48000 1"},
        {0, 0,
         [](HWND dialog) {
             Type(dialog, RateBox, "12");
             Press(dialog, RateBox, VK_BACK);
         },
         "720x576 25 1, 48000 1"},
        {0, 0, [](HWND dialog) { Press(dialog, SizeBox, 'V'); }, "352x240 25 0, 48000 1"},
        {0, 1, [](HWND dialog) { Press(dialog, SoundRateBox, VK_DOWN); }, "720x576 25 1, 8000 2"},
        {0, 1, [](HWND dialog) { Press(dialog, AudioCheck, VK_SPACE); }, "720x576 25 1, 0 1"},
        {3, 0, [](HWND dialog) { Press(dialog, VideoFormatBox, VK_END); }, "320x240 15 0, 16000 1"},
    };
    for (const auto& [index, tab, change, converted] : templates) {
        propose(320, 240, 15, 0, 2, 44100);
        EXPECT_EQ(renderer->SelectTemplate(index), S_OK);
        change(Open(tab));
        EXPECT_EQ(page->Apply(), S_OK);
        ComPtr<IStream> stored;
        CreateStreamOnHGlobal(nullptr, TRUE, stored.Out());
        EXPECT_EQ(renderer->SaveSettings(stored.Get(), TRUE), S_OK);
        stored->Seek(0, STREAM_SEEK_SET, nullptr);
        propose(720, 576, 25, 1, 1, 48000);
        EXPECT_EQ(renderer->LoadSettings(stored.Get()), S_OK);
        QVRENDER_SETTINGS* settings = nullptr;
        renderer->GetSettings(&settings);
        char text[100];
        std::snprintf(
            text, sizeof text, "%dx%d %g %d, %u %d", settings->video->format->biWidth,
            settings->video->format->biHeight, settings->video->extra.frameRate, settings->video->extra.pictureProperty,
            settings->audio->value * settings->audio->format.nSamplesPerSec, settings->audio->format.nChannels);
        EXPECT_STREQ(text, converted);
        renderer->FreeSettings(settings);
    }
}

TEST_F(QTPages, TheVideoPageKeepsNumbersInTheirRange) {
    const HWND dialog = Open(0);
    Press(dialog, SizeBox, VK_HOME);
    EXPECT_FALSE(IsWindowEnabled(GetDlgItem(dialog, WidthEdit)));
    Press(dialog, SizeBox, VK_DOWN);
    EXPECT_TRUE(IsWindowEnabled(GetDlgItem(dialog, WidthEdit)));
    Type(dialog, WidthEdit, "1000");
    Type(dialog, HeightEdit, "");
    Type(dialog, TargetEdit, "50");
    SetFocus(GetDlgItem(dialog, RateBox));
    user::Type("240");
    user::ServeMessages();
    SetFocus(GetDlgItem(dialog, HeightEdit));
    SetFocus(GetDlgItem(dialog, WidthEdit));
    SetFocus(GetDlgItem(dialog, TargetEdit));
    char text[40];
    GetDlgItemText(dialog, RateBox, text, sizeof text);
    EXPECT_STREQ(text, "100.000000");
    const QTVideoParams video = VideoParamsOf(Stored());
    EXPECT_EQ(video.width, 800);
    EXPECT_EQ(video.height, 480);
    EXPECT_EQ(video.dataRate, 50U * 1024);
    EXPECT_DOUBLE_EQ(extra.frameRate, 100);
    Type(dialog, TargetEdit, "");
    EXPECT_EQ(VideoParamsOf(Stored()).dataRate, 100U * 1024) << "the focus is still there";
}

TEST_F(QTPages, AudioAndStreamingComeBack) {
    HWND dialog = Open(1);
    Press(dialog, AudioFormatBox, VK_HOME);
    Press(dialog, SoundRateBox, VK_END);
    Press(dialog, BitsBox, VK_END);
    Press(dialog, ChannelsBox, VK_END);
    const QTSoundParams sound = SoundParamsOf(Stored());
    EXPECT_EQ(sound.code, MovieCode("sowt"));
    EXPECT_EQ(sound.sampleRate, 48000U);
    EXPECT_EQ(sound.bits, 8);
    EXPECT_EQ(sound.channels, 2);
    dialog = Open(2);
    Press(dialog, StyleBox, VK_END);
    EXPECT_TRUE(IsWindowVisible(GetDlgItem(dialog, NoHintsText))) << "this template can't have hints";
    EXPECT_EQ(Stored().Number({QTAtom::Save, QTAtom::Style}, 0, 2, 0), QTStyleHints);
}

TEST_F(QTPages, TheNoticeRemembersThatNobodyWantsIt) {
    const auto notice = ComPtr<CQTInstallNotice>::Adopt(new CQTInstallNotice(host.Get()));
    const auto site = host.As<IQvFileIOSite>();
    site->DeleteMetric(10007, 0);
    EXPECT_TRUE(notice->IsFirstTime());
    const DesktopOpener opener;
    user::Then([&] {
        const HWND dialog = user::FrontWindow();
        user::SavePicture(dialog, "qt-notice");
        NMHDR click{GetDlgItem(dialog, NoticeLink), NoticeLink, static_cast<UINT>(QVSTN_CLICK)};
        SendMessage(dialog, WM_NOTIFY, NoticeLink, &click);
        EXPECT_EQ(opener.TakeAsked(), "https://ffmpeg.org/download.html|");
        CheckDlgButton(dialog, NoticeCheck, TRUE);
    });
    user::Key(VK_RETURN);
    notice->Show(frame, TRUE);
    EXPECT_FALSE(notice->IsFirstTime());
    EXPECT_FALSE(notice->NotShownThisProcess());
    EXPECT_FALSE(notice->IsEnabled());
    user::Then([] { EXPECT_FALSE(IsWindowVisible(GetDlgItem(user::FrontWindow(), NoticeCheck))); });
    user::Key(VK_RETURN);
    CheckDlgButton(frame, NoticeCheck, FALSE);
    notice->Show(frame, FALSE);
    EXPECT_TRUE(notice->IsEnabled());
}

TEST(QTTwoPass, GivesRestlessPicturesMore) {
    std::vector<float> even(40, 500);
    std::vector<float> sizes = QtTwoPass_AllocateSizes(even, 100, 1, 25);
    EXPECT_FLOAT_EQ(sizes[0], 500) << "the beginning gets what it took";
    EXPECT_FLOAT_EQ(sizes[10], 300);
    EXPECT_FLOAT_EQ(sizes[20], 100);
    even[30] = 1;
    sizes = QtTwoPass_AllocateSizes(even, 100, UsualEccentricity, 25);
    EXPECT_NEAR(sizes[30], 5, 0.01);
    EXPECT_GT(sizes[35], 100);
    EXPECT_EQ(QtTwoPass_AllocateSizes({1, 2}, 100, 1, 25).size(), 2U);
    EXPECT_TRUE(QtTwoPass_AllocateSizes({}, 100, 1, 25).empty());
}

TEST_F(QTPages, TheTwoPassDialogShapesTheSizes) {
    std::vector<float> sizes;
    for (int i = 0; i < 200; ++i) sizes.push_back(static_cast<float>(400 + 300 * (i / 20 % 2) + i % 7 * 20));
    TwoPassDialog dialog(sizes, 300, 25);
    const std::vector<float> usual = QtTwoPass_AllocateSizes(sizes, 300, UsualEccentricity, 25);
    user::Then([] {
        SetFocus(GetDlgItem(user::FrontWindow(), PositionBar));
        SendDlgItemMessage(user::FrontWindow(), PositionBar, 0, 0, 0);
    });
    user::Key(VK_NEXT);
    user::Then([] {
        UpdateWindow(user::FrontWindow());
        user::SavePicture(user::FrontWindow(), "qt-two-pass");
        SetFocus(GetDlgItem(user::FrontWindow(), EccentricityBar));
    });
    user::Key(VK_HOME);
    user::Key(VK_RETURN);
    EXPECT_TRUE(dialog.Run());
    EXPECT_NE(dialog.Allocated()[100], usual[100]);
    user::Key(VK_ESCAPE);
    EXPECT_FALSE(dialog.Run());
    EXPECT_FALSE(TwoPassDialog({}, 300, 25).Run());
    user::StartHeadless(false);
    EXPECT_TRUE(TwoPassDialog({100}, 300, 25).Run()) << "nobody is there";
}

}  // namespace
