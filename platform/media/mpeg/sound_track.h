#pragma once

#include "platform/media/mpeg/mpeg_headers.h"
#include "platform/media/mpeg/time_axis.h"
#include "platform/media/mpeg/unit_table.h"

/// What the encoder of a song says of it.
struct NotedSong {
    std::int64_t samples;
    std::int64_t bytes;  ///< up to its end
};

/// Finds the frames of sound in a stream and gives each its place in time, without decoding any.
class SoundTrack {
public:
    /// `stream`: its number among the packets.
    SoundTrack(UnitTable& table, TimeAxis& axis, int stream);

    int Stream() const { return stream_; }
    /// The film goes on with the sound of another stream, which may have another coding.
    void ChangeTo(int stream);
    /// The next bytes of the stream, and the packet that they come from.
    void Add(std::span<const BYTE> data, std::int64_t packet, std::int64_t stamp);
    /// What comes next doesn't continue what came before.
    void BeginFilm();
    /// The film goes on, but its stamps count anew.
    void BeginCount() { trail_.ForgetStamps(); }
    void End();

    /// Gives the frames their places that came before the time axis was placed. When no picture will do that, the first
    /// of them begins the film.
    void PlaceWaiting(bool hasPictures);
    /// Frames in front of this time can't change any more.
    void SettleBefore(std::int64_t ticks);

    /// The stream is whole. What its encoder filled up at the end doesn't sound.
    void LeaveOutPadding();

    /// Nothing when a file of this size isn't as its encoder wrote it.
    std::optional<NotedSong> Noted(std::int64_t filmSize) const;
    /// Behind the last frame that has its place.
    std::int64_t EndTicks() const;
    /// Of the first frame; nothing until there was one.
    const std::optional<SoundHeader>& Format() const { return format_; }

private:
    struct Frame {
        std::uint32_t unit;
        int samples;
        int rate;
        std::int64_t stamp;
        bool agrees;  ///< the stamp, with the clock of its packet
    };

    using HeaderReader = std::optional<SoundHeader> (*)(std::span<const BYTE> data);

    void TakePacket(std::span<const BYTE> data);
    void TakeFrames(bool isLast);
    bool TakeFrame(std::span<const BYTE> data, bool isLast);
    void Take(std::size_t bytes);
    void TakeWaste(std::size_t bytes);
    /// `canBegin`: whether decoding can begin with it.
    void AddUnit(const SoundHeader& header, bool canBegin = true);
    void Place(const Frame& frame);
    std::size_t FindHeader(std::span<const BYTE> data, const std::optional<SoundHeader>& like) const;
    std::int64_t SampleAt(std::int64_t ticks) const;

    UnitTable& table_;
    TimeAxis& axis_;
    int stream_;
    HeaderReader read_;
    PcmRest rest_;
    PacketTrail trail_;
    std::optional<SoundHeader> format_;

    std::vector<BYTE> bytes_;  ///< of the stream that aren't in a unit yet
    std::size_t taken_ = 0;    ///< of these bytes
    std::int64_t offset_ = 0;  ///< of the first that isn't taken
    std::optional<SoundHeader> last_;
    std::optional<SoundNotes> notes_;
    std::int64_t notesOffset_ = 0;
    std::int64_t frames_ = 0;  ///< that have their places

    std::vector<Frame> waiting_;
    int filmNumber_ = 0;
    bool hasBegun_ = false;
    std::int64_t next_ = 0;                                              ///< the sample behind the last frame
    std::int64_t remainder_ = 0;                                         ///< of its exact place, in parts of a sample
    std::int64_t stretch_ = 0;                                           ///< samples that each frame lasts longer
    std::int64_t sinceStamp_ = 0;                                        ///< frames since one had a stamp
    std::int64_t lastStart_ = std::numeric_limits<std::int64_t>::min();  ///< of what sounds
    std::uint32_t sinceEntry_ = 0;
};
