#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <fstream>
#include <memory>

#include "app/conversion/job/audio_render_source.h"
#include "kernel/audio/wave_file.h"
#include "tests/app/conversion/fakes.h"

// Sound through the effects of a job, without any coding. What comes out can be saved and listened to.

struct Sound {
    WAVEFORMATEX format{};
    std::vector<BYTE> bytes;

    LONGLONG Frames() const { return static_cast<LONGLONG>(bytes.size() / format.nBlockAlign); }
    template <typename Sample>
    const Sample* As() const {
        return reinterpret_cast<const Sample*>(bytes.data());
    }

    /// From a function of frame and channel.
    template <typename Sample>
    static Sound Make(const WAVEFORMATEX& format, LONGLONG frames, const FakeAudio::Sample& sample) {
        Sound sound{format, {}};
        for (LONGLONG frame = 0; frame < frames; ++frame)
            for (int channel = 0; channel < format.nChannels; ++channel) {
                const auto value = static_cast<Sample>(sample(frame, channel));
                const auto* data = reinterpret_cast<const BYTE*>(&value);
                sound.bytes.insert(sound.bytes.end(), data, data + sizeof value);
            }
        return sound;
    }
    static Sound Load(const std::string& native) {
        LONGLONG frames = 0, offset = 0;
        const std::unique_ptr<WAVEFORMATEX, decltype(&std::free)> format(
            QvGetFileWfx(FromNativePath(native).c_str(), &frames, &offset), std::free);
        if (!format) return {};
        Sound sound{*format, std::vector<BYTE>(static_cast<std::size_t>(frames) * format->nBlockAlign)};
        std::ifstream file(native, std::ios::binary);
        file.seekg(offset);
        file.read(reinterpret_cast<char*>(sound.bytes.data()), static_cast<std::streamsize>(sound.bytes.size()));
        return sound;
    }
    void Save(const std::string& native) const {
        std::ofstream file(native, std::ios::binary);
        const auto put = [&](const void* data, std::size_t size) {
            file.write(static_cast<const char*>(data), static_cast<std::streamsize>(size));
        };
        const DWORD formatSize = sizeof format, size = static_cast<DWORD>(bytes.size()),
                    whole = 4 + 8 + formatSize + 8 + size;
        put("RIFF", 4), put(&whole, 4), put("WAVEfmt ", 8), put(&formatSize, 4), put(&format, formatSize);
        put("data", 4), put(&size, 4), put(bytes.data(), bytes.size());
    }
};

/// A sink that only counts passes, and may refuse.
struct EffectSink final : ComObject<IQvRenderSink> {
    HRESULT BeginPass(LPCWSTR text, LONGLONG) override { return passes.push_back(FromWide(text)), S_OK; }
    HRESULT SetStatusText(LPCWSTR) override { return S_OK; }
    HRESULT Begin(LONGLONG) override { return S_OK; }
    HRESULT Progress(LONGLONG) override { return result; }
    HRESULT IsCancelled() override { return S_OK; }
    HRESULT ReservedSink(DWORD_PTR) override { return S_OK; }
    std::vector<std::string> passes;
    HRESULT result = S_OK;
};

struct EffectRun {
    LONGLONG bufferDuration = AudioRenderSource::UsualBuffer;
    DWORD readFrames = 10000;  ///< at a time
    HRESULT result = S_OK;
    std::vector<std::string> passes;

    /// What the writer of a job would read.
    Sound Through(const std::vector<FxCopy>& effects, const Sound& source, const std::string& folder) {
        const auto stream = ComPtr<FakeAudio>::Adopt(new FakeAudio(source.format, source.bytes));
        const auto render = ComPtr<AudioRenderSource>::Adopt(new AudioRenderSource);
        const auto sink = ComPtr<EffectSink>::Adopt(new EffectSink);
        result = render->Init(stream.Get());
        if (SUCCEEDED(result)) result = render->SetEffects(effects, folder, bufferDuration);
        if (SUCCEEDED(result)) result = render->RunPrescans(*sink.Get());
        if (SUCCEEDED(result)) result = render->Rewind();
        passes = sink->passes;
        Sound out{render->OutputFormat(), {}};
        std::vector<BYTE> block(std::size_t{readFrames} * out.format.nBlockAlign);
        for (LONGLONG position = 0; SUCCEEDED(result);) {
            DWORD read = 0;
            result = render->Read(position, block.data(), readFrames, &read);
            if (result != S_OK) break;
            out.bytes.insert(out.bytes.end(), block.begin(), block.begin() + read * out.format.nBlockAlign);
            position += read;
        }
        return out;
    }
};
