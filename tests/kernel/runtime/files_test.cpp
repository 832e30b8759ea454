#include <gtest/gtest.h>
#include <unistd.h>
#include <zlib.h>

#include <cstring>
#include <string>
#include <vector>

#include "kernel/runtime/iff.h"
#include "kernel/runtime/path.h"
#include "kernel/runtime/summary.h"
#include "kernel/runtime/zip.h"
#include "platform/base/memory.h"
#include "platform/base/text.h"
#include "platform/screen/gdi.h"

using namespace std::string_literals;

namespace {

std::string Word16(DWORD value) { return {static_cast<char>(value), static_cast<char>(value >> 8)}; }
std::string Word32(DWORD value) { return Word16(value) + Word16(value >> 16); }
std::string Big(std::string bytes) { return {bytes.rbegin(), bytes.rend()}; }
std::string Chunk(const std::string& id, const std::string& data) {
    return id + Word32(static_cast<DWORD>(data.size())) + data + (data.size() & 1 ? "\0"s : "");
}
std::string Riff(const std::string& body) { return Chunk("RIFF", "TEST" + body); }

class Files : public testing::Test {
protected:
    void SetUp() override {
        char folder[MAX_PATH];
        GetTempPath(sizeof folder, folder);
        folder_ = folder + "runtime-test-"s + std::to_string(getpid());
        QvCreateDirectory(folder_.c_str(), nullptr);
    }
    void TearDown() override { QvDeleteDirectory(folder_.c_str(), nullptr, TRUE); }

    std::string Path(const std::string& name) const { return folder_ + '\\' + name; }
    UniqueFile Open(const std::string& name, DWORD disposition = OPEN_EXISTING) const {
        return UniqueFile(CreateFile(Path(name).c_str(), GENERIC_READ | GENERIC_WRITE, 0, nullptr, disposition,
                                     FILE_ATTRIBUTE_NORMAL, nullptr));
    }
    UniqueFile Write(const std::string& name, const std::string& bytes) const {
        UniqueFile file = Open(name, CREATE_ALWAYS);
        DWORD written = 0;
        WriteFile(file.get(), bytes.data(), static_cast<DWORD>(bytes.size()), &written, nullptr);
        SeekFile(file.get(), 0, FILE_BEGIN);
        return file;
    }
    static std::string ReadAll(const UniqueFile& file) {
        std::string bytes(static_cast<std::size_t>(GetFileSize64(file.get())), 0);
        DWORD read = 0;
        SeekFile(file.get(), 0, FILE_BEGIN);
        ReadFile(file.get(), bytes.data(), static_cast<DWORD>(bytes.size()), &read, nullptr);
        return bytes;
    }

private:
    std::string folder_;
};

}  // namespace

TEST_F(Files, ChunksAreFoundSkippedAndDeleted) {
    const std::string tail(4096 - 8, 't');
    const UniqueFile file =
        Write("a.riff", Riff(Chunk("odd ", "12345") + Chunk("LIST", "") + Chunk("LIST", "aaaaxx") +
                             Chunk("LIST", "INFO" + Chunk("INAM", "Song\0"s)) + Chunk("tail", tail)));
    DWORD size = 0;
    EXPECT_EQ(riff_FindListChunkFromStart(file.get(), FourCC("INFO"), &size), S_OK);
    EXPECT_EQ(size, 14u);
    LONGLONG remaining = 7;
    EXPECT_EQ(riff_FindChunkHeader(file.get(), FourCC("none"), &size, &remaining), QV_E_NOTFOUND);
    EXPECT_EQ(riff_FindChunkHeaderInRIFF(file.get(), FourCC("tail"), &size, nullptr), S_OK);
    EXPECT_EQ(size, tail.size());

    DWORD removed = 0;
    EXPECT_EQ(riff_DeleteChunk(file.get(), FourCC("odd "), &removed, FALSE), S_OK);
    EXPECT_EQ(removed, 14u);
    EXPECT_EQ(ReadAll(file), Riff(Chunk("LIST", "") + Chunk("LIST", "aaaaxx") +
                                  Chunk("LIST", "INFO" + Chunk("INAM", "Song\0"s)) + Chunk("tail", tail)));
}

