#include "platform/media/quicktime/channel_order.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

#include "platform/media/quicktime/atoms.h"
#include "platform/media/quicktime/codes.h"

namespace {

/// As movies number them.
enum Speaker : DWORD {
    None,
    Left,
    Right,
    Centre,
    Bass,
    LeftSide,
    RightSide,
    LeftInner,
    RightInner,
    Back,
    LeftBack = 33,
    RightBack = 34
};

constexpr Speaker WaveOrder[] = {Left,      Right,      Centre, Bass,     LeftBack, RightBack,
                                 LeftInner, RightInner, Back,   LeftSide, RightSide};

struct Layout {
    DWORD number;
    std::array<Speaker, 8> speakers;
};

/// Those in another order.
constexpr Layout Layouts[] = {
    {114, {Centre, Left, Right}},
    {116, {Centre, Left, Right, Back}},
    {118, {Left, Right, LeftSide, RightSide, Centre}},
    {119, {Left, Centre, Right, LeftSide, RightSide}},
    {120, {Centre, Left, Right, LeftSide, RightSide}},
    {122, {Left, Right, LeftSide, RightSide, Centre, Bass}},
    {123, {Left, Centre, Right, LeftSide, RightSide, Bass}},
    {124, {Centre, Left, Right, LeftSide, RightSide, Bass}},
    {125, {Left, Right, Centre, Bass, LeftSide, RightSide, Back}},
    {127, {Centre, LeftInner, RightInner, Left, Right, LeftSide, RightSide, Bass}},
    {128, {Left, Right, Centre, Bass, LeftSide, RightSide, LeftBack, RightBack}},
    {129, {Left, Right, LeftSide, RightSide, Centre, Bass, LeftInner, RightInner}},
};

/// In the order of the track; none where that is the one of WAVE files, or nobody knows it.
std::vector<DWORD> SpeakersOf(Atoms& atoms, const Atom& layout) {
    constexpr int header = 16, row = 20;
    const std::uint64_t tag = atoms.Number(layout.begin + 4);  // the layout's number, and how many channels it has
    std::vector<DWORD> speakers;
    if (tag == 0) {
        for (std::int64_t place = layout.begin + header; place + row <= layout.end; place += row)
            speakers.push_back(static_cast<DWORD>(atoms.Number(place)));
    } else if (const auto known = std::ranges::find(Layouts, tag >> 16, &Layout::number); known != std::end(Layouts)) {
        speakers.assign(known->speakers.begin(), std::ranges::find(known->speakers, None));
    }
    return speakers;
}

/// For each channel in the order of WAVE files, its place in the track.
std::vector<std::size_t> OrderOf(const std::vector<DWORD>& speakers) {
    std::vector<std::size_t> order;
    for (const Speaker speaker : WaveOrder)
        if (const auto found = std::ranges::find(speakers, speaker); found != speakers.end())
            order.push_back(static_cast<std::size_t>(found - speakers.begin()));
    // Others follow, such as a second mix for two speakers.
    for (std::size_t i = 0; i < speakers.size(); ++i)
        if (std::ranges::find(order, i) == order.end()) order.push_back(i);
    return order;
}

void Sort(AVPacket& packet, const AVCodecParameters& codec, const std::vector<std::size_t>& order) {
    const std::size_t bytes = static_cast<std::size_t>(av_get_exact_bits_per_sample(codec.codec_id)) / 8;
    const bool isCompressed = bytes == 0;
    if (isCompressed || std::cmp_not_equal(order.size(), codec.ch_layout.nb_channels)) return;
    const std::size_t all = bytes * order.size();
    CheckMedia(av_packet_make_writable(&packet));
    std::vector<BYTE> stored(all);
    for (BYTE *at = packet.data, *const end = at + packet.size; std::cmp_less_equal(all, end - at); at += all) {
        std::memcpy(stored.data(), at, all);
        for (std::size_t i = 0; i < order.size(); ++i) std::memcpy(at + i * bytes, &stored[order[i] * bytes], bytes);
    }
}

}  // namespace

PacketMend ChannelSorterFor(const std::string& path, int track) {
    Atoms atoms(path);
    const std::vector<Atom> tracks = atoms.Tracks();
    if (std::cmp_greater_equal(track, tracks.size())) return nullptr;
    const std::vector<Atom> codings = atoms.Codings(tracks[static_cast<std::size_t>(track)]);
    const std::optional<Atom> layout =
        codings.empty() ? std::nullopt : atoms.FindInSound(codings.front(), MovieCode("chan"));
    if (!layout) return nullptr;
    const std::vector<std::size_t> order = OrderOf(SpeakersOf(atoms, *layout));
    if (std::ranges::is_sorted(order)) return nullptr;
    return [order](AVPacket& packet, const AVCodecParameters& codec) { Sort(packet, codec, order); };
}
