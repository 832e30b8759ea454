#pragma once

#include "platform/base/text.h"
#include "plugins/framework/read_file.h"
#include "plugins/framework/render_class.h"
#include "plugins/framework/settings_page.h"
#include "plugins/framework/write_file.h"

// A format of the tests' own, with everything that the framework asks a plug-in for.

constexpr DWORD OtherStream = 8;

class TapeSound final : public AudioStreamBase {
public:
    using AudioStreamBase::AudioStreamBase;
    void Open(LONG number, LONG numberInKind) {
        facts_ = {.number = number, .numberInKind = numberInKind, .byteRate = 2000, .codec = u"Reel"};
        SetFormat(1, 8000, 16, 16000);
    }
    HRESULT Close() override { return S_OK; }
    HRESULT ReadSamples(LONGLONG, void*, DWORD, DWORD* read) override { return *read = 0, S_FALSE; }
    HRESULT GetInfo(const void**, DWORD*) override { return E_NOTIMPL; }
};

class TapePictures final : public VideoStreamBase {
public:
    using VideoStreamBase::VideoStreamBase;
    void Open(LONG number, LONG numberInKind) {
        facts_ = {.number = number, .numberInKind = numberInKind, .byteRate = 9000, .codec = u"Frames"};
        const BITMAPINFOHEADER header{.biSize = 40, .biWidth = 32, .biHeight = 16, .biPlanes = 1, .biBitCount = 24};
        SetFormat(header, 12.5, 0, 0, 25);
    }
    HRESULT Close() override { return S_OK; }
    HRESULT ReadFrame(LONGLONG, void**, LONG*, const BITMAPINFO**, const QVVIDEO_FORMAT_EXTRA**, LONGLONG*, DWORD,
                      const QVVIDEO_COMPRESSED_FORMAT*) override {
        return S_FALSE;
    }
    HRESULT GetCompressedFormat(const QVVIDEO_COMPRESSED_FORMAT**, DWORD*) override { return E_FAIL; }
};

class TapeFile final : public ReadFileBase {
public:
    explicit TapeFile(std::vector<DWORD> kinds) : ReadFileBase(nullptr, Texts), kinds_(std::move(kinds)) {}
    HRESULT GetSummary(IQvSummaryInfo**) override { return E_NOTIMPL; }

private:
    static constexpr ReadFileTexts Texts{
        .format = 100, .sound = 101, .mono = 102, .stereo = 103, .pictures = 104, .averageRate = 71};

    HRESULT ReadInformation(FileInformation* information) override {
        *information = {20'000'000, kinds_};
        return S_OK;
    }
    void MakeStream(StreamRow& row) override {
        if (row.kind == QVSTREAM_AUDIO)
            row.audio = std::make_unique<TapeSound>(*this);
        else
            row.video = std::make_unique<TapePictures>(*this);
    }
    HRESULT OpenStream(StreamRow& row, LONG stream) override {
        if (row.audio)
            static_cast<TapeSound&>(*row.audio).Open(stream, row.numberInKind);
        else
            static_cast<TapePictures&>(*row.video).Open(stream, row.numberInKind);
        return S_OK;
    }

    std::vector<DWORD> kinds_;
};

/// Its only setting is the rate of the sound.
class TapePage final : public SettingsPageBase {
public:
    TapePage() : SettingsPageBase(200, 120, "TAPE.HLP") {}
    static constexpr int RateEdit = 201, SoundBox = 202, ResetButton = 203;

private:
    void Fill() override {
        SetDlgItemInt(Window(), RateEdit, Settings()->audio->format.nSamplesPerSec, FALSE);
        CheckDlgButton(Window(), SoundBox, Settings()->audio->value);
    }
    HRESULT Read() override {
        Settings()->audio->format.nSamplesPerSec = GetDlgItemInt(Window(), RateEdit, nullptr, FALSE);
        Settings()->audio->value = IsDlgButtonChecked(Window(), SoundBox);
        return S_OK;
    }
    HRESULT OnApply() override {
        WAVEFORMATEX& format = Settings()->audio->format;
        format.nAvgBytesPerSec = format.nSamplesPerSec * format.nBlockAlign;
        return S_OK;
    }
    void OnCommand(WORD id, WORD) override {
        if (id == ResetButton) SetDlgItemInt(Window(), RateEdit, 44100, FALSE);
    }
};

class TapeWriter final : public WriteFileBase {
public:
    TapeWriter(IQvRenderFileClass* rendererClass, HostSettings settings)
        : WriteFileBase(rendererClass, std::move(settings), {.hasOptions = true}) {}
    HRESULT Render(IQvRenderSink*) override { return E_NOTIMPL; }
    HRESULT EstimateSize(LONGLONG*) override { return E_NOTIMPL; }
    HRESULT DeriveFormat() override { return E_NOTIMPL; }
};

class TapeWriterClass final : public RenderClassBase {
public:
    TapeWriterClass() : RenderClassBase(Facts) {}
    HRESULT GetFormatText(const QVRENDER_SETTINGS*, LPWSTR, LONG, LONG) override { return S_FALSE; }
    HRESULT GetFormatValue(const QVRENDER_SETTINGS*, void*, DWORD, LONG) override { return S_FALSE; }

private:
    static constexpr RenderTemplate Templates[] = {{110, 111}, {112, 113}};
    static constexpr PageMaker Pages[] = {NewPage<TapePage>};
    static constexpr DWORD Fields[] = {FourCC("INAM"), FourCC("ICMT")};
    static constexpr RenderClassFacts Facts{.clsid = {1},
                                            .reader = {2},
                                            .streamType = QVSTREAM_AUDIO,
                                            .settingsVersion = QVRENDER_SETTINGS_VERSION,
                                            .title = 100,
                                            .extensions = 100,
                                            .typeName = 100,
                                            .templates = Templates,
                                            .pages = Pages,
                                            .summaryFields = Fields};

    HRESULT InitDefaults(HostSettings&) override { return S_OK; }
    HRESULT DeriveDefaults(HostSettings&) override { return S_OK; }
    HRESULT FillTemplate(HostSettings& settings, LONG index) override {
        settings->audio->format = {WAVE_FORMAT_PCM, 1, index ? 8000u : 22050u, index ? 16000u : 44100u, 2, 16, 0};
        return S_OK;
    }
    IQvRenderFile* NewInstance(HostSettings settings) override { return new TapeWriter(this, std::move(settings)); }
};
