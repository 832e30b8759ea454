#include "plugins/mpeg1/read_file.h"

#include <algorithm>

#include "kernel/runtime/results.h"
#include "platform/base/file.h"
#include "platform/base/time_units.h"
#include "plugins/framework/own_texts.h"
#include "plugins/framework/server.h"
#include "plugins/mpeg1/params.h"
#include "plugins/mpeg1/streams.h"

namespace {

constexpr ReadFileTexts Texts{.format = 414, .sound = 431, .mono = 432, .stereo = 433, .pictures = 435};

double PixelAspect(const MpegScan& scan) {
    if (!scan.isMpeg2) {
        const double heightToWidth = PelAspectOfCode(scan.aspectCode);
        return heightToWidth > 0 ? 1 / heightToWidth : 0;
    }
    const double lines = scan.width ? static_cast<double>(scan.height) / scan.width : 0;
    switch (scan.aspectCode) {
        case 1:
            return 1.0;
        case 2:
            return 4.0 / 3 * lines;
        case 3:
            return 16.0 / 9 * lines;
        case 4:
            return 2.21 * lines;
        default:
            return 0;
    }
}

/// MPEG files carry no texts here; a host that asks hears so from each question.
class EmptySummary final : public ComObject<IQvSummaryInfo> {
    HRESULT GetMarkers(IStream**) override { return E_NOTIMPL; }
    HRESULT GetCommands(IStream**) override { return E_NOTIMPL; }
    HRESULT GetThirdList(IStream**) override { return E_NOTIMPL; }
    HRESULT GetText(DWORD, LPWSTR, LONG) override { return E_NOTIMPL; }
    HRESULT GetTextItems(IStream**) override { return E_NOTIMPL; }
};

}  // namespace

CMpegReadFile::CMpegReadFile(IQvReadFileClass* readerClass) : ReadFileBase(readerClass, Texts) {}

HRESULT CMpegReadFile::GetSummary(IQvSummaryInfo** summary) {
    LONG pictures = 0;
    if (IsClosed() == S_OK && FAILED(FindStream(0, QVSTREAM_VIDEO, &pictures))) {
        auto* const song = new SummaryRows;
        song->ownTexts = RowsOfOwnTexts(ReadSongTexts(Path().c_str()));
        *summary = song;
    } else {
        *summary = new EmptySummary;
    }
    return S_OK;
}

HRESULT CMpegReadFile::ReadInformation(FileInformation* information) {
    AXFUNC_INFO graph;
    HRESULT hr = AxFuncOpenRaw(Path().c_str(), &graph, AXFUNC_READ);
    if (FAILED(hr)) return hr;
    double seconds = 0;
    hr = AxFuncAddFilter(&graph, CLSID_MpegSplitterDecoder, AXFUNC_READ);
    if (SUCCEEDED(hr)) hr = AxFuncLastFilterOutputs(&graph, &information->kinds);
    if (SUCCEEDED(hr)) hr = AxFuncGetStreamLength(&graph, &seconds);
    information->duration = static_cast<LONGLONG>(seconds * UnitsPerSecond + 0.5);
    AxFuncClose(&graph);
    AxFuncFreeStruct(&graph);
    if (FAILED(hr) || std::ranges::find(information->kinds, QVSTREAM_VIDEO) == information->kinds.end()) return hr;

    const UniqueFile file(CreateFile(Path().c_str(), GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE, nullptr,
                                     OPEN_EXISTING, 0, nullptr));
    if (!file) return QV_E_OPEN;
    pixelAspect_ = SUCCEEDED(ScanFilm(file.get(), &scan_)) ? PixelAspect(scan_) : 0;
    return S_OK;
}

void CMpegReadFile::MakeStream(StreamRow& row) {
    if (row.kind == QVSTREAM_AUDIO)
        row.audio = std::make_unique<CMpegAudioStream>(*this);
    else
        row.video = std::make_unique<CMpegVideoStream>(*this);
}

HRESULT CMpegReadFile::OpenStream(StreamRow& row, LONG stream) {
    if (row.audio) {
        const HRESULT hr = static_cast<CMpegAudioStream&>(*row.audio).Open(Path(), stream, row.numberInKind);
        LONGLONG samples = 0;
        if (FAILED(hr) || FAILED(row.audio->GetSampleCount(&samples)) || samples > 0) return hr;
        // All of a short song can be silence that its coding filled up, and players leave that out.
        LONG pictures = 0;
        return FAILED(FindStream(0, QVSTREAM_VIDEO, &pictures)) ? QV_E_NOAUDIO : hr;
    }
    return static_cast<CMpegVideoStream&>(*row.video)
        .Open(Path(), stream, row.numberInKind, {scan_.isMpeg2, pixelAspect_, scan_.fieldOrder});
}

/// The rate of pictures isn't told.
std::u16string CMpegReadFile::StreamText(const StreamRow& row, LONG kind) {
    return row.video && kind == 3 ? std::u16string() : ReadFileBase::StreamText(row, kind);
}
