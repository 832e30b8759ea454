#include "plugins/mpeg1/axfunc.h"

#include <gmock/gmock.h>

#include <atomic>
#include <chrono>
#include <cstring>

#include "platform/base/clock.h"
#include "platform/filters/sample_pool.h"
#include "plugins/mpeg1/grabber.h"
#include "tests/support/gray_film.h"
#include "tests/support/threads.h"

namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;

struct Stream {
    Stream(const std::string& path, DWORD type, LONG number = 0) {
        result = AxFuncOpenRaw(path.c_str(), &info, AXFUNC_READ);
        if (SUCCEEDED(result)) result = AxFuncAddFilter(&info, CLSID_MpegSplitterDecoder, AXFUNC_READ);
        info.streamType = type;
        info.streamNumber = number;
        if (SUCCEEDED(result)) result = AxFuncStartRaw(&info);
    }
    ~Stream() {
        AxFuncStopRaw(&info);
        AxFuncClose(&info);
        AxFuncFreeStruct(&info);
    }
    int NextFrame() {
        void* bits = nullptr;
        DWORD size = 0;
        const HRESULT hr = AxFuncGetFrameBits(&info, &bits, &size);
        EXPECT_GE(hr, 0);
        if (hr != S_OK) return -1;
        EXPECT_EQ(size, static_cast<DWORD>(GrayFilmWidth * GrayFilmHeight * 3));
        return GrayNumber(static_cast<BYTE*>(bits));
    }

    AXFUNC_INFO info{};
    HRESULT result;
};

TEST(AxFunc, ReadsFramesAndSamplesToTheEnd) {
    TestFolder folder;
    MakeGrayFilm(folder.Native("film.mpg"), "30000/1001", 1);
    const std::string path = folder.Path("film.mpg");
    Stream pictures(path, 2), sound(path, 1);
    ASSERT_EQ(pictures.result, S_OK);
    ASSERT_EQ(sound.result, S_OK);
    EXPECT_TRUE(pictures.info.isMpeg2);
    EXPECT_EQ(pictures.info.videoFormat->biWidth, GrayFilmWidth);
    EXPECT_NEAR(pictures.info.frameRate, 29.97, 0.0001);
    EXPECT_EQ(sound.info.audioFormat->nSamplesPerSec, 48000u);
    EXPECT_EQ(sound.info.bitrate, 384000u);
    LONGLONG count = 0;
    EXPECT_EQ(AxFuncGetNumSamples(&pictures.info, &count), S_OK);
    EXPECT_EQ(count, 30);

    std::vector<int> numbers;
    for (int number; (number = pictures.NextFrame()) >= 0;) numbers.push_back(number);
    EXPECT_THAT(numbers, ElementsAreArray(GrayNumbers(0, 30)));
    EXPECT_EQ(pictures.NextFrame(), -1);
    for (const int frame : {17, 3, 29}) {
        LONGLONG actual = 0;
        EXPECT_EQ(AxFuncSeekStream(&pictures.info, frame, &actual, 0), S_OK);
        EXPECT_EQ(actual, frame);
        EXPECT_EQ(pictures.NextFrame(), frame % GrayShades);
    }

    EXPECT_EQ(AxFuncGetNumSamples(&sound.info, &count), S_OK);
    std::vector<std::int16_t> all, block(2 * 1601);
    DWORD read = 0;
    while (AxFuncReadAudioSamples(&sound.info, block.data(), 1601, &read) == S_OK)
        all.insert(all.end(), block.begin(), block.begin() + read * 2);
    EXPECT_EQ(read, 0u);
    EXPECT_EQ(static_cast<LONGLONG>(all.size()) / 2, count);
    EXPECT_EQ(AxFuncSeekStream(&sound.info, 12345, nullptr, 0), S_OK);
    ASSERT_EQ(AxFuncReadAudioSamples(&sound.info, block.data(), 1601, &read), S_OK);
    EXPECT_TRUE(std::equal(block.begin(), block.end(), all.begin() + 12345 * 2));

    void* bits = nullptr;
    EXPECT_EQ(AxFuncGetFrameBits(&sound.info, &bits, &read), E_INVALIDARG);
    EXPECT_EQ(AxFuncReadAudioSamples(&pictures.info, block.data(), 1, &read), E_INVALIDARG);
}

