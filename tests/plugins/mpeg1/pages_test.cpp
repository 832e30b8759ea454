#include "plugins/mpeg1/pages.h"

#include <gtest/gtest.h>

#include "kernel/image/pixeltype.h"
#include "kernel/runtime/registry.h"
#include "platform/controls/button.h"
#include "platform/controls/combo_box.h"
#include "platform/controls/property_sheet.h"
#include "plugins/mpeg1/render_class.h"
#include "tests/plugins/framework/settings_pages.h"

namespace {

enum PageNumber : LONG { MpegTab, SequenceTab, AudioTab, BitrateTab };

class MpegPages : public SettingsPages {
protected:
    MpegPages() : SettingsPages(new CMpegRenderClass, 0, {420, 320}) {}

    void SetUp() override {
        SettingsPages::SetUp();
        Propose(720, 576, 25);
        renderer->SelectTemplate(0);
    }

    /// The film that is to be converted.
    void Propose(LONG width, LONG height, double rate, double shape = 4.0 / 3) {
        QVAUDIO_SETTINGS audio{.format = {WAVE_FORMAT_PCM, 2, 48000, 192000, 4, 16, 0}};
        BITMAPINFOHEADER picture{};
        QvVideo_InitBitmapInfo(&picture, QVPIXEL_RGB24, width, height, nullptr, 0, nullptr);
        QVVIDEO_SETTINGS video{.format = &picture, .secondFormat = &picture};
        video.extra.frameRate = video.secondExtra.frameRate = rate;
        video.extra.pixelAspect = video.secondExtra.pixelAspect = shape * height / width;
        QVRENDER_SETTINGS source{.size = QVRENDER_SETTINGS_SIZE, .audio = &audio, .video = &video};
        EXPECT_EQ(renderer->SetDefaultSettings(&source), S_OK);
    }
    void Open(LONG index) { dialog = SettingsPages::Open(index); }
    /// As if the user had chosen that item.
    void Choose(int box, const char* text) const {
        const HWND list = GetDlgItem(dialog, box);
        SetFocus(list);
        const LRESULT item = SendMessage(list, CB_FINDSTRINGEXACT, static_cast<WPARAM>(-1), text);
        SendMessage(list, CB_SETCURSEL, static_cast<WPARAM>(item), 0);
        SendMessage(dialog, WM_COMMAND, MAKEWPARAM(box, CBN_SELCHANGE), list);
    }
    void Type(int edit, const std::string& text) const {
        SetFocus(GetDlgItem(dialog, edit));
        user::Key('A', {VK_CONTROL});
        user::Type(text);
        user::ServeMessages();
    }
    void Press(int control, int key = VK_SPACE) const { SettingsPages::Press(dialog, control, key); }
    std::string Shown(int control) const {
        char text[64]{};
        GetDlgItemText(dialog, control, text, sizeof text);
        return text;
    }
    QVMPEG_PARAMS Stored(SIZE* size = nullptr) {
        return Applied([size](const QVRENDER_SETTINGS* settings) {
            if (size) *size = {settings->video->format->biWidth, settings->video->secondFormat->biHeight};
            return *MpegParamsOf(settings);
        });
    }
    /// Type, size, and the codes of rate and shape.
    std::string Film() {
        QVRENDER_SETTINGS* settings = nullptr;
        renderer->GetSettings(&settings);
        const GOMOTION_VIDEO_BLOCK video = MpegParamsOf(settings)->video;
        const BITMAPINFOHEADER size = *settings->video->format;
        renderer->FreeSettings(settings);
        return std::to_string(video.nStreamType) + ' ' + std::to_string(size.biWidth) + 'x' +
               std::to_string(size.biHeight) + ' ' + std::to_string(video.nFrameRateCode) + ' ' +
               std::to_string(video.nAspectCode);
    }
    /// What a job of that film gets of a template that was saved as the settings are now.
    void SaveAndLoad(LONG width = 352, LONG height = 288, double rate = 24, double shape = 4.0 / 3) {
        ComPtr<IStream> stream;
        CreateStreamOnHGlobal(nullptr, TRUE, stream.Out());
        EXPECT_EQ(renderer->SaveSettings(stream.Get(), TRUE), S_OK);
        stream->Seek(0, STREAM_SEEK_SET, nullptr);
        Propose(width, height, rate, shape);
        EXPECT_EQ(renderer->LoadSettings(stream.Get()), S_OK);
    }

    HWND dialog = nullptr;
};

}  // namespace

