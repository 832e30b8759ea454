#include "app/conversion/job/render_setup.h"

#include <algorithm>

#include "app/conversion/errors.h"
#include "app/conversion/job/audio_source_stream.h"
#include "app/conversion/job/plain_format.h"
#include "app/conversion/job/video_source_stream.h"
#include "app/conversion/script/render_templates.h"
#include "kernel/image/pixeltype.h"
#include "kernel/runtime/path.h"
#include "kernel/runtime/results.h"
#include "platform/base/file.h"
#include "platform/base/text.h"
#include "platform/base/time_units.h"

namespace {

constexpr DWORD UsualRate = 44100;

LONGLONG SamplesAt(LONGLONG time, DWORD rate) {
    return static_cast<LONGLONG>(static_cast<double>(time) / UnitsPerSecond * rate + 0.5);
}

/// The first frame that shows at a time; the small part covers rates that have no exact number.
LONGLONG FrameAt(LONGLONG time, double rate) {
    return static_cast<LONGLONG>(static_cast<double>(time) / UnitsPerSecond * rate + 0.00001);
}

std::size_t NameStart(const std::string& path) {
    return static_cast<std::size_t>(QvGetFileNamePtrA(path.c_str()) - path.c_str());
}

/// A path without its drive, or without the server and share that take its place.
std::string BelowRoot(const std::string& path) {
    std::size_t start = path.find('\\');
    if (start == std::string::npos) return path;
    if (path.compare(start, 2, "\\\\") == 0) {
        start = path.find('\\', start + 2);
        if (start != std::string::npos) start = path.find('\\', start + 1);
        if (start == std::string::npos) return path.substr(NameStart(path));
    }
    return path.substr(start + 1);
}

/// Whatever a text holds, it leads to no other folder.
std::string PartOfName(std::string text) {
    std::ranges::replace(text, '/', '_');
    return FromNativePath(text);
}

/// ".wmv" of "*.wmv;*.asf".
std::string FirstExtension(IQvRenderFileClass* renderer) {
    WCHAR extensions[MAX_PATH]{};
    renderer->GetStrings(nullptr, 0, extensions, MAX_PATH, nullptr, 0);
    std::string first = FromWide(extensions);
    first.resize(std::min(first.find(';'), first.size()));
    return first.empty() ? first : first.substr(1);
}

/// The first stream of a kind. A file that has none is fine; one that can't be read fails whoever wants it.
template <typename Stream>
struct Source {
    ComPtr<Stream> stream;
    HRESULT failure = S_OK;

