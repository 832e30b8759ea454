#include "platform/filters/transform_filter.h"

#include <gmock/gmock.h>

#include "platform/com/class_table.h"

namespace {

constexpr WAVEFORMATEX Stereo{WAVE_FORMAT_PCM, 2, 44100, 176400, 4, 16, 0};
constexpr WAVEFORMATEX Mono{WAVE_FORMAT_PCM, 1, 44100, 88200, 2, 16, 0};

MediaType Sound(const WAVEFORMATEX& format) {
    return MediaType(MEDIATYPE_Audio, GUID_NULL, FORMAT_WaveFormatEx, format);
}

const WAVEFORMATEX& FormatOf(const AM_MEDIA_TYPE& type) { return *reinterpret_cast<WAVEFORMATEX*>(type.pbFormat); }

HRESULT CheckSound(const AM_MEDIA_TYPE& type) {
    return type.majortype == MEDIATYPE_Audio && type.cbFormat >= 16 ? S_OK : E_INVALIDARG;
}

/// Adds one to every byte.
class AddOne final : public InPlaceFilter {
public:
    AddOne() : InPlaceFilter(GUID_NULL) {}
    HRESULT CheckInputType(const AM_MEDIA_TYPE& type) override { return CheckSound(type); }
    HRESULT StartStreaming() override { return ++starts, S_OK; }
    HRESULT StopStreaming() override { return ++stops, S_OK; }
    HRESULT Transform(IMediaSample& sample) override {
        BYTE* data = nullptr;
        sample.GetPointer(&data);
        for (LONG i = 0; i < sample.GetActualDataLength(); ++i) ++data[i];
        return data[0] == 0 ? S_FALSE : S_OK;
    }
    int starts = 0, stops = 0;
};

/// Keeps the left channel.
class LeftOnly final : public TransformFilter {
public:
    LeftOnly() : TransformFilter(GUID_NULL) {}
    HRESULT CheckInputType(const AM_MEDIA_TYPE& type) override {
        return CheckSound(type) == S_OK && FormatOf(type).nChannels == 2 ? S_OK : E_INVALIDARG;
    }
    HRESULT CheckTransform(const AM_MEDIA_TYPE& input, const AM_MEDIA_TYPE& output) override {
        return CheckInputType(input) == S_OK && FormatOf(output).nChannels == 1 ? S_OK : E_INVALIDARG;
    }
    HRESULT GetMediaType(int position, MediaType* type) override {
        if (position > 0) return VFW_S_NO_MORE_ITEMS;
        *type = Sound(Mono);
        return S_OK;
    }
    HRESULT DecideBufferSize(IMemAllocator& allocator, ALLOCATOR_PROPERTIES& request) override {
        request.cBuffers = 1;
        request.cbBuffer = 64;
        ALLOCATOR_PROPERTIES actual;
        return allocator.SetProperties(&request, &actual);
    }
    HRESULT Transform(IMediaSample& in, IMediaSample& out) override {
        BYTE *source = nullptr, *target = nullptr;
        in.GetPointer(&source);
        out.GetPointer(&target);
        const LONG frames = in.GetActualDataLength() / 4;
        for (LONG i = 0; i < frames; ++i) std::memcpy(target + i * 2, source + i * 4, 2);
        return out.SetActualDataLength(frames * 2);
    }
};

ComPtr<IMediaSample> SampleOf(const ComPtr<IMemAllocator>& allocator, std::vector<BYTE> bytes) {
    ComPtr<IMediaSample> sample;
    EXPECT_EQ(allocator->GetBuffer(sample.Out(), nullptr, nullptr, 0), S_OK);
    BYTE* data = nullptr;
    sample->GetPointer(&data);
    std::copy(bytes.begin(), bytes.end(), data);
    sample->SetActualDataLength(static_cast<LONG>(bytes.size()));
    return sample;
}

/// An effect that collects what another one delivers.
class Collector final : public InPlaceFilter {
public:
    Collector() : InPlaceFilter(GUID_NULL) {}
    HRESULT CheckInputType(const AM_MEDIA_TYPE& type) override { return CheckSound(type); }
    HRESULT Transform(IMediaSample& sample) override {
        BYTE* data = nullptr;
        sample.GetPointer(&data);
        bytes.insert(bytes.end(), data, data + sample.GetActualDataLength());
        return S_FALSE;
    }
    HRESULT EndOfStream() override { return hasEnded = true, S_OK; }
    std::vector<BYTE> bytes;
    bool hasEnded = false;
};

/// Source -> effect -> collector -> end; the first and the last are only there to connect with.
struct Line {
    explicit Line(TransformFilter* made) : effect(ComPtr<TransformFilter>::Adopt(made)) {}
    HRESULT Connect(const WAVEFORMATEX& format) {
        const MediaType type = Sound(format);
        const HRESULT hr = effect->Input().ReceiveConnection(&source->Output(), &type.Get());
        if (FAILED(hr)) return hr;
        allocator = ComPtr<IMemAllocator>::Adopt(new MemoryAllocator);
        const ALLOCATOR_PROPERTIES request{2, 64, 1, 0};
        ALLOCATOR_PROPERTIES actual;
        allocator->SetProperties(&request, &actual);
        allocator->Commit();
        effect->Input().NotifyAllocator(allocator.Get(), FALSE);
        const HRESULT result = effect->Output().Connect(&collector->Input(), nullptr);
        if (FAILED(result)) return result;
        return collector->Output().Connect(&end->Input(), nullptr);
    }
    void Run() {
        EXPECT_EQ(collector->Run(0), S_OK);
        EXPECT_EQ(effect->Run(0), S_OK);
    }
    ~Line() {
        effect->Stop();
        collector->Stop();
        for (TransformPin* pin : std::initializer_list<TransformPin*>{
                 &effect->Input(), &effect->Output(), &collector->Input(), &collector->Output(), &end->Input()})
            pin->Disconnect();
    }
    ComPtr<Collector> source = ComPtr<Collector>::Adopt(new Collector);
    ComPtr<TransformFilter> effect;
    ComPtr<Collector> collector = ComPtr<Collector>::Adopt(new Collector);
    ComPtr<Collector> end = ComPtr<Collector>::Adopt(new Collector);
    ComPtr<IMemAllocator> allocator;
};

TEST(TransformFilters, WorkInTheSamplesThatCome) {
    auto* effect = new AddOne;
    Line line(effect);
    ASSERT_EQ(line.Connect(Stereo), S_OK);
    EXPECT_EQ(effect->Input().Receive(SampleOf(line.allocator, {1, 2}).Get()), VFW_E_WRONG_STATE);
    line.Run();
    EXPECT_EQ(effect->Input().Receive(SampleOf(line.allocator, {1, 2, 3, 4}).Get()), S_OK);
    EXPECT_EQ(effect->Input().Receive(SampleOf(line.allocator, {255, 2, 3, 4}).Get()), S_OK);  // dropped
    EXPECT_THAT(line.collector->bytes, testing::ElementsAre(2, 3, 4, 5));
    EXPECT_EQ(effect->Input().EndOfStream(), S_OK);
    EXPECT_TRUE(line.collector->hasEnded);
    EXPECT_EQ(effect->Input().Disconnect(), VFW_E_NOT_STOPPED);
    EXPECT_EQ(effect->Stop(), S_OK);
    EXPECT_EQ(effect->Stop(), S_OK);
    EXPECT_EQ(effect->starts, 1);
    EXPECT_EQ(effect->stops, 1);
}

TEST(TransformFilters, HaveATypeOfTheirOwnBehindThem) {
    Line line(new LeftOnly);
    EXPECT_TRUE(FAILED(line.Connect(Mono)));
    ASSERT_EQ(line.Connect(Stereo), S_OK);
    EXPECT_EQ(FormatOf(line.collector->Input().CurrentType().Get()).nChannels, 1);
    line.Run();
    // More samples than the output has: each is back before the next comes.
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(line.effect->Input().Receive(SampleOf(line.allocator, {1, 2, 3, 4, 5, 6, 7, 8}).Get()), S_OK);
    EXPECT_THAT(line.collector->bytes, testing::ElementsAre(1, 2, 5, 6, 1, 2, 5, 6, 1, 2, 5, 6));
}

TEST(ClassTable, MakesWhatItNames) {
    static constexpr CLSID id{1, 2, 3, {}};
    static constexpr ClassTableRow table[] = {
        {u"Adder", id, [] { return static_cast<IUnknown*>(static_cast<IBaseFilter*>(new AddOne)); }, nullptr}};
    ComPtr<IClassFactory> factory;
    EXPECT_EQ(GetTableClass(table, GUID_NULL, IID_IClassFactory, factory.OutVoid()), CLASS_E_CLASSNOTAVAILABLE);
    ASSERT_EQ(GetTableClass(table, id, IID_IClassFactory, factory.OutVoid()), S_OK);
    EXPECT_EQ(CanUnloadModule(), S_FALSE);
    ComPtr<IMediaFilter> filter;
    EXPECT_EQ(factory->CreateInstance(nullptr, InterfaceId<IMediaFilter>, filter.OutVoid()), S_OK);
    factory.Reset();
    EXPECT_EQ(CanUnloadModule(), S_OK);
}

}  // namespace
