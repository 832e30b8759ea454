#include "platform/filters/graph.h"

#include <gmock/gmock.h>

#include <stdexcept>

#include "platform/base/clock.h"
#include "platform/base/text.h"
#include "platform/com/com.h"
#include "platform/filters/renderer.h"
#include "tests/support/await.h"
#include "tests/support/gray_film.h"

namespace {

template <typename Interface>
ComPtr<Interface> Make(REFCLSID clsid) {
    ComPtr<Interface> made;
    EXPECT_EQ(CoCreateInstance(clsid, nullptr, CLSCTX_INPROC_SERVER, InterfaceId<Interface>, made.OutVoid()), S_OK);
    return made;
}

std::vector<ComPtr<IPin>> PinsOf(const ComPtr<IBaseFilter>& filter, PIN_DIRECTION wanted) {
    std::vector<ComPtr<IPin>> pins;
    ComPtr<IEnumPins> list;
    filter->EnumPins(list.Out());
    for (ComPtr<IPin> pin; list->Next(1, pin.Out(), nullptr) == S_OK;) {
        PIN_DIRECTION direction;
        pin->QueryDirection(&direction);
        if (direction == wanted) pins.push_back(pin);
    }
    return pins;
}

/// Collects what comes, one sample for each step that is allowed.
class Collector final : public Renderer {
public:
    void Want(int samples) {
        wanted_ = samples;
        AllowSample();
    }
    bool AwaitEnd() { return WaitForSingleObject(done_.get(), LongTime) == WAIT_OBJECT_0; }

    std::vector<int> numbers;
    REFERENCE_TIME lastStart = -1;
    bool isBroken = false;
    bool isLeftAlone = false;  ///< the source did nothing though a sample was wanted

private:
    HRESULT CheckMediaType(const AM_MEDIA_TYPE& type) override {
        return type.majortype == MEDIATYPE_Video ? S_OK : VFW_E_TYPE_NOT_ACCEPTED;
    }
    HRESULT DoRender(IMediaSample& sample) override {
        if (isBroken) throw std::runtime_error("broken");
        BYTE* data = nullptr;
        sample.GetPointer(&data);
        sample.GetTime(&lastStart, nullptr);
        numbers.push_back(GrayNumber(data));
        if (--wanted_ > 0) {
            AllowSample();
            isLeftAlone |= SourceState() != S_OK;
        } else {
            SetEvent(done_.get());
        }
        return S_OK;
    }
    void OnEndOfStream() override { SetEvent(done_.get()); }

    int wanted_ = 0;
    UniqueHandle done_{CreateEvent(nullptr, FALSE, FALSE, nullptr)};
};

/// A file with its decoder in a graph.
struct Graph {
    explicit Graph(const std::string& path) {
        const auto source = Make<IBaseFilter>(CLSID_AsyncReader);
        EXPECT_EQ(source.As<IFileSourceFilter>()->Load(ToWide(path).c_str(), nullptr), S_OK);
        graph->AddFilter(source.Get(), u"Source");
        graph->AddFilter(decoder.Get(), u"Decoder");
        connected = graph->Connect(PinsOf(source, PINDIR_OUTPUT)[0].Get(), PinsOf(decoder, PINDIR_INPUT)[0].Get());
    }
    ComPtr<Collector> Collect() {
        auto collector = ComPtr<Collector>::Adopt(new Collector);
        graph->AddFilter(collector.Get(), u"Collector");
        const auto input = PinsOf(ComPtr<IBaseFilter>(collector.Get()), PINDIR_INPUT)[0];
        EXPECT_EQ(graph->Connect(PinsOf(decoder, PINDIR_OUTPUT)[0].Get(), input.Get()), S_OK);
        return collector;
    }

