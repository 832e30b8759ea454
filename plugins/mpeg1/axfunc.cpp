#include "plugins/mpeg1/axfunc.h"

#include <algorithm>
#include <cstring>

#include "platform/base/fault.h"
#include "platform/base/text.h"
#include "platform/base/time_units.h"
#include "plugins/mpeg1/grabber.h"

namespace {

enum StreamType : DWORD { None = 0, Audio = 1, Video = 2, Midi = 4, Other = 8 };
constexpr DWORD InterleavedPin = 128;

enum FormatFlag : DWORD { IsKnown = 1, IsSource = 2 };

template <typename T>
void Drop(T*& object) {
    if (T* old = std::exchange(object, nullptr)) old->Release();
}

std::vector<ComPtr<IPin>> PinsOf(IBaseFilter* filter, PIN_DIRECTION wanted) {
    std::vector<ComPtr<IPin>> pins;
    ComPtr<IEnumPins> list;
    if (!filter || FAILED(filter->EnumPins(list.Out()))) return pins;
    for (ComPtr<IPin> pin; list->Next(1, pin.Out(), nullptr) == S_OK;) {
        PIN_DIRECTION direction;
        if (pin->QueryDirection(&direction) == S_OK && direction == wanted) pins.push_back(pin);
    }
    return pins;
}

ComPtr<IPin> FirstFree(const std::vector<ComPtr<IPin>>& pins) {
    for (const ComPtr<IPin>& pin : pins) {
        ComPtr<IPin> peer;
        if (pin->ConnectedTo(peer.Out()) != S_OK) return pin;
    }
    return nullptr;
}

std::vector<MediaType> TypesOf(IPin& pin) {
    std::vector<MediaType> types;
    ComPtr<IEnumMediaTypes> list;
    if (FAILED(pin.EnumMediaTypes(list.Out()))) return types;
    for (AM_MEDIA_TYPE* type = nullptr; list->Next(1, &type, nullptr) == S_OK;) {
        types.emplace_back(*type);
        CoTaskMemFree(type->pbFormat);
        CoTaskMemFree(type);
    }
    return types;
}

DWORD KindOf(const AM_MEDIA_TYPE& type) {
    if (type.majortype == MEDIATYPE_Audio) return Audio;
    if (type.majortype == MEDIATYPE_Video) return Video;
    if (type.majortype == MEDIATYPE_Midi) return Midi;
    if (type.majortype == MEDIATYPE_Interleaved && type.subtype == MEDIASUBTYPE_dvsd) return InterleavedPin;
    return None;
}

DWORD KindOf(IPin& pin) {
    const std::vector<MediaType> types = TypesOf(pin);
    return types.empty() ? DWORD{None} : KindOf(types.front().Get());
}

void* CopiedBlock(const void* data, std::size_t bytes) {
    void* copy = CoTaskMemAlloc(bytes);
    if (copy) std::memcpy(copy, data, bytes);
    return copy;
}

void FreeFormats(AXFUNC_INFO& info) {
    CoTaskMemFree(std::exchange(info.audioFormat, nullptr));
    CoTaskMemFree(std::exchange(info.videoFormat, nullptr));
}

/// Notes what the record tells about the connected stream.
HRESULT RecordType(AXFUNC_INFO& info, const MediaType& type) {
    FreeFormats(info);
    const DWORD kind = KindOf(type.Get());
    info.streamType = kind == Audio || kind == Video || kind == Midi ? kind : DWORD{Other};
    info.isMpeg2 = type.Get().formattype == FORMAT_MPEG2Video;
    info.frameRate = 0;
    info.bitrate = info.profile = info.level = 0;
    if (const auto* sound = type.FormatAs<WAVEFORMATEX>(FORMAT_WaveFormatEx)) {
        info.audioFormat = static_cast<WAVEFORMATEX*>(CopiedBlock(sound, sizeof(WAVEFORMATEX)));
        if (!info.audioFormat) return E_OUTOFMEMORY;
        info.audioFormat->cbSize = 0;
        if (const auto* coded = type.FormatAs<CODEDWAVEFORMAT>(FORMAT_WaveFormatEx)) info.bitrate = coded->dwBitRate;
        return S_OK;
    }
    const auto* mpeg2 = type.FormatAs<MPEG2VIDEOINFO>(FORMAT_MPEG2Video);
    const VIDEOINFOHEADER* pictures = mpeg2 ? &mpeg2->hdr : type.FormatAs<VIDEOINFOHEADER>(FORMAT_VideoInfo);
    if (!pictures) return S_OK;
    if (mpeg2) {
        info.profile = mpeg2->dwProfile;
        info.level = mpeg2->dwLevel;
    }
    info.bitrate = pictures->dwBitRate;
    if (pictures->AvgTimePerFrame > 0) info.frameRate = UnitsPerSecond / static_cast<double>(pictures->AvgTimePerFrame);
    // Masks or a colour table lie behind the header, as far as the block goes.
    const BITMAPINFOHEADER& header = pictures->bmiHeader;
    const std::size_t before = reinterpret_cast<const BYTE*>(&header) - type.Get().pbFormat;
    const std::size_t colours = header.biCompression == BI_BITFIELDS ? 3
                                : header.biBitCount > 8              ? 0
                                : header.biClrUsed > 0               ? std::min<DWORD>(header.biClrUsed, 256)
                                                                     : std::size_t{1} << header.biBitCount;
    const std::size_t bytes = std::min(sizeof(header) + colours * sizeof(RGBQUAD), type.Get().cbFormat - before);
    info.videoFormat = static_cast<BITMAPINFOHEADER*>(CopiedBlock(&header, bytes));
    return info.videoFormat ? S_OK : E_OUTOFMEMORY;
}

HRESULT TakeControls(AXFUNC_INFO& info) {
    HRESULT hr = S_OK;
    const auto take = [&](auto*& place) {
        using Interface = std::remove_pointer_t<std::remove_reference_t<decltype(place)>>;
        if (!place && SUCCEEDED(hr))
            hr = info.graph->QueryInterface(InterfaceId<Interface>, reinterpret_cast<void**>(&place));
    };
    take(info.control);
    take(info.position);
    take(info.seeking);
    return hr;
}

void DropControls(AXFUNC_INFO& info) {
    Drop(info.control);
    Drop(info.position);
    Drop(info.seeking);
}

/// A graph with one filter in it, which belongs to the file. Everything that was made goes again when a step fails.
HRESULT BeginGraph(AXFUNC_INFO& info, REFCLSID filterClass, LPCSTR path, DWORD flags, LPCWSTR name) {
    HRESULT hr = CoCreateInstance(CLSID_FilterGraph, nullptr, CLSCTX_INPROC_SERVER, InterfaceId<IGraphBuilder>,
                                  reinterpret_cast<void**>(&info.graph));
    if (SUCCEEDED(hr))
        hr = CoCreateInstance(filterClass, nullptr, CLSCTX_INPROC_SERVER, InterfaceId<IBaseFilter>,
                              reinterpret_cast<void**>(&info.source));
    const auto source = ComPtr(info.source);
    if (SUCCEEDED(hr) && (flags & AXFUNC_READ)) {
        const auto file = source.As<IFileSourceFilter>();
        hr = file ? file->Load(ToWide(path).c_str(), nullptr) : E_NOINTERFACE;
    } else if (SUCCEEDED(hr) && (flags & AXFUNC_WRITE)) {
        const auto file = source.As<IFileSinkFilter>();
        hr = file ? file->SetFileName(ToWide(path).c_str(), nullptr) : E_NOINTERFACE;
    }
    if (SUCCEEDED(hr)) hr = info.graph->AddFilter(info.source, name);
    if (SUCCEEDED(hr)) hr = TakeControls(info);
    if (SUCCEEDED(hr)) {
        info.isReading = (flags & AXFUNC_READ) != 0;
        info.pinCount = static_cast<LONG>(PinsOf(info.source, info.isReading ? PINDIR_OUTPUT : PINDIR_INPUT).size());
        if (info.pinCount == 0) hr = E_FAIL;
    }
    if (FAILED(hr)) {
        AxFuncClose(&info);
        return hr;
    }
    info.seeking->GetTimeFormat(&info.timeFormat);
    info.hasVideoWindow = !info.isRaw && ComPtr(info.graph).As<IVideoWindow>();
    info.lastFilter = ComPtr(info.source).Detach();
    return S_OK;
}

void RemoveGrabber(AXFUNC_INFO& info) {
    if (info.grabber && info.graph) info.graph->RemoveFilter(info.grabber);
    Drop(info.grabberInterface);
    Drop(info.grabber);
    Drop(info.currentPin);
}

/// Puts the grabber behind a pin and starts to stream from the beginning.
HRESULT StartStream(AXFUNC_INFO& info, const ComPtr<IPin>& pin) {
    const std::vector<MediaType> types = TypesOf(*pin.Get());
    if (types.empty()) return E_FAIL;
    HRESULT hr = TakeControls(info);
    if (SUCCEEDED(hr)) hr = info.control->Stop();
    if (FAILED(hr)) return hr;
    RemoveGrabber(info);
    info.graph->Disconnect(pin.Get());
    hr = RecordType(info, types.front());
    if (SUCCEEDED(hr)) {
        auto* grabber = new CAxGrabber;
        info.grabber = grabber;
        info.grabberInterface = ComPtr<IAxGrabber>(grabber).Detach();
        const bool hasType = info.streamType == Audio || info.streamType == Video;
        hr = grabber->SetWanted(hasType ? info.streamType : 0, hasType ? &types.front().Get() : nullptr);
    }
    if (SUCCEEDED(hr)) hr = info.graph->AddFilter(info.grabber, u"Grabber");
    if (SUCCEEDED(hr)) {
        const auto inputs = PinsOf(info.grabber, PINDIR_INPUT);
        hr = inputs.empty() ? E_FAIL : info.graph->Connect(pin.Get(), inputs.front().Get());
    }
    if (SUCCEEDED(hr)) {
        info.currentPin = ComPtr(pin).Detach();
        info.seeking->SetTimeFormat(info.streamType == Video ? &TIME_FORMAT_FRAME : &TIME_FORMAT_SAMPLE);
        info.seeking->GetTimeFormat(&info.timeFormat);
        info.lastPosition = 0;
        info.position->put_CurrentPosition(0);
        hr = info.control->Run();
    }
    if (FAILED(hr)) {
        RemoveGrabber(info);
        FreeFormats(info);
    }
    return hr;
}

/// Samples or frames a second.
double RateOf(const AXFUNC_INFO& info) {
    return info.streamType == Audio && info.audioFormat ? info.audioFormat->nSamplesPerSec : info.frameRate;
}

const GUID& CountFormat(const AXFUNC_INFO& info) {
    return info.streamType == Video ? TIME_FORMAT_FRAME : TIME_FORMAT_SAMPLE;
}

/// From the seeking interface's time format to samples or frames.
LONGLONG CountOf(const AXFUNC_INFO& info, LONGLONG position) {
    LONGLONG count = 0;
    if (info.timeFormat == CountFormat(info)) return position;
    if (SUCCEEDED(info.seeking->ConvertTimeFormat(&count, &CountFormat(info), position, &info.timeFormat)))
        return count;
    return static_cast<LONGLONG>(static_cast<double>(position) / UnitsPerSecond * RateOf(info) + 0.5);
}

LONGLONG PositionOf(const AXFUNC_INFO& info, REFGUID format, LONGLONG count) {
    LONGLONG position = 0;
    if (SUCCEEDED(info.seeking->ConvertTimeFormat(&position, &format, count, &CountFormat(info)))) return position;
    const double rate = RateOf(info);
    return rate > 0 ? TimeOfCount(count, rate) : 0;
}

/// A display name ends with the class of its filter.
HRESULT ClassOfDisplayName(LPCWSTR name, CLSID* clsid) {
    const std::u16string_view text(name);
    const std::size_t start = text.rfind(u'{');
    if (start == std::u16string_view::npos) return CO_E_CLASSSTRING;
    return CLSIDFromString(std::u16string(text.substr(start, 38)).c_str(), clsid);
}

}  // namespace

