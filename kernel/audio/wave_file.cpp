#include "kernel/audio/wave_file.h"

#include <algorithm>
#include <cstdlib>
#include <memory>

#include "kernel/audio/sample_types.h"
#include "kernel/runtime/iff.h"
#include "kernel/runtime/riff.h"

namespace {

struct FreeRecord {
    void operator()(WAVEFORMATEX* record) const { std::free(record); }
};
using FormatRecord = std::unique_ptr<WAVEFORMATEX, FreeRecord>;

FormatRecord MakeRecord(std::size_t bytes) {
    return FormatRecord(static_cast<WAVEFORMATEX*>(std::calloc(1, std::max(bytes, sizeof(WAVEFORMATEX)))));
}

/// What sound a file describes, and where it lies.
struct WaveData {
    FormatRecord format;
    LONGLONG frames = 0;
    LONGLONG offset = 0;
};

bool IsWaveFile(HANDLE file, LONGLONG* remaining) {
    DWORD size = 0, formType = 0;
    if (SeekFile(file, 0, FILE_BEGIN) != 0 || FAILED(riff_ReadFileID(file, &size, &formType))) return false;
    *remaining = size;
    return formType == FourCC("WAVE");
}

FormatRecord ReadFormatChunk(HANDLE file, LONGLONG remaining) {
    DWORD size = 0;
    if (FAILED(riff_FindChunkHeader(file, FourCC("fmt "), &size, &remaining))) return nullptr;
    const LONGLONG left = GetFileSize64(file) - SeekFile(file, 0, FILE_CURRENT);
    if (size > left) return nullptr;
    FormatRecord format = MakeRecord(size);
    if (!format || FAILED(riff_ReadData(file, format.get(), size))) return nullptr;
    const std::size_t extra = size > sizeof(WAVEFORMATEX) ? size - sizeof(WAVEFORMATEX) : 0;
    format->cbSize = static_cast<WORD>(std::min<std::size_t>(format->cbSize, extra));
    QvAudio_FixBadWfx(format.get());
    return format;
}

WaveData ReadWave(HANDLE file, LONGLONG remaining) {
    WaveData wave{ReadFormatChunk(file, remaining)};
    if (!wave.format || !IsPlainFormat(*wave.format) || !IsWaveFile(file, &remaining)) return {};
    DWORD size = 0;
    if (FAILED(riff_FindChunkHeader(file, FourCC("data"), &size, &remaining))) return {};
    wave.offset = SeekFile(file, 0, FILE_CURRENT);
    wave.frames = size / wave.format->nBlockAlign;
    return wave;
}

WaveData ReadAiff(HANDLE file) {
    DWORD frames = 0, offset = 0;
    FormatRecord format = MakeRecord(sizeof(WAVEFORMATEX));
    if (!format || SeekFile(file, 0, FILE_BEGIN) != 0 || FAILED(iff_GetAIFFWfx(file, format.get(), &frames, &offset)) ||
        format->nChannels == 0)
        return {};
    return {std::move(format), frames, offset};
}

}  // namespace

WAVEFORMATEX* QvGetFileWfx(LPCSTR path, LONGLONG* frames, LONGLONG* dataOffset) {
    const UniqueFile file(CreateFile(path, GENERIC_READ, FILE_SHARE_READ, nullptr, OPEN_EXISTING, 0, nullptr));
    if (!file) return nullptr;
    LONGLONG remaining = 0;
    WaveData sound = IsWaveFile(file.get(), &remaining) ? ReadWave(file.get(), remaining) : ReadAiff(file.get());
    if (frames) *frames = sound.frames;
    if (dataOffset) *dataOffset = sound.offset;
    return sound.format.release();
}
