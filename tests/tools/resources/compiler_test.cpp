#include "tools/resources/compiler.h"

#include <gmock/gmock.h>
#include <png.h>

#include <cstring>
#include <filesystem>
#include <fstream>

#include "platform/base/resource_container.h"

using testing::EndsWith;
using testing::HasSubstr;

namespace {

class CompilerTest : public testing::Test {
protected:
    CompilerTest() { std::filesystem::create_directory(folder_); }
    ~CompilerTest() override { std::filesystem::remove_all(folder_); }

    void Compile(const std::string& source) {
        const std::string path = folder_ + "/source.rsc";
        std::ofstream(path) << source;
        container_ = CompileResources({.sources = {path}, .folders = {PROJECT_FOLDER}, .version = {}}).container;
        resources_ = ReadResources(container_);
    }

    std::string ErrorOf(const std::string& source) {
        try {
            Compile(source);
        } catch (const std::runtime_error& error) {
            return error.what();
        }
        return "none";
    }

    std::vector<BYTE> Data(DWORD type, DWORD name) const {
        for (const ResourceHandle& entry : resources_)
            if (entry.type.number == type && entry.name.number == name) return {entry.data, entry.data + entry.size};
        return {};
    }

    void WriteFile(const char* name, const std::string& content) const {
        std::ofstream(folder_ + "/" + name) << content;
    }
    /// Rows from the top, red, green, blue and alpha.
    void WritePicture(const char* name, unsigned width, const std::vector<BYTE>& pixels) const {
        png_image image{};
        image.version = PNG_IMAGE_VERSION;
        image.format = PNG_FORMAT_RGBA;
        image.width = width;
        image.height = static_cast<unsigned>(pixels.size() / 4 / width);
        png_image_write_to_file(&image, (folder_ + "/" + name).c_str(), 0, pixels.data(), 0, nullptr);
    }

private:
    std::string folder_ = testing::TempDir() + "resource-compiler-" + std::to_string(getpid());
    std::vector<BYTE> container_;
    std::vector<ResourceHandle> resources_;
};

class Bytes {
public:
    Bytes& Word(unsigned value) {
        bytes_.push_back(static_cast<BYTE>(value));
        bytes_.push_back(static_cast<BYTE>(value >> 8));
        return *this;
    }
    Bytes& Words(std::initializer_list<unsigned> values) {
        for (const unsigned value : values) Word(value);
        return *this;
    }
    Bytes& Double(unsigned value) { return Words({value & 0xFFFF, value >> 16}); }
    Bytes& Text(std::u16string_view text) {
        for (const char16_t unit : text) Word(unit);
        return Word(0);
    }
    operator std::vector<BYTE>() const { return bytes_; }

private:
    std::vector<BYTE> bytes_;
};

}  // namespace

TEST_F(CompilerTest, StandardDialogs) {
    Compile(R"(language english
        dialog 100, "Über", 1, 2, 3, -4 {
            style WS_POPUP
            ltext "ab", -1, 5, 6, 7, 8, not WS_GROUP
            control "", 9, "QvKrn_Static_Class", 1, 2, 3, 4, WS_TABSTOP | 0x5, WS_EX_CLIENTEDGE
        })");
    EXPECT_EQ(Data(5, 100), std::vector<BYTE>(Bytes()
                                                  .Double(0x80000040)
                                                  .Double(0)
                                                  .Words({2, 1, 2, 3, 0xFFFC, 0, 0})
                                                  .Text(u"Über")
                                                  .Word(8)
                                                  .Text(u"MS Sans Serif")
                                                  .Word(0)  // up to a multiple of 4
                                                  .Double(0x50000000)
                                                  .Double(0)
                                                  .Words({5, 6, 7, 8, 0xFFFF, 0xFFFF, 0x82})
                                                  .Text(u"ab")
                                                  .Words({0, 0})
                                                  .Double(0x50010005)
                                                  .Double(0x200)
                                                  .Words({1, 2, 3, 4, 9})
                                                  .Text(u"QvKrn_Static_Class")
                                                  .Words({0, 0})));
}