HRESULT AxFuncOpen(LPCSTR path, AXFUNC_INFO* info, DWORD flags) {
    const CLSID sourceClass = info->sourceClass;
    *info = {};
    info->sourceClass = sourceClass;
    return BeginGraph(*info, sourceClass, path, flags, nullptr);
}

HRESULT AxFuncOpenRaw(LPCSTR path, AXFUNC_INFO* info, DWORD flags) {
    if (!(flags & AXFUNC_READ)) return E_FAIL;
    *info = {};
    info->isRaw = TRUE;
    return BeginGraph(*info, CLSID_AsyncReader, path, AXFUNC_READ, u"Async Reader");
}

HRESULT AxFuncCreateRaw(LPCSTR path, AXFUNC_INFO* info, DWORD) {
    *info = {};
    info->isRaw = TRUE;
    return BeginGraph(*info, CLSID_FileWriter, path, AXFUNC_WRITE, u"File Writer");
}

HRESULT AxFuncAddFilter(AXFUNC_INFO* info, REFCLSID filterClass, DWORD) {
    if (!info->graph) return E_FAIL;
    if (info->control) info->control->Stop();
    ComPtr<IBaseFilter> filter;
    HRESULT hr =
        CoCreateInstance(filterClass, nullptr, CLSCTX_INPROC_SERVER, InterfaceId<IBaseFilter>, filter.OutVoid());
    if (SUCCEEDED(hr)) hr = info->graph->AddFilter(filter.Get(), nullptr);
    if (FAILED(hr)) return hr;
    const ComPtr<IPin> output = FirstFree(PinsOf(info->isReading ? info->lastFilter : filter.Get(), PINDIR_OUTPUT));
    const ComPtr<IPin> input = FirstFree(PinsOf(info->isReading ? filter.Get() : info->source, PINDIR_INPUT));
    hr = output && input ? info->graph->Connect(output.Get(), input.Get()) : E_FAIL;
    if (FAILED(hr)) {
        info->graph->RemoveFilter(filter.Get());
        return hr;
    }
    Drop(info->lastFilter);
    info->lastFilter = filter.Detach();
    return S_OK;
}