    ComPtr<IGraphBuilder> graph = Make<IGraphBuilder>(CLSID_FilterGraph);
    ComPtr<IBaseFilter> decoder = Make<IBaseFilter>(CLSID_MpegSplitterDecoder);
    HRESULT connected = E_FAIL;
};

TEST(FilterGraph, PlaysAndSeeksFrames) {
    TestFolder folder;
    MakeGrayFilm(folder.Native("film.mpg"), "25", 2);
    Graph graph(folder.Path("film.mpg"));
    ASSERT_EQ(graph.connected, S_OK);
    EXPECT_EQ(PinsOf(graph.decoder, PINDIR_OUTPUT).size(), 2u);
    double seconds = 0;
    graph.graph.As<IMediaPosition>()->get_Duration(&seconds);
    EXPECT_NEAR(seconds, 2, 0.05);

    const auto collector = graph.Collect();
    const auto control = graph.graph.As<IMediaControl>();
    const auto seeking = graph.graph.As<IMediaSeeking>();
    ASSERT_EQ(seeking->SetTimeFormat(&TIME_FORMAT_FRAME), S_OK);
    LONGLONG position = 0, time = 0;
    EXPECT_EQ(seeking->GetDuration(&position), S_OK);
    EXPECT_EQ(position, 50);
    ASSERT_EQ(control->Run(), S_OK);
    collector->Want(1000);
    ASSERT_TRUE(collector->AwaitEnd());
    EXPECT_THAT(collector->numbers, testing::ElementsAreArray(GrayNumbers(0, 50)));
    EXPECT_FALSE(collector->isLeftAlone) << "nobody may give up a source whose thread has to wait for its turn";

    ASSERT_EQ(control->Stop(), S_OK);
    collector->numbers.clear();
    position = 31;
    ASSERT_EQ(seeking->SetPositions(&position, AM_SEEKING_AbsolutePositioning, nullptr, 0), S_OK);
    EXPECT_EQ(seeking->ConvertTimeFormat(&time, &TIME_FORMAT_MEDIA_TIME, position, &TIME_FORMAT_FRAME), S_OK);
    EXPECT_EQ(seeking->ConvertTimeFormat(&position, &TIME_FORMAT_FRAME, time, &TIME_FORMAT_MEDIA_TIME), S_OK);
    EXPECT_EQ(position, 31);
    ASSERT_EQ(control->Run(), S_OK);
    collector->Want(3);
    ASSERT_TRUE(collector->AwaitEnd());
    EXPECT_THAT(collector->numbers, testing::ElementsAreArray(GrayNumbers(31, 3)));
    EXPECT_EQ(collector->lastStart, 33 * 400000);
    // A thread that waits for its next sample to be wanted holds nobody up.
    ASSERT_EQ(control->Stop(), S_OK);
}

TEST(FilterGraph, DecodesNothingUnasked) {
    TestFolder folder;
    MakeGrayFilm(folder.Native("film.mpg"), "25", 0.4);
    Graph graph(folder.Path("film.mpg"));
    const auto collector = graph.Collect();
    const auto work = PinsOf(graph.decoder, PINDIR_OUTPUT)[0].As<IStreamWork>();
    graph.graph.As<IMediaControl>()->Run();
    for (int i = 0; i < 20; ++i) {
        EXPECT_EQ(work->GetWorkState(), S_FALSE);
        Sleep(1);
    }
    EXPECT_TRUE(collector->numbers.empty());
}

TEST(FilterGraph, AFaultOnTheWayIsAFailure) {
    TestFolder folder;
    MakeGrayFilm(folder.Native("film.mpg"), "25", 0.4);
    Graph graph(folder.Path("film.mpg"));
    const auto collector = graph.Collect();
    const auto work = PinsOf(graph.decoder, PINDIR_OUTPUT)[0].As<IStreamWork>();
    collector->isBroken = true;
    graph.graph.As<IMediaControl>()->Run();
    collector->Want(1);
    EXPECT_TRUE(Await([&] { return FAILED(work->GetWorkState()); }));
}

TEST(FilterGraph, ShowsWhatItCantDecode) {
    TestFolder folder;
    MakeGrayFilm(folder.Native("film.mpg"), "25", 0.4, "-c:v libx264 -c:a mp2 -f vob");
    Graph graph(folder.Path("film.mpg"));
    ASSERT_EQ(graph.connected, S_OK);
    const auto pins = PinsOf(graph.decoder, PINDIR_OUTPUT);
    ASSERT_EQ(pins.size(), 2u);
    ComPtr<IEnumMediaTypes> types;
    AM_MEDIA_TYPE* type = nullptr;
    ASSERT_EQ(pins[1]->EnumMediaTypes(types.Out()), S_OK);
    ASSERT_EQ(types->Next(1, &type, nullptr), S_OK);
    EXPECT_EQ(type->majortype, MEDIATYPE_Video);
    CoTaskMemFree(type);
    const auto collector = ComPtr<Collector>::Adopt(new Collector);
    const auto input = PinsOf(ComPtr<IBaseFilter>(collector.Get()), PINDIR_INPUT)[0];
    EXPECT_EQ(graph.graph->Connect(pins[1].Get(), input.Get()), VFW_E_NO_DECOMPRESSOR);
}

TEST(FilterGraph, RefusesWhatIsNoMpeg) {
    TestFolder folder;
    folder.Write("text.mpg", std::string(5000, 'x'));
    EXPECT_TRUE(FAILED(Graph(folder.Path("text.mpg")).connected));
    MakeGrayFilm(folder.Native("film.avi"), "25", 0.4);
    EXPECT_TRUE(FAILED(Graph(folder.Path("film.avi")).connected));
    const auto source = Make<IFileSourceFilter>(CLSID_AsyncReader);
    EXPECT_TRUE(FAILED(source->Load(ToWide(folder.Path("none.mpg")).c_str(), nullptr)));
}

}  // namespace