TEST_F(Files, HostileChunkSizesEndTheSearch) {
    for (const DWORD size : {0xFFFFFFF8u, 0xFFFFFFFFu, 0x80000000u}) {
        const UniqueFile file = Write("b.riff", Riff("evil" + Word32(size)) + "wanted");
        LONGLONG remaining = 100;
        riff_SeekDataStart(file.get());
        EXPECT_EQ(riff_FindChunkHeader(file.get(), FourCC("want"), nullptr, &remaining), QV_E_NOTFOUND);
        riff_SeekDataStart(file.get());
        EXPECT_EQ(riff_FindChunkHeader(file.get(), FourCC("want"), nullptr, nullptr), QV_E_READ);
        // A recording that was never closed states such a size: its data is still found.
        EXPECT_EQ(riff_FindChunkHeaderInRIFF(file.get(), FourCC("evil"), nullptr, nullptr), S_OK);
        QVRIFFDATA data{size, nullptr};
        EXPECT_EQ(riff_ReadDataAlloc(file.get(), &data), QV_E_READ);
        QVSUMMARY summary{};
        riff_SeekDataStart(file.get());
        EXPECT_TRUE(FAILED(QvSummary_Load(file.get(), &summary, &remaining)) || summary.count == 0);
        QvSummary_Free(&summary);
    }
}

TEST_F(Files, SummariesComeBack) {
    QVSUMMARY summary{}, loaded{};
    QvSummary_SetItem(&summary, FourCC("INAM"), "Song");
    QvSummary_SetItem(&summary, FourCC("ICMT"), nullptr);
    const UniqueFile file = Open("summary", CREATE_ALWAYS);
    DWORD written = 0;
    EXPECT_EQ(QvSummary_Save(file.get(), &summary, &written), S_OK);
    EXPECT_EQ(written, 26u);
    EXPECT_EQ(ReadAll(file), Chunk("LIST", "INFO" + Chunk("INAM", "Song\0"s)));

    SeekFile(file.get(), 0, FILE_BEGIN);
    DWORD size = 0;
    ASSERT_EQ(riff_FindListChunk(file.get(), FourCC("INFO"), &size, nullptr), S_OK);
    const LONGLONG body = size;
    EXPECT_EQ(QvSummary_Load(file.get(), &loaded, &body), S_OK);
    EXPECT_STREQ(QvSummary_GetItemText(&loaded, FourCC("INAM")), "Song");
    EXPECT_FALSE(QvSummary_Compare(&summary, &loaded));
    QvSummary_Free(&summary);
    QvSummary_Free(&loaded);
}

TEST_F(Files, PicturesOfFiles) {
    const auto header = [](DWORD bits, DWORD compression, DWORD size) {
        return Word32(40) + Word32(2) + Word32(1) + Word16(1) + Word16(bits) + Word32(compression) + Word32(size) +
               std::string(16, 0);
    };
    const std::string masks = Word32(0x1F) + Word32(0x7E0) + Word32(0xF800), palette(1024, '\x7F');
    const struct {
        std::string dib;
        COLORREF expected;  ///< of the second pixel; CLR_INVALID when no picture can be made
    } cases[] = {{header(24, BI_RGB, 0) + "xxx\1\2\3\0\0"s, RGB(3, 2, 1)},
                 {header(16, BI_BITFIELDS, 0) + masks + Word16(0) + Word16(0x1F), RGB(255, 0, 0)},
                 {Word32(12) + Word16(2) + Word16(1) + Word16(1) + Word16(1) + "\0\0\0\1\2\3\x40\0\0\0"s, RGB(3, 2, 1)},
                 {header(8, BI_RLE8, 4) + palette + "\2\1\0\1"s, RGB(127, 127, 127)},
                 {header(8, BI_RLE8, 400) + palette + "\2\1\0\1"s, CLR_INVALID},
                 {header(24, BI_RGB, 0) + "xxx\1\2\3"s, CLR_INVALID},
                 {header(16, BI_BITFIELDS, 0) + Word32(0x1F), CLR_INVALID}};
    for (const auto& c : cases) {
        Write("picture", Riff(Chunk("DISP", Word32(8) + c.dib)));
        const HBITMAP bitmap = displist_CreateBitmapFromFile(Path("picture").c_str());
        const HDC dc = CreateCompatibleDC(nullptr);
        SelectObject(dc, bitmap);
        EXPECT_EQ(bitmap ? GetPixel(dc, 1, 0) : CLR_INVALID, c.expected) << &c - cases;
        DeleteDC(dc);
        DeleteObject(bitmap);
    }
}

