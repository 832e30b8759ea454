#include <gmock/gmock.h>

#include <random>

#include "app/background.h"
#include "app/conversion/batch.h"
#include "app/conversion/job/engine.h"
#include "app/conversion/list/add_files.h"
#include "app/conversion/list/queue.h"
#include "app/conversion/script/installed_effects.h"
#include "app/conversion/script/script_document.h"
#include "app/conversion/script/script_file.h"
#include "app/preferences.h"
#include "app/shell/commands/command_table.h"
#include "app/shell/files/preview.h"
#include "app/shell/frame/frame.h"
#include "app/shell/main_loop.h"
#include "app/shell/plugin_setup.h"
#include "app/shell/preferences_sheet.h"
#include "app/shell/script/layout.h"
#include "app/shell/script/script_pane.h"
#include "app/shell/toolbars/toolbars.h"
#include "kernel/controls/spread/spread.h"
#include "kernel/fileio/file_io_manager.h"
#include "kernel/runtime/path.h"
#include "kernel/runtime/registry.h"
#include "platform/base/thread.h"
#include "platform/controls/combo_box.h"
#include "platform/window/dialog.h"
#include "platform/window/headless.h"
#include "plugins/effects/parameter_interfaces.h"
#include "tests/app/shell/open_program.h"
#include "tests/kernel/fxchain/test_effects.h"
#include "tests/support/gray_film.h"

using ::testing::ElementsAre;
using ::testing::HasSubstr;

namespace {

constexpr CLSID MpegWriter{0x50851144, 0x8453, 0x41E1, {0xAF, 0x3D, 0x7D, 0x43, 0x87, 0x50, 0x76, 0x57}};

constexpr int ChooserOk = 214;
constexpr UINT SaveCommand = 1063;

std::string TextOf(HWND window) {
    char text[300]{};
    GetWindowText(window, text, sizeof text);
    return text;
}

/// The program's window with the formats that it comes with.
class ScriptPanes : public testing::Test {
protected:
    void SetUp() override {
        OpenProgram();
        ASSERT_EQ(QvMetric_Open(&program.plugInSettings, "Tarvex\\PlugInManager", 0x1000000, nullptr), S_OK);
        RegisterTestEffects();
        RegisterDeliveredPlugIns();
        ASSERT_EQ(TarvexKrn_InitFileManager(&program.fileIO, PROGRAM_NAME, FALSE, 0, 0), S_OK);
        Script_MakeCurrent(Script_CreateUsual());
        ASSERT_TRUE(BgOp_Init());
        ASSERT_NE(Frame_Create(program.instance), nullptr);
        ASSERT_EQ(Engine_Create(&program.engine, program.fileIO, 0, program.frame, ENGINE_MESSAGE), S_OK);
        MoveWindow(program.frame, 0, 0, 1024, 768, FALSE);
        ShowWindow(program.frame, SW_SHOW);
        Serve();
    }
    void TearDown() override {
        std::vector<MediaFileRecord*> records;
        for (const auto& [path, entry] : MediaCache_Get()) records.push_back(entry.record.get());
        Queue_RemoveRecords(records);
        Frame_Close(program.frameState);
        App_MessageLoop();
        Frame_Destroy(program.instance);
        EXPECT_TRUE(BgOp_Shutdown());
        Script_Release(std::exchange(program.script, nullptr));
        MediaPool_Items().clear();
        program.fileIO->Uninitialize();
        program.fileIO->Release();
        QvMetric_CloseAndDeleteKey(program.plugInSettings);
        CloseProgram();
    }

    // ---- What the pane shows, by the text on it or by its kind

    static Pane* ScriptPane() { return Frame_FindPaneById(program.frameState, PANE_SCRIPT); }
    template <typename Question>
    static HWND Find(Question question, int place) {
        const HWND parent = GetTopWindow(ScriptPane()->window);
        for (HWND child = GetTopWindow(parent); child; child = GetWindow(child, GW_HWNDNEXT))
            if (question(child) && place-- == 0) return child;
        return nullptr;
    }
    static HWND Named(const std::string& text, int place = 0) {
        return Find([&](HWND window) { return TextOf(window) == text; }, place);
    }
    static HWND OfClass(const std::string& name, int place = 0) {
        return Find(
            [&](HWND window) {
                char found[64];
                GetClassName(window, found, sizeof found);
                return name == found;
            },
            place);
    }
    static HWND Chain() { return OfClass(QVSPREAD_CLASS); }
    static HWND Metadata() { return OfClass(QVSPREAD_CLASS, 1); }

    static void Click(HWND window) { user::Click(window, 8, 8); }
    static void ClickCell(HWND grid, LONG row, LONG column, void (*click)(HWND, int, int) = user::Click) {
        for (int y = 0; y < 400; y += 4)
            for (int x = 0; x < 1000; x += 10) {
                const LRESULT hit = SendMessage(grid, QVSPM_HITTEST, x, y);
                if (LOWORD(hit) != row || HIWORD(hit) != column) continue;
                click(grid, x + 10, y + 4);
                return;
            }
        ADD_FAILURE() << "no cell " << row << ", " << column;
    }
    static std::string CellText(HWND grid, WORD row, WORD column) {
        QVSPREADQUERY query{.row = row, .column = column};
        SendMessage(grid, QVSPM_QUERYCELL, 0, &query);
        return {query.text, static_cast<std::size_t>(query.length)};
    }