TEST_F(MpegPages, ALevelHoldsSoManyPixelsASecond) {
    Open(MpegTab);
    Choose(SizeBox, "(Custom frame size)");
    Type(HeightEdit, "576");
    Choose(FrameRateBox, "29.97");
    EXPECT_EQ(Shown(FrameRateBox), "25");
    Type(HeightEdit, "470");
    Press(SeparateCheck);
    EXPECT_EQ(Shown(HeightEdit), "480");
    Choose(FrameRateBox, "29.97");
    Choose(LevelBox, "Low Level");
    EXPECT_EQ(Shown(WidthEdit) + 'x' + Shown(HeightEdit), "352x228");
    EXPECT_EQ(Shown(FrameRateBox), "29.97");
    Choose(ProfileBox, "High Profile");
    EXPECT_EQ(Shown(LevelBox), "Main Level (default)");
    Type(WidthEdit, "100");  // and is applied without having lost the focus
    SIZE size{};
    const QVMPEG_PARAMS params = Stored(&size);
    EXPECT_EQ(size.cx, 112);
    EXPECT_EQ(size.cy, 240);
    EXPECT_EQ(params.video.nFrameRateCode, 4);
    EXPECT_EQ(params.video.nProfile, 1);
    EXPECT_EQ(params.video.nVideoBitrate, 1856000);
    EXPECT_EQ(params.bSeparateStreams, 1u);
}

TEST_F(MpegPages, RatesStayBelowEachOtherAndTheHighest) {
    Open(MpegTab);
    Press(Mpeg1Button);
    EXPECT_EQ(Stored().video.nStreamType, 1);
    Open(BitrateTab);
    EXPECT_EQ(SendDlgItemMessage(dialog, MaximumBox, CB_GETCOUNT, 0, 0), 2);
    Press(VariableButton);
    Press(OptimizedModeButton);
    EXPECT_TRUE(IsWindowEnabled(GetDlgItem(dialog, LargestAverageBox)));
    EXPECT_FALSE(IsWindowEnabled(GetDlgItem(dialog, ScaleBar)));
    Type(MaximumBox, "9000000");
    Type(LargestAverageBox, "1000001");
    Type(SmallestAverageBox, "2000000");
    const GOMOTION_VIDEO_BLOCK video = Stored().video;
    EXPECT_EQ(video.nMaxBitrate, 1856000);
    EXPECT_EQ(video.nMaxAvgBitrate, 1000400);
    EXPECT_EQ(video.nMinAvgBitrate, 1000000);
    EXPECT_EQ(video.nBitrateType, 2);
    EXPECT_EQ(video.nVbrMode, 5);
    for (const char* const rate : {"1", "1000"}) {
        Type(MaximumBox, rate);
        EXPECT_EQ(Stored().video.nMaxBitrate, 1000000) << rate;
    }
}

TEST_F(MpegPages, TheAverageThatIsChosenCounts) {
    Open(BitrateTab);
    Press(VariableButton);
    Choose(AverageBox, "4700000");
    EXPECT_EQ(Stored().video.nAvgBitrate, 4700000) << "also above the last highest rate";
    Press(OptimizedModeButton);
    Choose(LargestAverageBox, "9800000");
    EXPECT_EQ(Stored().video.nMaxAvgBitrate, 9800000);
    Choose(MaximumBox, "3500000");
    EXPECT_EQ(Stored().video.nMaxBitrate, 3500000);
}

TEST_F(MpegPages, EveryChangeCounts) {
    Open(SequenceTab);
    Press(SomeClosedButton);
    Type(SomeClosedEdit, "4");
    EXPECT_EQ(Stored().video.nClosedGop, 4);
    Press(AllHeadersButton);
    EXPECT_EQ(Stored().video.nSequenceHeaderPeriod, 1);
    Type(PFramesEdit, "5");
    EXPECT_EQ(Stored().video.nGopSize, 18);
    Open(SequenceTab);
    EXPECT_EQ(Shown(PFramesEdit) + Shown(BFramesEdit) + Shown(SomeClosedEdit), "524");

    Open(BitrateTab);
    Press(VariableButton);
    Press(AverageVbvCheck);
    EXPECT_EQ(Stored().video.nVbrMode, 2);
    Press(ScaleModeButton);
    Press(ScaleBar, VK_END);
    EXPECT_EQ(Shown(ScaleText), "1");
    EXPECT_EQ(Stored().video.nQuantScale, 1);
    EXPECT_FALSE(IsWindowEnabled(GetDlgItem(dialog, MaximumBox))) << "nothing keeps to it";
    Press(ScaleVbvCheck);
    EXPECT_TRUE(IsWindowEnabled(GetDlgItem(dialog, MaximumBox)));

    Open(AudioTab);
    Choose(ModeBox, "Mono");
    EXPECT_EQ(Shown(AudioRateBox), "112");
    Choose(ModeBox, "Joint stereo");
    EXPECT_EQ(Shown(AudioRateBox), "224");
    Choose(FrequencyBox, "48000");
    EXPECT_EQ(Stored().video.nAudioRate, 48000);
    EXPECT_EQ(Stored().video.nAudioBitrateIndex, 6);
}

