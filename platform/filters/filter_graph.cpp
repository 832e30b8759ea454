/*
 * Keeps a list of filters, connects their pins, runs and stops them, and seeks in their streams.
 * Filters are listed in the order they were added, and Run and Stop go through them backwards.
 * Streams gathers the pins that can seek anew for each request; times in seconds go through each
 * stream's own format, while the IMediaSeeking calls ask just the first stream. The graph holds
 * its filters, so they have to be told when it goes.
 */
#include <algorithm>

#include "platform/base/time_units.h"
#include "platform/com/list_enumerator.h"
#include "platform/filters/filter.h"

namespace {

// Collects the pins before anything is done with them, so callers can disconnect while they walk
// the list. A filter that can't list its pins counts as having none.
std::vector<ComPtr<IPin>> PinsOf(IBaseFilter& filter) {
    std::vector<ComPtr<IPin>> pins;
    ComPtr<IEnumPins> list;
    if (FAILED(filter.EnumPins(list.Out()))) return pins;
    for (ComPtr<IPin> pin; list->Next(1, pin.Out(), nullptr) == S_OK;) pins.push_back(pin);
    return pins;
}

// Each pin clears only its own side, so both are called. The peer is fetched first because the pin
// forgets it on disconnecting.
void DisconnectBoth(IPin& pin) {
    ComPtr<IPin> peer;
    pin.ConnectedTo(peer.Out());
    // Outputs first: their threads still use the other side.
    PIN_DIRECTION direction = PINDIR_INPUT;
    pin.QueryDirection(&direction);
    if (peer && direction == PINDIR_INPUT) peer->Disconnect();
    pin.Disconnect();
    if (peer && direction == PINDIR_OUTPUT) peer->Disconnect();
}

/// Runs its filters and speaks for their streams.
class FilterGraph final : public ComObject<IGraphBuilder, IMediaControl, IMediaPosition, IMediaSeeking, IVideoWindow> {
public:
    HRESULT AddFilter(IBaseFilter* filter, LPCWSTR name) override;
    HRESULT RemoveFilter(IBaseFilter* filter) override;
    HRESULT EnumFilters(IEnumFilters** filters) override;
    HRESULT FindFilterByName(LPCWSTR name, IBaseFilter** filter) override;
    HRESULT ConnectDirect(IPin* output, IPin* input, const AM_MEDIA_TYPE* type) override {
        // The output pin does the connecting, so the order of the two matters.
        return output && input ? output->Connect(input, type) : E_POINTER;
    }
    HRESULT Reconnect(IPin* pin) override;
    HRESULT SetDefaultSyncSource() override { return S_OK; }  // without a clock
    HRESULT Disconnect(IPin* pin) override { return pin ? pin->Disconnect() : E_POINTER; }
    // Connects the two pins directly and puts no filter in between; without a type, the output may
    // offer all it has.
    HRESULT Connect(IPin* output, IPin* input) override { return ConnectDirect(output, input, nullptr); }

    HRESULT Run() override;
    HRESULT Stop() override;

    HRESULT get_Duration(REFTIME* seconds) override;
    HRESULT get_CurrentPosition(REFTIME* seconds) override;
    HRESULT put_CurrentPosition(REFTIME seconds) override;

    HRESULT IsFormatSupported(const GUID* format) override;
    HRESULT GetTimeFormat(GUID* format) override;
    HRESULT SetTimeFormat(const GUID* format) override;
    HRESULT GetDuration(LONGLONG* duration) override;
    HRESULT ConvertTimeFormat(LONGLONG* target, const GUID* targetFormat, LONGLONG source,
                              const GUID* sourceFormat) override;
    HRESULT SetPositions(LONGLONG* current, DWORD currentFlags, LONGLONG* stop, DWORD stopFlags) override;

    // Nothing here shows pictures in a window.
    HRESULT put_Visible(LONG) override { return VFW_E_NOT_CONNECTED; }
    HRESULT put_Owner(HWND) override { return VFW_E_NOT_CONNECTED; }

private:
    ~FilterGraph() override;
    void* FindInterface(REFIID iid) override {
        // IGraphBuilder derives from IFilterGraph, which isn't among the interfaces listed for
        // ComObject and so needs its own answer.
        return iid == InterfaceId<IFilterGraph> ? static_cast<IGraphBuilder*>(this) : ComObject::FindInterface(iid);
    }
    std::vector<ComPtr<IMediaSeeking>> Streams() const;