TEST_F(Files, AiffFormats) {
    const auto sound = [](DWORD channels, DWORD frames, DWORD bits, const std::string& rate, DWORD offset) {
        const std::string common = Big(Word16(channels)) + Big(Word32(frames)) + Big(Word16(bits)) + rate;
        const std::string data = Big(Word32(offset)) + Big(Word32(0)) + std::string(400, 0);
        const std::string body = "AIFFCOMM" + Big(Word32(18)) + common + "SSND" + Big(Word32(408)) + data;
        return "FORM" + Big(Word32(static_cast<DWORD>(body.size()))) + body;
    };
    const std::string rate44100("\x40\x0E\xAC\x44\0\0\0\0\0\0", 10), rate384000("\x40\x11\xBB\x80\0\0\0\0\0\0", 10);
    const struct {
        DWORD channels, frames, bits;
        const std::string& rate;
        DWORD offset, expectedRate, expectedFrames, expectedAlign;
    } cases[] = {{2, 1000, 16, rate44100, 0, 44100, 100, 4},
                 {2, 50, 16, rate44100, 4, 44100, 50, 4},
                 {1, 1000, 12, rate384000, 0, 384000, 200, 2},
                 {1, 1000, 8, rate44100, 5000, 44100, 0, 1}};
    for (const auto& c : cases) {
        const UniqueFile file = Write("a.aif", sound(c.channels, c.frames, c.bits, c.rate, c.offset));
        WAVEFORMATEX format{};
        DWORD frames = 0, start = 0;
        ASSERT_EQ(iff_GetAIFFWfx(file.get(), &format, &frames, &start), S_OK);
        EXPECT_EQ(format.nSamplesPerSec, c.expectedRate);
        EXPECT_EQ(format.nBlockAlign, c.expectedAlign);
        EXPECT_EQ(frames, c.expectedFrames);
        EXPECT_EQ(start, 12u + 26 + 16 + c.offset);
    }
}

namespace {

struct ZipFile {
    std::string name, data;
    int method = 8;
    DWORD statedSize = 0xFFFFFFFF;
    DWORD flags = 0;
};

std::string Deflate(const std::string& data) {
    std::string out(data.size() + 100, 0);
    z_stream stream{};
    deflateInit2(&stream, 9, Z_DEFLATED, -MAX_WBITS, 9, Z_DEFAULT_STRATEGY);
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(data.data()));
    stream.avail_in = static_cast<uInt>(data.size());
    stream.next_out = reinterpret_cast<Bytef*>(out.data());
    stream.avail_out = static_cast<uInt>(out.size());
    deflate(&stream, Z_FINISH);
    out.resize(stream.total_out);
    deflateEnd(&stream);
    return out;
}

