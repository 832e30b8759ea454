#include "platform/media/ffmpeg/media_file.h"

#include <algorithm>

#include "platform/media/ffmpeg/misread_streams.h"

namespace {

constexpr int BufferBytes = 1 << 16;

int Read(void* file, std::uint8_t* data, int bytes) {
    DWORD read = 0;
    if (!ReadFile(file, data, static_cast<DWORD>(bytes), &read, nullptr)) return AVERROR(EIO);
    return read ? static_cast<int>(read) : AVERROR_EOF;
}

/// Its bytes are constant from FFmpeg 7 on.
using WriteCall = decltype(AVIOContext::write_packet);

constexpr WriteCall Write = [](void* file, auto* data, int bytes) {
    return WriteFile(file, data, static_cast<DWORD>(bytes), nullptr, nullptr) ? bytes : WriteFailure().code;
};

std::int64_t Seek(void* file, std::int64_t offset, int whence) {
    if (whence & AVSEEK_SIZE) return GetFileSize64(file);
    constexpr DWORD methods[] = {FILE_BEGIN, FILE_CURRENT, FILE_END};
    const LONGLONG position = SeekFile(file, offset, methods[whence & 3]);
    return position < 0 ? AVERROR(EIO) : position;
}

UniqueFile OpenToRead(const std::string& path) {
    return UniqueFile(CreateFile(path.c_str(), GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE,
                                 nullptr, OPEN_EXISTING, 0, nullptr));
}

AVIOContext* NewContext(void* opaque, decltype(&Read) read, WriteCall write, decltype(&Seek) seek) {
    std::unique_ptr<std::uint8_t, MediaDeleter<av_free>> buffer(
        CheckMedia(static_cast<std::uint8_t*>(av_malloc(BufferBytes))));
    AVIOContext* const context =
        CheckMedia(avio_alloc_context(buffer.get(), BufferBytes, write != nullptr, opaque, read, write, seek));
    buffer.release();
    // Writers would pass on each packet alone, and network places take as long for one as for a full buffer.
    context->min_packet_size = BufferBytes;
    return context;
}

}  // namespace

MediaFile::MediaFile(HANDLE file, Use use)
    : context_(NewContext(file, Read, use == Use::Write ? Write : nullptr, Seek)) {}

int MediaFile::Patched::Read(std::span<BYTE> data) try {
    const std::int64_t begin = SeekFile(file, 0, FILE_CURRENT);
    if (tape) {
        const std::size_t read = tape->Read(begin, data);
        if (SeekFile(file, begin + static_cast<std::int64_t>(read), FILE_BEGIN) < 0) return AVERROR(EIO);
        return read ? static_cast<int>(read) : AVERROR_EOF;
    }
    const int read = ::Read(file, data.data(), static_cast<int>(data.size()));
    for (const FilePatch& patch : patches) {
        const std::int64_t from = std::max(begin, patch.place);
        const std::int64_t to = std::min(begin + read, patch.place + std::ssize(patch.bytes));
        if (from < to)
            std::copy_n(patch.bytes.begin() + (from - patch.place), to - from, data.begin() + (from - begin));
    }
    return read;
} catch (const MediaFailure& failure) {
    return failure.code;
}

MediaFile::MediaFile(HANDLE file, FilePatches patches)
    : patched_(new Patched{file, std::move(patches), {}}),
      context_(NewContext(
          patched_.get(),
          [](void* opaque, std::uint8_t* data, int bytes) {
              return static_cast<Patched*>(opaque)->Read({data, static_cast<std::size_t>(bytes)});
          },
          nullptr,
          [](void* opaque, std::int64_t offset, int whence) {
              return Seek(static_cast<Patched*>(opaque)->file, offset, whence);
          })) {}

void MediaFile::ReadAsTape() {
    const std::int64_t place = avio_tell(context_);
    patched_->tape.emplace(patched_->file, place);
    // What was read ahead is forgotten.
    if (SeekFile(patched_->file, place, FILE_BEGIN) < 0) throw MediaFailure{AVERROR(EIO)};
    context_->buf_ptr = context_->buf_end = context_->buffer;
    context_->pos = place;
}

MediaFile::MediaFile(WriteBytes write)
    : write_(std::move(write)),
      context_(NewContext(
          &write_, nullptr,
          [](void* write, auto* data, int bytes) {
              const bool isDone = (*static_cast<WriteBytes*>(write))(data, static_cast<DWORD>(bytes));
              return isDone ? bytes : WriteFailure().code;
          },
          nullptr)) {}

MediaFile::~MediaFile() {
    av_freep(&context_->buffer);
    avio_context_free(&context_);
}

