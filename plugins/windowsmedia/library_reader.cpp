#include "plugins/windowsmedia/library_reader.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <vector>

#include "platform/base/text.h"
#include "plugins/framework/asf_header.h"
#include "plugins/windowsmedia/read_file.h"

namespace {

constexpr DWORD SilentRate = 44100;
constexpr double UsualFrameRate = 15.0;

class LibraryReader final : public CFileIO {
public:
    void Destroy(DWORD freesMemory) override {
        Close();
        if (freesMemory) delete this;
    }
    LONG AddRef() override { return ++references_; }
    LONG Release() override {
        const LONG left = --references_;
        if (left == 0) Destroy(1);
        return left;
    }

    HRESULT Open(LPCSTR path, DWORD flags) override {
        if (file_) return S_OK;
        auto file = ComPtr<CWMReadFile>::Adopt(new (std::nothrow) CWMReadFile(nullptr));
        if (!file) return E_OUTOFMEMORY;
        HRESULT hr = file->SetPath(ToWide(path).c_str());
        if (SUCCEEDED(hr)) hr = file->Open(0, 32);
        if (FAILED(hr)) return hr;
        file_ = std::move(file);
        if (hr = TakeStreams(); FAILED(hr)) {
            Close();
            return hr;
        }
        if (video_) {
            DWORD size = 0;
            video_->GetFormat(nullptr, 0, &size, nullptr, 0, nullptr);
            format_.resize(size);
            hr = video_->GetFormat(reinterpret_cast<BITMAPINFO*>(format_.data()), size, &size, nullptr, 0, nullptr);
            video_->GetFrameCount(&frameCount_);
            video_->GetFrameRate(&frameRate_);
        }
        if (audio_) {
            audio_->GetFormat(&sound_, sizeof sound_, nullptr, nullptr, 0, nullptr);
            audio_->GetSampleCount(&sampleCount_);
        } else if (SUCCEEDED(hr) && (flags & QVWMF_SILENTAUDIO)) {
            isSilent_ = true;
            sound_ = {WAVE_FORMAT_PCM, 1, SilentRate, SilentRate * 2, 2, 16, 0};
            sampleCount_ = static_cast<LONGLONG>(static_cast<double>(frameCount_) / frameRate_ * SilentRate + 0.5);
        }
        return hr;
    }
    HRESULT Close() override {
        Unlock();
        video_.Reset();
        audio_.Reset();
        file_.Reset();
        format_.clear();
        isSilent_ = false;
        frameCount_ = sampleCount_ = 0;
        frameRate_ = UsualFrameRate;
        return S_OK;
    }

    BOOL HasVideo() override { return static_cast<bool>(video_); }
    BOOL HasAudio() override { return audio_ || isSilent_; }
    LONG IsSingleStream(BOOL ask) override { return ask && HasVideo() != HasAudio() ? -1 : 0; }
    HRESULT GetVideoFormat(const BITMAPINFO** format) override {
        *format = format_.empty() ? nullptr : reinterpret_cast<const BITMAPINFO*>(format_.data());
        return *format ? S_OK : E_FAIL;
    }
    HRESULT LockFrame(LONGLONG frame, void** picture, LONGLONG* lockedFrame, DWORD_PTR) override {
        if (!video_) return E_UNEXPECTED;
        HRESULT hr = S_OK;
        if (frame != lockedFrame_ || !picture_) {
            Unlock();
            hr = video_->ReadFrame(frame, &picture_, nullptr, nullptr, nullptr, nullptr, 0, nullptr);
            if (hr != S_OK) {
                picture_ = nullptr;
                return hr;
            }
            lockedFrame_ = frame;
        }
        *picture = picture_;
        if (lockedFrame) *lockedFrame = lockedFrame_;
        return hr;
    }
    LONGLONG GetFrameCount() override { return frameCount_; }
    double GetFrameRate() override { return frameRate_; }
    LONG GetVideoCodecText(LPSTR out, LONG size) override { return CodecText(HasVideo(), videoNumber_, out, size); }
    const WAVEFORMATEX* GetAudioFormat() override { return HasAudio() ? &sound_ : nullptr; }
    LONGLONG GetSampleCount() override { return sampleCount_; }
    LONG GetAudioCodecText(LPSTR out, LONG size) override {
        return CodecText(static_cast<bool>(audio_), audioNumber_, out, size);
    }
    /// What is missing is silent.
    HRESULT ReadAudio(LONGLONG position, DWORD frames, void* buffer, LONGLONG* from, DWORD* framesRead) override {
        if (!HasAudio()) return E_INVALIDARG;
        DWORD read = 0;
        const HRESULT hr = isSilent_ ? S_OK : audio_->ReadSamples(position, buffer, frames, &read);
        if (SUCCEEDED(hr)) {
            const std::size_t block = sound_.nBlockAlign;
            std::memset(static_cast<BYTE*>(buffer) + read * block, 0, (frames - read) * block);
            read = frames;
        }
        if (from) *from = position;
        if (framesRead) *framesRead = read;
        return hr;
    }

