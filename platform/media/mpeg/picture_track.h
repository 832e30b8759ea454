#pragma once

#include "platform/media/mpeg/mpeg_headers.h"
#include "platform/media/mpeg/time_axis.h"
#include "platform/media/mpeg/unit_table.h"

/// Finds the coded pictures of a stream and gives each its place in time, without decoding any.
class PictureTrack {
public:
    PictureTrack(UnitTable& table, TimeAxis& axis) : table_(table), axis_(axis) {}

    /// The next bytes of the stream, and the packet that they come from.
    void Add(std::span<const BYTE> data, std::int64_t packet, std::int64_t stamp);
    /// What comes next doesn't continue what came before.
    void BeginFilm();
    /// Whether the numbers of a picture are those of the next one.
    bool IsFollowedBy(const PictureHeaders& next) const;
    /// The film goes on, but its stamps count anew.
    void BeginCount();
    void End();
    /// The last picture shows up to the present time of the film.
    void StayUntilNow() {
        if (format_.width > 0) table_.length = FrameAt(axis_.Now());
    }

    /// Of the first sequence; its width is 0 until there was one.
    const SequenceHeader& Format() const { return format_; }
    /// The number of the first picture by the times of the groups; nothing without them.
    const std::optional<std::int64_t>& FirstNumber() const { return firstNumber_; }
    std::int64_t FrameTicks() const { return TicksPerSecond * format_.rate.denominator / format_.rate.numerator; }

private:
    struct Picture {
        std::uint32_t unit;
        PictureType type;
        int structure;
        bool isClosedGroup;
        bool isBrokenGroup;
        std::int64_t stamp;
        bool agrees;              ///< the stamp, with the clock of its packet
        std::int64_t ticks;       ///< for how long it shows
        std::int64_t fieldTicks;  ///< the half of a frame
        bool isWhole;
    };

    void BeginHeaders(std::int64_t offset, BYTE code);
    void EndHeaders();
    void CloseUnit(std::int64_t end);
    void AddEntry(const PictureHeaders& headers);
    void Count(const PictureHeaders& headers);
    void Arrange(Picture picture);
    void CheckOrder(const Picture& picture);
    void Show(const Picture& picture);
    std::int64_t PlaceOf(const Picture& picture);
    std::int64_t TimeBefore(const Picture& first) const;
    std::int64_t FrameAt(std::int64_t ticks) const;
    void Settle();

    UnitTable& table_;
    TimeAxis& axis_;
    PacketTrail trail_;
    SequenceHeader format_;
    std::optional<std::int64_t> firstNumber_;
    SequenceHeader sequence_;          ///< the one in force
    std::vector<BYTE> sequenceBytes_;  ///< as it stood in the stream

    // The stream of bytes
    std::int64_t offset_ = 0;
    DWORD lastBytes_ = ~0u;
    std::int64_t unitBegin_ = 0;
    std::optional<Picture> current_;  ///< its unit still grows
    bool isInHeaders_ = false;
    std::int64_t headersBegin_ = 0;
    std::int64_t headersStamp_ = NoStamp;
    std::vector<BYTE> headers_;

    // Numbers in the group, which go by the order of showing
    std::optional<GroupTime> groupTime_;
    int lastOrder_ = 0;
    int anchorOrder_ = 0;  ///< of the last picture that others refer to
    int nextOrder_ = 0;    ///< of the next picture in front of that

    // From the order of decoding to that of showing
    std::optional<Picture> waiting_;
    int anchors_ = 0;  ///< since the film began
    bool areLeadingWhole_ = false;
    bool hasLostAnchor_ = false;  ///< until the next picture that needs no other
    bool areStampsLoose_ = false;
    bool hasShown_ = false;
    std::int64_t lastTicks_ = 0;
    std::int64_t suspectedFields_ = 0;  ///< that were lost, or too many
};