    static void AddEffects(std::initializer_list<CLSID> effects) {
        for (const CLSID& clsid : effects)
            ASSERT_EQ(FxChain_AddPlugin(program.script, &program.script->effects, clsid, FXCHAIN_MAXIMUM), S_OK);
        NoteChange(0, SCRIPTCHANGE_DOCUMENT);
        Serve();
    }
    static std::vector<CLSID> Effects() {
        std::vector<CLSID> effects;
        for (const FxChainEntry& entry : program.script->effects.entries) effects.push_back(entry.classId);
        return effects;
    }
    static void SaveMpegTemplate(const char16_t* name) {
        ComPtr<IQvRenderFileClass> renderer;
        ASSERT_EQ(program.fileIO->GetRendererClassByID(renderer.Out(), MpegWriter), S_OK);
        QVRENDER_SETTINGS* settings = nullptr;
        ASSERT_EQ(renderer->GetSettings(&settings), S_OK);
        lstrcpynW(settings->name, name, MAX_PATH);
        renderer->SetSettings(settings);
        renderer->FreeSettings(settings);
        ASSERT_EQ(program.fileIO->SaveTemplate(renderer.Get(), nullptr, 0), S_OK);
    }
    static void AddFiles(const std::string& path) {
        AddFilesInBackground({path});
        while (BgOp_IsBusy()) Serve();
    }
};

}  // namespace

TEST_F(ScriptPanes, FilmsComeOutAsThePaneSays) {
    const TestFolder folder;
    std::filesystem::create_directories(folder.Native("in/deep"));
    std::filesystem::create_directories(folder.Native("out"));
    MakeGrayFilm(folder.Native("in/deep/film.mpg"), "25", 2, "-af volume=0.2 -c:v mpeg2video -c:a mp2 -f vob");
    AddFiles(folder.Path("in"));

    Click(OfClass("ToolbarWindow32"));  // the plug-in chooser
    user::Type("Quorvane N");
    user::Key('A', {VK_MENU});
    user::Then([] { SetFocus(GetDlgItem(GetLastActivePopup(program.frame), ChooserOk)); });
    user::Key(VK_SPACE);
    Serve();
    EXPECT_THAT(Effects(), ElementsAre(CLSID_QvNormalize));
    AddEffects({FailingClass});

    Click(Named("&Browse..."));
    user::Key(VK_TAB);  // to the path
    user::Type(folder.Path("out"));
    user::Key(VK_RETURN);
    Click(Named("&Preserve source sub-folders"));
    ClickCell(Chain(), 1, 0);
    Click(OfClass("ComboBox"));
    user::Type("w");
    user::Key(VK_DOWN);
    user::Key(VK_RETURN);
    Serve();
    EXPECT_EQ(TextOf(OfClass("ComboBox")), "Windows Media Video 7");
    Click(OfClass("ComboBox", 1));
    user::Key(VK_DOWN);
    user::Key(VK_RETURN);
    ClickCell(Metadata(), 0, 1);
    user::Type("Winter at sea");
    user::Key(VK_RETURN);
    Click(Named("Append to name:"));
    user::Key(VK_TAB);
    user::Type(" new: 5%?/");
    user::Key(VK_SPACE, {VK_CONTROL});
    Serve();
    const std::string preset = TextOf(OfClass("ComboBox", 1));
    Preferences ofNextWindow;
    Prefs_Load(&ofNextWindow);
    EXPECT_EQ(ofNextWindow.outputTemplate, preset);
    EXPECT_EQ(ofNextWindow.destinationFolder, program.script->output.destinationFolder);
    while (Batch_IsRunning()) Serve();

    const std::string film = folder.Native("out") + folder.Native("in/deep/film new: 5%?_.wmv");
    ASSERT_TRUE(std::filesystem::exists(film));
    EXPECT_EQ(preset, "56 Kbps Video");
    EXPECT_EQ(ProbeStream(film, "v:0", "codec_name,width,height"), "wmv1|176|144");
    EXPECT_THAT(OutputOf("ffprobe -v error -show_entries format_tags=title '" + film + "'"),
                HasSubstr("Winter at sea"));
    const std::string sound = DecodedBytes(film, "-vn -f s16le");
    const auto* const samples = reinterpret_cast<const short*>(sound.data());
    EXPECT_GT(*std::max_element(samples, samples + sound.size() / 2), 25000) << "at full scale, from a fifth";
}

TEST_F(ScriptPanes, AWindowOpenedFromTheFileManagerBeginsWithWhatIsChosenHere) {
    program.flags |= APP_STARTED;
    const auto templateOfNextWindow = [] {
        Preferences record;
        Prefs_Load(&record);
        return std::string(record.outputTemplate);
    };
    const auto goToFileManager = [] {
        SendMessage(program.frame, WM_ACTIVATEAPP, FALSE, 0);
        Serve();
        SendMessage(program.frame, WM_ACTIVATEAPP, TRUE, 0);
    };
    const std::string before = templateOfNextWindow();
    goToFileManager();
    EXPECT_EQ(templateOfNextWindow(), before) << "nothing was chosen";

    Click(OfClass("ComboBox", 1));
    user::Key(VK_DOWN);
    user::Key(VK_RETURN);
    Serve();
    goToFileManager();
    EXPECT_NE(templateOfNextWindow(), before);
    EXPECT_EQ(templateOfNextWindow(), TextOf(OfClass("ComboBox", 1)));
}

TEST_F(ScriptPanes, OfAFolderPicturesAreAddedThatMove) {
    const TestFolder folder;
    MakeGrayFilm(folder.Native("moves.gif"), "5", 1, "-an");
    MakeGrayFilm(folder.Native("picture.gif"), "5", 1, "-an -frames:v 1");
    AddFiles(folder.Path());
    ASSERT_EQ(MediaPool_Items().size(), 1u);
    EXPECT_EQ(Item_GetColumnText(*MediaPool_Items().front(), COLUMN_NAME), "moves.gif");
    AddFiles(folder.Path("picture.gif"));
    EXPECT_EQ(MediaPool_Items().size(), 2u) << "whoever names it means it";
}

