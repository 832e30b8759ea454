#pragma once

#include <deque>
#include <functional>
#include <optional>
#include <span>
#include <string>

#include "platform/base/file.h"
#include "platform/media/ffmpeg/file_patch.h"
#include "platform/media/ffmpeg/tape_frames.h"
#include "platform/media/ffmpeg/track_coder.h"
#include "platform/media/media_texts.h"

/// Writes what comes next. False when that fails, with the reason as the thread's last error.
using WriteBytes = std::function<bool(const BYTE* data, DWORD bytes)>;

/// A file of our layer, for FFmpeg's readers and writers. The handle belongs to somebody else.
class MediaFile {
public:
    enum class Use { Read, Write };
    MediaFile(HANDLE file, Use use);
    MediaFile(HANDLE file, FilePatches patches);
    /// For writers that never go back.
    explicit MediaFile(WriteBytes write);
    ~MediaFile();
    MediaFile(const MediaFile&) = delete;
    MediaFile& operator=(const MediaFile&) = delete;
    AVIOContext* Context() const { return context_; }
    /// From here on, a patched file is read as the frames of a tape.
    void ReadAsTape();

private:
    struct Patched {
        HANDLE file;
        FilePatches patches;
        std::optional<TapeFrames> tape;

        int Read(std::span<BYTE> data);
    };

    WriteBytes write_;
    std::unique_ptr<Patched> patched_;
    AVIOContext* context_ = nullptr;
};

/// What a write that just failed came to.
MediaFailure WriteFailure();

/// A file that a movie names, in the movie's own folder or below. Empty for names that lead out of it.
std::string PathFrom(const std::string& movie, const std::string& name);

/// A container that is read, with its own view of the file. `readers` names FFmpeg's readers that may open it: others
/// would follow whatever a play list names. Movies can have their data in other files; those are only looked for in the
/// movie's own folder and below.
class MediaContainer {
public:
    MediaContainer(LPCSTR path, const char* readers, const FilePatches& patches = {});
    ~MediaContainer();
    MediaContainer(const MediaContainer&) = delete;
    MediaContainer& operator=(const MediaContainer&) = delete;
    AVFormatContext* operator->() const { return format_.get(); }
    AVFormatContext* get() const { return format_.get(); }
    bool HasOtherFiles() const { return !others_.empty(); }
    /// Whether it is a recording that lost its power. It lasts as long as its data do.
    bool IsUnfinished() const { return isUnfinished_; }
    /// Whether the index has packets that go beyond the file. FFmpeg answers to some as if there was no memory left.
    bool HasDamagedSizes() const;
    std::vector<MediaText> Texts() const;

private:
    struct OtherFile;
    static int OpenOther(AVFormatContext* format, AVIOContext** io, const char* url, int flags, AVDictionary** options);

    const std::string path_;
    UniqueFile file_;
    MediaFile io_;
    std::deque<OtherFile> others_;
    std::unique_ptr<AVFormatContext, MediaDeleter<avformat_close_input>> format_;
    bool isUnfinished_ = false;
};

/// A container that is written by the writer of FFmpeg that is named, into a file of somebody else.
class MediaOutput {
public:
    /// Packets are written as they come, or in the order of their times: then they wait for those of the other tracks.
    enum class Order { AsTheyCome, ByTime };
    MediaOutput(HANDLE file, const char* writer, Order order);
    MediaOutput(WriteBytes write, const char* writer, Order order);
    ~MediaOutput();
    MediaOutput(const MediaOutput&) = delete;
    MediaOutput& operator=(const MediaOutput&) = delete;
    AVFormatContext* operator->() const { return format_; }
    AVFormatContext* get() const { return format_; }

    /// All tracks come first, then the header.
    void AddTrack(const TrackCoder& coder);
    /// Options are "name=value" texts with ':' between them.
    void WriteHeader(const char* options = "");
    /// Its time counts in the unit of its coder.
    void Write(std::size_t track, PacketPtr packet);
    void Finish();

private:
    void Open(const char* writer);

    MediaFile io_;
    Order order_;
    AVFormatContext* format_ = nullptr;
};
