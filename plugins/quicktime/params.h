#pragma once

#include <optional>

#include "platform/media/quicktime/codes.h"
#include "platform/media/quicktime/compressors.h"
#include "platform/media/quicktime/settings_atoms.h"
#include "plugins/framework/render_class.h"

// The settings of a movie. Its atoms, which are stored with every template, say how it is compressed; the plain formats
// of the record follow them, since the writer is given sound and pictures in those.

constexpr DWORD QTSettingsVersion = 0x01000000;

namespace QTAtom {
constexpr DWORD HasVideo = MovieCode("envi");
constexpr DWORD Video = MovieCode("vide");
constexpr DWORD Pictures = MovieCode("sptl");   ///< compressor, 4 bytes, depth (2), quality
constexpr DWORD KeyFrames = MovieCode("tprl");  ///< quality, pictures a second (16.16), pictures from key to key
constexpr DWORD Height = MovieCode("hegt");
constexpr DWORD Width = MovieCode("wdth");
constexpr DWORD DataRate = MovieCode("drat");     ///< bytes a second
constexpr DWORD RateControl = MovieCode("QVdr");  ///< 4 bytes, mode, target, peak, 4 bytes; rates in KB a second
constexpr DWORD Private = MovieCode("cdec");      ///< the compressor's own
constexpr DWORD HasSound = MovieCode("enso");
constexpr DWORD Sound = MovieCode("soun");
constexpr DWORD SoundCode = MovieCode("ssct");
constexpr DWORD SoundRate = MovieCode("ssrt");
constexpr DWORD SoundBits = MovieCode("ssss");
constexpr DWORD SoundChannels = MovieCode("sscc");
constexpr DWORD Save = MovieCode("save");
constexpr DWORD IsStreamed = MovieCode("fast");
constexpr DWORD Style = MovieCode("ssty");
// Of pictures and of sound. Others don't know these, and take the size and rate that stand beside them.
constexpr DWORD KeepsSize = MovieCode("ksiz");  ///< each film has its own
constexpr DWORD KeepsRate = MovieCode("krat");
}  // namespace QTAtom

/// How the size of pictures is held in bounds.
enum class QTRateMode : DWORD { Unconstrained = 1, Flat = 2, Basic = 3, PeakSuppression = 4, TwoPass = 5 };

constexpr DWORD QTStyleFastStart = 1;
constexpr DWORD QTStyleCompressedHeader = 2;
constexpr DWORD QTStyleHints = 3;

struct QTVideoParams {
    bool isUsed = false;
    DWORD code = MovieCode("rpza");
    DWORD depth = 0;
    DWORD quality = 512;
    DWORD keyFrameRate = 20;
    bool keepsSize = false;  ///< that of the source; so does a width of 0
    bool keepsRate = false;
    LONG width = 0;
    LONG height = 0;
    QTRateMode mode = QTRateMode::Unconstrained;
    DWORD dataRate = 0;  ///< in bytes a second; 0 when the quality alone counts
};
QTVideoParams VideoParamsOf(const SettingsAtoms& atoms);

struct QTSoundParams {
    bool isUsed = false;
    DWORD code = MovieCode("sowt");  ///< of a compressor that there is, where there is one
    bool keepsRate = false;          ///< that of the source, and no more channels than it has
    DWORD sampleRate = 0;            ///< 0 for that of the source
    WORD bits = 16;
    WORD channels = 1;
    DWORD bitRate = 0;  ///< of those that have a choice; 0 when nothing is said
};
QTSoundParams SoundParamsOf(const SettingsAtoms& atoms);

/// Whether all that is used can be sent by servers that follow hints.
bool CanHaveHints(const SettingsAtoms& atoms);

/// Nothing when the record has none, or a damaged block.
std::optional<SettingsAtoms> AtomsOf(const QVRENDER_SETTINGS* settings);
HRESULT StoreAtoms(HostSettings& settings, const SettingsAtoms& atoms);
/// Stores them, and makes the plain formats follow.
HRESULT ApplyAtoms(HostSettings& settings, const SettingsAtoms& atoms);
/// The other way round, for settings that follow their source.
HRESULT TakeFormatsIntoAtoms(HostSettings& settings);

/// All of it, where the atoms leave rate and size to the source in the form that the record has for it.
struct QTCompression {
    QTSoundParams sound;
    QTVideoParams video;
    double frameRate = 0;
};
/// Nothing where there are no atoms.
std::optional<QTCompression> CompressionOf(const QVRENDER_SETTINGS* settings);

/// Bits a second, as far as they can be told before.
LONGLONG SoundBitRate(const QTSoundParams& sound);
LONGLONG VideoBitRate(const QTVideoParams& video, double frameRate);

constexpr DWORD Fixed16(DWORD number) { return number << 16; }
