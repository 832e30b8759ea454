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

}  // namespace