    Source(IQvReadFile* file, DWORD kind) {
        ComPtr<IQvFileStream> found;
        const HRESULT hr = file->GetStream(found.Out(), static_cast<LONG>(kind), 0, 0, 0, 0);
        if (SUCCEEDED(hr))
            stream = found.template As<Stream>();
        else if (hr != E_INVALIDARG)
            failure = hr;
    }
    DWORD Count() const { return stream || FAILED(failure) ? 1 : 0; }
};

struct Sources {
    explicit Sources(IQvReadFile* file) : audio(file, QVSTREAM_AUDIO), video(file, QVSTREAM_VIDEO) {}
    Source<IQvAudioStream> audio;
    Source<IQvVideoStream> video;
};

/// The sound as the writer will get it, through the script's effects.
HRESULT MakeAudioSource(const Sources& sources, const ConvertJobRequest& job, const WorkingFolder& folder,
                        ComPtr<AudioRenderSource>* audio) {
    if (!sources.audio.stream) return S_OK;
    *audio = ComPtr<AudioRenderSource>::Adopt(new AudioRenderSource);
    const HRESULT hr = (*audio)->Init(sources.audio.stream.Get());
    return FAILED(hr) ? hr : (*audio)->SetEffects(job.script->effects, folder.Path());
}

/// The folder that the result belongs to, and in it the working folder of the job.
HRESULT PrepareFolder(const ConvertJobRequest& job, IQvRenderFileClass* renderer, WorkingFolder& folder) {
    OutputSettings output = job.script->output;
    if (job.destination.empty() && !output.usesSourceFolder) {
        output.destinationFolder = job.script->destination.Path();
        // It was there when the batch began. Made anew in place of a disk that was removed, it would fill another one.
        if (!IsFolder(output.destinationFolder)) return CONVERT_E_FOLDERGONE;
    }
    const std::string extension = FirstExtension(renderer);
    const std::string path = job.destination.empty() ? Render_MakeDestPath(output, job.source, extension)
                                                     : Render_AppendWriterExtension(job.destination, extension);
    if (IsPathTooLong(path)) return CONVERT_E_PATHTOOLONG;
    return folder.Create(path, job.source);
}

/// Tells the renderer class what it will get. Where the source has nothing, it hears of usual formats and a count of 0.
HRESULT SetSourceFormats(IQvFileIOManager* manager, IQvRenderFileClass* renderer, const Sources& sources,
                         const AudioRenderSource* audio) {
    WAVEFORMATEX sound{WAVE_FORMAT_PCM, 2, UsualRate, UsualRate * 4, 4, 16, 0};
    if (audio) sound = PlainFormat(audio->FormatLikeSource());
    const QVAUDIO_FORMAT_EXTRA soundExtra{};

    std::vector<BYTE> picture(sizeof(BITMAPINFOHEADER));
    QVVIDEO_FORMAT_EXTRA pictureExtra{sizeof pictureExtra, -1, 0, 0, 15.0, 1.0, {}};
    if (IQvVideoStream* const video = sources.video.stream.Get()) {
        DWORD size = 0, extraSize = 0;
        HRESULT hr = video->GetFormat(nullptr, 0, &size, nullptr, 0, &extraSize);
        if (FAILED(hr)) return hr;
        picture.assign(std::max<std::size_t>(size, sizeof(BITMAPINFOHEADER)), 0);
        hr = video->GetFormat(reinterpret_cast<BITMAPINFO*>(picture.data()), size, &size, &pictureExtra,
                              sizeof pictureExtra, &extraSize);
        if (FAILED(hr)) return hr;
    } else {
        QvVideo_InitBitmapInfo(reinterpret_cast<BITMAPINFOHEADER*>(picture.data()), QVPIXEL_RGB24, 320, 240, nullptr, 0,
                               nullptr);
    }
    return manager->SetRendererSourceFormat(renderer->GetIndex(), &sound, sources.audio.Count(), &soundExtra,
                                            reinterpret_cast<const BITMAPINFOHEADER*>(picture.data()),
                                            sources.video.Count(), &pictureExtra, 1);
}

HRESULT AddAudio(IQvRenderFile* writer, const ComPtr<AudioRenderSource>& source, const WAVEFORMATEX& format,
                 const ConvertJobRequest& job) {
    const auto input = ComPtr<AudioSourceStream>::Adopt(new AudioSourceStream);
    const HRESULT hr = input->Init(source, format, SamplesAt(job.start, format.nSamplesPerSec),
                                   SamplesAt(job.length, format.nSamplesPerSec));
    return FAILED(hr) ? hr : writer->AddSource(input.Get(), 0);
}

/// Without output settings the writer gets the source's own format.
HRESULT AddVideo(IQvRenderFile* writer, IQvVideoStream* source, const QVVIDEO_SETTINGS* output,
                 const ConvertJobRequest& job) {
    double rate = 0;
    if (const HRESULT hr = source->GetFrameRate(&rate); FAILED(hr)) return hr;
    const auto input = ComPtr<VideoSourceStream>::Adopt(new VideoSourceStream);
    HRESULT hr = input->SetSource(source, FrameAt(job.start, rate), FrameAt(job.length, rate));
    if (SUCCEEDED(hr) && output && output->format)
        hr = input->SetOutputFormat(output->format, output->extra.pixelAspect);
    return FAILED(hr) ? hr : writer->AddSource(input.Get(), 0);
}

HRESULT AddWantedInputs(IQvRenderFile* writer, const QVRENDER_SETTINGS& settings, const Sources& sources,
                        ComPtr<AudioRenderSource>& audio, const ConvertJobRequest& job) {
    const bool wantsAudio = settings.audio && settings.audio->value > 0;
    const bool wantsVideo = settings.video && settings.video->value > 0;
    // Settings that name neither of them leave it to the writer.
    if (settings.audio && settings.video && !wantsAudio && !wantsVideo) return CONVERT_E_NOTHINGWANTED;
    if (wantsAudio && !audio) return FAILED(sources.audio.failure) ? sources.audio.failure : QV_E_NOAUDIO;
    if (wantsVideo && !sources.video.stream)
        return FAILED(sources.video.failure) ? sources.video.failure : QV_E_NOVIDEO;
    if (!wantsAudio) audio.Reset();  // nobody reads it: no effect need hear it, and no progress follows it
    if (wantsVideo && audio) audio->KeepLength();
    HRESULT hr = wantsAudio ? AddAudio(writer, audio, settings.audio->format, job) : S_OK;
    if (SUCCEEDED(hr) && wantsVideo) hr = AddVideo(writer, sources.video.stream.Get(), settings.video, job);
    return hr;
}

/// A source without metadata gives a result without, whatever the script holds.
void SetMetadata(IQvReadFile* file, IQvRenderFile* writer, const MetadataFields& fields) {
    ComPtr<IQvSummaryInfo> source;
    if (FAILED(file->GetSummary(source.Out())) || !source) return;
    const auto summary =
        fields.empty() ? source : ComPtr<IQvSummaryInfo>::Adopt(SummaryOverlay_Create(source.Get(), fields));
    writer->SetSummary(summary.Get());
}

HRESULT ApplyTemplate(IQvFileIOManager* manager, IQvRenderFileClass* renderer, const ScriptCopy& script) {
    IStream* const settings = script.templateSettings.Get();
    if (!settings) return manager->ApplyTemplate(renderer, script.output.templateName.c_str(), nullptr);
    settings->Seek(0, STREAM_SEEK_SET, nullptr);
    return renderer->LoadSettings(settings);
}

}  // namespace

