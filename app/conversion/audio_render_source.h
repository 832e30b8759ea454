#pragma once

#include "kernel/fileio/contract/read_instances.h"

/// The sound of a job's source, as it is read for the writer. Counts are frames of its output format.
class AudioRenderSource final : public ComObject<IUnknown> {
public:
    HRESULT Init(IUnknown* stream);
    /// The part that the job takes, for its progress. A length of 0 means to the end.
    void SetRange(LONGLONG start, LONGLONG length);
    void Rewind() { position_ = 0; }
    HRESULT Read(LONGLONG position, void* buffer, DWORD frames, DWORD* framesRead);

    const WAVEFORMATEX& OutputFormat() const { return format_; }
    LONGLONG SourceFrames() const { return sourceFrames_; }
    LONGLONG TotalFrames() const { return totalFrames_; }
    LONGLONG Position() const { return position_; }  ///< how many have been read
    IQvAudioStream* Stream() const { return stream_.Get(); }

private:
    ComPtr<IQvAudioStream> stream_;
    WAVEFORMATEX format_{};
    LONGLONG sourceFrames_ = 0;
    LONGLONG totalFrames_ = 0;
    LONGLONG position_ = 0;
};
