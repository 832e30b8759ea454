#pragma once

#include <span>
#include <string>

#include "platform/media/windowsmedia/codecs.h"
#include "plugins/framework/render_class.h"

// The Windows Media settings of a render record: stored with every template.

constexpr std::size_t WMBands = 5;
constexpr DWORD WMSettingsVersion = 0x01000000;

struct QVWMF_AUDIO_PART {
    DWORD bitrate;
    DWORD tag;
    DWORD sampleRate;
    DWORD channels;
    DWORD block;  ///< 0 for any
};

struct QVWMF_VIDEO_PART {
    DWORD codec;
    DWORD bitrate;  ///< in settings only for those that follow their source; each band has its own
    DWORD hasOwnSize;
    DWORD sizeChoice;  ///< 0 keeps that of the source
    DWORD width;
    DWORD height;
    DWORD framesPerSecond;
    DWORD quality;
    DWORD secondsPerKeyFrame;
};

/// An option list may follow: further items for whoever knows them.
struct QVWMF_PARAMS {
    DWORD version;  ///< 1
    DWORD useVideo;
    DWORD useAudio;
    DWORD hasIndex;
    DWORD bandUsed[WMBands];
    DWORD bandTotal[WMBands];  ///< bits a second, with the sound
    QVWMF_AUDIO_PART audio;
    QVWMF_VIDEO_PART video;
    DWORD reserved;
    DWORD pointer;  ///< 0: it had a meaning in memory once
    DWORD optionBytes;
};
static_assert(sizeof(QVWMF_PARAMS) == 124);

constexpr DWORD WMSizeKept = 0;
constexpr DWORD WMSizeCustom = 5;

/// NULL when the record has none, or one that is too short.
QVWMF_PARAMS* WMParamsOf(const QVRENDER_SETTINGS* settings);

struct WMOption {
    DWORD type;
    std::vector<BYTE> data;
};
constexpr DWORD WMOptionTexts = 1;
constexpr DWORD WMOptionWindow = 2;
/// What the block really holds, whatever it says.
std::vector<WMOption> ReadOptions(const QVRENDER_SETTINGS* settings);
HRESULT WriteOptions(HostSettings& settings, const std::vector<WMOption>& options);

/// The texts of the Summary page, for films that have none of their own.
struct WMSummaryTexts {
    std::u16string title, author, copyright, description, rating;
};
bool ReadSummaryTexts(const QVRENDER_SETTINGS* settings, WMSummaryTexts* texts);
HRESULT WriteSummaryTexts(HostSettings& settings, const WMSummaryTexts& texts);

/// In ms, or WM_DEFAULT_BUFFER.
DWORD BufferWindowOf(const QVRENDER_SETTINGS* settings);
HRESULT SetBufferWindow(HostSettings& settings, DWORD window);

/// Without an audio part the film is silent. `bands` become streams of which one is shown.
HRESULT WmProfile_FromParams(const QVWMF_AUDIO_PART* audio, std::span<const QVWMF_VIDEO_PART> bands, DWORD bufferWindow,
                             IWMProfile** profile);
/// What the codec can do that comes next to it; the wanted rate when it has no such sound.
DWORD WmCodec_NearestAudioBitrate(const QVWMF_AUDIO_PART& wanted);
std::u16string WmCodec_GetVideoName(DWORD codec);

/// The highest of those that are used, without the sound.
DWORD HighestVideoRate(const QVWMF_PARAMS& params);

constexpr HRESULT QV_E_BANDTOOLOW = MakeHresult(0x8004E0AB);  ///< the sound alone takes more