    // In the order of adding, on which Run and Stop rely.
    std::vector<ComPtr<IBaseFilter>> filters_;
    REFTIME position_ = 0;  ///< of the last seek
};

FilterGraph::~FilterGraph() {
    // All filters stop before the first one is taken out, so none is still running while its
    // neighbours are disconnected. RemoveFilter also makes each filter forget the graph, to which
    // it has only a plain pointer; one that somebody else holds may outlive it.
    Stop();
    while (!filters_.empty()) RemoveFilter(filters_.back().Get());
}

HRESULT FilterGraph::AddFilter(IBaseFilter* filter, LPCWSTR name) {
    if (!filter) return E_POINTER;
    const HRESULT hr = filter->JoinFilterGraph(this, name);
    // Only a filter that agreed to join is listed, and so held.
    if (SUCCEEDED(hr)) filters_.emplace_back(filter);
    return hr;
}

HRESULT FilterGraph::RemoveFilter(IBaseFilter* filter) {
    const auto found =
        std::find_if(filters_.begin(), filters_.end(), [&](const auto& known) { return known.Get() == filter; });
    if (found == filters_.end()) return E_INVALIDARG;
    // Keeps the filter alive past the erase below, which may drop the graph's last reference to
    // it.
    const ComPtr<IBaseFilter> removed = *found;
    removed->Stop();
    for (const ComPtr<IPin>& pin : PinsOf(*removed.Get())) DisconnectBoth(*pin.Get());
    // Searched for again, since stopping and disconnecting run the filters' own code, and a change
    // of the list there would make `found` invalid.
    filters_.erase(
        std::find_if(filters_.begin(), filters_.end(), [&](const auto& known) { return known.Get() == filter; }));
    return removed->JoinFilterGraph(nullptr, nullptr);
}

HRESULT FilterGraph::EnumFilters(IEnumFilters** filters) {
    // The enumerator gets a copy of the list, so adding or removing filters doesn't disturb it.
    if (!filters) return E_POINTER;
    *filters = new ListEnumerator<IEnumFilters, IBaseFilter*, ComPtr<IBaseFilter>>(filters_);
    return S_OK;
}

HRESULT FilterGraph::FindFilterByName(LPCWSTR name, IBaseFilter** filter) {
    if (!name || !filter) return E_POINTER;
    *filter = nullptr;
    for (const ComPtr<IBaseFilter>& known : filters_) {
        FILTER_INFO information;
        if (FAILED(known->QueryFilterInfo(&information))) continue;
        // QueryFilterInfo hands out a reference to the graph with the name; without this, each
        // search would leave some behind.
        if (information.pGraph) information.pGraph->Release();
        if (std::u16string_view(information.achName) != name) continue;
        *filter = ComPtr(known).Detach();
        return S_OK;
    }
    return VFW_E_NOT_FOUND;
}

HRESULT FilterGraph::Reconnect(IPin* pin) {
    if (!pin) return E_POINTER;
    ComPtr<IPin> peer;
    // The peer has to be known before the pins part. Afterwards the types are negotiated from the
    // start, and if that fails, both pins stay disconnected.
    const HRESULT hr = pin->ConnectedTo(peer.Out());
    if (FAILED(hr)) return hr;
    PIN_DIRECTION direction = PINDIR_INPUT;
    pin->QueryDirection(&direction);
    DisconnectBoth(*pin);
    // Whichever of the two is the output has to make the connection.
    return direction == PINDIR_OUTPUT ? pin->Connect(peer.Get(), nullptr) : peer->Connect(pin, nullptr);
}

/// The ends of the graph come first, so that nobody meets one that stands.
HRESULT FilterGraph::Run() {
    // Backwards through the order of adding, so this needs sources to be added before what follows
    // them: reader, decoder, renderer start as renderer, decoder, reader.
    for (auto filter = filters_.rbegin(); filter != filters_.rend(); ++filter) {
        const HRESULT hr = (*filter)->Run(0);
        if (FAILED(hr)) return hr;
    }
    return S_OK;
}

HRESULT FilterGraph::Stop() {
    // Results are ignored, so that one filter's failure doesn't keep the others from stopping.
    for (auto filter = filters_.rbegin(); filter != filters_.rend(); ++filter) (*filter)->Stop();
    return S_OK;
}

/// Those that somebody takes; before that, all there are.
std::vector<ComPtr<IMediaSeeking>> FilterGraph::Streams() const {
    // If a source has a sound and a picture pin and only sound is connected, just the sound stream
    // counts. With neither connected, both do, so a duration can be asked for before the graph is
    // built.
    std::vector<ComPtr<IMediaSeeking>> all, connected;
    for (const ComPtr<IBaseFilter>& filter : filters_)
        for (const ComPtr<IPin>& pin : PinsOf(*filter.Get())) {
            const auto stream = pin.As<IMediaSeeking>();
            if (!stream) continue;
            all.push_back(stream);
            ComPtr<IPin> peer;
            if (pin->ConnectedTo(peer.Out()) == S_OK) connected.push_back(stream);
        }
    return connected.empty() ? all : connected;
}

HRESULT FilterGraph::get_Duration(REFTIME* seconds) {
    if (!seconds) return E_POINTER;
    *seconds = 0;
    for (const ComPtr<IMediaSeeking>& stream : Streams()) {
        GUID format;
        LONGLONG duration = 0, time = 0;
        HRESULT hr = stream->GetDuration(&duration);
        if (SUCCEEDED(hr)) hr = stream->GetTimeFormat(&format);
        if (SUCCEEDED(hr)) hr = stream->ConvertTimeFormat(&time, &TIME_FORMAT_MEDIA_TIME, duration, &format);
        // The longest stream decides: lengths of 100,000,000 and 125,000,000 units of 100 ns give
        // 12.5 seconds.
        if (FAILED(hr)) return hr;
        *seconds = std::max(*seconds, static_cast<double>(time) / UnitsPerSecond);
    }
    return S_OK;
}

HRESULT FilterGraph::get_CurrentPosition(REFTIME* seconds) {
    if (!seconds) return E_POINTER;
    *seconds = position_;
    return S_OK;
}

HRESULT FilterGraph::put_CurrentPosition(REFTIME seconds) {
    for (const ComPtr<IMediaSeeking>& stream : Streams()) {
        GUID format;
        LONGLONG position = 0;
        HRESULT hr = stream->GetTimeFormat(&format);
        // Adding 0.5 rounds to the nearest unit: a product of 2,899,999.9999 becomes 2,900,000,
        // where the cast alone would lose one. Each stream then gets the place in its own format.
        if (SUCCEEDED(hr))
            hr = stream->ConvertTimeFormat(&position, &format, static_cast<LONGLONG>(seconds * UnitsPerSecond + 0.5),
                                           &TIME_FORMAT_MEDIA_TIME);
        if (SUCCEEDED(hr))
            hr = stream->SetPositions(&position, AM_SEEKING_AbsolutePositioning, nullptr, AM_SEEKING_NoPositioning);
        if (FAILED(hr)) return hr;
    }
    // Only when every stream has followed. After a failure the old value stays, though streams
    // before the failing one have already moved.
    position_ = seconds;
    return S_OK;
}

// The first stream answers for all.

HRESULT FilterGraph::IsFormatSupported(const GUID* format) {
    const auto streams = Streams();
    return streams.empty() ? S_FALSE : streams.front()->IsFormatSupported(format);
}

HRESULT FilterGraph::GetTimeFormat(GUID* format) {
    if (!format) return E_POINTER;
    *format = TIME_FORMAT_MEDIA_TIME;
    const auto streams = Streams();
    return streams.empty() ? S_OK : streams.front()->GetTimeFormat(format);
}

HRESULT FilterGraph::SetTimeFormat(const GUID* format) {
    const auto streams = Streams();
    // Only the first stream changes its format. The calls in seconds still work, as they ask each
    // stream for its format.
    return streams.empty() ? VFW_E_NOT_CONNECTED : streams.front()->SetTimeFormat(format);
}

HRESULT FilterGraph::GetDuration(LONGLONG* duration) {
    const auto streams = Streams();
    return streams.empty() ? VFW_E_NOT_CONNECTED : streams.front()->GetDuration(duration);
}

HRESULT FilterGraph::ConvertTimeFormat(LONGLONG* target, const GUID* targetFormat, LONGLONG source,
                                       const GUID* sourceFormat) {
    const auto streams = Streams();
    return streams.empty() ? VFW_E_NOT_CONNECTED
                           : streams.front()->ConvertTimeFormat(target, targetFormat, source, sourceFormat);
}

HRESULT FilterGraph::SetPositions(LONGLONG* current, DWORD currentFlags, LONGLONG* stop, DWORD stopFlags) {
    const auto streams = Streams();
    if (streams.empty()) return VFW_E_NOT_CONNECTED;
    const HRESULT hr = streams.front()->SetPositions(current, currentFlags, stop, stopFlags);
    // Without `current` there is no new place to remember.
    if (FAILED(hr) || !current) return hr;
    LONGLONG time = 0;
    // No source format is given, which stands for the one the stream uses now. The result keeps
    // get_CurrentPosition in step: 30,000,000 units of 100 ns become 3.0 seconds. If it can't be
    // converted, the old position stays and the seek still counts as done.
    if (SUCCEEDED(streams.front()->ConvertTimeFormat(&time, &TIME_FORMAT_MEDIA_TIME, *current, nullptr)))
        position_ = static_cast<double>(time) / UnitsPerSecond;
    return hr;
}

// The variable exists for its initializer, which registers the class before anybody can ask for a
// graph by its id.
[[maybe_unused]] const bool isRegistered = RegisterFilterClass<FilterGraph>(CLSID_FilterGraph);

}  // namespace