    LONG Reserved14(DWORD_PTR, DWORD_PTR) override { return 1; }
    LONG Reserved19(DWORD_PTR, LPSTR out, DWORD_PTR) override { return *out = '\0'; }
    HRESULT Reserved20(DWORD_PTR, DWORD_PTR) override { return E_NOTIMPL; }
    HRESULT Reserved21(DWORD_PTR, DWORD_PTR) override { return E_NOTIMPL; }
    LONG Reserved22() override { return 0; }
    HRESULT Reserved23(DWORD_PTR, DWORD_PTR) override { return E_NOTIMPL; }
    HRESULT Reserved24(DWORD_PTR) override { return E_NOTIMPL; }
    HRESULT Reserved25(DWORD_PTR, DWORD_PTR) override { return E_NOTIMPL; }
    HRESULT Reserved26(DWORD_PTR, DWORD_PTR) override { return E_NOTIMPL; }
    HRESULT Reserved27(DWORD_PTR, DWORD_PTR, DWORD_PTR) override { return E_NOTIMPL; }
    LONG Reserved28() override { return 0; }
    LONGLONG Reserved29() override { return 0; }

private:
    /// The first ones that can be read. Whoever wants the sound alone doesn't care what the pictures are coded with.
    HRESULT TakeStreams() {
        LONG count = 0;
        HRESULT hr = file_->GetStreamCount(&count);
        for (LONG i = 0; i < count; ++i) {
            ComPtr<IQvFileStream> stream;
            if (const HRESULT opened = file_->GetStream(stream.Out(), -1, i, 0, 0, 0); FAILED(opened)) {
                hr = opened;
            } else if (!audio_ && (audio_ = stream.As<IQvAudioStream>())) {
                audioNumber_ = i;
            } else if (!video_ && (video_ = stream.As<IQvVideoStream>())) {
                videoNumber_ = i;
            }
        }
        return audio_ || video_ ? S_OK : hr;
    }
    LONG CodecText(bool hasStream, LONG number, LPSTR out, LONG size) {
        WCHAR text[1024]{};
        if (file_ && hasStream) file_->GetStreamText(text, 1024, number, 1);
        lstrcpyn(out, !file_ ? "" : hasStream ? FromWide(text).c_str() : "<None>", size);
        return lstrlen(out);
    }
    void Unlock() {
        if (picture_) video_->UnlockFrame(TRUE);
        picture_ = nullptr;
        lockedFrame_ = -1;
    }

    LONG references_ = 0;
    ComPtr<CWMReadFile> file_;
    ComPtr<IQvVideoStream> video_;
    ComPtr<IQvAudioStream> audio_;
    LONG videoNumber_ = 0;
    LONG audioNumber_ = 0;
    std::vector<BYTE> format_;
    WAVEFORMATEX sound_{};
    bool isSilent_ = false;
    LONGLONG frameCount_ = 0;
    LONGLONG sampleCount_ = 0;
    double frameRate_ = UsualFrameRate;
    void* picture_ = nullptr;
    LONGLONG lockedFrame_ = -1;
};

}  // namespace

BOOL QvWMF_IsFile(LPCSTR path) { return CheckAsfFile(ToWide(path).c_str()) == S_OK; }

HRESULT QvWMF_GetReader(LPCSTR path, CFileIO** reader, DWORD flags) {
    *reader = nullptr;
    auto* const made = new (std::nothrow) LibraryReader;
    if (!made) return E_OUTOFMEMORY;
    made->AddRef();
    const HRESULT hr = path ? made->Open(path, flags) : S_OK;
    if (FAILED(hr))
        made->Release();
    else
        *reader = made;
    return hr;
}
