#include "plugins/framework/film_sources.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <numeric>

#include "tests/app/conversion/fakes.h"
#include "tests/plugins/framework/tape.h"

using ::testing::Each;
using ::testing::ElementsAre;

namespace {

constexpr LONG Width = 3, Rows = 2, RowBytes = 12;

/// Each picture carries its number in its first pixel, and the number of each row in the second.
class NumberedPictures final : public VideoStreamBase {
public:
    NumberedPictures(IQvReadFile& file, double rate, LONGLONG frames, LONG pitch)
        : VideoStreamBase(file), pitch_(pitch) {
        SetFormat({.biSize = 40, .biWidth = Width, .biHeight = Rows, .biPlanes = 1, .biBitCount = 24}, rate, 1, 0,
                  frames);
    }
    HRESULT Close() override { return S_OK; }
    HRESULT ReadFrame(LONGLONG frame, void** bits, LONG* pitch, const BITMAPINFO**, const QVVIDEO_FORMAT_EXTRA**,
                      LONGLONG*, DWORD, const QVVIDEO_COMPRESSED_FORMAT*) override {
        if (frame >= facts_.count) return S_FALSE;
        const LONG distance = pitch_ ? std::abs(pitch_) : RowBytes;
        for (LONG row = 0; row < Rows; ++row) {  // from the bottom up
            BYTE* const pixels = pixels_ + distance * (pitch_ < 0 ? Rows - 1 - row : row);
            std::memcpy(pixels, &frame, 3);
            pixels[3] = static_cast<BYTE>(row);
        }
        *bits = pixels_;
        *pitch = pitch_;
        return S_OK;
    }
    HRESULT GetCompressedFormat(const QVVIDEO_COMPRESSED_FORMAT**, DWORD*) override { return E_FAIL; }

private:
    const LONG pitch_;
    BYTE pixels_[100]{};
};

struct NumberedPicture final : ComObject<IMediaPicture> {
    explicit NumberedPicture(int number) : number(number) {}
    HRESULT CopyBits(BYTE*, int) override { return E_NOTIMPL; }
    const int number;
};

/// Of five pictures the second is the first once more, as on discs with films of cinemas.
class TelevisedPictures final : public VideoStreamBase {
public:
    explicit TelevisedPictures(IQvReadFile& file) : VideoStreamBase(file) {
        SetFormat({.biSize = 40, .biWidth = Width, .biHeight = Rows, .biPlanes = 1, .biBitCount = 24}, 30000 / 1001.0,
                  1, 0, 100);
    }
    HRESULT Close() override { return S_OK; }
    HRESULT ReadFrame(LONGLONG, void**, LONG*, const BITMAPINFO**, const QVVIDEO_FORMAT_EXTRA**, LONGLONG*, DWORD,
                      const QVVIDEO_COMPRESSED_FORMAT*) override {
        return E_NOTIMPL;
    }
    HRESULT GetCompressedFormat(const QVVIDEO_COMPRESSED_FORMAT**, DWORD*) override { return E_FAIL; }
    HRESULT ReadPicture(LONGLONG frame, IMediaPicture** picture) override {
        if (frame >= facts_.count) return S_FALSE;
        const auto number = static_cast<int>(frame / 5 * 4 + std::max<LONGLONG>(frame % 5 - 1, 0));
        if (!shown_ || shown_->number != number) shown_ = ComPtr<NumberedPicture>::Adopt(new NumberedPicture(number));
        *picture = ComPtr<IMediaPicture>(shown_.Get()).Detach();
        return S_OK;
    }

private:
    bool GivesPictures() const override { return true; }
    ComPtr<NumberedPicture> shown_;
};

int NumberOf(const void* bits) {
    int number = 0;
    std::memcpy(&number, bits, 3);
    return number;
}

/// The source's pictures that a film of another rate shows.
std::vector<int> Shown(double sourceRate, LONGLONG frames, FrameRate rate) {
    const auto file = ComPtr<TapeFile>::Adopt(new TapeFile({}));
    NumberedPictures stream(*file.Get(), sourceRate, frames, 0);
    PictureSource pictures;
    EXPECT_EQ(pictures.Open(ComPtr<IQvVideoStream>(&stream), rate), S_OK);
    std::vector<int> numbers;
    const auto take = [&](IMediaPicture*, const void* bits) { return numbers.push_back(NumberOf(bits)), S_OK; };
    for (LONGLONG frame = 0; pictures.WithFrame(frame, take) == S_OK; ++frame) continue;
    EXPECT_EQ(static_cast<LONGLONG>(numbers.size()), pictures.FrameCount());
    return numbers;
}

}  // namespace