TEST_F(ScriptPanes, ResultsGoToTheFolderThatIsTyped) {
    const TestFolder folder;
    const HWND field = OfClass("Edit");
    const auto type = [&](const std::string& text) {
        SetFocus(field);
        user::Key('A', {VK_CONTROL});
        user::Type(text);
        user::Key(VK_TAB);
        Serve();
    };
    const std::string odd = "a:b \"c\"\\d*";
    for (const auto& [typed, native] : {std::pair(folder.Path("old"), folder.Native("old")),
                                        {"~/films of a test", ReadablePath(HomeFolder()) + "/films of a test"},
                                        {' ' + folder.Native("new"), folder.Native("new")},
                                        {folder.Native(odd), folder.Native(odd)}}) {
        type(typed);
        EXPECT_EQ(TextOf(field), native);
        EXPECT_EQ(ToNativePath(program.script->output.destinationFolder), native);
    }
    type('/' + std::string(MAX_PATH, 'x'));
    EXPECT_EQ(TextOf(field), folder.Native(odd)) << "nothing is cut";

    MakeGrayFilm(folder.Native("film.mpg"), "25", 1);
    std::filesystem::rename(folder.Native("film.mpg"), folder.Native(odd + ".mpg"));
    AddFiles(TypedPath(folder.Native(odd + ".mpg")));
    EXPECT_EQ(Item_GetColumnText(*MediaPool_Items().front(), COLUMN_NAME), odd + ".mpg");
    EXPECT_EQ(Item_GetColumnText(*MediaPool_Items().front(), COLUMN_PATH), folder.Native(odd + ".mpg"));
    user::Key(VK_SPACE, {VK_CONTROL});
    user::Key('N');  // the folder isn't to be made, and no other box follows
    user::Then([] { EXPECT_EQ(GetActiveWindow(), program.frame); });
    Serve();
    EXPECT_FALSE(folder.Has(odd));
    SetFocus(Named("&Browse..."));
    user::Key(VK_RETURN);
    user::Then([&] { EXPECT_EQ(TextOf(GetDlgItem(GetActiveWindow(), 101)), folder.Native()); });
    user::Key(VK_ESCAPE);
    Serve();
    user::Key(VK_SPACE, {VK_CONTROL});
    user::Key('Y');
    Serve();
    while (Batch_IsRunning()) Serve();
    EXPECT_TRUE(folder.Has(odd + '/' + odd + ".mpg"));
}

TEST_F(ScriptPanes, PlugInsCanBeUsedAsSoonAsTheyAreDropped) {
    constexpr CLSID QuickTimeWriter{0xE8D552C8, 0x9EC1, 0x11D3, {0xBB, 0x2E, 0x00, 0x50, 0xDA, 0x1A, 0x5B, 0x06}};
    const std::string beside = FolderPart(ModulePath(nullptr));
    const auto canWrite = [&] {
        ComPtr<IQvRenderFileClass> renderer;
        return SUCCEEDED(program.fileIO->GetRendererClassByID(renderer.Out(), QuickTimeWriter)) &&
               SendMessage(OfClass("ComboBox"), CB_FINDSTRINGEXACT, static_cast<WPARAM>(-1), "QuickTime") != CB_ERR;
    };
    const auto isAsked = [] { return !IsWindowEnabled(program.frame); };
    const auto drop = [&](const char* plugIn, int answer) {
        user::DropFiles(program.frame, 400, 300, {ToNativePath(beside + plugIn)});
        user::Then([&] { EXPECT_TRUE(isAsked()) << "whether to register it"; });
        user::Key(answer);
    };
    QvSelfRegister_Register((beside + "mirvane.so").c_str(), TRUE);
    program.fileIO->Uninitialize();
    program.fileIO->Initialize(0);
    NoteChange(0, SCRIPTCHANGE_FORMATS);
    Serve();
    ASSERT_FALSE(canWrite());
    StoreText(CreateKey(HKEY_CLASSES_ROOT, "CLSID\\{236EEBDC-C7A6-4C79-9CBA-00AA006BA2BA}").get(), "", "Old");
    PlugInList_Free();
    ASSERT_EQ(PlugInList_GetName(CLSID_QvNormalize), "Old");

    drop("mirvane.so", 'Y');
    Serve();
    drop("tarvexfx.so", 'Y');
    user::Then([&] { EXPECT_FALSE(isAsked()); });
    Serve();
    EXPECT_TRUE(canWrite());
    EXPECT_EQ(PlugInList_GetName(CLSID_QvNormalize), "Quorvane Normalize");
    EXPECT_EQ(TextOf(OfClass("ComboBox")), "MPEG") << "as it was chosen";

    drop("mirvane.so", 'N');
    user::Then([&] { EXPECT_TRUE(isAsked()) << "somebody may be using it"; });
    user::Key(VK_RETURN);
    Serve();
    EXPECT_TRUE(canWrite());
}

TEST_F(ScriptPanes, WhoeverTypesGoesOnBehindADialog) {
    const auto typeAroundDialog = [](const std::string& before, const std::string& after) {
        user::Type(before);
        user::Key('O', {VK_CONTROL});
        user::Then([] { EXPECT_FALSE(IsWindowEnabled(program.frame)); });
        user::Key(VK_ESCAPE);
        user::Type(after);
        user::Key(VK_TAB);
        Serve();
    };
    ClickCell(Metadata(), 0, 1);
    typeAroundDialog("Winter ", "at sea");
    EXPECT_EQ(CellText(Metadata(), 0, 1), "Winter at sea");

    const HWND folder = OfClass("Edit");
    SetFocus(folder);
    user::Key('A', {VK_CONTROL});
    typeAroundDialog("/films/", "new");
    EXPECT_EQ(TextOf(folder), "/films/new");

    // After a dialog the keyboard may not come back to a floating pane: what was typed there counts all the same.
    Pane_ChangeMode(*ScriptPane(), PANE_FLOATING);
    SetFocus(folder);
    user::Key('A', {VK_CONTROL});
    typeAroundDialog("/films/late", "");
    EXPECT_TRUE(ScriptWnd_StoreOutputSettings());
    EXPECT_EQ(ToNativePath(program.script->output.destinationFolder), "/films/late");
}

