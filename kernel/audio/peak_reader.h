#pragma once

#include <vector>

#include "kernel/audio/sample_types.h"

// Where the sound comes from that peaks are made of. Positions and lengths count frames.

struct CQvAudioPeakStreamReader {
    virtual void Destroy() = 0;
    virtual HRESULT Open() = 0;
    /// `remaining` tells how many frames the caller still wants; it is a hint only.
    virtual HRESULT Read(LONGLONG position, LONG remaining, void* buffer, LONG frames, LONG* framesRead) = 0;
    /// Reads in another format. E_NOTIMPL leaves the conversion to the caller.
    virtual HRESULT ReadAs(LONGLONG position, LONG remaining, void* buffer, LONG frames, LONG* framesRead,
                           const WAVEFORMATEX* format) = 0;
    virtual HRESULT Close() = 0;
    virtual const WAVEFORMATEX* GetFormat() = 0;
    virtual LONG GetStreamIndex() = 0;  ///< -1 for a source with one stream
    virtual LONGLONG GetLength() = 0;
    virtual HRESULT GetName(LPSTR text, LONG size) = 0;

protected:
    ~CQvAudioPeakStreamReader() = default;
};

extern "C" {
/// For an uncompressed WAVE or AIFF file. A file without a known format gives a reader and an error.
HRESULT QvAudio_CreateWaveFileStreamReader(CQvAudioPeakStreamReader** out, LPCSTR path);
HRESULT QvAudio_DestroyWaveFileStreamReader(CQvAudioPeakStreamReader* reader);
}

/// For frames that the caller keeps as long as the reader lives.
CQvAudioPeakStreamReader* CreateMemoryReader(const WAVEFORMATEX* format, const void* frames, LONGLONG count);

/// The layout to read a source in when its peaks are made: its own, in little-endian order, or the peaks' where no
/// kernel takes that.
QVSAMPLETYPE TypeToRead(QVSAMPLETYPE peakType, QVSAMPLETYPE sourceType);

/// Reads a source piece by piece, in a layout that the reader's user can handle.
class PeakFrames {
public:
    PeakFrames(CQvAudioPeakStreamReader& reader, QVSAMPLETYPE type);

    /// False when the source can't be had in that layout.
    bool IsConvertible() const { return isConvertible_; }
    /// The frames of the next piece that are there, at most `wanted`, and the reader's answer.
    HRESULT Read(LONGLONG position, LONGLONG wanted);
    /// Fills what a reader left out of the piece with silence.
    void Complete();
    /// Brings the piece into the layout asked for.
    const void* Convert();
    LONG Count() const { return count_; }

private:
    CQvAudioPeakStreamReader& reader_;
    const WAVEFORMATEX format_;
    const QVSAMPLETYPE type_;
    QVSAMPLETYPE between_;  ///< on the way to a layout without a direct conversion
    bool isConvertible_;
    LONG pieceFrames_;
    LONG asked_ = 0;
    LONG count_ = 0;
    std::vector<BYTE> buffer_;
};
