#include <gmock/gmock.h>

#include "platform/window/dialog.h"
#include "plugins/effects/filter_info.h"
#include "plugins/effects/level_text.h"
#include "tests/plugins/effects/effect_pack.h"

using ::testing::ElementsAre;

namespace {

class Effects : public EffectPack {
protected:
    static ComPtr<IStream> StreamOf(const std::vector<BYTE>& bytes) {
        ComPtr<IStream> stream;
        CreateStreamOnHGlobal(nullptr, TRUE, stream.Out());
        stream->Write(bytes.data(), static_cast<ULONG>(bytes.size()), nullptr);
        stream->Seek(0, STREAM_SEEK_SET, nullptr);
        return stream;
    }
    static std::vector<BYTE> BytesOf(IStream& stream) {
        std::vector<BYTE> bytes(4096);
        ULONG read = 0;
        stream.Seek(0, STREAM_SEEK_SET, nullptr);
        stream.Read(bytes.data(), static_cast<ULONG>(bytes.size()), &read);
        bytes.resize(read);
        return bytes;
    }
    static std::vector<BYTE> Saved(IPersistStream& effect) {
        const ComPtr<IStream> stream = StreamOf({});
        EXPECT_EQ(effect.Save(stream.Get(), TRUE), S_OK);
        return BytesOf(*stream.Get());
    }
};

TEST_F(Effects, StoreTheirSettings) {
    const auto effect = Make<IQvNormalizeParams>(CLSID_QvNormalize);
    const auto persist = effect.As<IPersistStream>();
    EXPECT_EQ(persist->IsDirty(), S_OK);
    effect->SetLevel(-300);
    const std::vector<BYTE> stored = Saved(*persist.Get());
    EXPECT_EQ(persist->IsDirty(), S_FALSE);
    EXPECT_THAT(stored, ElementsAre(28, 0, 0, 0, 0xDF, 0xEB, 0x6E, 0x23, 0xA6, 0xC7, 0x79, 0x4C, 0x9C, 0xBA, 0x36, 0xFC,
                                    0x56, 0x1A, 0x0D, 0xA5, 0, 0, 0, 0, 0xD4, 0xFE, 0xFF, 0xFF));
    effect->SetLevel(-1);
    LONG level = 0;
    for (const std::size_t damaged : {0, 4, 19}) {
        std::vector<BYTE> other = stored;
        ++other[damaged];
        EXPECT_EQ(persist->Load(StreamOf(other).Get()), E_FAIL);
    }
    for (std::size_t size = 0; size < stored.size(); ++size)
        EXPECT_TRUE(FAILED(persist->Load(StreamOf({stored.begin(), stored.begin() + size}).Get())));
    effect->GetLevel(&level);
    EXPECT_EQ(level, -1);
    EXPECT_EQ(persist->Load(StreamOf(stored).Get()), S_OK);
    effect->GetLevel(&level);
    EXPECT_EQ(level, -300);
}

TEST_F(Effects, KeepTheirSettingsWithinLimits) {
    const auto offset = Make<IQvDCOffsetParams>(CLSID_QvDCOffset);
    DCOffsetParams params{5, 200, -40000, 9000000};
    offset->SetParams(&params);
    offset->GetParams(&params);
    EXPECT_EQ(params, (DCOffsetParams{1, 127, -32768, 8388607}));
    const auto resample = Make<IQvResampleParams>(CLSID_QvResample);
    LONG value = 0;
    resample->SetRate(1000), resample->GetRate(&value);
    EXPECT_EQ(value, 2000);
    resample->SetAccuracy(7), resample->GetAccuracy(&value);
    EXPECT_EQ(value, 4);
    EXPECT_EQ(resample->GetInputRate(&value), E_FAIL);
    EXPECT_EQ(value, 44100);
    const auto trim = Make<IQvAutoTrimCropParams>(CLSID_QvAutoTrimCrop);
    trim->SetFadeIn(6000), trim->GetFadeIn(&value);
    EXPECT_EQ(value, 5000);
}

TEST_F(Effects, BringPresetsAlong) {
    for (const ClassTableRow& row : PackClasses()) {
        if (!row.setup) continue;
        const auto presets = Make<IQvPlugInPresets>(row.clsid);
        const std::vector<BYTE> first = Saved(*presets.As<IPersistStream>().Get());
        int count = 0;
        WCHAR name[64];
        ASSERT_EQ(presets->GetCount(&count), S_OK);
        for (int i = 0; i < count; ++i) {
            EXPECT_EQ(presets->GetName(i, name, 64), S_OK);
            EXPECT_NE(name[0], 0) << i;
            EXPECT_EQ(presets->Select(i), S_OK);
        }
        EXPECT_EQ(presets->GetName(count, name, 64), E_INVALIDARG);
        EXPECT_EQ(presets->Select(-1), E_INVALIDARG);
        presets->Select(0);
        EXPECT_EQ(Saved(*presets.As<IPersistStream>().Get()), first);
    }
}

TEST_F(Effects, TellTwoWindowsOfChanges) {
    const auto effect = Make<IQvNormalizeParams>(CLSID_QvNormalize);
    HWND windows[3];
    for (HWND& window : windows)
        window = CreateWindowEx(0, "STATIC", "", 0, 0, 0, 9, 9, nullptr, nullptr, nullptr, nullptr);
    EXPECT_EQ(effect->RegisterNotify(windows[2], 0), S_OK) << "was never there";
    EXPECT_EQ(effect->RegisterNotify(windows[0], 700), S_OK);
    EXPECT_EQ(effect->RegisterNotify(windows[1], 701), S_OK);
    EXPECT_EQ(effect->RegisterNotify(windows[2], 702), E_OUTOFMEMORY);
    effect->SetLevel(-5);
    effect.As<IQvPlugInPresets>()->Select(1);
    DestroyWindow(windows[0]);
    MSG message;
    ASSERT_TRUE(PeekMessage(&message, windows[1], WM_COMMAND, WM_COMMAND, PM_REMOVE));
    EXPECT_EQ(message.wParam, MAKEWPARAM(701, EFFECTNOTICE_REPLACED));
    EXPECT_FALSE(PeekMessage(&message, windows[1], WM_COMMAND, WM_COMMAND, PM_REMOVE))
        << "single values are the page's";
    effect.As<IQvPlugInPresets>()->Select(1);
    EXPECT_EQ(effect->RegisterNotify(windows[2], 702), S_OK) << "in the place of the one that is gone";
    for (HWND window : {windows[1], windows[2]}) DestroyWindow(window);
}

TEST_F(Effects, TakeOnlyWhatTheyCanWorkOn) {
    const auto effect = Make<IBaseFilter>(CLSID_QvResample);
    ComPtr<IPin> input;
    ASSERT_EQ(effect->FindPin(u"In", input.Out()), S_OK);
    const auto accepts = [&](QVSAMPLETYPE type, WORD channels) {
        const MediaType media(MEDIATYPE_Audio, GUID_NULL, FORMAT_WaveFormatEx,
                              FormatOfSampleType(type, channels, 44100));
        return input->QueryAccept(&media.Get()) == S_OK;
    };
    EXPECT_TRUE(accepts(QVSAMPLE_PCM16, 1));
    EXPECT_TRUE(accepts(QVSAMPLE_FLOAT64, 2));
    EXPECT_FALSE(accepts(QVSAMPLE_PCM24, 2));
    EXPECT_FALSE(accepts(QVSAMPLE_PCM16, 3));
    MediaType cut(MEDIATYPE_Audio, GUID_NULL, FORMAT_WaveFormatEx, FormatOfSampleType(QVSAMPLE_PCM16, 1, 44100));
    cut.Get().cbFormat = 14;
    EXPECT_EQ(input->QueryAccept(&cut.Get()), S_FALSE);
}

TEST_F(Effects, RememberWhatWasMeasured) {
    const auto effect = Make<IQvTrackPlugIn>(CLSID_QvDCOffset);
    const auto state = effect.As<IQvFilterState>();
    EXPECT_EQ(effect->Init(9, 44100), E_INVALIDARG);
    EXPECT_EQ(effect->Init(0, 44100), E_INVALIDARG);
    std::vector<float> samples{0.25f, 0.5f, 0.25f, 0.5f};
    int frames = 2;
    state->SetScan(1);
    ASSERT_EQ(effect->Init(2, 44100), S_OK);
    ASSERT_EQ(effect->Process(samples.data(), &frames, FALSE), S_OK);
    EXPECT_THAT(samples, ElementsAre(0.25f, 0.5f, 0.25f, 0.5f));
    effect->Stop();
    ComPtr<IStream> measured;
    ASSERT_EQ(state->Save(measured.Out()), S_OK);
    EXPECT_EQ(BytesOf(*measured.Get()).size(), 32u);
    // The measurement comes after the start.
    state->SetScan(0);
    ASSERT_EQ(effect->Init(2, 44100), S_OK);
    ASSERT_EQ(state->Load(measured.Get()), S_OK);
    EXPECT_EQ(effect->IsChanged(), S_OK);
    ASSERT_EQ(effect->Process(samples.data(), &frames, FALSE), S_OK);
    EXPECT_THAT(samples, ElementsAre(0, 0, 0, 0));
}

TEST_F(Effects, DontBelieveDamagedMeasurements) {
    const auto state = Make<IQvFilterState>(CLSID_QvAutoTrimCrop);
    for (const std::vector<BYTE>& bytes : {std::vector<BYTE>{}, {0, 0, 0, 0, 0, 0, 0, 0}, {255, 255, 255, 255, 1, 2}})
        EXPECT_TRUE(FAILED(state->Load(StreamOf(bytes).Get())));
    const std::vector<BYTE> stored{2, 0, 0, 0, 0x40, 0x39, 0xD2, 0xFF, 0x80, 0x7B, 0xE1, 0xFF,
                                   1, 0, 0, 0, 9,    0,    0,    0,    10,   0,    0,    0};
    ASSERT_EQ(state->Load(StreamOf(stored).Get()), S_OK);
    ComPtr<IStream> saved;
    ASSERT_EQ(state->Save(saved.Out()), S_OK);
    EXPECT_EQ(BytesOf(*saved.Get()), stored);
}

TEST(LevelText, HasTwoLines) {
    struct Case {
        int value, percentDecimals, dbDecimals, infinityLevel;
        const char* expected;
    };
    for (const Case& item : {Case{-600, 2, 2, 0, "-6.00 dB\n(50.12 %)"},
                             {0, 2, 2, 0, "0.00 dB\n(100.00 %)"},
                             {-5, 2, 2, 0, "-0.05 dB\n(99.43 %)"},
                             {-8000, 2, 2, -8000, "-Inf. dB\n(0 %)"},
                             {400, 0, 1, 0, "40.0 dB\n(10,000 %)"},
                             {-20, 0, 0, 0, "-20 dB\n(10 %)"}}) {
        char text[64];
        const int length =
            QvFormatdBPercentEx(text, item.value, item.percentDecimals, item.dbDecimals, item.infinityLevel, 0);
        EXPECT_STREQ(text, item.expected);
        EXPECT_EQ(length, static_cast<int>(std::strlen(item.expected)));
    }
}

TEST_F(Effects, AreListedForHosts) {
    ComPtr<IQvFilterInfo> info;
    ASSERT_EQ(DllGetFilterInfo(info.Out()), S_OK);
    ASSERT_EQ(info->GetCount(), 6u);
    GUID clsid;
    WCHAR name[24];
    info->GetClassId(5, &clsid);
    EXPECT_EQ(clsid, CLSID_QvAutoTrimCrop);
    info->GetClassId(6, &clsid);
    EXPECT_EQ(clsid, GUID_NULL);
    EXPECT_EQ(info->GetName(6, name, 24), E_INVALIDARG);
    EXPECT_EQ(info->GetName(1, name, 24), S_OK);
    EXPECT_EQ(std::u16string(name), u"Quorvane Normalize");
    name[4] = u'!';
    EXPECT_EQ(info->GetName(1, name, 4), S_OK);
    EXPECT_EQ(std::u16string(name, 5), u"Quor!") << "no more than was asked for";
}

}  // namespace