TEST(AxFunc, StreamsThroughAFilterByItsName) {
    TestFolder folder;
    MakeGrayFilm(folder.Native("film.mpg"), "25", 0.4);
    AXFUNC_INFO info{};
    ASSERT_EQ(AxFuncOpenRaw(folder.Path("film.mpg").c_str(), &info, AXFUNC_READ), S_OK);
    EXPECT_TRUE(FAILED(AxFuncCreateStream(&info, u"@device:sw:none")));
    EXPECT_EQ(AxFuncCreateStream(&info, u"@device:sw:{CB51EFC1-40D6-11D3-B265-00A0C9A3A56F}"), S_OK);
    EXPECT_EQ(AxFuncCreateStream(&info, nullptr), S_OK);
    void* bits = nullptr;
    DWORD size = 0;
    EXPECT_EQ(AxFuncGetFrameBits(&info, &bits, &size), S_OK);
    EXPECT_EQ(AxFuncClose(&info), S_OK);
    AxFuncFreeStruct(&info);
}

TEST(AxFunc, DescribesTheStreamsOfAFile) {
    TestFolder folder;
    MakeGrayFilm(folder.Native("film.mpg"), "25", 0.4);
    AXFUNC_INFO info{};
    EXPECT_EQ(AxFuncOpenRaw(folder.Path("film.mpg").c_str(), &info, 0), E_FAIL);
    ASSERT_EQ(AxFuncOpenRaw(folder.Path("film.mpg").c_str(), &info, AXFUNC_READ), S_OK);
    DWORD kind = 0;
    EXPECT_EQ(AxFuncGetStreamType(&info, info.pinCount, &kind), E_INVALIDARG);
    ASSERT_EQ(AxFuncAddFilter(&info, CLSID_MpegSplitterDecoder, AXFUNC_READ), S_OK);
    std::vector<DWORD> kinds;
    EXPECT_EQ(AxFuncLastFilterOutputs(&info, &kinds), S_OK);
    EXPECT_THAT(kinds, ElementsAre(2, 1));
    double seconds = 0;
    EXPECT_EQ(AxFuncGetStreamLength(&info, &seconds), S_OK);
    EXPECT_NEAR(seconds, 0.4, 0.03);
    EXPECT_EQ(AxFuncClose(&info), S_OK);

    folder.Write("text.mpg", std::string(5000, 'x'));
    ASSERT_EQ(AxFuncOpenRaw(folder.Path("text.mpg").c_str(), &info, AXFUNC_READ), S_OK);
    EXPECT_TRUE(FAILED(AxFuncAddFilter(&info, CLSID_MpegSplitterDecoder, AXFUNC_READ)));
    EXPECT_EQ(AxFuncClose(&info), S_OK);
    EXPECT_TRUE(FAILED(AxFuncOpenRaw(folder.Path("none.mpg").c_str(), &info, AXFUNC_READ)));
}

/// A source that does what a test says: it works for a while, then delivers one sample or nothing.
class SlowSource final : public Filter<> {
public:
    std::atomic<HRESULT> state = S_OK;

private:
    class OutputPin final : public Pin, public IStreamWork {
    public:
        explicit OutputPin(SlowSource& source) : Pin(source, PINDIR_OUTPUT, u"Out"), source_(source) {}
        HRESULT QueryInterface(REFIID iid, void** object) override { return Pin::QueryInterface(iid, object); }
        ULONG AddRef() override { return Pin::AddRef(); }
        ULONG Release() override { return Pin::Release(); }
        HRESULT GetWorkState() override { return source_.state; }

    private:
        void* FindInterface(REFIID iid) override {
            return iid == InterfaceId<IStreamWork> ? static_cast<IStreamWork*>(this) : Pin::FindInterface(iid);
        }
        std::vector<MediaType> Types() override {
            VIDEOINFOHEADER header{};
            header.bmiHeader = {sizeof(BITMAPINFOHEADER), 16, 16, 1, 24};
            std::vector<MediaType> types;
            types.emplace_back(MEDIATYPE_Video, MEDIASUBTYPE_RGB24, FORMAT_VideoInfo, header);
            return types;
        }
        SlowSource& source_;
    };
    std::vector<IPin*> Pins() override { return {&output_}; }
    OutputPin output_{*this};
};

ComPtr<IPin> FirstPin(IBaseFilter& filter) {
    ComPtr<IEnumPins> list;
    ComPtr<IPin> pin;
    filter.EnumPins(list.Out());
    list->Next(1, pin.Out(), nullptr);
    return pin;
}

