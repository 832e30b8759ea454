#pragma once

#include <memory>

#include "platform/base/sync.h"
#include "platform/media/mpeg/picture_track.h"
#include "platform/media/mpeg/sound_track.h"

/// What a film consists of: place, time and use of every coded picture and frame of sound, without decoding any. It
/// grows as the film is read, and everybody who reads the film shares it.
class MpegIndex {
public:
    enum class Kind { Program, Pictures, Sound };
    /// Begins at a place inside of the file for those who want to know only its end, or where something else precedes.
    explicit MpegIndex(Kind kind, std::int64_t begin = 0);

    struct Stream {
        int number = 0;           ///< among the packets
        SequenceHeader pictures;  ///< its width is 0 for sound
        std::optional<SoundHeader> sound;
    };
    /// Reads on until everything that the film begins with is known.
    std::vector<Stream> ReadStreams(FileWindow& file);
    /// Whether the film has pictures, or sound, and all of that in codings that nobody here can read.
    bool HasUnreadable(bool arePictures);

    // Streams have their places in that list.

    /// Reads on until the unit is settled. Nothing behind the last.
    std::optional<Unit> UnitAt(std::size_t stream, std::uint32_t unit, FileWindow& file);
    /// Reads on until the frame or sample is settled, and answers where its decoding can begin. Nothing at the end.
    std::optional<UnitEntry> EntryFor(std::size_t stream, std::int64_t position, FileWindow& file);
    /// The last entry that isn't behind the unit, or the first.
    UnitEntry EntryBefore(std::size_t stream, std::uint32_t unit);
    std::vector<BYTE> Sequence(std::size_t stream, std::int32_t number);
    /// The number of the packets in which a unit lies.
    int PacketsOf(std::size_t stream, std::uint32_t unit);
    void ReadSample(FileWindow& file);  ///< enough to judge the rest by
    void ReadWhole(FileWindow& file);

    /// Frames or samples as far as the film was read.
    std::int64_t Length(std::size_t stream);
    /// What the film itself says about that.
    std::optional<NotedSong> Noted(std::size_t stream, std::int64_t filmSize);
    bool IsProgram() const { return kind_ == Kind::Program; }
    bool IsComplete();
    std::int64_t BytesRead();
    // The time stamps of the film's begin and of the end of what was read of a stream. Nothing without stamps.
    std::optional<std::int64_t> BeginStamp(FileWindow& file);
    std::optional<std::int64_t> EndStamp(int number);
    /// The number of the first picture, as the stream itself counts them.
    std::optional<std::int64_t> FirstNumber();
    std::size_t MemoryBytes();

private:
    struct Track {
        int number;
        int packets = 0;
        bool isSure = false;  ///< that there is such a stream
        std::int64_t lastStamp = NoStamp;
        int trust = 0;  ///< in its time stamps
        UnitTable table;
        TimeAxis ownAxis;  ///< of further streams of pictures
        std::optional<PictureTrack> pictures;
        std::optional<SoundTrack> sound;

        bool IsKnown() const { return pictures ? pictures->Format().width > 0 : sound->Format().has_value(); }
    };

    template <typename Ready>
    void ReadUntil(FileWindow& file, Ready isReady);
    void Extend(FileWindow& file);
    void AddProgramItem(const ProgramItem& item, std::span<const BYTE> payload, bool standsIn);
    bool StandsIn(FileWindow& file, const ProgramItem& item);
    bool IsLeap(std::int64_t clock) const;
    bool IsClockDamaged(FileWindow& file, const ProgramItem& pack) const;
    bool GoesOn(FileWindow& file, std::int64_t position);
    void FindPicture(FileWindow& file, std::int64_t position, int stream);
    void CheckProtection(std::span<const BYTE> pictures);
    void BeginFilm();
    void AwaitSound();
    void BeginCount();
    void End();
    void Settle();
    bool AreStreamsFound() const;
    bool AreUnreadable(bool arePictures) const;
    Track* FindTrack(int number);
    Track* FirstSound();
    Track& AddTrack(int number);
    bool HasPictures() const;

    const Kind kind_;
    const std::int64_t begin_;
    Lock scanning_;  ///< of the one who reads on
    /// Of everything below, for moments only. Nobody but the one who reads on changes that, so he looks at it without.
    Lock data_;
    std::int64_t position_;
    std::int64_t filmPosition_;
    bool isComplete_ = false;
    bool areStreamsKnown_ = false;
    TimeAxis axis_;
    std::int64_t lastClock_ = NoStamp;
    int scrambled_ = 0;                          ///< packets with pictures
    bool awaitsSoundBegin_ = false;              ///< of a film that counts from its beginning
    std::int64_t picturePosition_ = -1;          ///< up to here the file was searched for the next picture
    std::optional<PictureHeaders> nextPicture_;  ///< what was found
    std::int64_t soundPosition_ = -1;            ///< where the first sound goes on for sure
    std::optional<std::int64_t> beginStamp_;
    std::vector<std::unique_ptr<Track>> tracks_;
    bool hasUnreadablePictures_ = false;
    bool hasUnreadableSound_ = false;
};