TEST_F(MpegPages, WhatIsntChosenFollowsEachFilm) {
    const struct {
        const char* name;
        int control;
        const char* chosen;
        const char* film;  ///< type, size, code of the rate and of the shape that a wide film of 720x576 gets
    } cases[] = {
        {"nothing", AudioRateBox, "384", "0 720x576 3 3"},
        {"size", SizeBox, "(Custom frame size)", "0 720x480 3 3"},
        {"rate", FrameRateBox, "24", "0 720x576 2 3"},
        {"a rate for which the level has only smaller pictures", FrameRateBox, "29.97", "0 720x480 4 3"},
        {"shape", DisplayAspectBox, "4:3", "0 720x576 3 2"},
        {"square pixels", DisplayAspectBox, "Square Sample", "0 720x406 3 1"},
        {"type", Mpeg1Button, nullptr, "1 720x576 3 3"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        Propose(320, 240, 15);
        renderer->SelectTemplate(0);
        Open(row.control == AudioRateBox ? AudioTab : MpegTab);
        row.chosen ? Choose(row.control, row.chosen) : Press(row.control);
        Stored();
        SaveAndLoad(720, 576, 25, 16.0 / 9);
        EXPECT_EQ(Film(), row.film);
        Open(MpegTab);
        if (row.chosen && row.control != AudioRateBox) {
            EXPECT_EQ(Shown(row.control), row.chosen);
        }
        EXPECT_EQ(Shown(WidthEdit), row.control == SizeBox ? "720" : "");
    }
}

TEST_F(MpegPages, FilmsForDvdsHaveTheShapeOfATelevision) {
    Propose(320, 240, 15);
    renderer->SelectTemplate(0);
    Open(MpegTab);
    Choose(SizeBox, "(Custom frame size)");
    Type(HeightEdit, "576");
    Choose(FrameRateBox, "25");
    Stored();
    SaveAndLoad(1080, 1920, 30, 9.0 / 16);
    EXPECT_EQ(Film(), "0 720x576 3 2");
    SaveAndLoad(2400, 1080, 30, 20.0 / 9);
    EXPECT_EQ(Film(), "0 720x576 3 3");
    SaveAndLoad(720, 576, 25, 720.0 / 576);
    EXPECT_EQ(Film(), "0 720x576 3 1") << "a tape whose shape nobody stored stays whole";
}

TEST_F(MpegPages, OlderTemplatesMeanWhatTheyMeant) {
    for (const LONG followed : {0, 1}) {
        Propose(320, 240, 24);
        renderer->SelectTemplate(0);
        QVRENDER_SETTINGS* settings = nullptr;
        renderer->GetSettings(&settings);
        GOMOTION_VIDEO_BLOCK& video = MpegParamsOf(settings)->video;
        video.reserved1 = followed;
        video.nSequenceHeaderPeriod = 0;
        video.nClosedGop = 4;
        video.nMotionQuality = 1;
        renderer->SetSettings(settings);
        renderer->FreeSettings(settings);
        SaveAndLoad(720, 576, 25, 16.0 / 9);
        EXPECT_EQ(Film(), followed ? "0 720x576 3 3" : "0 320x240 2 2");
        Open(SequenceTab);
        const GOMOTION_VIDEO_BLOCK loaded = Stored().video;
        EXPECT_EQ(loaded.nSequenceHeaderPeriod, 1);
        EXPECT_EQ(loaded.nClosedGop, 1);
        EXPECT_EQ(loaded.nMotionQuality, 20);
    }
}

TEST_F(MpegPages, TheAboutBoxNamesThePlugInAndItsWebSite) {
    StoreSharedInformation(SHARED_WEBSITE, "https://example.org");
    user::Then([] {
        const HWND box = GetActiveWindow();
        EXPECT_TRUE(IsWindowVisible(GetDlgItem(PropSheet_GetCurrentPageHwnd(box), 1014)));
        char title[100];
        GetWindowText(box, title, sizeof title);
        EXPECT_NE(std::string(title).find("MPEG Plug-In"), std::string::npos) << title;
        user::SavePicture(box, "mpeg-about");
        PostMessage(box, WM_COMMAND, IDOK, 0);
    });
    EXPECT_EQ(renderer->ShowAbout(frame), S_OK);
}

TEST_F(MpegPages, WhatWasStoredComesIntoTheirRange) {
    QVRENDER_SETTINGS* settings = nullptr;
    renderer->GetSettings(&settings);
    GOMOTION_VIDEO_BLOCK& video = MpegParamsOf(settings)->video;
    video.nVideoBitrate = 1;
    video.nFrameRateCode = video.nAudioBitrateIndex = video.nGopSize = -5;
    video.nLevel = 77;
    renderer->SetSettings(settings);
    renderer->FreeSettings(settings);
    SaveAndLoad();
    Open(MpegTab);
    const GOMOTION_VIDEO_BLOCK mended = Stored().video;
    EXPECT_EQ(mended.nVideoBitrate, 400000);
    EXPECT_EQ(mended.nLevel, 8);
    EXPECT_EQ(mended.nGopSize, 1);
    EXPECT_EQ(mended.nAudioBitrateIndex, 0);

    renderer->GetSettings(&settings);
    MpegParamsOf(settings)->video.nAudioBitrateIndex = 192;
    renderer->SetSettings(settings);
    renderer->FreeSettings(settings);
    SaveAndLoad();
    Open(AudioTab);
    EXPECT_EQ(Shown(AudioRateBox), "192") << "a rate itself is as good as its place in the list";
}