TEST_F(ScriptPanes, WhoeverStaysAfterAQuestionGoesOnTyping) {
    AddEffects({AddOneClass});
    ClickCell(Metadata(), 0, 1);
    user::Type("Winter");
    user::Key('N', {VK_CONTROL});
    user::Then([] { EXPECT_FALSE(IsWindowEnabled(program.frame)); });
    user::Key(VK_ESCAPE);
    user::Key(VK_DELETE);
    user::Type("Summer");
    user::Key(VK_RETURN);
    Serve();
    EXPECT_THAT(Effects(), ElementsAre(AddOneClass));
    EXPECT_EQ(CellText(Metadata(), 0, 1), "Summer");

    const HWND folder = OfClass("Edit");
    SetFocus(folder);
    user::Key('A', {VK_CONTROL});
    user::Type("/films/../clips");
    user::Key('N', {VK_CONTROL});
    user::Then([] { EXPECT_FALSE(IsWindowEnabled(program.frame)); });
    user::Key(VK_ESCAPE);
    user::Type("/new");
    Serve();
    EXPECT_EQ(TextOf(folder), "/clips/new");
}

TEST_F(ScriptPanes, EveryRealChangeMarksTheScriptAndNothingElseDoes) {
    AddEffects({CLSID_QvNormalize, AddOneClass});
    struct Act {
        const char* name;
        std::function<void()> run;
        bool isChange = true;
        bool isTyping = false;
    };
    const Act acts[] = {
        {"the choice that is made", [] { Click(Named("Save all files in:")); }, false},
        {"folder", [] { Click(Named("Same as source file")); }},
        {"back", [] { Click(Named("Save all files in:")); }},
        {"sub-folders", [] { Click(Named("&Preserve source sub-folders")); }},
        {"name", [] { Click(Named("Append to name:")); }},
        {"a text that is typed beside its field", [] { user::Type(" copy"); }, false},
        {"a text that is still typed", [] { user::Key(VK_TAB), user::Type("x"); }, false, true},
        {"a text", [] { user::Key(VK_TAB); }},
        {"no other text", [] { user::Key(VK_TAB, {VK_SHIFT}), user::Key(VK_TAB); }, false},
        {"format", [] { Click(OfClass("ComboBox")), user::Key(VK_DOWN), user::Key(VK_RETURN); }},
        {"a list that is only looked at", [] { Click(OfClass("ComboBox", 1)), user::Key(VK_ESCAPE); }, false},
        {"template", [] { Click(OfClass("ComboBox", 1)), user::Key(VK_DOWN), user::Key(VK_RETURN); }},
        {"source format", [] { Click(Named("Same as source file", 2)); }},
        {"another row", [] { ClickCell(Chain(), 1, 1); }, false},
        {"an effect that is only looked at", [] { ClickCell(Chain(), 0, 1, user::DoubleClick), user::Key(VK_RETURN); },
         false},
        {"a text that is typed after a click on a grey field", [] { Click(OfClass("ComboBox")), user::Type(" copy"); },
         false},
        {"a click that just misses a button", [] { user::Click(Named("&Browse..."), 8, -8); }, false},
        {"bypass", [] { ClickCell(Chain(), 0, 0); }},
        {"bypass by key", [] { user::Key(VK_SPACE); }},
        {"another field", [] { ClickCell(Metadata(), 1, 1); }, false},
        {"a value", [] { user::Type("me"), user::Key(VK_RETURN); }},
        {"more of it after a double click",
         [] {
             ClickCell(Metadata(), 1, 1, user::DoubleClick);
             user::Key(VK_END), user::Type("!"), user::Key(VK_RETURN);
             Serve();
             EXPECT_EQ(CellText(Metadata(), 1, 1), "me!");
         }},
        {"force", [] { ClickCell(Metadata(), 2, 2); }},
        {"a value that is still typed when a film is dropped, whose list covers the pane",
         [] {
             ClickCell(Metadata(), 3, 1), user::Type("me");
             user::LeaveProgram();
             Serve();
             Pane_ShowWhenHidden(Frame_FindPaneById(program.frameState, PANE_FILES));
             Serve();
             EXPECT_FALSE(IsWindowVisible(Metadata()));
         },
         false, true},
        {"that value", [] { ScriptWnd_StoreOutputSettings(); }},
        {"a new script", [] { Script_Release(Script_MakeCurrent(Script_CreateUsual())); }, false},
    };
    for (const Act& act : acts) {
        program.script->isModified = false;
        Frame_UpdateTitle();
        act.run();
        Serve();
        EXPECT_EQ(program.script->isModified, act.isChange) << act.name;
        EXPECT_EQ(Command_IsPossible(SaveCommand), act.isChange || act.isTyping) << act.name;
        EXPECT_EQ(TextOf(program.frame).back(), act.isChange ? '*' : ' ') << act.name;
    }
}

TEST_F(ScriptPanes, AnotherScriptTakesNothingFromTheFieldWithTheKeyboard) {
    Click(Named("Append to name:"));
    user::Key(VK_TAB);
    user::Type(" web");
    Serve();
    ScriptDocument* const other = Script_CreateUsual();
    other->output.destinationFolder = "C:\\dvds\\";
    Script_Release(Script_MakeCurrent(other));
    Serve();
    EXPECT_EQ(other->output.appendedText, "");
    EXPECT_FALSE(other->isModified);
}