HRESULT AxFuncDelLastFilter(AXFUNC_INFO* info) {
    if (!info->graph || !info->lastFilter) return E_FAIL;
    const HRESULT hr = info->graph->RemoveFilter(info->lastFilter);
    Drop(info->lastFilter);
    info->lastFilter = ComPtr(info->source).Detach();
    return hr;
}

HRESULT AxFuncLastFilterOutputs(AXFUNC_INFO* info, std::vector<DWORD>* kinds) {
    if (!info->lastFilter) return E_FAIL;
    for (const ComPtr<IPin>& pin : PinsOf(info->lastFilter, PINDIR_OUTPUT)) kinds->push_back(KindOf(*pin.Get()));
    return S_OK;
}

HRESULT AxFuncGetStreamType(AXFUNC_INFO* info, LONG pin, DWORD* kind) {
    const auto pins = PinsOf(info->source, PINDIR_OUTPUT);
    if (pin < 0 || pin >= static_cast<LONG>(pins.size())) return E_INVALIDARG;
    *kind = KindOf(*pins[static_cast<std::size_t>(pin)].Get());
    return S_OK;
}

HRESULT AxFuncCreateStream(AXFUNC_INFO* info, LPCWSTR displayName) {
    if (displayName && *displayName) {
        CLSID filterClass;
        HRESULT hr = ClassOfDisplayName(displayName, &filterClass);
        if (SUCCEEDED(hr)) hr = AxFuncAddFilter(info, filterClass, 0);
        if (SUCCEEDED(hr)) hr = TakeControls(*info);
        if (SUCCEEDED(hr)) hr = info->position->put_CurrentPosition(0);
        return SUCCEEDED(hr) ? info->control->Run() : hr;
    }
    const ComPtr<IPin> pin = FirstFree(PinsOf(info->lastFilter, PINDIR_OUTPUT));
    return pin ? StartStream(*info, pin) : E_FAIL;
}

