#include "platform/media/quicktime/gif_film.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <span>
#include <utility>

#include "platform/base/file.h"
#include "platform/media/mpeg/file_window.h"

namespace {

constexpr int Second = 100;

struct Palette {
    BYTE colourBits = 0;
    std::int64_t place = 0;
};

/// Behind the end of a file that was cut off, all is 0.
class Reader {
public:
    explicit Reader(HANDLE file) : file_(file) {}

    int Byte() {
        const std::span<const BYTE> data = file_.At(place_++, 1);
        return data.empty() ? 0 : data[0];
    }
    std::uint16_t Number() {
        const int low = Byte();
        return static_cast<std::uint16_t>(Byte() << 8 | low);
    }
    void SkipBlocks() {
        while (const int bytes = Byte()) place_ += bytes;
    }
    std::string Text() {
        constexpr std::size_t longest = 1 << 16;
        std::string text;
        while (const int bytes = Byte()) {
            const std::span<const BYTE> data = file_.At(place_, static_cast<std::size_t>(bytes));
            if (text.size() < longest) text.append(data.begin(), data.begin() + std::min(std::ssize(data), {bytes}));
            place_ += bytes;
        }
        return text;
    }
    /// It follows if the flags say so.
    Palette Colours(int flags) {
        if (!(flags & 0x80)) return {};
        const Palette palette{static_cast<BYTE>((flags & 7) + 1), place_};
        place_ += std::int64_t{3} << palette.colourBits;
        return palette;
    }
    std::int64_t Place() const { return place_; }

private:
    FileWindow file_;
    std::int64_t place_ = 0;
};

/// How the next picture shows. Gives the time that it stands, in hundredths of a second.
int ReadControl(Reader& file, GifPicture* next) {
    using enum GifPicture::After;
    // Old programs took the third bit for what now is a number.
    constexpr std::array after{Stays, Stays, IsCleared, BringsBack, BringsBack, Stays, Stays, Stays};
    file.Byte();  // how many follow
    const int flags = file.Byte(), delay = file.Number();
    next->after = after[flags >> 2 & 7];
    next->isTransparent = flags & 1;
    next->transparent = static_cast<BYTE>(file.Byte());
    file.SkipBlocks();
    return delay;
}

void ReadPicture(Reader& file, const Palette& common, GifPicture* picture) {
    for (std::uint16_t* const number : {&picture->left, &picture->top, &picture->width, &picture->height})
        *number = file.Number();
    const int flags = file.Byte();
    const Palette own = file.Colours(flags), &palette = own.colourBits ? own : common;
    picture->isInterlaced = flags & 0x40;
    picture->colourBits = palette.colourBits;
    picture->palette = palette.place;
    picture->data = file.Place();
    file.Byte();  // the size of the first code
    file.SkipBlocks();
    picture->bytes = file.Place() - picture->data;
}

bool Covers(const GifPicture& picture, const GifFilm& film) {
    const bool isWhole =
        picture.left == 0 && picture.top == 0 && picture.width >= film.width && picture.height >= film.height;
    return isWhole && !picture.isTransparent && picture.after != GifPicture::BringsBack;
}

/// Browsers give those their time that have none.
int TimeOf(int delay) { return delay > 1 ? delay : Second / 10; }

/// Whether each picture has a frame of its own that begins about when it shall.
bool Fits(const GifFilm& film, AVRational rate, double tolerance) {
    std::int64_t last = -1;
    return std::ranges::all_of(film.pictures, [&](const GifPicture& picture) {
        const std::int64_t frame = picture.FrameAt(rate);
        const double begin = static_cast<double>(frame) * Second / av_q2d(rate);
        return frame > std::exchange(last, frame) && std::abs(begin - static_cast<double>(picture.begin)) <= tolerance;
    });
}

AVRational RateOf(const GifFilm& film) {
    constexpr AVRational ofFilms[] = {{6, 1},  {15, 2}, {8, 1},        {10, 1}, {12, 1}, {25, 2},       {15, 1},
                                      {20, 1}, {24, 1}, {24000, 1001}, {25, 1}, {30, 1}, {30000, 1001}, {50, 1}};
    constexpr double exactly = 0.01, rounded = 0.7, about = 2;
    constexpr int longest = Second / 5;  // players of some formats leave out the time of the last frame
    constexpr int alwaysFits = 5;
    std::int64_t shortest = film.length - film.pictures.back().begin;
    for (std::size_t i = 1; i < film.pictures.size(); ++i)
        shortest = std::min(shortest, film.pictures[i].begin - film.pictures[i - 1].begin);
    const auto length = static_cast<int>(shortest);
    const AVRational steady = av_mul_q({Second, length}, {(length + longest - 1) / longest, 1});
    if (Fits(film, steady, exactly)) return steady;
    // Programs that make GIF files of films can't tell their times exactly.
    const auto* const own = std::ranges::find_if(ofFilms, [&](AVRational rate) { return Fits(film, rate, rounded); });
    if (own != std::end(ofFilms)) return *own;
    int step = std::min(length, longest);
    while (step > alwaysFits && !Fits(film, {Second, step}, about)) --step;
    return {Second, step};
}

}  // namespace

std::int64_t GifPicture::FrameAt(AVRational rate) const { return av_rescale_q(begin, {1, Second}, av_inv_q(rate)); }

std::shared_ptr<const GifFilm> ReadGifFilm(const std::string& path) {
    constexpr std::size_t mostPictures = 10'000'000;
    constexpr int leastBytes = 3;  // of data with anything to see
    const UniqueFile file(CreateFile(path.c_str(), GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE,
                                     nullptr, OPEN_EXISTING, 0, nullptr));
    if (!file) return nullptr;
    const std::int64_t end = GetFileSize64(file.get());
    Reader in(file.get());
    for (const char letter : {'G', 'I', 'F', '8'})
        if (in.Byte() != letter) return nullptr;
    in.Number();  // the version

    const auto film = std::make_shared<GifFilm>();
    film->width = in.Number();
    film->height = in.Number();
    const int flags = in.Byte();
    in.Number();  // a background and a shape that browsers don't look at
    const Palette common = in.Colours(flags);
    GifPicture next;
    int delay = 0;
    while (film->pictures.size() < mostPictures) {
        const int block = in.Byte();
        if (block == '!') {
            const int kind = in.Byte();
            if (kind == 0xF9)
                delay = ReadControl(in, &next);
            else if (kind == 0xFE)
                film->comment = in.Text();
            else
                in.SkipBlocks();
            continue;
        }
        if (block != ',') break;
        ReadPicture(in, common, &next);
        next.bytes = std::min(next.bytes, end - next.data);
        if (next.bytes < leastBytes) break;
        if (film->pictures.empty()) {
            film->width = std::max(film->width, next.left + next.width);
            film->height = std::max(film->height, next.top + next.height);
        }
        const std::size_t number = film->pictures.size();
        next.entry = number == 0 || Covers(next, *film) ? number : film->pictures.back().entry;
        next.begin = film->length;
        film->length += TimeOf(std::exchange(delay, 0));
        film->pictures.push_back(std::exchange(next, {}));
    }
    const bool isShown = !film->pictures.empty() && av_image_check_size(film->width, film->height, 0, nullptr) >= 0;
    return isShown ? film : nullptr;
}

PictureTiming TimingOf(const GifFilm& film) {
    const bool isStill = film.pictures.size() == 1 && film.length <= Second;
    if (isStill) return {{0, 1}, 1};
    const AVRational rate = RateOf(film);
    return {rate, std::max<LONGLONG>(av_rescale_q(film.length, {1, Second}, av_inv_q(rate)), 1)};
}
