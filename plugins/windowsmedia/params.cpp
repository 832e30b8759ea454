#include "plugins/windowsmedia/params.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "platform/base/time_units.h"

namespace {

constexpr std::size_t TextCharacters = 260;
constexpr std::size_t TextsBytes = 5 * TextCharacters * sizeof(WCHAR);
constexpr std::size_t WindowBytes = 20;
constexpr std::size_t MostBands = 10;
constexpr int RateTolerance = 250;

struct ListHeader {
    DWORD size;
    DWORD count;
};
struct ItemHeader {
    DWORD size;
    DWORD type;
    DWORD dataBytes;
};

/// Fewer bytes than an item is to have were written once.
std::size_t LeastBytes(DWORD type) { return type == WMOptionTexts ? TextsBytes : 0; }

std::vector<BYTE>* DataOf(std::vector<WMOption>& options, DWORD type) {
    const auto found = std::ranges::find(options, type, &WMOption::type);
    return found == options.end() ? nullptr : &found->data;
}

HRESULT SetOption(HostSettings& settings, DWORD type, std::vector<BYTE> data) {
    std::vector<WMOption> options = ReadOptions(settings.get());
    if (std::vector<BYTE>* const old = DataOf(options, type))
        *old = std::move(data);
    else
        options.push_back({type, std::move(data)});
    return WriteOptions(settings, options);
}

std::u16string* FieldOf(WMSummaryTexts& texts, std::size_t number) {
    std::u16string* const fields[] = {&texts.title, &texts.author, &texts.copyright, &texts.description, &texts.rating};
    return fields[number];
}

/// Calls for each format of a kind, in the order of the codecs.
template <typename Each>
void ForEachFormat(WMCodecKind kind, const Each& each) {
    const ComPtr<IWMCodecInfo> codecs = InstalledCodecs();
    WM_STREAM_CONFIG stream;
    for (DWORD codec = 0; codec < codecs->GetCodecInfoCount(kind); ++codec)
        for (DWORD format = 0; SUCCEEDED(codecs->GetCodecFormat(kind, codec, format, &stream, nullptr)); ++format)
            each(stream, codec);
}

bool HasForm(const WM_STREAM_CONFIG& stream, const QVWMF_AUDIO_PART& wanted) {
    const WAVEFORMATEX& format = stream.sound;
    return format.wFormatTag == wanted.tag && format.nSamplesPerSec == wanted.sampleRate &&
           format.nChannels == wanted.channels;
}

LONG Distance(const WM_STREAM_CONFIG& stream, const QVWMF_AUDIO_PART& wanted) {
    return std::abs(static_cast<LONG>(stream.bitrate - wanted.bitrate));
}

/// Beside pictures sound goes into small blocks.
HRESULT AddAudioStream(IWMProfile& profile, const QVWMF_AUDIO_PART& wanted, bool prefersSmall) {
    WM_STREAM_CONFIG best;
    ForEachFormat(WMCodecKind::Sound, [&](const WM_STREAM_CONFIG& stream, DWORD) {
        if (!HasForm(stream, wanted) || Distance(stream, wanted) >= RateTolerance) return;
        const WORD block = stream.sound.nBlockAlign, kept = best.sound.nBlockAlign;
        if (!best.isSound || (prefersSmall ? block <= kept : block >= kept)) best = stream;
    });
    if (!best.isSound) return NS_E_AUDIO_CODEC_NOT_INSTALLED;
    best.number = 1;
    best.name = u"Audio Stream";
    best.connection = u"Audio";
    return profile.AddStream(best);
}

HRESULT AddVideoStream(IWMProfile& profile, const QVWMF_VIDEO_PART& band, WORD number, DWORD window) {
    WM_STREAM_CONFIG stream;
    ForEachFormat(WMCodecKind::Video, [&](const WM_STREAM_CONFIG& found, DWORD) {
        if (found.compression == band.codec) stream = found;
    });
    if (!stream.compression) return NS_E_VIDEO_CODEC_NOT_INSTALLED;
    stream.number = number;
    stream.name = u"Video Stream";
    stream.connection = u"Video";
    stream.bitrate = band.bitrate;
    stream.bufferWindow = window;
    stream.width = static_cast<LONG>(band.width);
    stream.height = static_cast<LONG>(band.height);
    stream.averageTime = UnitsPerSecond / std::max<DWORD>(band.framesPerSecond, 1);
    stream.quality = band.quality;
    stream.keyFrameSpacing = band.secondsPerKeyFrame * UnitsPerSecond;
    return profile.AddStream(stream);
}

}  // namespace