TEST_F(ScriptPanes, EffectsGoWhereTheyAreSentAndOnlyTheChosenOnes) {
    const CLSID a = AddOneClass, b = BytesOnlyClass, c = HalfRateClass, d = MonoClass;
    AddEffects({a, b, c, d});
    const auto press = [](UINT command) {
        SendMessage(GetTopWindow(ScriptPane()->window), WM_COMMAND, command, OfClass("ToolbarWindow32"));
        Serve();
    };
    constexpr UINT Remove = 40215, Up = 40217, Down = 40218;
    ClickCell(Chain(), 0, 1);
    Serve();
    press(Up);
    EXPECT_THAT(Effects(), ElementsAre(a, b, c, d));
    press(Down);
    press(Down);
    EXPECT_THAT(Effects(), ElementsAre(b, c, a, d));
    press(Up);
    EXPECT_THAT(Effects(), ElementsAre(b, a, c, d));

    // The last one first: the numbers of the others stay as they were chosen.
    ClickCell(Chain(), 3, 1);
    user::KeyDown(VK_CONTROL);
    ClickCell(Chain(), 1, 1);
    user::KeyUp(VK_CONTROL);
    user::Key(VK_DELETE);
    Serve();
    EXPECT_THAT(Effects(), ElementsAre(b, c));
    ClickCell(Chain(), 0, 1);
    Serve();
    press(Remove);
    press(Remove);
    EXPECT_THAT(Effects(), ElementsAre(c)) << "a double click on the button";
    user::PassTime(1000);
    user::Key('A', {VK_CONTROL});
    Serve();
    press(Remove);
    user::PassTime(1000);
    press(Remove);
    EXPECT_THAT(Effects(), ElementsAre());
}

TEST_F(ScriptPanes, EffectsStaySelectedWhenTheScanTellsTheirNames) {
    constexpr CLSID normalize{0x236EEBDC, 0xC7A6, 0x4C79, {0x9C, 0xBA, 0x00, 0xAA, 0x00, 0x6B, 0xA2, 0xBA}};
    constexpr char Cache[] = "Software\\Quorvane\\Tarvex\\5.0\\DXCache";
    PlugInList_Free();
    QvRegDeleteKey(HKEY_LOCAL_MACHINE, Cache);
    AddEffects({normalize, AddOneClass, normalize});
    ClickCell(Chain(), 0, 1);
    user::KeyDown(VK_CONTROL);
    ClickCell(Chain(), 2, 1);
    user::KeyUp(VK_CONTROL);
    while (!PlugInList_IsReady()) Serve();
    Serve();
    EXPECT_EQ(CellText(Chain(), 0, 1), "Quorvane Normalize");

    const UniqueKey cache = CreateKey(HKEY_LOCAL_MACHINE, Cache);  // keeps the names that users give
    Click(OfClass("ToolbarWindow32"));                             // the plug-in chooser
    user::Type("Quorvane N");
    user::Key(VK_F2);
    user::Type("Level");
    for (const int key : {VK_RETURN, VK_ESCAPE}) user::Key(key);
    for (int i = 0; i < 5000 && CellText(Chain(), 0, 1) != "Level"; ++i) {
        Serve();
        Sleep(1);
    }
    EXPECT_EQ(CellText(Chain(), 0, 1), "Level");
    PlugInList_Rename(normalize, "Quorvane Normalize");
    user::Key(VK_DELETE);
    Serve();
    EXPECT_THAT(Effects(), ElementsAre(AddOneClass));
}

TEST_F(ScriptPanes, WhatWasSelectedInOneChainIsNotMeantInTheNext) {
    AddEffects({AddOneClass, BytesOnlyClass, MonoClass});
    ClickCell(Chain(), 1, 1);
    user::Key('A', {VK_CONTROL});
    Serve();
    Script_Release(Script_MakeCurrent(Script_Create()));
    AddEffects({AddOneClass, BytesOnlyClass, MonoClass});
    user::Key(VK_DELETE);
    Serve();
    EXPECT_THAT(Effects(), ElementsAre(BytesOnlyClass, MonoClass));

    ClickCell(Chain(), 1, 1);
    Click(OfClass("ToolbarWindow32"));  // the plug-in chooser
    user::Type("Quorvane N");
    user::Key('A', {VK_MENU});
    user::Then([] { SetFocus(GetDlgItem(GetLastActivePopup(program.frame), ChooserOk)); });
    user::Key(VK_SPACE);
    user::Key(VK_DELETE);
    Serve();
    EXPECT_THAT(Effects(), ElementsAre(MonoClass, CLSID_QvNormalize));
}

TEST_F(ScriptPanes, WhileFilmsAreConvertedItCanBeReadButNotChanged) {
    const TestFolder folder;
    MakeGrayFilm(folder.Native("film.mpg"), "25", 1);
    AddEffects({CLSID_QvNormalize});
    AddFiles(folder.Path("film.mpg"));
    const HWND name = Named("Append to name:");
    Click(name);
    Serve();
    program.fileIO->Lock();  // the film can't begin
    user::Key(VK_SPACE, {VK_CONTROL});
    Serve();
    ASSERT_TRUE(Batch_IsRunning());
    user::SavePicture(program.frame, "script_while_converting");
    const OutputSettings before = program.script->output;
    EXPECT_EQ(GetFocus(), ScriptPane()->window);
    for (const HWND window : {name, Named("&Browse..."), OfClass("ComboBox")}) {
        EXPECT_FALSE(IsWindowEnabled(window));
        Click(window);
    }
    ClickCell(Chain(), 0, 0);
    ClickCell(Metadata(), 0, 2);
    ClickCell(Metadata(), 0, 1);
    user::Type("no");
    user::Key(VK_RETURN);
    // Opened anew it is no livelier.
    user::Then([] { ScriptPane_Toggle(program.frameState, true); });
    user::Key('1', {VK_MENU});
    Serve();
    EXPECT_FALSE(IsWindowEnabled(Named("&Browse...")));
    EXPECT_FALSE(FxChain_IsPluginBypassed(&program.script->effects, 0));
    EXPECT_EQ(program.script->metadata[0].value, "");
    EXPECT_FALSE(program.script->metadata[0].isEnabled);
    EXPECT_EQ(program.script->output.keepsName, before.keepsName);

    user::Key(VK_RETURN, {VK_CONTROL});
    Serve();
    EXPECT_EQ(Batch_Progress().text, "Waiting to Stop") << "keys reach the commands";
    program.fileIO->Unlock();
    while (Batch_IsRunning()) Serve();
    Serve();
    EXPECT_TRUE(IsWindowEnabled(Named("&Browse...")));
    EXPECT_TRUE(IsChild(ScriptPane()->window, GetFocus()));
}

