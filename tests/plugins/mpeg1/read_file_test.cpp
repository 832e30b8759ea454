#include "plugins/mpeg1/read_file.h"

#include <gtest/gtest.h>

#include "kernel/runtime/results.h"
#include "platform/base/text.h"
#include "plugins/mpeg1/reader.h"
#include "tests/support/gray_film.h"

namespace {

TEST(MpegReadFile, SaysWhyAStreamCantBeRead) {
    const TestFolder folder;
    struct {
        const char* coding;
        HRESULT pictures, sound;
    } const films[] = {
        {"-c:v mpeg2video -c:a pcm_dvd", S_OK, S_OK},
        {"-c:v libx264 -c:a mp2", QV_E_VIDEOCODEC, S_OK},
        {"-c:v mpeg2video -c:a dca -strict -2", S_OK, QV_E_AUDIOCODEC},
        {"-c:v libx264 -an", QV_E_VIDEOCODEC, E_INVALIDARG},
    };
    for (const auto& film : films) {
        SCOPED_TRACE(film.coding);
        MakeGrayFilm(folder.Native("film.mpg"), "25", 1, std::string(film.coding) + " -f vob");
        const std::u16string path = ToWide(folder.Path("film.mpg"));
        const auto reader = ComPtr<CMpegReadClass>::Adopt(new CMpegReadClass);
        ASSERT_EQ(reader->CheckFile(path.c_str()), S_OK);
        ComPtr<IQvReadFile> file;
        ASSERT_EQ(reader->CreateInstance(file.Out(), INVALID_HANDLE_VALUE, path.c_str(), 1), S_OK);
        ComPtr<IQvFileStream> stream;
        EXPECT_EQ(file->GetStream(stream.Out(), QVSTREAM_VIDEO, 0, 0, 0, 0), film.pictures);
        stream.Reset();
        EXPECT_EQ(file->GetStream(stream.Out(), QVSTREAM_AUDIO, 0, 0, 0, 0), film.sound);
    }
}

TEST(MpegReadFile, ASongOfWhichNothingSoundsHasNone) {
    const TestFolder folder;
    MakeGrayFilm(folder.Native("song.mp3"), "25", 0.02, "-vn -c:a libmp3lame");
    std::string song = folder.Read("song.mp3");
    const std::size_t notes = std::min(song.find("Info"), song.find("Xing")), encoder = song.find("Lavc", notes);
    const int delay = 576, samples = song[notes + 11] * 1152, padding = samples - delay;
    song.replace(
        encoder + 21, 3,
        {static_cast<char>(delay >> 4), static_cast<char>(delay << 4 | padding >> 8), static_cast<char>(padding)});
    folder.Write("song.mp3", song);
    const auto reader = ComPtr<CMpegReadClass>::Adopt(new CMpegReadClass);
    ComPtr<IQvReadFile> file;
    ASSERT_EQ(reader->CreateInstance(file.Out(), INVALID_HANDLE_VALUE, ToWide(folder.Path("song.mp3")).c_str(), 1),
              S_OK);
    ComPtr<IQvFileStream> stream;
    EXPECT_EQ(file->GetStream(stream.Out(), QVSTREAM_AUDIO, 0, 0, 0, 0), QV_E_NOAUDIO);
}

TEST(MpegReadFile, AFilmCutOutOfAnotherKeepsItsShape) {
    const TestFolder folder;
    MakeGrayFilm(folder.Native("whole.mpg"), "25", 2,
                 "-c:v mpeg2video -g 12 -flags +ildct+ilme -vf setfield=tff -aspect 16:9 -c:a mp2 -f vob");
    OutputOf("tail -c +50001 " + folder.Native("whole.mpg") + " > " + folder.Native("cut.mpg"));
    const auto reader = ComPtr<CMpegReadClass>::Adopt(new CMpegReadClass);
    ComPtr<IQvReadFile> file;
    ASSERT_EQ(reader->CreateInstance(file.Out(), INVALID_HANDLE_VALUE, ToWide(folder.Path("cut.mpg")).c_str(), 1),
              S_OK);
    ComPtr<IQvFileStream> stream;
    ASSERT_EQ(file->GetStream(stream.Out(), QVSTREAM_VIDEO, 0, 0, 0, 0), S_OK);
    QVVIDEO_FORMAT_EXTRA extra{};
    DWORD needed = 0;
    stream.As<IQvVideoStream>()->GetFormat(nullptr, 0, nullptr, &extra, sizeof extra, &needed);
    EXPECT_NEAR(extra.pixelAspect, 16.0 / 9 * GrayFilmHeight / GrayFilmWidth, 1e-6);
    EXPECT_EQ(extra.pictureProperty, 1);
}

TEST(MpegReadFile, ASongHasItsTitle) {
    const TestFolder folder;
    MakeGrayFilm(folder.Native("song.mp3"), "25", 1, "-vn -c:a libmp3lame -metadata title='Größe 日本'");
    const auto reader = ComPtr<CMpegReadClass>::Adopt(new CMpegReadClass);
    ComPtr<IQvReadFile> file;
    ASSERT_EQ(reader->CreateInstance(file.Out(), INVALID_HANDLE_VALUE, ToWide(folder.Path("song.mp3")).c_str(), 1),
              S_OK);
    ComPtr<IQvSummaryInfo> summary;
    file->GetSummary(summary.Out());
    WCHAR text[64];
    EXPECT_EQ(summary->GetText(FourCC("INAM"), text, 64), S_OK);
    EXPECT_EQ(std::u16string(text), u"Größe 日本");
}

TEST(MpegReadFile, TheCoverOfASongMayLookLikeAFilm) {
    const TestFolder folder;
    MakeGrayFilm(folder.Native("film.mpg"), "25", 1, "-c:v mpeg2video -c:a mp2 -f vob");
    MakeGrayFilm(folder.Native("plain.mp3"), "25", 1, "-vn -c:a libmp3lame -id3v2_version 0 -write_xing 0");
    std::string cover("\0image/jpeg\0\3\0", 14);
    while (cover.size() < 1 << 21) cover += folder.Read("film.mpg");
    // Sizes have seven bits a byte.
    const auto part = [](const std::string& name, const std::string& contents) {
        std::string size;
        for (int shift = 21; shift >= 0; shift -= 7) size += static_cast<char>(contents.size() >> shift & 0x7F);
        return name + size + (name.size() == 4 ? std::string(2, '\0') : "") + contents;
    };
    const std::string texts = part("TIT2", "\3Lied") + part("APIC", cover);
    folder.Write("song.mp3", part(std::string("ID3\4\0\0", 6), texts) + folder.Read("plain.mp3"));

    const auto reader = ComPtr<CMpegReadClass>::Adopt(new CMpegReadClass);
    ComPtr<IQvReadFile> song;
    ASSERT_EQ(reader->CreateInstance(song.Out(), INVALID_HANDLE_VALUE, ToWide(folder.Path("song.mp3")).c_str(), 1),
              S_OK);
    ComPtr<IQvFileStream> sound;
    ASSERT_EQ(song->GetStream(sound.Out(), QVSTREAM_AUDIO, 0, 0, 0, 0), S_OK);
    ComPtr<IQvSummaryInfo> summary;
    song->GetSummary(summary.Out());
    WCHAR text[64];
    EXPECT_EQ(summary->GetText(FourCC("INAM"), text, 64), S_OK);
    EXPECT_EQ(std::u16string(text), u"Lied");
}

}  // namespace
