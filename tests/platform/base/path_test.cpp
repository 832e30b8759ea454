#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include "platform/base/file.h"
#include "platform/base/text.h"
#include "tests/desktop/session_bus.h"
#include "tests/support/test_folder.h"

namespace {

TEST(Path, TranslatesWhatItCanAndRefusesTheRest) {
    const struct {
        const char* path;
        const char* native;
        DWORD error;
    } cases[] = {
        {"C:\\", "/", 0},
        {"c:\\no such folder\\a.wav", "/no such folder/a.wav", 0},
        {"C:/no such/..\\other\\.\\a.wav", "/other/a.wav", 0},
        {"C:\\..\\..\\nothing", "/nothing", 0},
        {"\\nothing\\", "/nothing", 0},
        {"/no such\\a.wav", "/no such/a.wav", 0},
        {"", "", ERROR_PATH_NOT_FOUND},
        {"D:\\a.wav", "", ERROR_PATH_NOT_FOUND},
        {"\\\\server\\share\\a.wav", "", ERROR_PATH_NOT_FOUND},
        {"C:\\what?.wav", "", ERROR_INVALID_NAME},
        {"C:\\a:b.wav", "", ERROR_INVALID_NAME},
        {"C:\\line\nbreak.wav", "", ERROR_INVALID_NAME},
        {"/no such/a:b.wav", "", ERROR_INVALID_NAME},
        {"C:\\Gr\xFC\xDF"
         "e.wav",
         "", ERROR_INVALID_NAME},
    };
    for (const auto& item : cases) {
        SetLastError(0);
        EXPECT_EQ(ToNativePath(item.path, PathUse::ExactName), item.native) << item.path;
        EXPECT_EQ(GetLastError(), item.error) << item.path;
    }
}

TEST(Path, FindsNamesInAnotherCaseButMakesAndDeletesOnlyTheExactOne) {
    const TestFolder folder;
    mkdir(folder.Native("Musik").c_str(), 0777);
    folder.Write("Musik/CLIP.WMA", "old");
    EXPECT_EQ(ToNativePath(folder.Path("musik\\clip.wma")), folder.Native("Musik/CLIP.WMA"));
    EXPECT_EQ(ToNativePath(folder.Path("musik\\clip.wma"), PathUse::ExactName), folder.Native("Musik/clip.wma"));

    folder.Write("Musik/Clip.wma", "exact");
    EXPECT_EQ(ToNativePath(folder.Path("musik\\Clip.wma")), folder.Native("Musik/Clip.wma"));
    EXPECT_EQ(ToNativePath(folder.Path("musik\\clip.WMA")), folder.Native("Musik/CLIP.WMA")) << "the list's first";
}

TEST(Path, PeopleReadAndTypeWhatLiesOnTheDisk) {
    const TestFolder folder;
    setenv("HOME", folder.Native().c_str(), 1);
    for (const char* name : {"garden.mpg", "a:b \"c\"\\d*.mpg", "100%.mpg", "what? <|>", "何？.mpg", "tab\there\x7F",
                             "Gr\xFC\xDF\x65.wav", "\xEF\x80\xBA private.wav"}) {
        const std::string path = FromNativePath(folder.Native(name));
        EXPECT_EQ(path.find_first_of("/*?\"<>|"), std::string::npos) << path;
        EXPECT_TRUE(IsValidUtf8(path)) << path;
        EXPECT_EQ(ReadablePath(path), folder.Native(name));
        EXPECT_EQ(ReadablePath(path.substr(path.rfind('\\') + 1)), name) << "a name alone";
        EXPECT_EQ(TypedPath(folder.Native(name)), path);
        EXPECT_EQ(TypedPath(std::string("~/") + name), path);
        for (const PathUse use : {PathUse::FindExisting, PathUse::ExactName})
            EXPECT_EQ(ToNativePath(path, use), folder.Native(name)) << "not there yet";
        folder.Write(name, "x");
        EXPECT_EQ(ToNativePath(path), folder.Native(name));
    }
    char before[MAX_PATH];
    GetCurrentDirectory(sizeof before, before);
    ASSERT_TRUE(SetCurrentDirectory(folder.Path().c_str()));
    EXPECT_EQ(ReadablePath("何？.mpg"), "何？.mpg") << "a name alone, where it lies";
    for (const std::string name : {"Live:", "D:"}) {
        std::filesystem::create_directory(folder.Native(name));
        for (const std::string& typed : {name, name + "/a.wav"})
            EXPECT_EQ(TypedPath(typed), FromNativePath(typed)) << "no address and no drive";
    }
    ASSERT_TRUE(SetCurrentDirectory(before));
    const struct {
        const char* typed;
        const char* path;
        const char* readable;
    } cases[] = {
        {"/", "C:\\", "/"},
        {"/no such/", "C:\\no such\\", "/no such/"},
        {"new/a.wav", "new\\a.wav", "new/a.wav"},
        {"file:///no such/100%25%20%C3%9C.wav", "C:\\no such\\100% Ü.wav", "/no such/100% Ü.wav"},
        {"C:\\no such\\a.wav", "C:\\no such\\a.wav", "/no such/a.wav"},
        {"\\\\server\\share", "\\\\server\\share", "\\\\server\\share"},
        {"smb://server/My%20share", "\\\\server\\My share", "\\\\server\\My share"},
        {"file://server/share", "\\\\server\\share", "\\\\server\\share"},
        {"mtp:/Phone/My%20films", "\\\\Phone\\My films", "\\\\Phone\\My films"},
        {"file:/no such/a#1.wav", "C:\\no such\\a#1.wav", "/no such/a#1.wav"},
        {"file://localhost/no such/a.wav", "C:\\no such\\a.wav", "/no such/a.wav"},
        {"D:\\a.wav", "D:\\a.wav", "D:\\a.wav"},
        {"", "", ""},
    };
    for (const auto& item : cases) {
        EXPECT_EQ(TypedPath(item.typed), item.path);
        EXPECT_EQ(ReadablePath(item.path), item.readable);
    }
}

/// KDE does so when it is asked.
TEST(Path, AnAddressLeadsToWhereTheDesktopMountsIt) {
    const SessionBus bus([](GDBusConnection*, const std::string& call, GVariant*) {
        return call == "mountUrl" ? g_variant_new("(s)", "/mounted/smb/nas/films") : nullptr;
    });
    EXPECT_EQ(TypedPath("smb://nas/films"), "C:\\mounted\\smb\\nas\\films");
    EXPECT_EQ(TypedPath("https://example.org/films"), "\\\\example.org\\films");
}

TEST(Path, ThoseOfEarlierVersionsStillLeadToTheirFiles) {
    const TestFolder folder;
    for (const auto& [name, earlier] : {std::pair("what? \"why\" <*|\\>", "what？ ＂why＂ ＜＊｜＼＞"),
                                        {"tab\there\x7F", "tab␉here␡"},
                                        {"Gr\xFC\xDF", "Grüß"}}) {
        folder.Write(name, "x");
        EXPECT_EQ(ToNativePath(folder.Path(earlier)), folder.Native(name));
        EXPECT_EQ(ToNativePath(folder.Path(earlier), PathUse::ExactName), folder.Native(earlier)) << "another file";
    }
    EXPECT_EQ(ReadablePath(folder.Path("what？ ＂why＂ ＜＊｜＼＞")), folder.Native("what? \"why\" <*|\\>"));
    char before[MAX_PATH];
    GetCurrentDirectory(sizeof before, before);
    ASSERT_TRUE(SetCurrentDirectory(folder.Path().c_str()));
    EXPECT_EQ(ReadablePath("tab␉here␡"), "tab␉here␡") << "a name alone may be that of any folder";
    SetCurrentDirectory(before);
}

TEST(Path, FullNamesNeedNoDisk) {
    const TestFolder folder;
    char before[MAX_PATH], out[MAX_PATH];
    ASSERT_GT(GetCurrentDirectory(sizeof before, before), 0u);
    ASSERT_TRUE(SetCurrentDirectory(folder.Path().c_str()));
    const struct {
        const char* path;
        std::string full;
        const char* filePart;
    } cases[] = {
        {"new\\..\\*.wav", folder.Path("*.wav"), "*.wav"},
        {"C:\\a\\.\\b\\", "C:\\a\\b\\", nullptr},
        {"\\a", "C:\\a", "a"},
        {"D:\\a", "D:\\a", "a"},
        {"/usr/../usr", "C:\\usr\\..\\usr", "usr"},
    };
    for (const auto& item : cases) {
        char* filePart = nullptr;
        EXPECT_EQ(GetFullPathName(item.path, sizeof out, out, &filePart), item.full.size());
        EXPECT_EQ(out, item.full);
        EXPECT_STREQ(filePart, item.filePart);
    }
    EXPECT_EQ(GetFullPathName("C:\\abc", 6, out, nullptr), 7u) << "the room that it needs";
    ASSERT_TRUE(SetCurrentDirectory(before));
}

TEST(Path, ADeletedCurrentFolderIsNotTheRoot) {
    const TestFolder folder;
    mkdir(folder.Native("gone").c_str(), 0777);
    char before[MAX_PATH];
    GetCurrentDirectory(sizeof before, before);
    ASSERT_TRUE(SetCurrentDirectory(folder.Path("gone").c_str()));
    rmdir(folder.Native("gone").c_str());
    EXPECT_EQ(ToNativePath("a.wav", PathUse::ExactName), "");
    EXPECT_EQ(GetLastError(), ERROR_PATH_NOT_FOUND);
    SetCurrentDirectory(before);
}

TEST(Path, EnvironmentTextsKeepUnknownNamesAndShowPaths) {
    const TestFolder folder;
    setenv("Tarvex_Test", folder.Native().c_str(), 1);
    setenv("TARVEX_TEST_TEXT", "100%", 1);
    char out[1024];
    const std::string expected = "at " + folder.Path() + "\\x 100% %unknown% 5%";
    EXPECT_EQ(ExpandEnvironmentStrings("at %TARVEX_TEST%\\x %TARVEX_TEST_TEXT% %unknown% 5%", out, sizeof out),
              expected.size() + 1);
    EXPECT_EQ(out, expected);
}

}  // namespace