std::string Zip(const std::vector<ZipFile>& files, const std::string& comment = "") {
    std::string body, directory;
    for (const ZipFile& file : files) {
        const std::string packed = file.method == 8 ? Deflate(file.data) : file.data;
        const DWORD size = file.statedSize != 0xFFFFFFFF ? file.statedSize : static_cast<DWORD>(file.data.size());
        const std::string common = Word16(20) + Word16(file.flags) + Word16(file.method) + Word16(0x6000) +
                                   Word16(0x5A21) + Word32(0) + Word32(static_cast<DWORD>(packed.size())) +
                                   Word32(size) + Word16(static_cast<DWORD>(file.name.size())) + Word16(0);
        directory += "PK\1\2" + Word16(20) + common + Word16(0) + Word16(0) + Word16(0) + Word32(0) +
                     Word32(static_cast<DWORD>(body.size())) + file.name;
        body += "PK\3\4" + common + file.name + packed;
    }
    const auto count = static_cast<DWORD>(files.size());
    return body + directory + "PK\5\6" + Word32(0) + Word16(count) + Word16(count) +
           Word32(static_cast<DWORD>(directory.size())) + Word32(static_cast<DWORD>(body.size())) +
           Word16(static_cast<DWORD>(comment.size())) + comment;
}

}  // namespace

TEST_F(Files, ZipArchivesUnpack) {
    std::string large;
    for (int i = 0; i < 40000; ++i) large += std::to_string(i * 7919);
    Write("a.zip", Zip({{"dir/", "", 0},
                        {"dir/a.txt", large},
                        {"dir/empty", "", 0},
                        {"README.TXT", "stored", 0},
                        {"\x84.txt", "OEM"},
                        {"ö.txt", "UTF-8", 8, 5, 0x0800}},
                       std::string(100, 'c')));
    HQVZIP archive = nullptr;
    ASSERT_EQ(QvZip_Open(Path("a.zip").c_str(), 0, &archive), S_OK);
    EXPECT_EQ(QvZipEnum_GetFileCount(archive), 6);
    EXPECT_EQ(QvZipEnum_GetUncompressedSizeFromName(archive, "readme.txt"), 6u);
    char name[MAX_PATH];
    EXPECT_EQ(QvZipEnum_GetFileName(archive, 1, name), S_OK);
    EXPECT_STREQ(name, "dir\\a.txt");

    EXPECT_EQ(QvZip_ExtractAll(archive, Path("out").c_str()), S_OK);
    EXPECT_EQ(ReadAll(Open("out\\dir\\a.txt")), large);
    EXPECT_EQ(ReadAll(Open("out\\dir\\empty")), "");
    EXPECT_EQ(ReadAll(Open("out\\ä.txt")), "OEM");
    EXPECT_EQ(ReadAll(Open("out\\ö.txt")), "UTF-8");
    EXPECT_EQ(QvZip_ExtractFile(archive, "DIR\\A.TXT", Path("streamed").c_str(), TRUE, nullptr), S_OK);
    EXPECT_EQ(ReadAll(Open("streamed")), large);
    EXPECT_EQ(QvZip_ExtractFile(archive, "readme.txt", Path("stored").c_str(), TRUE, nullptr), S_OK);
    EXPECT_EQ(ReadAll(Open("stored")), "stored");
    EXPECT_EQ(QvZip_Close(archive), S_OK);
}

TEST_F(Files, ZipArchivesCantReachOutOrLie) {
    const std::pair<ZipFile, HRESULT> cases[] = {
        {{"../evil", "x"}, QV_E_FILENAME},           {{"a/../../evil", "x"}, QV_E_FILENAME},
        {{"C:\\evil", "x"}, QV_E_FILENAME},          {{"/evil", "x"}, QV_E_FILENAME},
        {{"bomb", "x", 8, 0x7FFFFFFF}, QV_E_FORMAT}, {{"long", "abc", 0, 100}, QV_E_FORMAT},
        {{"other", "abc", 12}, QV_E_FORMAT},         {{"short", "abc", 8, 2}, QV_E_FORMAT}};
    for (const auto& [file, expected] : cases) {
        Write("b.zip", Zip({file}));
        HQVZIP archive = nullptr;
        ASSERT_EQ(QvZip_Open(Path("b.zip").c_str(), 0, &archive), S_OK);
        EXPECT_EQ(QvZip_ExtractAll(archive, Path("inside").c_str()), expected) << file.name;
        EXPECT_FALSE(QvDoesFileExist(Path("evil").c_str()));
        QvZip_Close(archive);
    }
    HQVZIP archive = nullptr;
    Write("c.zip", Zip({}));
    EXPECT_EQ(QvZip_Open(Path("c.zip").c_str(), 0, &archive), E_INVALIDARG);
}

