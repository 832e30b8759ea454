#include <gmock/gmock.h>

#include "platform/base/file.h"
#include "platform/media/gomotion/gomotion.h"
#include "platform/media/mpeg/picture_reader.h"
#include "tests/support/media_tools.h"
#include "tests/support/test_folder.h"

// Decoded pictures that go on to the encoder without becoming bitmaps.

namespace {

int WriteToFile(const void* data, DWORD bytes, HANDLE file) {
    DWORD written = 0;
    return WriteFile(file, data, bytes, &written, nullptr) ? 0 : -1;
}

struct PictureCase {
    const char* name;
    int width, height;
    bool isInterlaced;
    int newWidth, newHeight;
    DWORD newFieldOrder;
};
void PrintTo(const PictureCase& test, std::ostream* out) { *out << test.name; }

class Pictures : public testing::TestWithParam<PictureCase> {};

/// The upper half of a progressive film is blue and the lower half red; of an interlaced one, the two fields are.
TEST_P(Pictures, KeepTheirColoursAndFields) {
    const PictureCase& test = GetParam();
    const TestFolder folder;
    const std::string half = "s=" + std::to_string(test.width) + "x" + std::to_string(test.height / 2) +
                             ":r=25:d=0.4,format=rgb24,scale=out_color_matrix=bt" +
                             (test.height > 576 ? "709" : "601") + ",format=yuv420p";
    ASSERT_EQ(MakeFilm("-f lavfi -i \"color=c=0x2060C0:" + half + "[a];color=c=0xD03020:" + half + "[b];[a][b]vstack" +
                       (test.isInterlaced ? ",il=l=i:c=i\" -flags +ildct+ilme -vf setfield=tff" : "\"") +
                       " -c:v mpeg2video -q:v 2 -f mpeg2video '" + folder.Native("film.m2v") + "'"),
              "");
    std::shared_ptr<MpegFilm> film;
    std::unique_ptr<PictureReader> reader;
    ASSERT_EQ(MpegFilm::Open(folder.Native("film.m2v").c_str(), film), S_OK);
    ASSERT_EQ(PictureReader::Open(film, 0, reader), S_OK);

    GOMOTION_VIDEO_BLOCK settings{};
    settings.nGopSize = 12;
    settings.nAnchorDistance = 3;
    settings.nFrameRateCode = 3;
    settings.nVideoBitrate = 15000000;
    settings.nProfile = settings.nLevel = 4;
    settings.nBitrateType = 1;
    GOMOTION_STREAM_BLOCK streams{};
    streams.bHasVideo = TRUE;
    streams.nFieldOrder = test.newFieldOrder;
    const BITMAPINFOHEADER header{sizeof(BITMAPINFOHEADER), test.newWidth, test.newHeight, 1, 24};
    {
        const UniqueFile file(
            CreateFile(folder.Path("new.m2v").c_str(), GENERIC_WRITE, 0, nullptr, CREATE_ALWAYS, 0, nullptr));
        const GoMotionOutput output{.videoFormat = &header, .writeVideo = WriteToFile, .videoFile = file.get()};
        const int context = GoMotionCreateContext();
        ASSERT_EQ(OpenGoMotionEncoder(context, &output, &streams, &settings), 0);
        ComPtr<IMediaPicture> picture;
        for (int frame = 0; reader->Read(frame, picture.Out()) == S_OK; ++frame)
            for (int times = 0; times < 2; ++times) EXPECT_EQ(CompressPicture(context, picture.Get(), nullptr), 0);
        EXPECT_EQ(CloseGoMotionEncoder(context), 0);
        GoMotionDeleteContext(context);
    }

    EXPECT_EQ(ProbeStream(folder.Native("new.m2v"), "v:0", "width,height,nb_read_frames"),
              std::to_string(test.newWidth) + "|" + std::to_string(test.newHeight) + "|20");
    const bool hasFields = test.newFieldOrder != 0;
    const std::string pixels =
        DecodedBytes(folder.Native("new.m2v"), std::string("-vf scale=flags=accurate_rnd+full_chroma_int:interl=") +
                                                   (hasFields ? "1" : "0") + " -pix_fmt rgb24 -f rawvideo");
    const std::size_t row = std::size_t{3} * test.newWidth, size = row * test.newHeight;
    ASSERT_EQ(pixels.size(), size * 20);
    const auto pixel = [&](int y) {
        const auto* at = reinterpret_cast<const BYTE*>(&pixels[size * 15 + row * y + row / 6 * 3]);
        return std::vector<int>{at[0], at[1], at[2]};
    };
    using testing::ElementsAre;
    const auto near = [](int value) { return testing::AllOf(testing::Ge(value - 4), testing::Le(value + 4)); };
    const int upper = test.newHeight / 4 * 2 - (hasFields ? 0 : 20), lower = upper + (hasFields ? 1 : 40);
    EXPECT_THAT(pixel(upper), ElementsAre(near(0x20), near(0x60), near(0xC0)));
    EXPECT_THAT(pixel(lower), ElementsAre(near(0xD0), near(0x30), near(0x20)));
}

INSTANTIATE_TEST_SUITE_P(All, Pictures,
                         testing::Values(PictureCase{"AsTheyAre", 720, 576, false, 720, 576, 0},
                                         PictureCase{"Smaller", 1920, 1080, false, 720, 576, 0},
                                         PictureCase{"Larger", 352, 288, false, 1280, 720, 0},
                                         PictureCase{"Fields", 720, 576, true, 720, 576, 1},
                                         PictureCase{"FieldsSmaller", 1920, 1080, true, 720, 576, 1}),
                         [](const auto& info) { return info.param.name; });

}  // namespace