/// EIO stays for what couldn't be read.
MediaFailure WriteFailure() { return {GetLastError() == ERROR_DISK_FULL ? AVERROR(ENOSPC) : AVERROR(EROFS)}; }

struct MediaContainer::OtherFile {
    explicit OtherFile(const std::string& path) : file(OpenToRead(path)), io(file.get(), MediaFile::Use::Read) {}
    UniqueFile file;
    MediaFile io;
};

MediaContainer::MediaContainer(LPCSTR path, const char* readers, const FilePatches& patches)
    : path_(path), file_(OpenToRead(path_)), io_(file_.get(), patches) {
    if (!file_) throw MediaFailure{AVERROR(ENOENT)};
    AVFormatContext* opened = CheckMedia(avformat_alloc_context());
    opened->pb = io_.Context();
    opened->flags |= AVFMT_FLAG_CUSTOM_IO;
    opened->format_whitelist = av_strdup(readers);
    opened->opaque = this;
    opened->io_open = OpenOther;
    opened->io_close2 = [](AVFormatContext*, AVIOContext*) { return 0; };  // they go with the container
    // Times in Windows Media never begin anew: where the first one is damaged, all others would seem to.
    if (std::string_view(readers) == "asf") opened->correct_ts_overflow = 0;
    AVDictionary* options = nullptr;
    av_dict_set(&options, "enable_drefs", "1", 0);
    // A single reader is asked at once: the cover in front of a song can look like any film.
    const AVInputFormat* const reader = av_find_input_format(readers);
    const int result = avformat_open_input(&opened, "", reader, &options);  // frees it when it fails
    av_dict_free(&options);
    CheckMedia(result);
    format_.reset(opened);
    const std::string_view name = format_->iformat->name;
    if (name == "dv") io_.ReadAsTape();
    CheckMedia(avformat_find_stream_info(format_.get(), nullptr));
    if (name == "dv") FindLateSound(*format_);
    if (name.starts_with("mov") && !HasOtherFiles()) isUnfinished_ = MeasureFragments(*format_);
}

bool MediaContainer::HasDamagedSizes() const { return !HasOtherFiles() && ::HasDamagedSizes(*format_); }

std::string PathFrom(const std::string& movie, const std::string& name) {
    const bool leadsOut =
        name.starts_with('/') || name.find("..") != std::string::npos || name.find_first_of(":\\") != std::string::npos;
    const std::string own = ToNativePath(movie);
    return leadsOut ? std::string() : own.substr(0, own.rfind('/') + 1) + name;
}

int MediaContainer::OpenOther(AVFormatContext* format, AVIOContext** io, const char* url, int flags, AVDictionary**) {
    auto& self = *static_cast<MediaContainer*>(format->opaque);
    const std::string path = PathFrom(self.path_, url);
    if (flags != AVIO_FLAG_READ || path.empty()) return AVERROR(EACCES);
    OtherFile& other = self.others_.emplace_back(path);
    if (!other.file) {
        self.others_.pop_back();
        return AVERROR(ENOENT);
    }
    *io = other.io.Context();
    return 0;
}

MediaContainer::~MediaContainer() = default;

MediaOutput::MediaOutput(HANDLE file, const char* writer, Order order)
    : io_(file, MediaFile::Use::Write), order_(order) {
    Open(writer);
}

MediaOutput::MediaOutput(WriteBytes write, const char* writer, Order order) : io_(std::move(write)), order_(order) {
    Open(writer);
}

void MediaOutput::Open(const char* writer) {
    CheckMedia(avformat_alloc_output_context2(&format_, nullptr, writer, nullptr));
    format_->pb = io_.Context();
}

MediaOutput::~MediaOutput() { avformat_free_context(format_); }

void MediaOutput::AddTrack(const TrackCoder& coder) {
    coder.Describe(*CheckMedia(avformat_new_stream(format_, nullptr)));
}

void MediaOutput::WriteHeader(const char* options) {
    AVDictionary* settings = nullptr;
    int result = av_dict_parse_string(&settings, options, "=", ":", 0);
    if (result >= 0) result = avformat_write_header(format_, &settings);
    av_dict_free(&settings);
    CheckMedia(result);
}

void MediaOutput::Write(std::size_t track, PacketPtr packet) {
    packet->stream_index = static_cast<int>(track);
    av_packet_rescale_ts(packet.get(), packet->time_base, format_->streams[track]->time_base);
    CheckMedia((order_ == Order::ByTime ? av_interleaved_write_frame : av_write_frame)(format_, packet.get()));
}

void MediaOutput::Finish() {
    CheckMedia(av_write_trailer(format_));
    avio_flush(format_->pb);
    CheckMedia(format_->pb->error);
}