TEST(Grabber, HandsOverEverySample) {
    constexpr int count = 20000;
    const auto grabber = ComPtr<CAxGrabber>::Adopt(new CAxGrabber);
    const auto pin = FirstPin(*grabber.Get());
    const auto input = pin.As<IMemInputPin>();
    const auto pool = std::make_shared<SamplePool>(sizeof(int));
    grabber->Run(0);
    int taken = 0;
    {
        TestThread source([&] {
            for (int i = 0; i < count; ++i) {
                const auto sample = pool->Take();
                std::memcpy(sample->Data(), &i, sizeof(i));
                sample->Set(sizeof(i), i, i + 1);
                if (i % 2 == 0) sample->SetTime(nullptr, nullptr);
                if (input->Receive(sample.Get()) != S_OK) break;
                ++taken;
            }
            pin->EndOfStream();
        });
        int wrong = 0;
        for (int i = 0; i < count; ++i) {
            void* bits = nullptr;
            REFERENCE_TIME start = 0, stop = 0;
            if (grabber->ReadFrame(&bits, nullptr, &start, &stop) != S_OK) break;
            wrong += *static_cast<int*>(bits) != i || stop != (i % 2 == 0 ? 0 : i + 1);
        }
        EXPECT_EQ(wrong, 0);
    }
    grabber->Stop();
    EXPECT_EQ(taken, count);
}

TEST(Grabber, WaitsForASlowSourceAndGivesUpOnAnIdleOne) {
    const auto source = ComPtr<SlowSource>::Adopt(new SlowSource);
    const auto grabber = ComPtr<CAxGrabber>::Adopt(new CAxGrabber);
    const auto output = FirstPin(*source.Get()), input = FirstPin(*grabber.Get());
    ASSERT_EQ(output->Connect(input.Get(), nullptr), S_OK);
    grabber->Run(0);
    void* bits = nullptr;
    {
        const auto start = std::chrono::steady_clock::now();
        TestThread later([&] {
            Sleep(2300);
            source->state = S_FALSE;
        });
        EXPECT_EQ(grabber->ReadFrame(&bits, nullptr, nullptr, nullptr), E_FAIL);
        EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(4200));
    }
    source->state = E_ACCESSDENIED;
    EXPECT_EQ(grabber->ReadFrame(&bits, nullptr, nullptr, nullptr), E_ACCESSDENIED);
    input->EndOfStream();
    EXPECT_EQ(grabber->ReadFrame(&bits, nullptr, nullptr, nullptr), S_FALSE);
    grabber->Stop();
    output->Disconnect();
    input->Disconnect();
}

TEST(Grabber, TakesPlainSamplesOnly) {
    const auto grabber = ComPtr<CAxGrabber>::Adopt(new CAxGrabber);
    const auto input = FirstPin(*grabber.Get());
    const auto sound = [](WORD tag, WORD bits) {
        return MediaType(MEDIATYPE_Audio, MEDIASUBTYPE_PCM, FORMAT_WaveFormatEx,
                         WAVEFORMATEX{tag, 2, 48000, 0, 4, bits, 0});
    };
    const auto pictures = [](REFGUID subtype) {
        return MediaType(MEDIATYPE_Video, subtype, FORMAT_VideoInfo, VIDEOINFOHEADER{});
    };
    EXPECT_EQ(input->QueryAccept(&sound(WAVE_FORMAT_PCM, 16).Get()), S_OK);
    EXPECT_EQ(input->QueryAccept(&sound(WAVE_FORMAT_PCM, 24).Get()), S_FALSE);
    EXPECT_EQ(input->QueryAccept(&sound(WAVE_FORMAT_IEEE_FLOAT, 32).Get()), S_FALSE);
    EXPECT_EQ(input->QueryAccept(&pictures(MEDIASUBTYPE_RGB32).Get()), S_OK);
    EXPECT_EQ(input->QueryAccept(&pictures(MediaTypeId(FourCC("YV12"))).Get()), S_FALSE);
    grabber->SetWanted(2, &pictures(MEDIASUBTYPE_RGB24).Get());
    EXPECT_EQ(input->QueryAccept(&pictures(MEDIASUBTYPE_RGB24).Get()), S_OK);
    EXPECT_EQ(input->QueryAccept(&pictures(MEDIASUBTYPE_RGB32).Get()), S_FALSE);
    EXPECT_EQ(input->QueryAccept(&sound(WAVE_FORMAT_PCM, 16).Get()), S_FALSE);
}

}  // namespace