HRESULT AxFuncStartRaw(AXFUNC_INFO* info) {
    if (!info->graph) return E_FAIL;
    if (!info->isReading) {
        HRESULT hr = TakeControls(*info);
        if (SUCCEEDED(hr)) hr = info->control->Run();
        return hr;
    }
    LONG number = info->streamType == None ? 0 : info->streamNumber;
    for (const ComPtr<IPin>& pin : PinsOf(info->lastFilter, PINDIR_OUTPUT))
        if ((info->streamType == None || KindOf(*pin.Get()) == info->streamType) && number-- == 0)
            return StartStream(*info, pin);
    return E_FAIL;
}

HRESULT AxFuncStopRaw(AXFUNC_INFO* info) {
    const HRESULT hr = info->control ? info->control->Stop() : S_OK;
    DropControls(*info);
    return hr;
}

HRESULT AxFuncOpenStream(AXFUNC_INFO* info, LONG pin) {
    const auto pins = PinsOf(info->source, PINDIR_OUTPUT);
    if (pin < 0 || pin >= static_cast<LONG>(pins.size())) return E_INVALIDARG;
    return StartStream(*info, pins[static_cast<std::size_t>(pin)]);
}

HRESULT AxFuncCloseStream(AXFUNC_INFO* info) {
    const HRESULT hr = AxFuncStopRaw(info);
    RemoveGrabber(*info);
    return hr;
}

