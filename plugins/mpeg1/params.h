#pragma once

#include <span>

#include "platform/media/gomotion/gomotion.h"
#include "plugins/framework/film_sources.h"
#include "plugins/framework/render_class.h"

// The MPEG settings of a render record: stored with every template.

#pragma pack(push, 1)
struct QVMPEG_PARAMS {
    GOMOTION_STREAM_BLOCK stream;
    GOMOTION_VIDEO_BLOCK video;
    DWORD bSeparateStreams;  ///< pictures and sound into files of their own
    LONG nPelAspectCode;
    double dPixelAspect;
};
#pragma pack(pop)
static_assert(sizeof(QVMPEG_PARAMS) == 200);

constexpr DWORD MpegSettingsVersion = 0x01000000;
constexpr CLSID CLSID_MpegReaderClass{0x79A3E561, 0x70B2, 0x41FC, {0xA8, 0x30, 0x65, 0x06, 0x52, 0x8A, 0xDF, 0x86}};
constexpr CLSID CLSID_MpegRendererClass{0x50851144, 0x8453, 0x41E1, {0xAF, 0x3D, 0x7D, 0x43, 0x87, 0x50, 0x76, 0x57}};

/// NULL when the record has none, or one that is too short.
QVMPEG_PARAMS* MpegParamsOf(const QVRENDER_SETTINGS* settings);

/// The rate of a code from 1 to 5; 0/1 for others.
FrameRate FrameRateOfCode(LONG code);
/// The code of a rate that is nearly the given one or a multiple of it, or else of the next higher. Far higher ones
/// than there are lose every second picture.
LONG CodeOfFrameRate(double rate);
/// Whether DVDs have such pictures at the rate of that code.
bool IsForDvd(LONG width, LONG height, LONG rateCode);
/// Lowers the code when the level can't hold so many pixels a second: S_FALSE then.
HRESULT QvMpeg_CheckLevelRate(LONG profile, LONG level, LONG width, LONG height, LONG* code);

/// The highest rate of the pictures, in bit/s; 0 where the standard knows no such level.
LONG QvMpeg_MaxBitrate(LONG profile, LONG level, LONG streamType);
LONG QvMpeg_ClampBitrate(LONG profile, LONG level, LONG streamType, LONG rate);
/// Whatever was stored or chosen comes into the ranges that the pages offer and the encoder takes.
void QvMpeg_LimitParams(QVMPEG_PARAMS& params);

// What each film keeps of its own, in the reserved word of the settings for pictures.
constexpr LONG QVMPEG_KEEPSSTREAMS = 1;  ///< whether it has sound and pictures, and the order of their fields
constexpr LONG QVMPEG_KEEPSSIZE = 2;
constexpr LONG QVMPEG_KEEPSRATE = 4;
constexpr LONG QVMPEG_KEEPSSHAPE = 8;
constexpr LONG QVMPEG_KEEPSALL = 15;
constexpr LONG QVMPEG_SAYSEACH = 16;  ///< that what is kept was said for each by itself

/// Older settings kept everything or nothing, and what they said of groups, headers and the search had no effect: films
/// made by them stay as they were.
void QvMpeg_UpdateParams(QVMPEG_PARAMS& params);

struct PictureSize {
    LONG width, height;
};
PictureSize LargestPicture(LONG level);

/// Width to height of a pixel, as the settings have it for pictures of that size.
double PixelAspectOf(const GOMOTION_VIDEO_BLOCK& video, PictureSize size);
/// Height to width of a pixel, by MPEG-1's codes 1 to 14; 0 for others.
double PelAspectOfCode(DWORD code);
/// The nearest one.
LONG CodeOfPelAspect(double heightToWidth);

/// In kbit/s.
LONG AudioBitrate(const QVMPEG_PARAMS& params, bool isMono);
/// The place of a rate in the table, or -1.
LONG IndexOfAudioBitrate(LONG rate, bool isMono);