TEST_F(ScriptPanes, TheWindowGoesOnBehindItsMenu) {
    user::RightClick(Chain(), 100, 60);
    user::Then([] { Script_SetModified(program.script); });
    user::Then([] { EXPECT_THAT(TextOf(program.frame), HasSubstr("*")); });
    user::Key(VK_ESCAPE);
    Serve();
}

TEST_F(ScriptPanes, ItMayCloseUnderItsMenu) {
    user::RightClick(Chain(), 100, 60);
    user::Then([] { DestroyWindow(ScriptPane()->window); });
    Serve();
    EXPECT_EQ(ScriptPane(), nullptr);
}

TEST_F(ScriptPanes, AScriptOpensWhenTheEffectsOfTheLastOneAreDone) {
    const TestFolder folder;
    AddEffects({CLSID_QvNormalize});
    const std::pair<const char*, std::function<void()>> dialogs[] = {
        {"first.tvs", [] { ClickCell(Chain(), 0, 1, user::DoubleClick); }},
        {"second.tvs", [] { Click(OfClass("ToolbarWindow32")); }}};  // the plug-in chooser
    for (const auto& [name, open] : dialogs) {
        ASSERT_EQ(Script_WriteFile(program.script, folder.Path(name)), S_OK);
        open();
        user::Then([&, before = program.script->path] {
            user::DropFiles(GetLastActivePopup(program.frame), 100, 12, {folder.Native(name)});
            user::Wait(100);
            user::Then([=] { EXPECT_EQ(program.script->path, before); });
            user::Key(VK_ESCAPE);
            user::Then([] { PostQuitMessage(0); });
        });
        App_MessageLoop();
        EXPECT_EQ(program.script->path, folder.Path(name));
    }
}

TEST_F(ScriptPanes, AnErrorComesOverTheDialogThatIsOpen) {
    struct FailingWork : BgOp {
        HRESULT Run(int) override { return E_FAIL; }
    };
    const TestFolder folder;
    MakeGrayFilm(folder.Native("film.mpg"), "25", 1);
    AddFiles(folder.Path("film.mpg"));
    AddEffects({CLSID_QvNormalize});
    program.script->output.format = GUID_NULL;
    const std::function<void()> works[] = {[] { BgOp_Enqueue(new FailingWork); },
                                           [] {
                                               user::Key(VK_RETURN);  // its settings
                                               Preview_Start(*MediaPool_Items().front());
                                           }};
    for (const auto& begin : works) {
        ClickCell(Chain(), 0, 1, user::DoubleClick);
        HWND editor = nullptr;
        const std::function<void()> awaitBox = [&] {
            if (GetLastActivePopup(program.frame) == editor) return user::Then(awaitBox);
            EXPECT_FALSE(IsWindowEnabled(editor)) << "it would end before the box";
            user::Key(VK_RETURN);
            user::Key(VK_ESCAPE);
            user::Then([] { PostQuitMessage(0); });
        };
        user::Then([&] {
            editor = GetLastActivePopup(program.frame);
            begin();
            awaitBox();
        });
        App_MessageLoop();
        EXPECT_TRUE(IsWindowEnabled(program.frame));
    }
}

TEST_F(ScriptPanes, TabWalksThroughItInReadingOrderAndMenusKeepTheirLetters) {
    Click(Chain());
    std::vector<std::string> walked;
    for (int i = 0; i < 13; ++i) {
        Serve();
        walked.push_back(GetFocus() == Chain() ? "chain" : GetFocus() == Metadata() ? "metadata" : TextOf(GetFocus()));
        user::Key(VK_TAB);
    }
    EXPECT_THAT(walked, ElementsAre("chain", "Save all files in:", ReadablePath(DocumentsFolder()), "&Browse...",
                                    "&Preserve source sub-folders", "Same as source file", "Convert to:", "MPEG",
                                    "&About...", "Default", "C&ustom...", "metadata", "chain"));
    Click(Named("Append to name:"));
    for (const int letter : {'F', 'C'}) {
        user::Key(letter, {VK_MENU});
        user::Key(VK_ESCAPE);
        user::Key(VK_ESCAPE);
    }
    Serve();
    EXPECT_EQ(GetFocus(), Named("Append to name:"));
    user::Key('2', {VK_MENU});
    user::Key('1', {VK_MENU});
    Serve();
    EXPECT_EQ(GetFocus(), Named("Append to name:"));
    user::Key('T', {VK_MENU});
    Serve();
    EXPECT_EQ(GetFocus(), Named("Convert to:"));
}

TEST_F(ScriptPanes, AClickOnTheHeadingGivesTheKeysBack) {
    Click(Named("Append to name:"));
    Serve();
    Pane& files = *Frame_FindPaneById(program.frameState, PANE_FILES);
    Pane_Float(files, {600, 0, 1000, 250});
    Pane_BringToFront(files);
    for (const auto click : {user::Click, user::RightClick}) {
        user::Key('2', {VK_MENU});
        Serve();
        ASSERT_TRUE(Pane_HasFocus(files));
        click(Named("Audio Processing"), 8, 8);
        Serve();
        EXPECT_EQ(GetFocus(), Named("Append to name:"));
        EXPECT_FALSE(GetCapture());
    }
    ClickCell(Metadata(), 0, 1, user::DoubleClick);
    Serve();
    const HWND cell = GetFocus();
    ASSERT_TRUE(IsChild(Metadata(), cell));
    Click(Named("Audio Processing"));
    Serve();
    EXPECT_EQ(GetFocus(), cell) << "whoever types goes on";
}

TEST_F(ScriptPanes, TheKeyboardStaysWhenTheNextScriptHasItsControlGrey) {
    for (const HWND control : {Named("&Browse..."), Named("C&ustom...")}) {
        SetFocus(control);
        Serve();
        ScriptDocument* const next = Script_Create();
        next->output = {.keepsFormat = true, .usesSourceFolder = true};
        Script_Release(Script_MakeCurrent(next));
        Serve();
        EXPECT_FALSE(IsWindowEnabled(control));
        EXPECT_TRUE(Pane_HasFocus(*ScriptPane()));
        Script_Release(Script_MakeCurrent(Script_CreateUsual()));
        Serve();
    }
}

