#pragma once

#include "platform/base/sync.h"
#include "platform/filters/filter.h"

/// The end of a graph: takes the samples of one stream. What a derived class does with them stands in DoRender. Samples
/// come one at a time, and only after AllowSample.
class Renderer : public Filter<> {
public:
    explicit Renderer(std::u16string pinName = u"In");

    HRESULT Stop() override;
    HRESULT Pause() override { return Run(0); }
    HRESULT Run(REFERENCE_TIME start) override;

protected:
    virtual HRESULT CheckMediaType(const AM_MEDIA_TYPE& type) = 0;
    /// On the thread of the stream. Keeps a reference if the sample is needed longer.
    virtual HRESULT DoRender(IMediaSample& sample) = 0;
    virtual void OnStartStreaming() {}
    virtual void OnStopStreaming() {}
    /// Everything that came so far belongs to another place of the film.
    virtual void OnFlush() {}
    virtual void OnEndOfStream() {}

    /// Sets the render event: the next sample may come.
    void AllowSample() { SetEvent(render_.get()); }
    /// Takes that back.
    void DenySample() { ResetEvent(render_.get()); }
    /// What the stream's source is doing, as IStreamWork says it; S_OK when it can't say.
    HRESULT SourceState();

    std::vector<IPin*> Pins() override { return {&input_}; }

private:
    class InputPin final : public Pin, public IMemInputPin, public ISampleDemand {
    public:
        InputPin(Renderer& renderer, std::u16string name)
            : Pin(renderer, PINDIR_INPUT, std::move(name)), renderer_(renderer) {}

        HRESULT QueryInterface(REFIID iid, void** object) override { return Pin::QueryInterface(iid, object); }
        ULONG AddRef() override { return Pin::AddRef(); }
        ULONG Release() override { return Pin::Release(); }
        // Samples come from the memory of whoever decodes them.
        HRESULT GetAllocator(IMemAllocator**) override { return E_NOTIMPL; }
        HRESULT NotifyAllocator(IMemAllocator*, BOOL) override { return E_NOTIMPL; }
        HRESULT GetAllocatorRequirements(ALLOCATOR_PROPERTIES*) override { return E_NOTIMPL; }
        HRESULT Receive(IMediaSample* sample) override;
        HRESULT ReceiveMultiple(IMediaSample** samples, LONG count, LONG* processed) override;
        HRESULT ReceiveCanBlock() override { return S_OK; }
        HRESULT AwaitDemand() override;
        bool HasDemand() override;
        HRESULT EndOfStream() override;
        HRESULT BeginFlush() override;
        HRESULT EndFlush() override;
        IPin* Source() const { return Peer(); }

    private:
        void* FindInterface(REFIID iid) override {
            if (iid == InterfaceId<IMemInputPin>) return static_cast<IMemInputPin*>(this);
            if (iid == InterfaceId<ISampleDemand>) return static_cast<ISampleDemand*>(this);
            return Pin::FindInterface(iid);
        }
        HRESULT CheckType(const AM_MEDIA_TYPE& type) override { return renderer_.CheckMediaType(type); }

        Renderer& renderer_;
    };

    InputPin input_;
    UniqueHandle render_;   ///< a sample is wanted
    UniqueHandle release_;  ///< nobody may wait here: the graph stands, or throws away what it has
    bool isStreaming_ = false;
};
