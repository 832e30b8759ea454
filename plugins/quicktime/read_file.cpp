#include "plugins/quicktime/read_file.h"

#include <algorithm>

#include "kernel/audio/format_text.h"
#include "kernel/runtime/printf.h"
#include "kernel/runtime/results.h"
#include "platform/base/file.h"
#include "platform/base/text.h"
#include "platform/media/quicktime/reference_movie.h"
#include "plugins/framework/own_texts.h"
#include "plugins/framework/server.h"
#include "plugins/framework/side_file.h"
#include "plugins/quicktime/streams.h"

namespace {

constexpr ReadFileTexts Texts{
    .format = 414, .sound = 431, .mono = 432, .stereo = 433, .pictures = 435, .averageRate = 71};
constexpr DWORD TextStream = 8;
constexpr DWORD UsualRate = 44100;

DWORD KindOf(const MovieTrack& track) {
    switch (track.kind) {
        case MovieTrackKind::Sound:
            return QVSTREAM_AUDIO;
        case MovieTrackKind::Pictures:
            return QVSTREAM_VIDEO;
        case MovieTrackKind::Text:
            return TextStream;
        default:
            return 0;
    }
}

}  // namespace

// ---- Metadata

void CQTSummary::Load(const Movie& movie, DWORD sampleRate) {
    Clear();
    for (const bool append : {true, false}) {
        const UniqueFile file(CreateFile(QvMetadata_MakeSidecarPath(movie.path, append).c_str(), GENERIC_READ,
                                         FILE_SHARE_READ | FILE_SHARE_WRITE, nullptr, OPEN_EXISTING, 0, nullptr));
        if (!file) continue;
        QvMetadata_ReadCuePoints(file.get(), sampleRate, &markers);
        QvMetadata_ReadInfoList(file.get(), &texts);
        break;
    }
    ownTexts = RowsOfOwnTexts(movie.texts);
}

HRESULT CQTSummary::GetText(DWORD id, LPWSTR out, LONG size) {
    SummaryRows::GetText(id, out, size);
    if (owner_.IsClosed() != S_OK) return QV_E_OPEN;
    return FindText(id) ? S_OK : QV_E_NOTFOUND;
}

// ---- The file

CQTReadFile::CQTReadFile(IQvReadFileClass* readerClass) : ReadFileBase(readerClass, Texts), summary_(*this) {}

HRESULT CQTReadFile::Close() {
    summary_.Clear();
    hasSummary_ = false;
    return ReadFileBase::Close();
}

HRESULT CQTReadFile::GetInfoText(LPWSTR out, LONG size, LONG kind) {
    if (kind != QVINFO_MISSINGFILE) return ReadFileBase::GetInfoText(out, size, kind);
    // Those below the movie's folder were found by their way from it.
    const bool isFound = std::ranges::any_of(movie_.tracks, &MovieTrack::isElsewhere);
    const std::string name = isFound ? std::string() : MissingFileOf(Path());
    PutText(ToWide(name), out, size);
    return name.empty() ? S_FALSE : S_OK;
}

HRESULT CQTReadFile::GetSummary(IQvSummaryInfo** summary) {
    if (IsClosed() == S_OK && !std::exchange(hasSummary_, true)) {
        const auto sound = std::ranges::find(movie_.tracks, MovieTrackKind::Sound, &MovieTrack::kind);
        summary_.Load(movie_, sound == movie_.tracks.end() ? UsualRate : sound->sampleRate);
    }
    *summary = ComPtr<IQvSummaryInfo>(&summary_).Detach();
    return S_OK;
}

HRESULT CQTReadFile::ReadInformation(FileInformation* information) {
    if (!session_) return session_.Result();
    const HRESULT hr = OpenMovie(Path(), &movie_);
    if (FAILED(hr)) return hr == E_INVALIDARG ? QV_E_FORMAT : hr;
    information->duration = movie_.duration;
    for (const MovieTrack& track : movie_.tracks) information->kinds.push_back(KindOf(track));
    return S_OK;
}

void CQTReadFile::MakeStream(StreamRow& row) {
    if (row.kind == QVSTREAM_AUDIO)
        row.audio = std::make_unique<CQTAudioStream>(*this);
    else
        row.video = std::make_unique<CQTVideoStream>(*this);
}

HRESULT CQTReadFile::OpenStream(StreamRow& row, LONG stream) {
    if (row.audio) return static_cast<CQTAudioStream&>(*row.audio).Open(movie_, stream, row.numberInKind);
    LONGLONG rate = AverageRate();
    for (const MovieTrack& track : movie_.tracks) rate -= track.byteRate;
    return static_cast<CQTVideoStream&>(*row.video)
        .Open(movie_, stream, row.numberInKind, static_cast<DWORD>(std::clamp<LONGLONG>(rate, 0, UINT32_MAX)));
}

/// Pictures have the depth that the movie gives them, not that of their decoded bits. Plain samples tell theirs, too.
std::u16string CQTReadFile::StreamText(const StreamRow& row, LONG kind) {
    const bool isPlainSound = row.audio && movie_.tracks[static_cast<std::size_t>(row.Facts().number)].codec.empty();
    if (kind != 2 || (row.audio && !isPlainSound)) return ReadFileBase::StreamText(row, kind);
    char text[128];
    if (row.audio) {
        QvAudio_GetAttribsText(&row.audio->Format(), text, sizeof text);
    } else {
        const BITMAPINFOHEADER& format = row.video->Format();
        FormatText(text, sizeof text, PlugInText(Texts.pictures).c_str(), format.biWidth, format.biHeight,
                   static_cast<const CQTVideoStream&>(*row.video).Depth());
    }
    return ToWide(text);
}