TEST(FilmSources, PicturesKeepTheirTimeAtEveryRate) {
    EXPECT_THAT(Shown(25, 5, {50, 1}), ElementsAre(0, 0, 1, 1, 2, 2, 3, 3, 4, 4));
    EXPECT_THAT(Shown(50, 6, {25, 1}), ElementsAre(0, 2, 4));
    EXPECT_THAT(Shown(24, 4, {30, 1}), ElementsAre(0, 0, 1, 2, 3));
    std::vector<int> all(5000);
    std::iota(all.begin(), all.end(), 0);
    EXPECT_EQ(Shown(1e7 / 333667, 5000, {30000, 1001}), all) << "a rate out of whole 100-ns units";
    EXPECT_EQ(Shown(12.34, 5000, SourceRate), all);
}

TEST(FilmSources, FilmsOfCinemasLoseNoPictureThatTelevisionRepeated) {
    const auto file = ComPtr<TapeFile>::Adopt(new TapeFile({}));
    for (const auto& [rate, count] : {std::pair{FrameRate{24000, 1001}, 80u}, {FrameRate{25, 1}, 84u}}) {
        TelevisedPictures stream(*file.Get());
        PictureSource pictures;
        ASSERT_EQ(pictures.Open(ComPtr<IQvVideoStream>(&stream), rate), S_OK);
        std::vector<int> numbers, all(80);
        const auto take = [&](IMediaPicture* picture, const void*) {
            return numbers.push_back(static_cast<NumberedPicture*>(picture)->number), S_OK;
        };
        for (LONGLONG frame = 0; pictures.WithFrame(frame, take) == S_OK; ++frame) continue;
        EXPECT_EQ(numbers.size(), count);
        numbers.erase(std::unique(numbers.begin(), numbers.end()), numbers.end());
        std::iota(all.begin(), all.end(), 0);
        EXPECT_EQ(numbers, all);
    }
}

TEST(FilmSources, RowsComeInOneOrderWhateverTheSourceHas) {
    for (const LONG pitch : {0, 16, -12, -20}) {
        const auto file = ComPtr<TapeFile>::Adopt(new TapeFile({}));
        NumberedPictures stream(*file.Get(), 25, 1, pitch);
        PictureSource pictures;
        pictures.Open(ComPtr<IQvVideoStream>(&stream), SourceRate);
        const auto take = [&](IMediaPicture*, const void* bits) {
            const auto* const pixels = static_cast<const BYTE*>(bits);
            EXPECT_THAT((std::vector<int>{pixels[3], pixels[RowBytes + 3]}), ElementsAre(0, 1)) << pitch;
            return S_OK;
        };
        EXPECT_EQ(pictures.WithFrame(0, take), S_OK);
    }
}

TEST(FilmSources, SoundEndsWithTheFrameAndIsSilentWhereThereIsNone) {
    SoundSource sound;
    const auto stream = ComPtr<FakeAudio>::Adopt(new FakeAudio(1, 1000, 50, [](LONGLONG, int) { return 7.0; }));
    ASSERT_EQ(sound.Open(ComPtr<IQvAudioStream>(stream.Get()), {30, 1}), S_OK);
    std::vector<BYTE> buffer;
    std::vector<std::size_t> sizes;
    for (LONGLONG frame = 0; frame < 3; ++frame) {
        ASSERT_EQ(sound.ReadFrame(frame, &buffer), S_OK);
        sizes.push_back(buffer.size() / 2);
    }
    EXPECT_THAT(sizes, ElementsAre(33, 34, 33));
    EXPECT_THAT(buffer, Each(0));
    EXPECT_TRUE(sound.HasEnded());
    EXPECT_EQ(sound.ReadSecond(&buffer), S_OK);
    EXPECT_TRUE(buffer.empty());
}
