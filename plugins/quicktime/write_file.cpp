#include "plugins/quicktime/write_file.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "kernel/runtime/results.h"
#include "platform/base/file.h"
#include "platform/base/replacement_file.h"
#include "platform/base/text.h"
#include "platform/media/quicktime/flatten.h"
#include "plugins/framework/film_sources.h"
#include "plugins/quicktime/params.h"
#include "plugins/quicktime/session.h"
#include "plugins/quicktime/stream_records.h"
#include "plugins/quicktime/tracks.h"

namespace {

constexpr HRESULT QV_E_NOCOMPRESSOR = MakeHresult(0x8004E011);
constexpr HRESULT QV_E_CODECSETTINGS = MakeHresult(0x8004E03B);  ///< settings that the compressor can't follow

// Of 10000 steps.
constexpr LONGLONG WholeFilm = 10000;
constexpr LONGLONG TracksEnd = 7500;
constexpr LONGLONG SoundShare = 1000;  ///< beside pictures

struct TextField {
    DWORD id;    ///< a RIFF INFO code
    DWORD code;  ///< of the movie
};
constexpr TextField TextFields[] = {
    {FourCC("INAM"), 0xA96E616D}, {FourCC("ICOP"), 0xA9637079}, {FourCC("ICMT"), 0xA9696E66},
    {FourCC("ISRC"), 0xA9616C62}, {FourCC("TRCK"), 0xA974726B}, {FourCC("ICRD"), 0xA9646179},
    {FourCC("IGNR"), 0xA967656E}, {FourCC("IART"), 0xA9415254}, {FourCC("IMUS"), 0xA9777274},
};

std::vector<MovieText> TextsOf(IQvSummaryInfo* summary) {
    std::vector<MovieText> texts;
    for (const TextField& field : TextFields) {
        WCHAR text[1024]{};
        if (summary) summary->GetText(field.id, text, static_cast<LONG>(std::size(text)));
        if (*text) texts.push_back({field.code, FromWide(text)});
    }
    return texts;
}

/// What the atoms say of the finished file.
struct FileStyle {
    MovieStyle order = MovieStyle::Plain;
    bool hasHints = false;

    explicit FileStyle(const SettingsAtoms& atoms) {
        if (!atoms.Number({QTAtom::Save, QTAtom::IsStreamed}, 0, 1, 0)) return;
        const DWORD style = atoms.Number({QTAtom::Save, QTAtom::Style}, 0, 2, QTStyleFastStart);
        hasHints = style == QTStyleHints;
        if (style == QTStyleFastStart || hasHints) order = MovieStyle::FastStart;
        if (style == QTStyleCompressedHeader) order = MovieStyle::CompressedHeader;
    }
};

/// A file that goes away with its owner, unless it was kept.
class PassingFile {
public:
    explicit PassingFile(std::string path)
        : path_(std::move(path)),
          file_(CreateFile(path_.c_str(), GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ, nullptr, CREATE_ALWAYS, 0,
                           nullptr)) {}
    ~PassingFile() {
        if (!file_) return;
        file_.reset();
        DeleteFile(path_.c_str());
    }
    PassingFile(const PassingFile&) = delete;
    PassingFile& operator=(const PassingFile&) = delete;

    explicit operator bool() const { return static_cast<bool>(file_); }
    HANDLE get() const { return file_.get(); }
    void Keep() { file_.reset(); }

private:
    const std::string path_;
    UniqueFile file_;
};

}  // namespace

HRESULT CQTRenderFile::Render(IQvRenderSink* sink) {
    const QuickTimeSession session;
    if (!session) return session.Result();
    const std::optional<SettingsAtoms> atoms = AtomsOf(Settings().get());
    if (!atoms) return E_INVALIDARG;
    const FileStyle style(*atoms);
    MovieTracks tracks(*atoms, *Settings().get());
    for (const auto& source : Sources())
        if (const HRESULT hr = tracks.AddSource(source.Get()); FAILED(hr)) return hr;
    if (tracks.IsEmpty()) return E_INVALIDARG;
    if (!tracks.HaveCompressors()) return QV_E_NOCOMPRESSOR;
    if (style.hasHints && !tracks.CanHaveHints()) return QV_E_CODECSETTINGS;
    if (Path().empty()) return QV_E_NOCOMPRESSOR;

    const TrackProgress progress(sink, WholeFilm);
    const ReplacementFile movie(Path());  // never put in its place
    if (!movie) return FileFailure(QV_E_CREATE);
    PassingFile film(Path());
    if (!film) return FileFailure(QV_E_CREATE);
    HRESULT hr = progress.Result();
    if (SUCCEEDED(hr)) hr = tracks.Write(movie.get(), style.hasHints, progress, TracksEnd, SoundShare);
    if (FAILED(hr)) return hr;
    hr = FlattenMovie(movie.get(), film.get(), style.order, TextsOf(Summary()), [&](double done) {
        return progress.GoesOn(TracksEnd + std::llround(static_cast<double>(WholeFilm - TracksEnd) * done));
    });
    if (hr != S_OK) return hr == S_FALSE ? QV_E_CANCELLED : hr;
    if (!FlushFileBuffers(film.get())) return FileFailure(QV_E_WRITE);
    film.Keep();
    return Summary() ? WriteSideFile(Path(), tracks.SampleRate()) : S_OK;
}

HRESULT CQTRenderFile::EstimateSize(LONGLONG* bytes) {
    const std::optional<QTCompression> compression = CompressionOf(Settings().get());
    if (!bytes || !compression) return E_FAIL;
    const QVVIDEO_SETTINGS* const video = Settings()->video;
    const LONGLONG soundRate = Settings()->audio->value ? SoundBitRate(compression->sound) / 8 : 0;
    const LONGLONG videoRate = video && video->value ? VideoBitRate(compression->video, compression->frameRate) / 8 : 0;
    *bytes = EstimateAt(soundRate, videoRate);
    return S_OK;
}

/// Movies can't be kept as they are compressed: a source of this plug-in is told so, and all others don't fit.
HRESULT CQTRenderFile::DeriveFormat() {
    if (Sources().empty()) return E_INVALIDARG;
    for (const auto& source : Sources()) {
        bool isOurs = false;
        if (const auto information = source.As<IQvAudioStreamInfo>()) {
            const void* record = nullptr;
            DWORD size = 0;
            const QVQT_STREAMINFO own{sizeof own, "QT4"};
            isOurs = SUCCEEDED(information->GetInfo(&record, &size)) && size == sizeof own &&
                     std::memcmp(record, &own, sizeof own) == 0;
        } else if (const auto video = source.As<IQvVideoStream>()) {
            const QVVIDEO_COMPRESSED_FORMAT* record = nullptr;
            DWORD size = 0;
            isOurs = SUCCEEDED(video->GetCompressedFormat(&record, &size)) && size >= sizeof *record &&
                     record->privateSize == QVQT_PRIVATESIZE;
        } else {
            continue;
        }
        return isOurs ? E_NOTIMPL : E_INVALIDARG;
    }
    return S_OK;
}
