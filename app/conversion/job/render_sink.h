#pragma once

#include <string>
#include <vector>

#include "app/conversion/job/audio_render_source.h"
#include "kernel/fileio/contract/render_instances.h"

/// Who runs a job: hears of its progress and may want it to stop.
struct RenderSinkOwner {
    virtual bool MustStop() = 0;
    virtual void TellProgress(int percentage) = 0;
    virtual void TellStatus(const std::string& text) = 0;  ///< empty for the usual text

protected:
    ~RenderSinkOwner() = default;
};

/// What a writer reports to. Its positions become one percentage for the whole job; with sound they follow how far
/// that has been read, since writers run ahead of the real work and fall behind it.
class RenderSink final : public ComObject<IQvRenderSink, IQvRenderSinkRegions> {
public:
    explicit RenderSink(RenderSinkOwner* owner) : owner_(owner) {}

    void SetPassCount(int count) { passCount_ = count; }
    /// The passes so far were the effects'; the writer's begin.
    void EndPrescans();
    void SetAudioSource(ComPtr<AudioRenderSource> source) { audio_ = std::move(source); }
    /// Whether the writer was told to stop.
    bool HasRefused() const { return hasRefused_; }

    HRESULT BeginPass(LPCWSTR text, LONGLONG total) override;
    HRESULT SetStatusText(LPCWSTR text) override;
    HRESULT Begin(LONGLONG total) override;
    HRESULT Progress(LONGLONG position) override;
    HRESULT IsCancelled() override { return hasRefused_ ? S_FALSE : S_OK; }
    HRESULT ReservedSink(DWORD_PTR) override { return S_OK; }

    HRESULT SetRegionCount(LONG count) override;
    HRESULT SetRegion(LONG index, const QVRENDER_REGION* region) override;

private:
    HRESULT Answer();
    LONGLONG FollowAudio(LONGLONG position) const;

    RenderSinkOwner* owner_;
    ComPtr<AudioRenderSource> audio_;
    std::vector<QVRENDER_REGION> regions_;
    int passCount_ = 1;
    int pass_ = 0;
    int prescans_ = 0;
    LONGLONG total_ = 0;
    bool hasRefused_ = false;
};