TEST_F(Files, PathParts) {
    EXPECT_STREQ(QvGetFileNamePtrA("C:\\my.dir\\file"), "file");
    EXPECT_STREQ(QvGetFileNameExtensionPtrA("a.b.c"), ".c");
    EXPECT_STREQ(QvGetFileNameExtensionPtrA("name. txt"), "");
    char path[MAX_PATH] = "clip.WAV";
    EXPECT_EQ(QvAddExtensionToPathName(path, sizeof path, "wav"), 8);
    EXPECT_STREQ(path, "clip.WAV");
    lstrcpy(path, "C:\\my.dir\\clip");
    QvAddExtensionToPathName(path, sizeof path, ".mp3");
    EXPECT_STREQ(path, "C:\\my.dir\\clip.mp3");
    EXPECT_EQ(QvGetRootPathFromFilePath("\\\\server\\share\\dir\\f.wav", path, sizeof path), 15);
    EXPECT_EQ(QvGetRootPathFromFilePath("\\\\server\\share", path, sizeof path), 0);
    lstrcpy(path, "a/b:c");
    EXPECT_FALSE(QvValidateFileName(path, TRUE));
    EXPECT_STREQ(path, "a_b_c");
    const struct {
        const char *pattern, *name;
        BOOL matches;
    } cards[] = {{"*.wav", "song.wav", TRUE},
                 {"abc", "abc.", TRUE},
                 {"abc.", "abc", TRUE},
                 {"a*c", "abcbc", FALSE},
                 {"?b",
                  "\xC3\xA4"
                  "b",
                  TRUE},
                 {"ABC", "abc", FALSE}};
    for (const auto& card : cards) EXPECT_EQ(QvIsMatchWildCard(card.pattern, card.name), card.matches) << card.name;
    EXPECT_STREQ(QvGetFileNamePtrRelative("D:\\new\\media\\song.wav", "C:\\old\\media\\song.wav"), "media\\song.wav");
    EXPECT_EQ(QvReplaceBasePathRelative("C:\\Old\\a.wav", "c:\\old", "D:\\new", path, sizeof path), S_OK);
    EXPECT_STREQ(path, "D:\\new\\a.wav");
    lstrcpy(path, " \t a b \n");
    EXPECT_EQ(QvStripWhiteSpace(path), 3);
    EXPECT_STREQ(path, "a b");
}

TEST_F(Files, FoldersAndTemporaryNames) {
    char name[MAX_PATH];
    for (const char* expected : {"x1.tmp", "x2.tmp"}) {
        EXPECT_EQ(QvCreateTempFileAndName(Path("x").c_str(), ".tmp", name, sizeof name), S_OK);
        EXPECT_EQ(name, Path(expected));
    }
    EXPECT_TRUE(QvCreateDirectory(Path("deep\\\\er\\est\\").c_str(), nullptr));
    EXPECT_TRUE(IsFolder(Path("deep\\er\\est")));
    Write("deep\\er\\file", "x");
    Write("outside", "stays");
    ASSERT_EQ(symlink(ToNativePath(Path("")).c_str(), (ToNativePath(Path("deep")) + "/link").c_str()), 0);
    EXPECT_EQ(QvDeleteDirectory(Path("deep").c_str(), nullptr, TRUE), S_OK);
    EXPECT_TRUE(QvDoesFileExist(Path("outside").c_str()));
    EXPECT_FALSE(QvDoesFileExist(Path("").c_str()));

    const std::pair<LONGLONG, const char*> sizes[] = {{1023, "1023"}, {1024, "1.00KB"}, {2048000, "2.00MB"}};
    for (const auto& [size, text] : sizes) {
        QvGetByteSizeText(size, name);
        EXPECT_STREQ(name, text);
    }
}