HRESULT AxFuncClose(AXFUNC_INFO* info) {
    if (info->control) info->control->Stop();
    if (info->hasVideoWindow) {
        if (const auto window = ComPtr(info->graph).As<IVideoWindow>()) {
            window->put_Visible(FALSE);
            window->put_Owner(nullptr);
        }
    }
    RemoveGrabber(*info);
    DropControls(*info);
    Drop(info->lastFilter);
    Drop(info->source);
    // The graph takes its filters apart. Those of others may fail at that, and nobody needs them any more.
    return guarded(
        "Playback graph",
        [info] {
            Drop(info->graph);
            return S_OK;
        },
        S_OK);
}

void AxFuncFreeStruct(AXFUNC_INFO* info) { FreeFormats(*info); }

HRESULT AxFuncSeekStream(AXFUNC_INFO* info, LONGLONG position, LONGLONG* actual, DWORD flags) {
    if (!info->seeking || !info->control) return S_OK;
    LONGLONG current = PositionOf(*info, info->timeFormat, position);
    HRESULT hr = info->control->Stop();
    if (FAILED(hr)) return hr;
    const DWORD keyFrame = flags & AXFUNC_SEEKTOKEYFRAME ? AM_SEEKING_SeekToKeyFrame : 0;
    hr = info->seeking->SetPositions(&current, AM_SEEKING_AbsolutePositioning | keyFrame, nullptr,
                                     AM_SEEKING_NoPositioning);
    if (FAILED(hr)) return hr;
    info->lastPosition = PositionOf(*info, TIME_FORMAT_MEDIA_TIME, position);
    if (actual) *actual = CountOf(*info, current);
    return info->control->Run();
}

HRESULT AxFuncReadAudioSamples(AXFUNC_INFO* info, void* buffer, DWORD count, DWORD* read) {
    *read = 0;
    if (info->streamType != Audio || !info->audioFormat || !info->grabberInterface) return E_INVALIDARG;
    const DWORD alignment = info->audioFormat->nBlockAlign;
    if (count > 0xFFFFFFFF / alignment) return E_INVALIDARG;
    DWORD bytes = 0;
    const HRESULT hr = info->grabberInterface->ReadBytes(buffer, count * alignment, &bytes);
    *read = bytes / alignment;
    return hr;
}

