#pragma once

#include <algorithm>
#include <cmath>
#include <cstring>
#include <functional>
#include <numbers>
#include <string>
#include <vector>

#include "kernel/fileio/contract/host.h"
#include "kernel/runtime/results.h"
#include "platform/base/text.h"

// A format plug-in in a few lines: its files hold what a test gives them.

/// Sound of one frame after the other from a function of frame and channel.
class FakeAudio final : public ComObject<IQvAudioStream> {
public:
    using Sample = std::function<double(LONGLONG frame, int channel)>;
    FakeAudio(WORD channels, DWORD rate, LONGLONG frames, Sample sample)
        : format{WAVE_FORMAT_PCM, channels, rate, rate * channels * 2, static_cast<WORD>(channels * 2), 16, 0},
          frames_(frames),
          sample_(std::move(sample)) {}
    /// Of what a test has made, with samples of any kind.
    FakeAudio(const WAVEFORMATEX& madeFormat, std::vector<BYTE> bytes)
        : format(madeFormat),
          frames_(static_cast<LONGLONG>(bytes.size() / madeFormat.nBlockAlign)),
          bytes_(std::move(bytes)) {}

    HRESULT ReadSamples(LONGLONG position, void* buffer, DWORD frames, DWORD* read) override {
        if (position + frames > brokenAt) return *read = 0, QV_E_READ;
        const LONGLONG left = std::max<LONGLONG>(frames_ - position, 0);
        *read = static_cast<DWORD>(std::min<LONGLONG>(frames, left));
        if (!sample_) {
            std::copy_n(bytes_.begin() + position * format.nBlockAlign, *read * format.nBlockAlign,
                        static_cast<BYTE*>(buffer));
            if (countsBytes) *read *= format.nBlockAlign;
            return *read ? S_OK : S_FALSE;
        }
        auto* out = static_cast<std::int16_t*>(buffer);
        for (DWORD frame = 0; frame < *read; ++frame)
            for (int channel = 0; channel < format.nChannels; ++channel)
                *out++ = static_cast<std::int16_t>(sample_(position + frame, channel));
        return *read ? S_OK : S_FALSE;
    }
    HRESULT GetSampleCount(LONGLONG* frames) override { return *frames = frames_, S_OK; }
    HRESULT GetFormat(WAVEFORMATEX* out, DWORD, DWORD* size, QVAUDIO_FORMAT_EXTRA*, DWORD, DWORD*) override {
        if (out) *out = format;
        if (size) *size = sizeof format;
        return S_OK;
    }
    HRESULT SetOutputFormat(const WAVEFORMATEX*, const QVAUDIO_FORMAT_EXTRA*) override { return S_OK; }
    HRESULT GetFormatPointers(const WAVEFORMATEX**, const QVAUDIO_FORMAT_EXTRA**) override { return E_NOTIMPL; }
    HRESULT ReservedAudio1(DWORD_PTR, DWORD_PTR, DWORD_PTR) override { return E_NOTIMPL; }
    HRESULT ReservedAudio2(DWORD_PTR) override { return E_NOTIMPL; }
    HRESULT GetClass(IQvReadFileClass**) override { return E_NOTIMPL; }
    IQvReadFile* GetReadFile() override { return nullptr; }
    HRESULT GetFlags(DWORD* flags) override { return *flags = 0, S_OK; }
    HRESULT GetStreamId(DWORD*, LONG*, LONG*) override { return E_NOTIMPL; }
    HRESULT GetDuration(LONGLONG* duration) override {
        return *duration = frames_ * 10'000'000 / format.nSamplesPerSec, S_OK;
    }
    HRESULT GetStart(LONGLONG* start) override { return *start = 0, S_OK; }
    HRESULT SetOwnerThread(DWORD) override { return S_OK; }
    HRESULT Close() override { return S_OK; }

    WAVEFORMATEX format;
    LONGLONG brokenAt = INT64_MAX;  ///< from this frame on nothing can be read
    bool countsBytes = false;       ///< and not frames, as it should

private:
    LONGLONG frames_;
    Sample sample_;
    std::vector<BYTE> bytes_;
};

/// Rows as plug-ins hand them out: what a seek answers isn't a place in bytes.
class FakeRows final : public StreamBase {
public:
    void Append(const void* data, std::size_t size) { bytes_.append(static_cast<const char*>(data), size); }

    HRESULT Read(void* data, ULONG bytes, ULONG* read) override {
        *read = static_cast<ULONG>(bytes_.copy(static_cast<char*>(data), bytes, position_));
        position_ += *read;
        return S_OK;
    }
    HRESULT Seek(LONGLONG, DWORD, ULONGLONG* position) override {
        if (position) *position = 0;
        position_ = 0;
        return S_OK;
    }

private:
    std::string bytes_;
    std::size_t position_ = 0;
};

/// Texts by their codes.
class FakeSummary final : public ComObject<IQvSummaryInfo> {
public:
    using Texts = std::vector<std::pair<DWORD, std::string>>;
    explicit FakeSummary(Texts texts, Texts unlisted = {}) : texts_(std::move(texts)), unlisted_(std::move(unlisted)) {}
    HRESULT GetMarkers(IStream**) override { return E_FAIL; }
    HRESULT GetCommands(IStream**) override { return E_FAIL; }
    HRESULT GetThirdList(IStream**) override { return E_FAIL; }
    HRESULT GetText(DWORD id, LPWSTR out, LONG size) override {
        for (const Texts* const texts : {&texts_, &unlisted_})
            for (const auto& [code, text] : *texts)
                if (code == id) return lstrcpynW(out, ToWide(text).c_str(), size), S_OK;
        return S_FALSE;
    }
    HRESULT GetTextItems(IStream** rows) override {
        auto stream = ComPtr<FakeRows>::Adopt(new FakeRows);
        const QVROWS_HEADER header{.rows = static_cast<DWORD>(texts_.size())};
        stream->Append(&header, sizeof header);
        for (const auto& [code, text] : texts_) {
            const std::u16string wide = ToWide(text);
            const QVTEXT_ITEM item{sizeof item, code, static_cast<DWORD>((wide.size() + 1) * sizeof(WCHAR))};
            stream->Append(&item, sizeof item);
            stream->Append(wide.c_str(), item.textBytes);
        }
        *rows = stream.Detach();
        return S_OK;
    }

private:
    Texts texts_, unlisted_;
};
