#include "app/shell/chooser/tree.h"

#include <gmock/gmock.h>

#include "platform/base/registry.h"
#include "tests/app/shell/language.h"

using ::testing::ElementsAre;

namespace {

constexpr GUID Number(DWORD number) { return {number, 0, 0, {}}; }

struct PlugInFolders : testing::Test {
    void SetUp() override {
        OpenLanguage();
        ASSERT_EQ(QvMetric_Open(&store, "Tarvex\\ChooserTree", 0x1000000, nullptr), S_OK);
        tree.emplace(store, contents);
    }
    void TearDown() override {
        QvMetric_CloseAndDeleteKey(store);
        CloseLanguage();
    }
    void Reopen() { tree.emplace(store, contents); }
    ChooserNode& Node(DWORD number) const { return *tree->FindGuid(Number(number)); }

    static std::vector<std::string> Names(const ChooserNode& folder) {
        std::vector<std::string> names;
        for (const auto& child : folder.children) names.push_back(child->name);
        return names;
    }

    HQVMETRIC store = nullptr;
    ChooserContents contents{{{Number(1), "Echo"}, {Number(2), "Hall"}}, {{Number(9), "Voice"}}};
    std::optional<ChooserTree> tree;
};

TEST_F(PlugInFolders, FollowWhatIsInstalled) {
    EXPECT_THAT(Names(tree->Effects()), ElementsAre("FX Packages", "Echo", "Hall"));
    EXPECT_EQ(tree->PathOf(Node(9)), "Audio\\FX\\FX Packages\\Voice");

    ChooserNode& mine = tree->AddFolder(tree->Effects());
    const DWORD id = mine.id;
    tree->Rename(mine, "Räume");
    tree->Move(mine, Node(2));
    tree->Move(mine, Node(1));
    ASSERT_EQ(tree->Save(), S_OK);
    contents.plugIns = {{Number(3), "Phaser"}, {Number(2), "Great Hall"}};
    Reopen();
    ASSERT_NE(tree->Find(id), nullptr);
    EXPECT_THAT(Names(*tree->Find(id)), ElementsAre("Great Hall")) << "Echo is gone, Hall has another name";
    EXPECT_THAT(Names(tree->Effects()), ElementsAre("FX Packages", "Räume", "Phaser"));
    EXPECT_GT(Node(3).id, id);
}

TEST_F(PlugInFolders, LetOnlySomeThingsHappen) {
    ChooserNode& mine = tree->AddFolder(tree->Effects());
    ChooserNode& inner = tree->AddFolder(mine);
    ChooserNode &echo = Node(1), &voice = Node(9);
    EXPECT_THAT(Names(tree->Effects()), testing::Contains("New Folder"));
    EXPECT_EQ(tree->AddFolder(tree->Effects()).name, "New Folder (2)");

    struct Case {
        const char* what;
        ChooserNode &folder, &node;
        bool isAllowed;
    };
    for (const Case& item : {Case{"an effect into a folder", inner, echo, true},
                             {"where it is", tree->Effects(), echo, false},
                             {"among packages", tree->Packages(), echo, false},
                             {"a package among effects", mine, voice, false},
                             {"a folder into itself", inner, mine, false},
                             {"into an effect", echo, mine, false},
                             {"a built-in folder", mine, tree->Packages(), false}})
        EXPECT_EQ(tree->MayMove(item.folder, item.node), item.isAllowed) << item.what;

    for (const char* name : {"", "a\\b", "a:b", "a;b", "a\tb", "a\nb", "*a", "HALL"})
        EXPECT_FALSE(tree->MayRename(echo, name)) << name;
    EXPECT_TRUE(tree->MayRename(echo, "ECHO"));
    EXPECT_FALSE(tree->MayRename(tree->Packages(), "Mine"));

    EXPECT_TRUE(tree->MayDelete(mine));
    tree->Move(inner, echo);
    EXPECT_FALSE(tree->MayDelete(mine));
    EXPECT_FALSE(tree->MayDelete(tree->Packages()));
}

TEST_F(PlugInFolders, AreThereWhateverWasSaved) {
    tree->Move(tree->AddFolder(tree->Effects()), Node(1));
    ASSERT_EQ(tree->Save(), S_OK);
    constexpr LONG FirstValue = 1002, LastValue = 1040;
    for (LONG id = FirstValue; id < LastValue; ++id) {
        const std::vector<DWORD> types{REG_DWORD, REG_BINARY, REG_SZ};
        if (id % 3)
            QvSetMetric(store, id, 0xFFFFFFFF);
        else
            for (const DWORD type : types) QvDeleteMetric(store, id, type);
        Reopen();
        for (const DWORD number : {1u, 2u, 9u}) {
            const ChooserNode* const node = tree->FindGuid(Number(number));
            ASSERT_NE(node, nullptr) << id;
            EXPECT_THAT(tree->PathOf(*node), testing::StartsWith("Audio\\FX\\")) << id;
        }
    }
}

}  // namespace
