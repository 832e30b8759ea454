#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/base/file.h"
#include "platform/media/mpeg/mpeg_headers.h"

// The way of a picture or sound: program_stream finds the packets of a stream, picture_track and sound_track the coded
// units in them, each with its place on the film's time_axis. mpeg_index keeps these places, and reads on as far as
// somebody asks. unit_reader fetches the bytes of a unit, and picture_reader or sound_reader decodes them. How long a
// film is that nobody has read whole, film_length estimates.

class FileWindow;
class FilmLengths;
class MpegIndex;

/// What is the same for everybody who reads a film. Frame n is what shows at n / rate, sample k what sounds at
/// k / rate, both from the beginning of the film's time axis on.
class MpegFilm {
public:
    struct Stream {
        bool isPictures = false;
        Fraction rate;      ///< frames or samples a second
        DWORD bitRate = 0;  ///< of the coded stream
        int width = 0;
        int height = 0;
        bool isMpeg2 = false;
        DWORD profile = 0;
        DWORD level = 0;
        int channels = 0;
        int number = 0;  ///< in the file
    };

    /// S_OK, or why there is no film: the file can't be read, or isn't MPEG. Films whose files haven't changed are
    /// remembered with all that was found out about them.
    static HRESULT Open(LPCSTR path, std::shared_ptr<MpegFilm>& film);
    ~MpegFilm();

    /// Those that can be read, each kind in the order of the file.
    const std::vector<Stream>& Streams() const { return streams_; }
    /// Whether there are pictures, or sound, and none of them can be read.
    bool HasUnreadable(bool arePictures) const;
    /// Frames or samples. It comes from the time stamps at both ends until the film was read whole, and can be wrong.
    std::int64_t Length(std::size_t stream);

    // For the readers of this folder
    MpegIndex& Index() { return *index_; }
    /// The film's file, if it is still the same one. Throws a MediaFailure.
    UniqueFile OpenFile() const;

private:
    /// What tells that a file is still the same. One that was moved is opened by its new path.
    struct Key {
        std::string path;
        FileIdentity identity;
        std::int64_t size = 0;
        ULONGLONG written = 0;
        bool operator==(const Key&) const = default;
    };
    friend class FilmShelf;

    explicit MpegFilm(Key key);
    static UniqueFile OpenFile(Key& key);  ///< by its path, and learns the rest
    bool ReadStreams(FileWindow& file);

    Key key_;
    std::int64_t begin_ = 0;  ///< of the film in its file
    std::unique_ptr<MpegIndex> index_;
    std::vector<Stream> streams_;
    Lock lengthsLock_;
    std::unique_ptr<FilmLengths> finder_;
    std::vector<std::optional<std::int64_t>> lengths_;
};
