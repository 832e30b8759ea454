#pragma once

#include <memory>
#include <vector>

#include "app/conversion/job/audio_render_source.h"
#include "kernel/audio/resample.h"

/// The sound of a job as its writer wants it: the range of the job in the writer's rate, channels and sample format.
/// Positions and counts are frames of that format.
class AudioSourceStream final : public ComObject<IQvAudioStream, IQvAudioStreamInfo> {
public:
    /// A length of 0 means to the end of the source.
    HRESULT Init(ComPtr<AudioRenderSource> source, const WAVEFORMATEX& format, LONGLONG start, LONGLONG length);

    HRESULT GetClass(IQvReadFileClass**) override { return E_NOTIMPL; }
    IQvReadFile* GetReadFile() override { return nullptr; }
    HRESULT GetFlags(DWORD*) override { return E_NOTIMPL; }
    HRESULT GetStreamId(DWORD* kind, LONG* numberInKind, LONG* number) override;
    HRESULT GetDuration(LONGLONG*) override { return E_NOTIMPL; }
    HRESULT GetStart(LONGLONG*) override { return E_NOTIMPL; }
    HRESULT SetOwnerThread(DWORD) override { return E_NOTIMPL; }
    HRESULT Close() override { return S_OK; }

    HRESULT GetSampleCount(LONGLONG* frames) override;
    HRESULT GetFormat(WAVEFORMATEX* format, DWORD formatSize, DWORD* formatNeeded, QVAUDIO_FORMAT_EXTRA* extra,
                      DWORD extraSize, DWORD* extraNeeded) override;
    HRESULT SetOutputFormat(const WAVEFORMATEX*, const QVAUDIO_FORMAT_EXTRA*) override { return E_NOTIMPL; }
    HRESULT GetFormatPointers(const WAVEFORMATEX** format, const QVAUDIO_FORMAT_EXTRA** extra) override;
    HRESULT ReadSamples(LONGLONG position, void* buffer, DWORD frames, DWORD* framesRead) override;
    HRESULT ReservedAudio1(DWORD_PTR, DWORD_PTR, DWORD_PTR) override { return E_NOTIMPL; }
    HRESULT ReservedAudio2(DWORD_PTR) override { return E_NOTIMPL; }

    HRESULT GetInfo(const void** record, DWORD* size) override;

private:
    void* FindInterface(REFIID iid) override;

    struct CloseResampler {
        void operator()(tQVRESAMPLEINSTANCE* stream) const { QvAudio_ResampleClose(stream); }
    };
    /// Frames on their way, as real numbers in the source's channels.
    using Frames = std::vector<double>;

    void SetStart(LONGLONG start);
    HRESULT ReadFrom(LONGLONG position, void* buffer, DWORD frames, DWORD* framesRead);
    LONGLONG FramesInRange() const;
    HRESULT ReadSource(LONGLONG position, DWORD frames, DWORD* framesRead);
    HRESULT ReadSourceNumbers(LONGLONG position, DWORD frames, Frames& out);
    HRESULT ReadInterpolated(LONGLONG position, DWORD frames);
    HRESULT SeekInterpolated(LONGLONG position);
    HRESULT InterpolateNextBlock();

    ComPtr<AudioRenderSource> source_;
    WAVEFORMATEX format_{};  ///< the writer's
    LONGLONG upper_ = 1;     ///< the source's rate to the writer's, in lowest terms
    LONGLONG lower_ = 1;
    LONGLONG start_ = 0;
    LONGLONG length_ = 0;
    bool isPartOfRecording_ = false;  ///< before effects have cut anything

    std::vector<BYTE> sourceBytes_;
    Frames frames_;
    Frames mixed_;

    std::unique_ptr<tQVRESAMPLEINSTANCE, CloseResampler> resampler_;
    Frames waiting_;                 ///< interpolated frames that nobody has asked for yet
    LONGLONG waitingPosition_ = -1;  ///< of the first of them; -1 before the first read
    LONGLONG sourcePosition_ = 0;
    bool hasEnded_ = false;
};
