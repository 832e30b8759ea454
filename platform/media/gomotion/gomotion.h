#pragma once

#include <functional>

#include "platform/media/picture.h"
#include "platform/media/wave_format.h"
#include "platform/screen/dib.h"

// The MPEG encoder: program streams of MPEG-1 and MPEG-2, or their pictures and sound alone. Every function returns 0
// for success, else an HRESULT. All calls for a context come from one thread, and the writers are called on it.

#pragma pack(push, 1)
/// Which streams there are. The words for pointers are always 0: those travel in GoMotionOutput.
struct GOMOTION_STREAM_BLOCK {
    DWORD pointers[8];
    DWORD bHasVideo;
    DWORD bHasAudio;
    DWORD reserved1[3];
    DWORD nFieldOrder;  ///< 0 progressive, 1 upper field first, 2 lower field first
    DWORD reserved2[7];
};

struct GOMOTION_VIDEO_BLOCK {
    LONG nGopSize;
    LONG nAnchorDistance;  ///< from one I or P picture to the next
    LONG nStreamType;      ///< 0 MPEG-2, 1 MPEG-1, 2 Video CD
    LONG nFrameRateCode;   ///< 1 to 5: 24000/1001, 24, 25, 30000/1001, 30
    LONG nVideoBitrate;
    LONG nMotionQuality;  ///< 1 to 20
    LONG nProfile;        ///< 1 High, 4 Main, 5 Simple
    LONG nLevel;          ///< 4 High, 6 High-1440, 8 Main, 10 Low
    LONG nAspectCode;
    LONG nVideoFormat;
    LONG reserved1;
    LONG nAudioMode;          ///< 0 mono, 1 stereo, 2 dual channel, 3 joint stereo
    LONG nAudioBitrateIndex;  ///< into the table of the mode; above 9 the rate itself in kbit/s
    LONG nAudioRate;
    LONG nClosedGop;
    LONG nBitrateType;  ///< 1 constant, 2 variable
    LONG nVbrMode;
    LONG nQuantScale;
    LONG nMaxBitrate;
    LONG nAvgBitrate;
    LONG nMaxAvgBitrate;
    LONG nMinAvgBitrate;
    LONG nFrameCount;
    LONG nSequenceHeaderPeriod;
    LONG reserved2;
};
#pragma pack(pop)
static_assert(sizeof(GOMOTION_STREAM_BLOCK) == 84);
static_assert(sizeof(GOMOTION_VIDEO_BLOCK) == 100);

/// Answers 0, or -1 when the data couldn't be written: then the thread's last error says why.
using GoMotionWriter = int (*)(const void* data, DWORD bytes, HANDLE file);

/// The formats of what is fed, and where the result goes. Bitmaps are bottom-up and keep their size.
struct GoMotionOutput {
    const BITMAPINFOHEADER* videoFormat = nullptr;
    const WAVEFORMATEX* audioFormat = nullptr;
    GoMotionWriter writeVideo = nullptr;  ///< the pictures alone
    GoMotionWriter writeAudio = nullptr;  ///< the sound alone
    GoMotionWriter writeSystem = nullptr;
    HANDLE videoFile = nullptr;
    HANDLE audioFile = nullptr;
    HANDLE systemFile = nullptr;
    /// How much wider the pixels of decoded pictures are shown than those of the film; 0 lets all of them fill it.
    double sourceAspect = 0;
    /// Hears up to which second the film is coded, again and again. False gives it up: the call fails.
    std::function<bool(double seconds)> goesOn;
};

struct GoMotionAudioFrame {
    const void* data;
    DWORD bytes;
};

/// Whether DVDs have pictures of that size, at the rate of one kind of television or the other.
bool IsDvdSize(LONG width, LONG height);

/// -1 for none.
int GoMotionCreateContext();
int OpenGoMotionEncoder(int context, const GoMotionOutput* output, const GOMOTION_STREAM_BLOCK* streams,
                        const GOMOTION_VIDEO_BLOCK* video);
/// A negative status asks for no sound with this picture; it is never given.
int CompressVideoFrame(int context, const void* bits, int reserved, int* status);
/// Takes a decoded picture of any size instead.
int CompressPicture(int context, IMediaPicture* picture, int* status);
int CompressAudioFrame(int context, const GoMotionAudioFrame* frame, int* status);
/// Everything that is still held back goes to the writers first. Also called after a failed open.
int CloseGoMotionEncoder(int context);
int GoMotionDeleteContext(int context);
