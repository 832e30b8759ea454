#pragma once

#include <memory>

#include "app/conversion/job/effect_pass.h"
#include "app/conversion/job/pass_file.h"
#include "kernel/fileio/contract/read_instances.h"
#include "kernel/fileio/contract/render_instances.h"

/// The sound of a job's source, as it is read for the writer: through the effects of the script, if it has any. Counts
/// and positions are frames of its output format.
class AudioRenderSource final : public ComObject<IUnknown> {
public:
    HRESULT Init(IUnknown* stream);
    /// The part that the job takes, for its progress. A length of 0 means to the end.
    void SetRange(LONGLONG start, LONGLONG length);

    static constexpr LONGLONG UsualBuffer = 25'000'000;  ///< in 100-ns units
    /// Sets the output format. Between passes the sound lies in `folder`.
    HRESULT SetEffects(const std::vector<FxCopy>& effects, const std::string& folder,
                       LONGLONG bufferDuration = UsualBuffer);
    /// Before the prescans, when pictures go with the sound: effects that cut leave silence.
    void KeepLength();
    /// Every effect that must hear all of the sound first needs a pass more.
    int PassCount() const { return std::max(static_cast<int>(passes_.size()), 1); }
    HRESULT RunPrescans(IQvRenderSink& sink);
    /// After the prescans, and before the first read.
    HRESULT Rewind();
    /// Lets the effects go, and deletes what lies in the folder.
    void Close();

    /// Exactly the frames of the position. Effects work in order: forward costs what lies between, and back by more
    /// than a second all of it.
    HRESULT Read(LONGLONG position, void* buffer, DWORD frames, DWORD* framesRead);

    const WAVEFORMATEX& OutputFormat() const { return passes_.empty() ? format_ : passes_.back()->Output(); }
    /// In the source's own kind of samples, unless an effect has chosen another.
    WAVEFORMATEX FormatLikeSource() const;
    /// With effects an estimate until the end is reached.
    LONGLONG SourceFrames() const;
    LONGLONG TotalFrames() const;
    LONGLONG Position() const { return position_; }  ///< how many have been read
    IQvAudioStream* Stream() const { return stream_.Get(); }

private:
    HRESULT BuildPasses(const std::vector<FxCopy>& effects, LONGLONG bufferDuration);
    HRESULT RunPrescan(std::size_t index, IQvRenderSink& sink);
    HRESULT ReadInput(LONGLONG position, DWORD frames);
    HRESULT ReadSource(LONGLONG position, DWORD frames);
    HRESULT ReadProcessed(LONGLONG position, void* buffer, DWORD frames, DWORD* framesRead);
    HRESULT StartLastPass();
    HRESULT ProcessMore();
    void ForgetBefore(LONGLONG position);
    LONGLONG KeptEnd() const;

    ComPtr<IQvAudioStream> stream_;
    WAVEFORMATEX format_{};  ///< of the source's frames
    LONGLONG sourceFrames_ = 0;
    LONGLONG start_ = 0;
    LONGLONG length_ = 0;
    LONGLONG position_ = 0;

    std::vector<std::unique_ptr<EffectPass>> passes_;  ///< those that were run are gone, but the last
    std::string folder_;
    std::unique_ptr<PassFile> file_;  ///< the input of the next pass, when it isn't the source
    WAVEFORMATEX inputFormat_{};      ///< of the next pass
    LONGLONG inputFrames_ = 0;
    std::vector<BYTE> input_;
    DWORD inputRead_ = 0;  ///< frames in it
    std::vector<BYTE> sourceBytes_;
    std::vector<double> numbers_, mixed_;

    // What the last pass has given: a second or more before the place where it is read.
    std::vector<BYTE> kept_;
    LONGLONG keptStart_ = 0;
    LONGLONG inputPosition_ = 0;
    bool hasEnded_ = false;
    HRESULT failure_ = S_OK;  ///< nothing can be read after it
};
