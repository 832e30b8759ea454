#pragma once

#include <vector>

#include "platform/filters/graph.h"

// Decoded samples out of a playback graph, one at a time on the caller's thread. Other programs use these functions,
// too; each works on one record.

struct IAxGrabber;
struct IMediaPicture;

struct AXFUNC_INFO {
    CLSID sourceClass;  ///< the filter that AxFuncOpen creates
    IBaseFilter* source;
    IGraphBuilder* graph;
    IMediaControl* control;
    IMediaPosition* position;
    IMediaSeeking* seeking;
    IPin* currentPin;  ///< that the grabber is connected to
    IBaseFilter* grabber;
    IAxGrabber* grabberInterface;
    LONG pinCount;
    BOOL isReading;
    BOOL isRaw;
    IBaseFilter* lastFilter;
    GUID timeFormat;
    BOOL hasVideoWindow;

    /// 0 none, 1 audio, 2 video, 4 MIDI, 8 other. Set with the number before AxFuncStartRaw, they choose the pin.
    DWORD streamType;
    LONG streamNumber;  ///< among the streams of its type
    WAVEFORMATEX* audioFormat;
    BITMAPINFOHEADER* videoFormat;  ///< with its colour table
    double frameRate;
    DWORD bitrate;
    DWORD profile;
    DWORD level;
    BOOL isMpeg2;
    LONGLONG lastPosition;  ///< in 100-ns units

    // What AxFuncGetFormatInfo finds out.
    LONG inputPins;
    LONG outputPins;
    DWORD mediaKinds[5];
    DWORD filterFlags;
    WCHAR filterName[128];
};

constexpr DWORD AXFUNC_READ = 0x80000000;
constexpr DWORD AXFUNC_WRITE = 0x40000000;

extern "C" {
HRESULT AxFuncOpen(LPCSTR path, AXFUNC_INFO* info, DWORD flags);
HRESULT AxFuncOpenRaw(LPCSTR path, AXFUNC_INFO* info, DWORD flags);
HRESULT AxFuncCreateRaw(LPCSTR path, AXFUNC_INFO* info, DWORD flags);
HRESULT AxFuncAddFilter(AXFUNC_INFO* info, REFCLSID filter, DWORD flags);
HRESULT AxFuncDelLastFilter(AXFUNC_INFO* info);
/// Appends the kind of each output pin: 1 audio, 2 video, 4 MIDI, 128 interleaved DV, 0 other.
HRESULT AxFuncLastFilterOutputs(AXFUNC_INFO* info, std::vector<DWORD>* kinds);
HRESULT AxFuncGetStreamType(AXFUNC_INFO* info, LONG pin, DWORD* kind);
HRESULT AxFuncCreateStream(AXFUNC_INFO* info, LPCWSTR displayName);
HRESULT AxFuncStartRaw(AXFUNC_INFO* info);
HRESULT AxFuncStopRaw(AXFUNC_INFO* info);
HRESULT AxFuncOpenStream(AXFUNC_INFO* info, LONG pin);
HRESULT AxFuncCloseStream(AXFUNC_INFO* info);
HRESULT AxFuncClose(AXFUNC_INFO* info);
void AxFuncFreeStruct(AXFUNC_INFO* info);

// Positions and counts are in samples or frames.
constexpr DWORD AXFUNC_SEEKTOKEYFRAME = 1;
HRESULT AxFuncSeekStream(AXFUNC_INFO* info, LONGLONG position, LONGLONG* actual, DWORD flags);
/// Fewer than asked for only at the end.
HRESULT AxFuncReadAudioSamples(AXFUNC_INFO* info, void* buffer, DWORD count, DWORD* read);
/// The frame stays until the next call. S_FALSE behind the last one.
HRESULT AxFuncGetFrameBits(AXFUNC_INFO* info, void** bits, DWORD* size);
HRESULT AxFuncGetFrameBitsTime(AXFUNC_INFO* info, void** bits, DWORD* size, REFERENCE_TIME* start,
                               REFERENCE_TIME* stop);
/// The next frame as it was coded. It is the caller's.
HRESULT AxFuncGetPicture(AXFUNC_INFO* info, IMediaPicture** picture);
HRESULT AxFuncGetNumSamples(AXFUNC_INFO* info, LONGLONG* count);
HRESULT AxFuncGetStreamLength(AXFUNC_INFO* info, double* seconds);
HRESULT AxFuncGetFormatInfo(AXFUNC_INFO* info, DWORD* flags);
}