QVWMF_PARAMS* WMParamsOf(const QVRENDER_SETTINGS* settings) {
    const QVAUDIO_SETTINGS* const audio = settings ? settings->audio : nullptr;
    return audio && audio->own && audio->ownSize >= sizeof(QVWMF_PARAMS) ? static_cast<QVWMF_PARAMS*>(audio->own)
                                                                         : nullptr;
}

// ---- Options

std::vector<WMOption> ReadOptions(const QVRENDER_SETTINGS* settings) {
    const QVWMF_PARAMS* const params = WMParamsOf(settings);
    if (!params) return {};
    std::span<const BYTE> rest{reinterpret_cast<const BYTE*>(params + 1), settings->audio->ownSize - sizeof *params};
    rest = rest.first(std::min<std::size_t>(rest.size(), params->optionBytes));
    ListHeader list{};
    if (rest.size() < sizeof list) return {};
    std::memcpy(&list, rest.data(), sizeof list);
    if (list.size < sizeof list || list.size > rest.size()) return {};
    rest = rest.subspan(list.size);
    std::vector<WMOption> options;
    for (; list.count > 0 && rest.size() >= sizeof(ItemHeader); --list.count) {
        ItemHeader item;
        std::memcpy(&item, rest.data(), sizeof item);
        if (item.size < sizeof item || item.size > rest.size()) break;
        rest = rest.subspan(item.size);
        const std::span<const BYTE> data = rest.first(std::min<std::size_t>(rest.size(), item.dataBytes));
        options.push_back({item.type, {data.begin(), data.end()}});
        options.back().data.resize(std::max(data.size(), LeastBytes(item.type)));
        rest = rest.subspan(data.size());
    }
    return options;
}

HRESULT WriteOptions(HostSettings& settings, const std::vector<WMOption>& options) {
    if (!WMParamsOf(settings.get())) return E_INVALIDARG;
    std::size_t bytes = options.empty() ? 0 : sizeof(ListHeader);
    for (const WMOption& option : options) bytes += sizeof(ItemHeader) + option.data.size();
    auto* const params = static_cast<QVWMF_PARAMS*>(settings.ResizeOwnBlock(sizeof(QVWMF_PARAMS) + bytes));
    if (!params) return E_OUTOFMEMORY;
    params->optionBytes = static_cast<DWORD>(bytes);
    auto* out = reinterpret_cast<BYTE*>(params + 1);
    const auto put = [&](const void* data, std::size_t size) {
        std::memcpy(out, data, size);
        out += size;
    };
    if (options.empty()) return S_OK;
    const ListHeader list{sizeof list, static_cast<DWORD>(options.size())};
    put(&list, sizeof list);
    for (const WMOption& option : options) {
        const ItemHeader item{sizeof item, option.type, static_cast<DWORD>(option.data.size())};
        put(&item, sizeof item);
        put(option.data.data(), option.data.size());
    }
    return S_OK;
}

bool ReadSummaryTexts(const QVRENDER_SETTINGS* settings, WMSummaryTexts* texts) {
    std::vector<WMOption> options = ReadOptions(settings);
    const std::vector<BYTE>* const data = DataOf(options, WMOptionTexts);
    if (!data) return false;
    for (std::size_t i = 0; i < 5; ++i) {
        std::u16string text(TextCharacters, u'\0');
        std::memcpy(text.data(), data->data() + i * TextCharacters * sizeof(WCHAR), text.size() * sizeof(WCHAR));
        text.resize(std::min(text.find(u'\0'), text.size()));
        *FieldOf(*texts, i) = std::move(text);
    }
    return true;
}

