#pragma once

#include "platform/base/types.h"
#include "platform/media/wave_format.h"
#include "platform/screen/dib.h"

// The records that cross between the program and its format plug-ins. In memory they are native structs; what
// is stored has a fixed layout of its own.

constexpr DWORD QVSTREAM_AUDIO = 1;
constexpr DWORD QVSTREAM_VIDEO = 2;

// What a plug-in offers.
constexpr DWORD QVACCESS_READER = 0x10;
constexpr DWORD QVACCESS_RENDERER = 0x20;
constexpr DWORD QVACCESS_EDITOR = 0x40;
constexpr DWORD QVACCESS_NETREADER = 0x100;

constexpr HRESULT QV_E_UNSUPPORTED = MakeHresult(0x8004E016);  ///< no reader accepts the file

struct QVAUDIO_FORMAT_EXTRA {
    DWORD size;  ///< 32
    DWORD flags;
    BYTE reserved[24];
};
static_assert(sizeof(QVAUDIO_FORMAT_EXTRA) == 32);

struct QVVIDEO_FORMAT_EXTRA {
    DWORD size;  ///< 64
    LONG unused1;
    DWORD unused2;
    LONG pictureProperty;  ///< -1, or a value of the plug-in's own
    double frameRate;
    double pixelAspect;  ///< 1.0 for square pixels
    BYTE reserved1[8];
    LONG alpha;  ///< 0 none, 1 straight, 2 premultiplied, 3 premultiplied with dirty edges; -1 when nobody knows
    BYTE reserved2[20];
};
static_assert(sizeof(QVVIDEO_FORMAT_EXTRA) == 64);

/// What a renderer hangs on a record comes from IQvRenderSettings::MemAlloc, so that the record's Free can
/// release it.
struct QVAUDIO_SETTINGS {
    WAVEFORMATEX format;        ///< in which the writer gets the sound
    DWORD value;                ///< 0 for a film without sound
    WAVEFORMATEX* codecFormat;  ///< with its extra bytes, or NULL
    QVAUDIO_FORMAT_EXTRA extra;
    DWORD ownSize;
    void* own;  ///< the renderer's own block, or NULL
};

struct QVVIDEO_SETTINGS {
    BITMAPINFOHEADER* format;  ///< with its colour table
    DWORD value;               ///< 0 for a film without pictures
    QVVIDEO_FORMAT_EXTRA extra;
    BITMAPINFOHEADER* secondFormat;
    DWORD secondValue;
    QVVIDEO_FORMAT_EXTRA secondExtra;
    DWORD ownSize;
    void* own;
};

constexpr DWORD QVRENDER_SETTINGS_SIZE = 1068;  ///< stored and checked; the record itself is larger
constexpr DWORD QVRENDER_SETTINGS_VERSION = 0x01000000;

/// Everything that a render template holds. Made, copied, saved, loaded and freed by the host alone.
struct QVRENDER_SETTINGS {
    DWORD size;
    DWORD version;
    DWORD ownValue;
    BYTE reserved[8];
    WCHAR name[MAX_PATH];
    WCHAR description[MAX_PATH];
    QVAUDIO_SETTINGS* audio;  ///< NULL when the settings have no sound
    QVVIDEO_SETTINGS* video;
};

/// One stream of a file, filled by readers and kept by writers. Buffers are the caller's, or NULL.
struct QVSTREAM_FORMAT_ENTRY {
    DWORD kind;
    void* format;  ///< WAVEFORMATEX or BITMAPINFO
    DWORD formatCapacity;
    DWORD formatBytes;  ///< needed
    void* extra;
    DWORD extraCapacity;
    DWORD extraBytes;
    LONGLONG count;  ///< sample frames or pictures, never the duration
    DWORD reserved[2];
};

struct QVPLUGIN_INFO {
    DWORD size;  ///< 624
    DWORD unused;
    CLSID plugIn;
    CLSID reader;
    CLSID renderer;
    WCHAR path[MAX_PATH];
    CLSID editor;
    CLSID netReader;
    BYTE reserved[16];
};
static_assert(sizeof(QVPLUGIN_INFO) == 624);

constexpr DWORD QVFILETYPE_NAMEONLY = 4;
struct QVFILETYPE_ENTRY {
    CLSID clsid;
    char name[MAX_PATH];
    char extensions[MAX_PATH];  ///< "*.mpg;*.mpeg"
    LONG index;
    DWORD flags;
    BYTE reserved[16];
};
static_assert(sizeof(QVFILETYPE_ENTRY) == 560);

// ---- Rows of metadata. A list is one stream: the header, then the rows with their texts (UTF-16) behind them.

#pragma pack(push, 4)
struct QVROWS_HEADER {
    DWORD size = 12;
    DWORD version = 100;
    DWORD rows = 0;
};
struct QVMARKER_ITEM {
    DWORD size;
    LONGLONG start;
    LONGLONG length;  ///< 0 for a point
    DWORD isRegion;
    DWORD nameBytes;
};
struct QVCOMMAND_ITEM {
    DWORD size;
    LONGLONG time;
    DWORD reserved[2];
    DWORD typeBytes;
    DWORD parameterBytes;
};
struct QVTEXT_ITEM {
    DWORD size;
    DWORD id;  ///< a RIFF INFO code
    DWORD textBytes;
};
#pragma pack(pop)
static_assert(sizeof(QVROWS_HEADER) == 12 && sizeof(QVMARKER_ITEM) == 28 && sizeof(QVCOMMAND_ITEM) == 28 &&
              sizeof(QVTEXT_ITEM) == 12);

/// How a stored picture is encoded, so that a writer can copy it as it is. `privateSize` bytes follow.
#pragma pack(push, 4)
struct QVVIDEO_COMPRESSED_FORMAT {
    DWORD size;  ///< 72
    GUID family;
    DWORD codec;
    DWORD bitsPerPixel;
    LONG width;
    LONG height;
    DWORD reserved1;
    double pixelAspect;
    LONGLONG familyValue;  ///< -1 when not given
    DWORD familyWord;
    DWORD reserved2;
    DWORD privateSize;
    DWORD reserved3;
};
#pragma pack(pop)
static_assert(sizeof(QVVIDEO_COMPRESSED_FORMAT) == 72);