std::string Render_MakeDestPath(const OutputSettings& output, const std::string& source, const std::string& extension) {
    std::string path = output.destinationFolder;
    if (output.usesSourceFolder)
        path = source;
    else
        path += (path.ends_with('\\') ? "" : "\\") +
                (output.keepsSubFolders ? BelowRoot(source) : source.substr(NameStart(source)));
    path.resize(ExtensionStart(path));
    if (!output.keepsName) path += PartOfName(output.appendedText);
    return path + extension;
}

std::string Render_AppendWriterExtension(const std::string& path, const std::string& extension) {
    const std::string own = path.substr(ExtensionStart(path));
    return EqualNoCase(own, extension) ? path : path + extension;
}

HRESULT Render_ConvertFormat(IQvFileIOManager* manager, IQvReadFile* file, const ConvertJobRequest& job,
                             WorkingFolder& folder, RenderJob* render) {
    const OutputSettings& output = job.script->output;
    ComPtr<IQvRenderFileClass> renderer;
    HRESULT hr = manager->GetRendererClassByID(renderer.Out(), output.format);
    if (SUCCEEDED(hr)) hr = PrepareFolder(job, renderer.Get(), folder);
    if (FAILED(hr)) return hr;

    const Sources sources(file);
    if (hr = MakeAudioSource(sources, job, folder, &render->audio); FAILED(hr)) return hr;
    {
        const ManagerLock lock(manager);
        hr = SetSourceFormats(manager, renderer.Get(), sources, render->audio.Get());
        if (SUCCEEDED(hr)) hr = ApplyTemplate(manager, renderer.Get(), *job.script);
        if (SUCCEEDED(hr))
            hr = renderer->CreateInstance(render->writer.Out(), ToWide(folder.WritePath()).c_str(), 0, nullptr);
        if (FAILED(hr)) return hr;
    }
    QVRENDER_SETTINGS* settings = nullptr;
    if (hr = render->writer->GetSettings(&settings); FAILED(hr)) return hr;
    hr = AddWantedInputs(render->writer.Get(), *settings, sources, render->audio, job);
    render->writer->FreeSettings(settings);
    if (SUCCEEDED(hr)) SetMetadata(file, render->writer.Get(), job.script->metadata);
    return hr;
}

HRESULT Render_SameFormat(IQvFileIOManager* manager, IQvReadFile* file, const ConvertJobRequest& job,
                          WorkingFolder& folder, RenderJob* render) {
    ComPtr<IQvReadFileClass> reader;
    ComPtr<IQvRenderFileClass> renderer;
    HRESULT hr = file->GetClass(reader.Out());
    if (FAILED(hr)) return hr;
    hr = reader->GetRendererClass(renderer.Out());
    if (hr == E_NOTIMPL || !renderer) return QV_E_NORENDERER;
    if (SUCCEEDED(hr)) hr = PrepareFolder(job, renderer.Get(), folder);
    if (FAILED(hr)) return hr;

    const Sources sources(file);
    for (const HRESULT failure : {sources.audio.failure, sources.video.failure})
        if (FAILED(failure)) return failure;
    if (hr = MakeAudioSource(sources, job, folder, &render->audio); FAILED(hr)) return hr;
    {
        const ManagerLock lock(manager);
        hr = SetSourceFormats(manager, renderer.Get(), sources, render->audio.Get());
        if (SUCCEEDED(hr))
            hr = renderer->CreateInstance(render->writer.Out(), ToWide(folder.WritePath()).c_str(), 0, nullptr);
        if (FAILED(hr)) return hr;
    }
    const auto deriver = render->writer.As<IQvRenderFileAutoFormat>();
    if (!deriver) return QV_E_NORENDERER;
    if (render->audio && sources.video.stream) render->audio->KeepLength();
    if (render->audio) hr = AddAudio(render->writer.Get(), render->audio, render->audio->FormatLikeSource(), job);
    if (SUCCEEDED(hr) && sources.video.stream)
        hr = AddVideo(render->writer.Get(), sources.video.stream.Get(), nullptr, job);
    if (SUCCEEDED(hr)) hr = deriver->DeriveFormat();
    if (hr == E_NOTIMPL) return QV_E_NORENDERER;
    if (SUCCEEDED(hr)) SetMetadata(file, render->writer.Get(), job.script->metadata);
    return hr;
}