HRESULT WriteSummaryTexts(HostSettings& settings, const WMSummaryTexts& texts) {
    std::vector<BYTE> data(TextsBytes);
    for (std::size_t i = 0; i < 5; ++i)
        PutText(*FieldOf(const_cast<WMSummaryTexts&>(texts), i),
                reinterpret_cast<LPWSTR>(data.data() + i * TextCharacters * sizeof(WCHAR)), TextCharacters);
    return SetOption(settings, WMOptionTexts, std::move(data));
}

DWORD BufferWindowOf(const QVRENDER_SETTINGS* settings) {
    std::vector<WMOption> options = ReadOptions(settings);
    const std::vector<BYTE>* const data = DataOf(options, WMOptionWindow);
    DWORD window = WM_DEFAULT_BUFFER;
    if (data && data->size() >= sizeof window) std::memcpy(&window, data->data(), sizeof window);
    return window;
}

HRESULT SetBufferWindow(HostSettings& settings, DWORD window) {
    if (BufferWindowOf(settings.get()) == window) return S_OK;
    std::vector<BYTE> data(WindowBytes);
    std::memcpy(data.data(), &window, sizeof window);
    return SetOption(settings, WMOptionWindow, std::move(data));
}

// ---- The profile

HRESULT WmProfile_FromParams(const QVWMF_AUDIO_PART* audio, std::span<const QVWMF_VIDEO_PART> bands, DWORD bufferWindow,
                             IWMProfile** out) {
    if (!out || bands.size() > MostBands || (!audio && bands.empty())) return E_INVALIDARG;
    ComPtr<IWMProfileManager> manager;
    ComPtr<IWMProfile> profile;
    HRESULT hr = WMCreateProfileManager(manager.Out());
    if (SUCCEEDED(hr)) hr = manager->CreateEmptyProfile(profile.Out());
    if (SUCCEEDED(hr)) hr = profile->SetName(u"Custom Profile");
    if (SUCCEEDED(hr) && audio) hr = AddAudioStream(*profile.Get(), *audio, !bands.empty());
    std::vector<WORD> numbers;
    for (const QVWMF_VIDEO_PART& band : bands) {
        numbers.push_back(static_cast<WORD>(numbers.size() + 2));
        if (SUCCEEDED(hr)) hr = AddVideoStream(*profile.Get(), band, numbers.back(), bufferWindow);
    }
    if (SUCCEEDED(hr) && numbers.size() > 1) hr = profile->AddMutualExclusion(numbers);
    if (SUCCEEDED(hr)) *out = profile.Detach();
    return hr;
}

DWORD WmCodec_NearestAudioBitrate(const QVWMF_AUDIO_PART& wanted) {
    WM_STREAM_CONFIG nearest;
    ForEachFormat(WMCodecKind::Sound, [&](const WM_STREAM_CONFIG& stream, DWORD) {
        if (HasForm(stream, wanted) && (!nearest.isSound || Distance(stream, wanted) < Distance(nearest, wanted)))
            nearest = stream;
    });
    return nearest.isSound ? nearest.bitrate : wanted.bitrate;
}

std::u16string WmCodec_GetVideoName(DWORD wanted) {
    std::u16string name;
    ForEachFormat(WMCodecKind::Video, [&](const WM_STREAM_CONFIG& stream, DWORD codec) {
        if (stream.compression == wanted) InstalledCodecs()->GetCodecName(WMCodecKind::Video, codec, &name);
    });
    return name;
}

DWORD HighestVideoRate(const QVWMF_PARAMS& params) {
    DWORD highest = 0;
    for (std::size_t i = 0; i < WMBands; ++i)
        if (params.bandUsed[i] && params.bandTotal[i] > params.audio.bitrate)
            highest = std::max(highest, params.bandTotal[i] - params.audio.bitrate);
    return highest;
}