TEST_F(CompilerTest, DialogsWithHelpIdsAreExtended) {
    Compile(R"(language english
        dialog 1, "T", 1, 2, 3, 4 { style WS_POPUP  edittext 7, 1, 2, 3, 4, 0, 0, 500 })");
    EXPECT_EQ(Data(5, 1), std::vector<BYTE>(Bytes()
                                                .Words({1, 0xFFFF})
                                                .Double(0)
                                                .Double(0)
                                                .Double(0x80000040)
                                                .Words({1, 1, 2, 3, 4, 0, 0})
                                                .Text(u"T")
                                                .Words({8, 400, 0x100})
                                                .Text(u"MS Sans Serif")
                                                .Double(500)
                                                .Double(0)
                                                .Double(0x50810000)
                                                .Words({1, 2, 3, 4})
                                                .Double(7)
                                                .Words({0xFFFF, 0x81, 0, 0})));
}

TEST_F(CompilerTest, Menus) {
    Compile(R"(language english
        menu 162 {
            popup "&Meter" { item "^*Reset\bCtrl+R", 5, MF_GRAYED | MF_CHECKED  separator }
            item "B", 6
        })");
    EXPECT_EQ(Data(4, 162), std::vector<BYTE>(Bytes()
                                                  .Double(0)
                                                  .Word(0x10)
                                                  .Text(u"&Meter")
                                                  .Words({0x9, 5})
                                                  .Text(u"^*Reset\bCtrl+R")
                                                  .Words({0x880, 0, 0})
                                                  .Words({0x80, 6})
                                                  .Text(u"B")));
}

TEST_F(CompilerTest, SixteenColourBitmapsHaveTheSystemsPalette) {
    WritePicture("glyph.png", 3, {0,   0,   0,   255, 190, 195, 190, 255, 128, 128, 128, 255,  //
                                  255, 255, 255, 255, 255, 255, 0,   255, 0,   255, 0,   255});
    Compile("language neutral bitmap 1, \"glyph.png\", 4");
    const std::vector<BYTE> data = Data(2, 1);
    ASSERT_EQ(data.size(), 40u + 64 + 2 * 4);
    const auto colour = [&](int index) { return std::vector<BYTE>(&data[40 + index * 4], &data[44 + index * 4]); };
    EXPECT_EQ(colour(7), (std::vector<BYTE>{192, 192, 192, 0}));
    EXPECT_EQ(colour(11), (std::vector<BYTE>{0, 255, 255, 0}));
    EXPECT_EQ(std::vector<BYTE>(data.end() - 8, data.end()), (std::vector<BYTE>{0xFB, 0xA0, 0, 0, 0x07, 0x80, 0, 0}));
}

TEST_F(CompilerTest, BitmapsKeepTheirColours) {
    WritePicture("opaque.png", 1, {1, 2, 3, 255, 4, 5, 6, 255});
    WritePicture("clear.png", 1, {1, 2, 3, 0});
    Compile(R"(language neutral
        bitmap 1, "opaque.png"  bitmap 2, "clear.png"  bitmap 3, "opaque.png", 8)");
    const std::vector<BYTE> opaque = Data(2, 1);
    EXPECT_EQ(std::vector<BYTE>(opaque.begin() + 40, opaque.end()), (std::vector<BYTE>{6, 5, 4, 0, 3, 2, 1, 0}));
    EXPECT_EQ(Data(2, 2).size(), 40u + 4);
    EXPECT_EQ(Data(2, 3).size(), 40u + 256 * 4 + 2 * 4);
    EXPECT_THAT(ErrorOf("language neutral bitmap 1, \"clear.png\", 8"), HasSubstr("transparent"));
}

TEST_F(CompilerTest, CursorsHaveSizesAndHotSpots) {
    WritePicture("small.png", 1, {9, 8, 7, 255, 0, 0, 0, 0});
    WritePicture("large.png", 2, std::vector<BYTE>(16, 255));
    Compile("language neutral cursor 4, \"small.png\", 0, 1, \"large.png\", 1, 0");
    const std::vector<BYTE> small = Data(1, 1), large = Data(1, 2);
    EXPECT_EQ(Data(12, 4), std::vector<BYTE>(Bytes()
                                                 .Words({0, 2, 2})
                                                 .Words({1, 4, 1, 32})
                                                 .Double(static_cast<unsigned>(small.size()))
                                                 .Word(1)
                                                 .Words({2, 4, 1, 32})
                                                 .Double(static_cast<unsigned>(large.size()))
                                                 .Word(2)));
    EXPECT_EQ(std::vector<BYTE>(small.begin(), small.begin() + 16),
              std::vector<BYTE>(Bytes().Words({0, 1}).Double(40).Double(1).Double(4)));
    // Pixels from the bottom, then the mask: set where nothing is drawn.
    EXPECT_EQ(std::vector<BYTE>(small.begin() + 44, small.end()),
              (std::vector<BYTE>{0, 0, 0, 0, 7, 8, 9, 255, 0x80, 0, 0, 0, 0, 0, 0, 0}));
}

