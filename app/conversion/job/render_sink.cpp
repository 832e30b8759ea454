#include "app/conversion/job/render_sink.h"

#include <algorithm>

#include "kernel/runtime/results.h"
#include "platform/base/text.h"

namespace {

/// 0 to 1; 0 where nothing is known of the whole.
double Share(LONGLONG part, LONGLONG whole) {
    if (whole <= 0) return 0;
    return std::clamp(static_cast<double>(part) / static_cast<double>(whole), 0.0, 1.0);
}

}  // namespace

HRESULT RenderSink::Answer() {
    if (!owner_->MustStop()) return S_OK;
    hasRefused_ = true;
    return QV_E_CANCELLED;
}

void RenderSink::EndPrescans() {
    prescans_ = std::exchange(pass_, 0);
    if (prescans_ > 0) SetStatusText(nullptr);
}

HRESULT RenderSink::BeginPass(LPCWSTR text, LONGLONG total) {
    ++pass_;
    SetStatusText(text);
    return Begin(total);
}

HRESULT RenderSink::SetStatusText(LPCWSTR text) {
    owner_->TellStatus(text ? FromWide(text) : std::string());
    return S_OK;
}

HRESULT RenderSink::Begin(LONGLONG total) {
    total_ = total;
    return Answer();
}

LONGLONG RenderSink::FollowAudio(LONGLONG position) const {
    if (!audio_) return position;
    const double share = Share(audio_->Position(), audio_->TotalFrames());
    if (regions_.empty()) return static_cast<LONGLONG>(static_cast<double>(total_) * share);
    for (const QVRENDER_REGION& region : regions_) {
        if (region.kind & QVREGION_FOLLOWSAUDIO && region.start <= position && position <= region.end)
            return region.start + static_cast<LONGLONG>(static_cast<double>(region.end - region.start) * share);
    }
    return position;
}

HRESULT RenderSink::Progress(LONGLONG position) {
    const int thousandths = static_cast<int>(Share(FollowAudio(position), total_) * 1000);
    const int earlier = (prescans_ + std::max(pass_ - 1, 0)) * 1000;
    owner_->TellProgress(std::min((earlier + thousandths) / (passCount_ * 10), 100));
    return Answer();
}

HRESULT RenderSink::SetRegionCount(LONG count) {
    if (count < 0) return E_INVALIDARG;
    regions_.assign(static_cast<std::size_t>(count), {});
    return S_OK;
}

HRESULT RenderSink::SetRegion(LONG index, const QVRENDER_REGION* region) {
    if (index < 0 || static_cast<std::size_t>(index) >= regions_.size()) return E_INVALIDARG;
    regions_[static_cast<std::size_t>(index)] = *region;
    return S_OK;
}
