#include "plugins/framework/side_file.h"

#include <gmock/gmock.h>

#include "kernel/runtime/results.h"
#include "platform/base/file.h"
#include "tests/support/test_folder.h"

using ::testing::ElementsAre;

namespace {

constexpr DWORD Rate = 48000;

ComPtr<SummaryRows> SomeRows() {
    auto rows = ComPtr<SummaryRows>::Adopt(new SummaryRows);
    rows->markers = {{10'000'000, 0, false, u"Anf\u00E4nge"}, {20'000'000, 5'000'000, true, u"Chorus"}};
    rows->texts = {{FourCC("INAM"), u"A title"}, {FourCC("ICMT"), u""}};
    return rows;
}

UniqueFile Open(const std::string& path) {
    return UniqueFile(CreateFile(path.c_str(), GENERIC_READ, FILE_SHARE_READ, nullptr, OPEN_EXISTING, 0, nullptr));
}

}  // namespace

TEST(SideFile, GivesBackMarkersAndTextsAndKnowsItsMediaFile) {
    const TestFolder folder;
    const std::string media = TypedPath(folder.Native("clip?.mpg")), side = media + ".qvl";
    ASSERT_EQ(QvMetadata_Write(media, false, true, Rate, SomeRows().Get()), S_OK);
    EXPECT_TRUE(QvMetadata_IsSidecarOf(media, side));
    EXPECT_FALSE(QvMetadata_IsSidecarOf(folder.Path("other.mpg"), side));
    EXPECT_NE(folder.Read("clip?.mpg.qvl").find("clip?.mpg"), std::string::npos);

    std::vector<MarkerRow> markers;
    std::vector<TextRow> texts;
    {
        const UniqueFile file = Open(side);
        ASSERT_EQ(QvMetadata_ReadCuePoints(file.get(), Rate, &markers), S_OK);
        ASSERT_EQ(QvMetadata_ReadInfoList(file.get(), &texts), S_OK);
    }
    ASSERT_EQ(markers.size(), 2u);
    EXPECT_EQ(markers[0].start, 10'000'000);
    EXPECT_EQ(markers[0].name, u"Anf\u00E4nge");
    EXPECT_FALSE(markers[0].isRegion);
    EXPECT_TRUE(markers[1].isRegion);
    EXPECT_EQ(markers[1].length, 5'000'000);
    ASSERT_EQ(texts.size(), 1u);
    EXPECT_EQ(texts[0].text, u"A title");

    // Nothing left to say: the file goes.
    ASSERT_EQ(QvMetadata_Write(media, false, true, Rate, ComPtr<SummaryRows>::Adopt(new SummaryRows).Get()), S_OK);
    EXPECT_FALSE(folder.Has("clip.mpg.qvl"));
}

TEST(SideFile, TextsOfOtherProgramsKeepTheirLetters) {
    const TestFolder folder;
    ASSERT_EQ(QvMetadata_Write(folder.Path("clip.mpg"), false, true, Rate, SomeRows().Get()), S_OK);
    std::string bytes = folder.Read("clip.mpg.qvl");
    bytes[bytes.find("A title") + 2] = '\xDC';
    folder.Write("clip.mpg.qvl", bytes);
    std::vector<TextRow> texts;
    EXPECT_EQ(QvMetadata_ReadInfoList(Open(folder.Path("clip.mpg.qvl")).get(), &texts), S_OK);
    ASSERT_EQ(texts.size(), 1u);
    EXPECT_EQ(texts[0].text, u"A \u00DCitle");
}

TEST(SideFile, TheOldOneStaysWhenTheNewOneCantBeWritten) {
    const TestFolder folder;
    const std::string media = folder.Path("clip.mpg"), side = folder.Path("clip.mpg.qvl");
    ASSERT_EQ(QvMetadata_Write(media, false, true, Rate, SomeRows().Get()), S_OK);
    const std::string before = folder.Read("clip.mpg.qvl");
    const UniqueFile reader(CreateFile(side.c_str(), GENERIC_READ, 0, nullptr, OPEN_EXISTING, 0, nullptr));
    EXPECT_TRUE(FAILED(QvMetadata_WriteMasked(media, true, Rate, SomeRows().Get(), QVMETADATA_TEXTS)));
    EXPECT_EQ(folder.Read("clip.mpg.qvl"), before);
}

TEST(SideFile, DamagedOnesAreReadWithoutHarm) {
    const TestFolder folder;
    ASSERT_EQ(QvMetadata_Write(folder.Path("a.mpg"), false, true, Rate, SomeRows().Get()), S_OK);
    const std::string whole = folder.Read("a.mpg.qvl");
    for (std::size_t at = 0; at + 4 <= whole.size(); at += 4) {
        std::string damaged = whole;
        damaged.replace(at, 4, "\xF0\xFF\xFF\x7F");
        folder.Write("damaged", damaged);
        folder.Write("cut", whole.substr(0, at));
        for (const char* name : {"damaged", "cut"}) {
            const UniqueFile file = Open(folder.Path(name));
            std::vector<MarkerRow> markers;
            std::vector<TextRow> texts;
            QvMetadata_ReadCuePoints(file.get(), Rate, &markers);
            QvMetadata_ReadInfoList(file.get(), &texts);
            EXPECT_LE(markers.size(), 2u) << at;
            QvMetadata_IsSidecarOf("a.mpg", folder.Path(name));
        }
    }
}
