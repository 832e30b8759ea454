#include "platform/media/gomotion/system_muxer.h"

#include <algorithm>
#include <string_view>

#include "platform/media/ffmpeg/releases.h"
#include "platform/media/gomotion/mpeg_encoders.h"

namespace {

constexpr std::int64_t VideoCdRate = 2352 * 75 * 8;  ///< at which the disc turns
constexpr unsigned VideoCdSector = 2324;             ///< bytes of film in each; other packs can't be burned
constexpr std::int64_t DvdRate = 10080000;
constexpr std::int64_t LongestDelay = 700000;  ///< between the arrival and the showing of a picture, microseconds

const char* WriterFor(const GOMOTION_VIDEO_BLOCK& settings, const AVCodecContext& first) {
    switch (DiscOf(settings, first)) {
        case Disc::VideoCd:
            return "vcd";
        case Disc::SuperVideoCd:
            return "svcd";
        case Disc::Dvd:  // Programs that make them take only films whose groups begin with a pack for navigation.
            return "dvd";
        default:
            return IsMpeg2(settings) ? "vob" : "mpeg";
    }
}

std::int64_t& HighestRate(const AVStream& stream) {
    BYTE* const buffer = SideDataOf(stream, AV_PKT_DATA_CPB_PROPERTIES).data();
    return buffer ? reinterpret_cast<AVCPBProperties*>(buffer)->max_bitrate : stream.codecpar->bit_rate;
}

}  // namespace

std::unique_ptr<MediaOutput> OpenSystemStream(const GOMOTION_VIDEO_BLOCK& settings,
                                              std::span<const std::unique_ptr<CodecCoder>> coders, WriteBytes write) {
    const std::string_view writer = WriterFor(settings, coders.front()->Codec());
    auto output = std::make_unique<MediaOutput>(std::move(write), writer.data(), MediaOutput::Order::ByTime);
    std::int64_t rate = 0;
    for (const std::unique_ptr<CodecCoder>& coder : coders) {
        output->AddTrack(*coder);
        std::int64_t& trackRate = HighestRate(*output->get()->streams[output->get()->nb_streams - 1]);
        rate += trackRate;
        // MPEG-1 would tell its clock only once for as much as two seconds hold at these rates. Players need it every
        // 0.7 seconds: now each packet has it.
        if (writer == "mpeg") trackRate = 1;
    }
    // A twentieth more than the streams together for the headers of packs and packets.
    std::int64_t muxRate = writer == "vcd" ? VideoCdRate : rate + rate / 20 + 10000;
    // Pictures can need more than their rate, and the sound would wait for the end of the film.
    if (writer == "vob" || writer == "dvd" || writer == "mpeg") muxRate = std::max(muxRate, DvdRate);
    output->get()->max_delay = LongestDelay;
    if (writer.ends_with("vcd")) output->get()->packet_size = VideoCdSector;
    output->WriteHeader(("muxrate=" + std::to_string(muxRate)).c_str());
    return output;
}