TEST_F(ScriptPanes, NobodyTypesWhereThereIsNoRoomToSeeIt) {
    Pane& script = *Frame_FindPaneById(program.frameState, PANE_SCRIPT);
    for (const HWND control : {Chain(), Named("Save all files in:")}) {
        Click(control);
        Serve();
        ASSERT_EQ(GetFocus(), control);
        Pane_Float(script, {0, 0, 330, 160});
        Serve();
        EXPECT_TRUE(Pane_HasFocus(script));
        RECT pane, focus, common;
        GetWindowRect(script.window, &pane);
        GetWindowRect(GetFocus(), &focus);
        EXPECT_TRUE(IntersectRect(&common, &pane, &focus) && EqualRect(&common, &focus));
        Pane_Dock(script, script.dock);
        Serve();
    }
}

TEST_F(ScriptPanes, TheWheelScrollsItAlsoOverListsThatShowAllTheyHave) {
    Pane_Float(*ScriptPane(), {0, 0, 330, 160});
    SetFocus(Chain());
    Serve();
    for (const HWND list : {Chain(), Metadata()}) {
        RECT before, after;
        GetWindowRect(list, &before);
        user::MoveTo(list, 5, 5);
        user::Wheel(-1);
        Serve();
        GetWindowRect(list, &after);
        EXPECT_LT(after.top, before.top);
    }
}

TEST_F(ScriptPanes, ToolbarsKeepTheirPicturesWhenTheSkinChanges) {
    const auto looks = [&] {
        Serve();
        std::vector<std::uint32_t> pixels;
        for (const HWND toolbar : {program.frameState->toolbar, OfClass(TOOLBARCLASSNAME)}) {
            const SIZE size = Toolbar_GetSize(toolbar);
            for (int y = 0; y < size.cy; ++y)
                for (int x = 0; x < size.cx; ++x) pixels.push_back(user::PixelAt(toolbar, x, y));
        }
        return pixels;
    };
    const auto before = looks();
    Preferences changed = preferences;
    changed.skin = 1;
    Prefs_Apply(&changed, &preferences);
    EXPECT_TRUE(looks() == before);
}

TEST_F(ScriptPanes, WhatIsNotInstalledIsNotShownAsSomethingElse) {
    struct Case {
        DWORD first;
        const char* preset;
        const char* shownFormat;
        const char* shownPreset;
    };
    SaveMpegTemplate(u"Für DVDs");
    const Case cases[] = {{0x50851144, "Default", "MPEG", "Default"},
                          {0x50851144, "FÜR DVDs", "MPEG", "Für DVDs"},
                          {0x50851144, "long gone", "MPEG", "Default"},
                          {0x12345678, "Default", "", ""}};
    for (const Case& item : cases) {
        auto* const script = Script_Create();
        script->output.format = MpegWriter;
        script->output.format.Data1 = item.first;
        script->output.templateName = item.preset;
        Script_Release(Script_MakeCurrent(script));
        Serve();
        EXPECT_EQ(TextOf(OfClass("ComboBox")), item.shownFormat);
        EXPECT_EQ(TextOf(OfClass("ComboBox", 1)), item.shownPreset);
        EXPECT_EQ(script->output.templateName, *item.shownPreset ? item.shownPreset : item.preset);
        EXPECT_FALSE(script->isModified);
    }
}

TEST_F(ScriptPanes, TheChosenTemplateStaysAlsoWhenAnotherWindowDeletesIt) {
    const TestFolder folder;
    SaveMpegTemplate(u"Web");
    NoteChange(0, SCRIPTCHANGE_DOCUMENT);
    Serve();
    user::Then([] { SetFocus(OfClass("ComboBox", 1)); });
    user::Key(VK_END);
    Serve();
    const std::function<void()> uses[] = {
        [&] { EXPECT_EQ(Script_WriteFile(program.script, folder.Path("web.tvs")), S_OK); },
        [] { EXPECT_TRUE(Script_Copy(program.script)->templateSettings); },
        [] { Click(Named("C&ustom...")), user::Key(VK_ESCAPE), Serve(); }};
    for (const auto& use : uses) {
        ComPtr<IQvRenderFileClass> renderer;
        program.fileIO->GetRendererClassByID(renderer.Out(), MpegWriter);
        EXPECT_EQ(program.fileIO->DeleteTemplate(renderer.Get(), "Web"), S_OK);
        use();
        NoteChange(0, SCRIPTCHANGE_DOCUMENT);
        Serve();
        EXPECT_EQ(TextOf(OfClass("ComboBox", 1)), "Web");
    }
}

TEST_F(ScriptPanes, LookingThroughTheFormatsCostsNothing) {
    constexpr WORD Album = 2;
    user::Then([] { SetFocus(OfClass("ComboBox", 1)); });
    user::Key(VK_DOWN);
    Serve();
    const std::string chosen = TextOf(OfClass("ComboBox", 1));
    ClickCell(Metadata(), Album, 1);
    user::Type("Live"), user::Key(VK_RETURN);
    user::Then([] { SetFocus(OfClass("ComboBox")); });
    user::Key(VK_DOWN);
    Serve();
    EXPECT_EQ(TextOf(OfClass("ComboBox")), "QuickTime");
    EXPECT_EQ(program.script->metadata.size(), 4u) << "it has no albums";
    user::Key(VK_UP);
    Serve();
    EXPECT_EQ(TextOf(OfClass("ComboBox")), "MPEG");
    EXPECT_EQ(TextOf(OfClass("ComboBox", 1)), chosen);
    EXPECT_EQ(program.script->output.templateName, chosen);
    EXPECT_EQ(CellText(Metadata(), Album, 1), "Live");
    EXPECT_TRUE(program.script->metadata[Album].isEnabled);
}