HRESULT AxFuncGetFrameBits(AXFUNC_INFO* info, void** bits, DWORD* size) {
    return AxFuncGetFrameBitsTime(info, bits, size, nullptr, nullptr);
}

HRESULT AxFuncGetFrameBitsTime(AXFUNC_INFO* info, void** bits, DWORD* size, REFERENCE_TIME* start,
                               REFERENCE_TIME* stop) {
    *bits = nullptr;
    if (info->streamType != Video || !info->grabberInterface) return E_INVALIDARG;
    REFERENCE_TIME begin = 0, end = 0;
    const HRESULT hr = info->grabberInterface->ReadFrame(bits, size, &begin, &end);
    if (hr != S_OK) return hr;
    if (end <= begin) {
        begin = info->lastPosition;
        end = begin + static_cast<REFERENCE_TIME>(info->frameRate > 0 ? UnitsPerSecond / info->frameRate : 0);
    }
    info->lastPosition = end;
    if (start) *start = begin;
    if (stop) *stop = end;
    return S_OK;
}

HRESULT AxFuncGetPicture(AXFUNC_INFO* info, IMediaPicture** picture) {
    const bool hasPictures = info->streamType == Video && info->grabberInterface;
    return hasPictures ? info->grabberInterface->ReadPicture(picture) : E_INVALIDARG;
}

HRESULT AxFuncGetNumSamples(AXFUNC_INFO* info, LONGLONG* count) {
    *count = 0;
    if (!info->seeking) return S_OK;
    LONGLONG duration = 0;
    const HRESULT hr = info->seeking->GetDuration(&duration);
    if (SUCCEEDED(hr)) *count = CountOf(*info, duration);
    return hr;
}

HRESULT AxFuncGetStreamLength(AXFUNC_INFO* info, double* seconds) {
    *seconds = 0;
    return info->position ? info->position->get_Duration(seconds) : S_OK;
}

HRESULT AxFuncGetFormatInfo(AXFUNC_INFO* info, DWORD* flags) {
    if (info->filterFlags == 0) {
        ComPtr<IBaseFilter> filter;
        const HRESULT hr = CoCreateInstance(info->sourceClass, nullptr, CLSCTX_INPROC_SERVER, InterfaceId<IBaseFilter>,
                                            filter.OutVoid());
        if (FAILED(hr)) return E_FAIL;
        const auto inputs = PinsOf(filter.Get(), PINDIR_INPUT), outputs = PinsOf(filter.Get(), PINDIR_OUTPUT);
        info->inputPins = static_cast<LONG>(inputs.size());
        info->outputPins = static_cast<LONG>(outputs.size());
        info->pinCount = info->inputPins + info->outputPins;
        std::vector<DWORD> kinds;
        for (const auto* pins : {&inputs, &outputs})
            for (const ComPtr<IPin>& pin : *pins)
                for (const MediaType& type : TypesOf(*pin.Get()))
                    if (const DWORD kind = KindOf(type.Get());
                        std::find(kinds.begin(), kinds.end(), kind) == kinds.end())
                        kinds.push_back(kind);
        std::copy_n(kinds.begin(), std::min(kinds.size(), std::size(info->mediaKinds)), info->mediaKinds);
        info->isReading = inputs.empty() && filter.As<IFileSourceFilter>();
        FILTER_INFO description{};
        filter->QueryFilterInfo(&description);
        ComPtr<IFilterGraph>::Adopt(description.pGraph);
        lstrcpynW(info->filterName, description.achName, std::size(info->filterName));
        info->filterFlags = IsKnown | (info->isReading ? DWORD{IsSource} : 0);
    }
    if (flags) *flags = info->filterFlags;
    return S_OK;
}