TEST_F(CompilerTest, VectorSourcesAreDrawnForEachSize) {
    WriteFile("sheet.svg", R"(<svg xmlns="http://www.w3.org/2000/svg" width="8" height="4">
        <rect id="left" width="4" height="4" fill="none"/><rect width="2" height="4" fill="#00f"/>
        <rect id="right" x="4" width="4" height="4" fill="#f00"/></svg>)");
    Compile(R"(language neutral
        cursor 1, "sheet.svg#right", 3, 1
        icon 2, "sheet.svg#left" {4, 12}
        bitmap 3, "sheet.svg#left", 8, over 0xFFFFFF)");
    const std::vector<BYTE> usual = Data(1, 1), large = Data(1, 2);
    EXPECT_EQ(std::vector<BYTE>(usual.begin(), usual.begin() + 12),
              std::vector<BYTE>(Bytes().Words({3, 1, 40, 0, 4, 0})));
    EXPECT_EQ(std::vector<BYTE>(large.begin(), large.begin() + 12),
              std::vector<BYTE>(Bytes().Words({6, 2, 40, 0, 8, 0})));
    EXPECT_EQ(std::vector<BYTE>(large.begin() + 44, large.begin() + 48), (std::vector<BYTE>{0, 0, 255, 255}));
    EXPECT_EQ(Data(3, 4)[4], 12);

    const std::vector<BYTE> strip = Data(2, 3);
    EXPECT_EQ(std::vector<BYTE>(strip.begin() + 40, strip.begin() + 48),
              (std::vector<BYTE>{255, 0, 0, 0, 255, 0, 255, 0}));
    EXPECT_EQ(std::vector<BYTE>(strip.end() - 4, strip.end()), (std::vector<BYTE>{0, 0, 1, 1}));
    EXPECT_THAT(ErrorOf("language neutral cursor 1, \"sheet.svg#none\", 0, 0"), HasSubstr(":1:28: error: "));
}

TEST_F(CompilerTest, ErrorsNameTheirPlace) {
    const struct {
        const char* source;
        const char* error;
    } cases[] = {
        {"strings { 1, \"a\" }", ":1:11: error: a 'language' statement has to come first"},
        {"language english\nstrings { 1, \"a\" 1, \"b\" }", ":2:18: error: string 1 exists in this language already"},
        {"language english\nmenu 1 { item \"ä\", FOO }",
         ":2:20: error: the name 'FOO' is unknown; does an include define it?"},
        {"language english bitmap 1, \"none.png\"", ":1:25: error: the file \"none.png\" doesn't exist"},
        {"language english bitmap 1, \"source.rsc\"", ":1:25: error: the picture can't be read: Not a PNG file"},
        {"language english strings { 1 \"a\" }", ":1:30: error: expected ',' before the text \"a\""},
        {"language english strings { 65536, \"a\" }", ":1:28: error: 65536 doesn't fit into 16 bits"},
        {"language english strings { 1, \"a", ":1:31: error: the text has no closing quote"},
        {"language english strings { 1, \"\xFF\" }", ":1:31: error: the text isn't valid UTF-8"},
        {"language english menu 1 {}", ":1:26: error: a menu needs at least one item"},
        {"frame 1", ":1:1: error: unknown statement 'frame'"},
    };
    for (const auto& [source, error] : cases) EXPECT_THAT(ErrorOf(source), EndsWith(error)) << source;
    EXPECT_THAT(ErrorOf("language german rcdata 1, \"source.rsc\" data 10, 1, \"source.rsc\""),
                HasSubstr("type 10, name 1 exists in this language already, since "));
    EXPECT_EQ(ErrorOf("language german strings { 1, \"a\" } language english strings { 1, \"a\" }"), "none");
}