TEST_F(ScriptPanes, ATitleThatIsTakenBackLeavesFilesTheirOwn) {
    ClickCell(Metadata(), 0, 1);
    user::Type("Garden"), user::Key(VK_RETURN);
    Serve();
    EXPECT_TRUE(program.script->metadata[0].isEnabled);
    ClickCell(Metadata(), 0, 1, user::DoubleClick);
    user::Key('A', {VK_CONTROL}), user::Key(VK_DELETE), user::Key(VK_RETURN);
    Serve();
    EXPECT_EQ(program.script->metadata[0].value, "");
    EXPECT_FALSE(program.script->metadata[0].isEnabled);
}

TEST_F(ScriptPanes, AClickOnForceThatEndsTheTypingChangesItOnce) {
    ClickCell(Metadata(), 0, 1);
    user::Type("Garden");
    ClickCell(Metadata(), 0, 2);
    Serve();
    EXPECT_EQ(program.script->metadata[0].value, "Garden");
    EXPECT_TRUE(program.script->metadata[0].isEnabled);
    ClickCell(Metadata(), 0, 1, user::DoubleClick);
    user::Key('A', {VK_CONTROL}), user::Key(VK_DELETE);
    ClickCell(Metadata(), 0, 2);
    Serve();
    EXPECT_EQ(program.script->metadata[0].value, "");
    EXPECT_FALSE(program.script->metadata[0].isEnabled) << "it would take the titles out of all films";
    ClickCell(Metadata(), 0, 2);
    Serve();
    EXPECT_TRUE(program.script->metadata[0].isEnabled);
}

TEST_F(ScriptPanes, AClickThatSlipsWithinACheckBoxCounts) {
    AddEffects({CLSID_QvNormalize});
    constexpr auto Slip = [](HWND grid, int x, int y) {
        user::MoveTo(grid, x, y), user::Press();
        user::MoveTo(grid, x + 3, y), user::Release();
    };
    ClickCell(Chain(), 0, 0, Slip);
    ClickCell(Metadata(), 0, 2, Slip);
    Serve();
    EXPECT_TRUE(FxChain_IsPluginBypassed(&program.script->effects, 0));
    EXPECT_TRUE(program.script->metadata[0].isEnabled);
}

TEST_F(ScriptPanes, SplittersStayWhereTheyAreLeft) {
    const HWND parent = GetTopWindow(ScriptPane()->window);
    const auto placeOf = [&](HWND window) {
        RECT place;
        GetWindowRect(window, &place);
        POINT corner{place.left, place.top};
        ScreenToClient(parent, &corner);
        return corner;
    };
    const POINT before = placeOf(Named("Metadata"));
    const POINT grip{before.x - 11, before.y + 100};
    user::Drag(parent, grip, {grip.x + 100, grip.y});
    Serve();
    EXPECT_EQ(placeOf(Named("Metadata")).x, before.x + 100);
    const LONG edge = placeOf(Named("Metadata")).y;
    user::Drag(parent, {50, edge - 16}, {50, edge - 66});
    Serve();
    EXPECT_EQ(placeOf(Named("Metadata")).y, edge - 50);
    user::MoveTo(parent, 50, edge - 66);
    user::Press();
    user::MoveTo(parent, 50, edge);
    user::Key(VK_ESCAPE);
    user::Release();
    Serve();
    EXPECT_EQ(placeOf(Named("Metadata")).y, edge - 50) << "after Esc";

    ScriptPane_Toggle(program.frameState, true);
    ScriptPane_Toggle(program.frameState, false);
    Serve();
    RECT place;
    GetWindowRect(Named("Metadata"), &place);
    POINT again{place.left, place.top};
    ScreenToClient(GetTopWindow(ScriptPane()->window), &again);
    EXPECT_EQ(again.x, before.x + 100);
    EXPECT_EQ(again.y, edge - 50);
    user::SavePicture(program.frame, "script_1024");
    MoveWindow(program.frame, 0, 0, 640, 480, TRUE);
    Serve();
    user::SavePicture(program.frame, "script_640");
}

TEST(ScriptLayout, TheLeastHeightHasRoomForEffectsFormatAndTemplate) {
    const ScriptMeasures measures{.character = 7, .line = 14, .captionLine = 20, .labelWidth = 55};
    const ScriptPlaces places = Script_LayOut(measures, {540, Script_LeastHeight()});
    for (const auto control : {ScriptControl::ChainGrid, ScriptControl::Formats, ScriptControl::Templates})
        EXPECT_FALSE(IsRectEmpty(&places.controls[control]));
}

TEST(ScriptLayout, NothingOverlapsAndNothingLeavesThePane) {
    std::mt19937 random(1);
    const auto upTo = [&](int greatest) { return static_cast<int>(random() % static_cast<unsigned>(greatest + 1)); };
    for (int i = 0; i < 5000; ++i) {
        ScriptMeasures measures{.character = 7,
                                .line = 14,
                                .captionLine = 20,
                                .choiceWidth = 110,
                                .aloneWidth = 150,
                                .labelWidth = 55,
                                .toolbar = {140, 28},
                                .hasAbout = upTo(1) == 1,
                                .hasPages = upTo(1) == 1,
                                .outputWidth = upTo(1) * upTo(1500),
                                .outputHeight = upTo(1) * upTo(900)};
        const SIZE client{upTo(1200), upTo(900)};
        const ScriptPlaces places = Script_LayOut(measures, client);
        std::vector<RECT> shown;
        for (const RECT& place : places.controls)
            if (place.right > place.left) shown.push_back(place);
        for (std::size_t a = 0; a < shown.size(); ++a) {
            ASSERT_TRUE(shown[a].left >= 0 && shown[a].top >= 0 && shown[a].right <= client.cx &&
                        shown[a].bottom <= client.cy)
                << client.cx << " x " << client.cy;
            for (std::size_t b = 0; b < a; ++b) {
                RECT common;
                ASSERT_FALSE(IntersectRect(&common, &shown[a], &shown[b])) << client.cx << " x " << client.cy;
            }
        }
    }
}
