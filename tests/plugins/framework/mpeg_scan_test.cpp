#include "plugins/framework/mpeg_scan.h"

#include <gtest/gtest.h>

#include "platform/base/file.h"
#include "tests/support/clips.h"
#include "tests/support/test_folder.h"

namespace {

HRESULT Scan(const std::string& path, MpegScan* scan) {
    const UniqueFile file(CreateFile(path.c_str(), GENERIC_READ, FILE_SHARE_READ, nullptr, OPEN_EXISTING, 0, nullptr));
    return ScanHeader(file.get(), scan);
}

}  // namespace

TEST(MpegScan, ReadsSizeKindAndFieldOrderFromStreamsAndBarePictures) {
    const struct {
        const char* codec;
        const char* container;
        bool isMpeg2;
        LONG fieldOrder;
    } cases[] = {
        {"mpeg1video", "mpeg", false, 0},
        {"mpeg2video", "mpeg", true, 0},
        {"mpeg2video -flags +ilme+ildct -vf setfield=tff", "vob", true, 1},
        {"mpeg2video -flags +ilme+ildct -vf setfield=bff", "svcd", true, 2},
        {"mpeg2video", "mpeg2video", true, 0},
    };
    const TestFolder folder;
    for (const auto& row : cases) {
        SCOPED_TRACE(std::string(row.codec) + " in " + row.container);
        MakeClip(folder.Native("clip"), std::string("-f lavfi -i testsrc=size=352x288:rate=25:duration=0.2 -c:v ") +
                                            row.codec + " -f " + row.container);
        MpegScan scan;
        ASSERT_EQ(Scan(folder.Path("clip"), &scan), S_OK);
        EXPECT_EQ(scan.width, 352u);
        EXPECT_EQ(scan.height, 288u);
        EXPECT_EQ(scan.isMpeg2, row.isMpeg2);
        EXPECT_EQ(scan.fieldOrder, row.fieldOrder);
    }
}

/// As television sends many films. FFmpeg writes whole frames alone, so the headers say it here.
TEST(MpegScan, FieldsThatAreCodedByThemselvesSayWhichOneComesFirst) {
    const TestFolder folder;
    MakeClip(folder.Native("clip"),
             "-f lavfi -i testsrc=size=64x48:rate=25:duration=0.1 -c:v mpeg2video -flags +ilme+ildct -f mpeg2video");
    std::string clip = folder.Read("clip");
    const std::size_t coding = clip.find(std::string("\0\0\1\xB5\x8F", 5));
    ASSERT_LT(coding, clip.size() - 8);
    clip[coding + 7] &= 0x7F;  // only whole frames may say that their upper field is the first
    for (const LONG field : {1, 2}) {
        clip[coding + 6] = static_cast<char>((clip[coding + 6] & ~3) | field);
        folder.Write("field", clip);
        MpegScan scan;
        ASSERT_EQ(Scan(folder.Path("field"), &scan), S_OK);
        EXPECT_EQ(scan.fieldOrder, field);
    }
}

TEST(MpegScan, RefusesWhatBreaksOffAndWhatIsNone) {
    const TestFolder folder;
    MakeClip(folder.Native("clip"), "-f lavfi -i testsrc=size=64x48:rate=25:duration=0.1 -c:v mpeg2video -f mpeg");
    const std::string whole = folder.Read("clip");
    MpegScan scan;
    for (const std::size_t length : {0, 3, 4, 13, 40, 60, 70}) {
        folder.Write("cut", whole.substr(0, length));
        EXPECT_TRUE(FAILED(Scan(folder.Path("cut"), &scan))) << length;
    }
    // Stuffing without an end, and packets that claim more than there is.
    folder.Write("stuffed", std::string("\0\0\1\xE0\xFF\xFF", 6) + std::string(100000, '\xFF'));
    EXPECT_TRUE(FAILED(Scan(folder.Path("stuffed"), &scan)));
    folder.Write("text", "Dear Sir or Madam");
    EXPECT_TRUE(FAILED(Scan(folder.Path("text"), &scan)));
}
