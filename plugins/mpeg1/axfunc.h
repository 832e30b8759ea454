#pragma once

#include "kernel/runtime/list.h"
#include "platform/filters/graph.h"

// Decoded frames and samples out of playback graphs, as plain functions over one record. A record belongs to one
// thread at a time.

struct IAxGrabber;

constexpr DWORD AXFUNC_READ = 0x80000000;
constexpr DWORD AXFUNC_WRITE = 0x40000000;
constexpr DWORD AXFUNC_SEEKTOKEYFRAME = 1;

// Kinds of streams
constexpr DWORD AXSTREAM_NONE = 0;
constexpr DWORD AXSTREAM_AUDIO = 1;
constexpr DWORD AXSTREAM_VIDEO = 2;
constexpr DWORD AXSTREAM_MIDI = 4;
constexpr DWORD AXSTREAM_OTHER = 8;
constexpr DWORD AXSTREAM_INTERLEAVED = 128;  ///< of pins: pictures and sound in one stream

struct AXFUNC_INFO {
    CLSID sourceClass;  ///< of the filter that AxFuncOpen creates
    IBaseFilter* source;
    IGraphBuilder* graph;
    IMediaControl* control;
    IMediaPosition* position;
    IMediaSeeking* seeking;
    IPin* pin;  ///< the output pin that the grabber is connected to
    IBaseFilter* grabberFilter;
    IAxGrabber* grabber;
    LONG pinCount;
    BOOL isReading;
    BOOL isRaw;
    IBaseFilter* lastFilter;  ///< the one whose output pins the stream functions use
    GUID timeFormat;
    BOOL hasVideoWindow;
    DWORD streamType;   ///< set it before AxFuncStartRaw to choose a stream, or leave 0 for the first
    LONG streamNumber;  ///< among those of its type, from 0

    // What the connected pin says about its stream. The formats belong to the record.
    WAVEFORMATEX* audioFormat;
    BITMAPINFOHEADER* videoFormat;  ///< with its colour table or masks
    double frameRate;
    GUID formatType;  ///< FORMAT_MPEG2Video for pictures that were coded as MPEG-2
    DWORD bitRate;    ///< of the coded stream, bit/s
    DWORD profile;
    DWORD level;

    LONGLONG lastPosition;  ///< 100-ns units

    // What AxFuncGetFormatInfo finds out
    LONG inputPinCount;
    LONG outputPinCount;
    DWORD mediaKinds[5];
    LONG mediaKindCount;
    DWORD formatFlags;
    WCHAR filterName[128];
};

extern "C" {
HRESULT AxFuncOpen(LPCWSTR path, AXFUNC_INFO* info, DWORD flags);
/// A graph with the file alone: add the filter that decodes it, then start it. Clears the record first.
HRESULT AxFuncOpenRaw(LPCWSTR path, AXFUNC_INFO* info, DWORD flags);
HRESULT AxFuncCreateRaw(LPCWSTR path, AXFUNC_INFO* info, DWORD flags);
HRESULT AxFuncAddFilter(AXFUNC_INFO* info, REFCLSID filterClass, DWORD flags);
HRESULT AxFuncDelLastFilter(AXFUNC_INFO* info);
/// Appends the kind of every output pin to an array list of DWORDs.
HRESULT AxFuncLastFilterOutputs(AXFUNC_INFO* info, tQVLIST* kinds);
HRESULT AxFuncGetStreamType(AXFUNC_INFO* info, LONG pin, DWORD* kind);
HRESULT AxFuncCreateStream(AXFUNC_INFO* info, LPCWSTR displayName);
HRESULT AxFuncStartRaw(AXFUNC_INFO* info);
HRESULT AxFuncStopRaw(AXFUNC_INFO* info);
HRESULT AxFuncOpenStream(AXFUNC_INFO* info, LONG pin);
HRESULT AxFuncCloseStream(AXFUNC_INFO* info);
HRESULT AxFuncClose(AXFUNC_INFO* info);
void AxFuncFreeStruct(AXFUNC_INFO* info);

/// Positions count samples or frames.
HRESULT AxFuncSeekStream(AXFUNC_INFO* info, LONGLONG position, LONGLONG* actual, DWORD flags);
/// As many as asked for until the stream ends. S_FALSE: it has ended, and nothing was read.
HRESULT AxFuncReadAudioSamples(AXFUNC_INFO* info, void* buffer, LONG count, LONG* read);
/// The bits stay until the next call for this record. S_FALSE: the stream has ended.
HRESULT AxFuncGetFrameBits(AXFUNC_INFO* info, void** bits, LONG* size);
HRESULT AxFuncGetFrameBitsTime(AXFUNC_INFO* info, void** bits, LONG* size, LONGLONG* start, LONGLONG* stop);
/// Lengths come from time stamps and can be wrong: streams end where reading says so.
HRESULT AxFuncGetNumSamples(AXFUNC_INFO* info, LONGLONG* count);
HRESULT AxFuncGetStreamLength(AXFUNC_INFO* info, double* seconds);
HRESULT AxFuncGetFormatInfo(AXFUNC_INFO* info, DWORD* flags);
}
