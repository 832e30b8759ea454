#include <gmock/gmock.h>

#include <random>

#include "app/conversion/script/installed_effects.h"
#include "app/conversion/script/script_document.h"
#include "app/shell/chooser/chain.h"
#include "app/shell/chooser/dialog.h"
#include "app/shell/chooser/storage.h"
#include "app/shell/effects/chain_rewrite.h"
#include "app/shell/effects/editor.h"
#include "app/shell/frame/frame.h"
#include "app/shell/main_loop.h"
#include "app/shell/plugin_setup.h"
#include "kernel/controls/tab_control.h"
#include "kernel/fxchain/filter_presets.h"
#include "kernel/fxchain/fx_packages.h"
#include "kernel/runtime/registry.h"
#include "kernel/ui/explorer/window.h"
#include "kernel/ui/help_files.h"
#include "kernel/ui/msgbox.h"
#include "platform/base/fault.h"
#include "platform/base/thread.h"
#include "platform/com/persist.h"
#include "platform/controls/button.h"
#include "platform/controls/combo_box.h"
#include "platform/controls/list_view.h"
#include "platform/controls/tooltip.h"
#include "platform/window/dialog.h"
#include "platform/window/headless.h"
#include "tests/app/shell/open_program.h"
#include "tests/kernel/fxchain/test_effects.h"
#include "tests/support/full_disk.h"
#include "tests/support/test_folder.h"

using ::testing::ElementsAre;

namespace {

HWND Dialog() { return GetLastActivePopup(program.frame); }

/// The chain editor and the plug-in chooser over the program's frame, with the effects that come with it.
struct EffectWindows : testing::Test {
    void SetUp() override {
        OpenProgram();
        ASSERT_EQ(QvMetric_Open(&program.plugInSettings, "Tarvex\\PlugInManager", 0x1000000, nullptr), S_OK);
        RegisterDeliveredPlugIns();
        PlugInList_Free();
        program.script = Script_Create();
        ASSERT_NE(Frame_Create(program.instance), nullptr);
        MoveWindow(program.frame, 0, 0, 1000, 760, FALSE);
        ShowWindow(program.frame, SW_SHOW);
        user::ServeMessages();
    }
    void TearDown() override {
        DestroyWindow(program.frame);
        App_MessageLoop();
        Frame_Destroy(program.instance);
        Script_Release(program.script);
        for (const auto& package : Chooser_Installed().packages) FXPackage_DeletePackage(package.id);
        PlugInList_Free();
        QvMetric_CloseAndDeleteKey(program.plugInSettings);
        CloseProgram();
    }

    static FxChain& Chain() { return program.script->effects; }
    static void AddEffect(const std::string& name) {
        for (const tQVPLUGIN_LIST_NODE* node = PlugInList_Load(); node; node = node->next)
            if (name == node->name) FxChain_AddPlugin(program.script, &Chain(), node->clsid, FXCHAIN_MAXIMUM);
    }
};

std::string TextOf(HWND window) {
    char text[260]{};
    GetWindowText(window, text, sizeof text);
    return text;
}

constexpr int PresetCombo = 207, PresetToolbar = 208, PageSite = 200, OkButton = 215, CancelButton = 216;
constexpr UINT SavePreset = 404, DeletePreset = 405;

void Click(int control) {
    user::Then([control] { PostMessage(Dialog(), WM_COMMAND, control, 0); });
}

/// One after the other: each sees what the one before has done.
void Do(std::vector<std::function<void()>> steps) {
    if (steps.empty()) return;
    user::Then([steps] {
        steps.front()();
        Do({steps.begin() + 1, steps.end()});
    });
}

TEST_F(EffectWindows, TheRowIsCalledWhatTheEffectHas) {
    AddEffect("Quorvane Normalize");
    FxChain& chain = Chain();
    const std::string& name = chain.entries.front().name;
    const auto type = [](const std::string& text) {
        user::Then([] { SetFocus(GetDlgItem(Dialog(), PresetCombo)); });
        user::Key('A', {VK_CONTROL});
        user::Type(text);
    };
    for (const char* const typed : {"whisper", "Whisper"}) {
        type(typed);
        Click(SavePreset);
    }
    Click(OkButton);
    EXPECT_TRUE(FxView_EditChainEntry(chain, 0, ""));
    EXPECT_EQ(name, "Whisper");

    const auto changeOnPage = [] {
        user::Then([] {
            const HWND page = GetWindow(GetDlgItem(Dialog(), PageSite), GW_CHILD);
            ASSERT_NE(page, nullptr);
            for (HWND child = GetWindow(page, GW_CHILD); child; child = GetWindow(child, GW_HWNDNEXT))
                if (TextOf(child).find("RMS") != std::string::npos) PostMessage(child, BM_CLICK, 0, 0);
        });
    };
    struct Case {
        const char* what;
        int end;
        const char* name;
    };
    for (const Case& item :
         {Case{"Esc", IDCANCEL, "(Untitled)"}, Case{"Enter", IDOK, "(Untitled)"}, Case{"OK", OkButton, "(Untitled)"}}) {
        changeOnPage();
        if (item.end == OkButton)
            Click(OkButton);
        else
            user::Key(item.end == IDOK ? VK_RETURN : VK_ESCAPE);
        EXPECT_EQ(FxView_EditChainEntry(chain, 0, name), item.end != IDCANCEL) << item.what;
        EXPECT_EQ(name, item.name) << item.what;
    }
    const std::vector<BYTE> loud = FxChain_Copy(&chain).front().settings;
    Do({[] { SetFocus(GetDlgItem(Dialog(), PresetCombo)); },
        [] {
            for (int i = 0; i < 20; ++i) user::Key(VK_DOWN);
        },
        [] { Click(OkButton); }});
    EXPECT_TRUE(FxView_EditChainEntry(chain, 0, name));
    EXPECT_EQ(name, "Whisper") << "chosen from the list";
    EXPECT_NE(FxChain_Copy(&chain).front().settings, loud);

    type("Whisper");
    Click(DeletePreset);
    user::Then([] { EXPECT_LT(SendDlgItemMessage(Dialog(), PresetCombo, CB_FINDSTRINGEXACT, -1, "Whisper"), 0); });
    Click(CancelButton);
    EXPECT_TRUE(FxView_EditChainEntry(chain, 0, name));
    EXPECT_EQ(name, "Default all parameters") << "another one with the same settings";

    chain.entries.front().name = "A colleague's";
    Click(OkButton);
    EXPECT_TRUE(FxView_EditChainEntry(chain, 0, name));
    EXPECT_EQ(name, "A colleague's");
    changeOnPage();
    Click(OkButton);
    EXPECT_TRUE(FxView_EditChainEntry(chain, 0, name));
    EXPECT_EQ(name, "(Untitled)");
}

TEST_F(EffectWindows, LookingThroughThePresetsCostsNoSettings) {
    AddEffect("Quorvane Resample");
    const auto settings = [] { return FxChain_Copy(&Chain()).front().settings; };
    for (int i = 0; i < 2; ++i) user::Key(VK_TAB);
    user::Type("31000");
    user::Key(VK_RETURN);
    FxView_EditChainEntry(Chain(), 0, "");
    const std::vector<BYTE> own = settings();
    for (const int key : {VK_F4, VK_RETURN, VK_DOWN, VK_DOWN}) user::Key(key);
    user::Then([&] { EXPECT_NE(settings(), own); });
    for (const int key : {VK_UP, VK_UP, VK_F4, VK_RETURN, VK_RETURN}) user::Key(key);
    FxView_EditChainEntry(Chain(), 0, "(Untitled)");
    EXPECT_EQ(settings(), own);
}

TEST_F(EffectWindows, PresetsThatAnotherWindowDeletesLeaveTheOthersTheirSettings) {
    RegisterTestEffects();
    ASSERT_EQ(FxChain_AddPlugin(program.script, &Chain(), AddOneClass, 0), S_OK);
    const auto effect = Chain().entries.front().filter.As<IPersistStream>();
    for (const char name : {'4', '1', '2', '3'}) {
        ASSERT_EQ(LoadFromBytes(*effect.Get(), {static_cast<BYTE>(name), 0, 0, 0}), S_OK);
        ASSERT_EQ(QvDSFilter_SavePreset(effect.Get(), std::string(1, name).c_str(), FALSE), S_OK);
    }
    const auto chooseNextWithout = [&effect](const char* deleted) {
        return [&effect, deleted] {
            QvDSFilter_DeletePreset(effect.Get(), deleted, FALSE);
            user::Key(VK_DOWN);
        };
    };
    const auto expect = [&effect](char name) {
        return [&effect, name] {
            std::vector<BYTE> settings;
            SaveToBytes(*effect.Get(), FALSE, &settings);
            EXPECT_EQ(settings.front(), name);
            EXPECT_EQ(TextOf(GetDlgItem(Dialog(), PresetCombo)), std::string(1, name));
        };
    };
    // In the list "4" comes first, since it was stored first.
    Do({chooseNextWithout("4"), expect('1'), chooseNextWithout("2"), expect('1'), [] { user::Key(VK_ESCAPE); }});
    EXPECT_FALSE(FxView_EditChainEntry(Chain(), 0, ""));
}

TEST_F(EffectWindows, TheKeyboardReachesPresetsAndNumbers) {
    AddEffect("Quorvane Resample");
    user::Type("Studio");
    user::Key(VK_TAB);
    user::Key(VK_SPACE);  // saves it
    user::Key(VK_TAB);
    user::Type("48000");
    user::Then([] { EXPECT_EQ(TextOf(GetFocus()), "48000") << "in place of the number that was there"; });
    user::Key(VK_ESCAPE);
    FxView_EditChainEntry(Chain(), 0, "");
    user::Then([] { EXPECT_GE(SendDlgItemMessage(Dialog(), PresetCombo, CB_FINDSTRINGEXACT, -1, "Studio"), 0); });
    user::Key(VK_ESCAPE);
    FxView_EditChainEntry(Chain(), 0, "");
}

TEST_F(EffectWindows, ANumberThatIsBeingTypedCountsForPresets) {
    AddEffect("Quorvane Resample");
    const std::string& name = Chain().entries.front().name;
    const auto typeRate = [](const std::string& rate) {
        for (int i = 0; i < 2; ++i) user::Key(VK_TAB);
        user::Type(rate);
    };
    user::Type("Studio");
    typeRate("48000");
    Click(SavePreset);
    user::Key(VK_RETURN);
    FxView_EditChainEntry(Chain(), 0, "");
    user::Key(VK_RETURN);
    FxView_EditChainEntry(Chain(), 0, name);
    EXPECT_EQ(name, "Studio") << "it was saved with the number";
    for (const int end : {VK_RETURN, VK_ESCAPE}) {
        typeRate("8000");
        user::Key(end);
        FxView_EditChainEntry(Chain(), 0, name);
        EXPECT_EQ(name, "(Untitled)") << end;
        typeRate("48000");
        user::Key(VK_RETURN);
        FxView_EditChainEntry(Chain(), 0, "Studio");
        Chain().entries.front().name = "Studio";
    }
}

TEST_F(EffectWindows, AnEffectWhosePageCrashesCostsAMessage) {
    RegisterTestEffects();
    ASSERT_EQ(FxChain_AddPlugin(program.script, &Chain(), BrokenPageClass, 0), S_OK);
    user::Then([] { EXPECT_THAT(TextOf(Dialog()), "Quorvane Tarvex"); });
    user::Key(VK_RETURN);
    user::Then([] { EXPECT_EQ(TextOf(Dialog()), "Properties"); });
    user::Key(VK_ESCAPE);
    EXPECT_FALSE(FxView_EditChainEntry(Chain(), 0, ""));

    // One that was there already, and fails while the user works on it.
    Chain().entries.clear();
    AddEffect("Quorvane Normalize");
    user::Then([] {
        const HWND page = GetWindow(GetDlgItem(Dialog(), PageSite), GW_CHILD);
        const DLGPROC broken = [](HWND, UINT, WPARAM, LPARAM) -> INT_PTR { throw std::runtime_error("broken"); };
        SetWindowLong(page, DWL_DLGPROC, reinterpret_cast<LONG_PTR>(broken));
        static const LONG_PTR leftAlone = GetWindowLong(page, DWL_USER);  // nobody frees it after a fault
        ASSERT_NE(leftAlone, 0);
        PostMessage(page, WM_COMMAND, 1, 0);
    });
    user::Then([] { EXPECT_THAT(TextOf(Dialog()), "Quorvane Tarvex"); });
    user::Key(VK_RETURN);
    user::Then([] {
        EXPECT_EQ(TextOf(Dialog()), "Properties");
        EXPECT_FALSE(IsWindowVisible(GetDlgItem(Dialog(), PageSite)));
    });
    user::Key(VK_ESCAPE);
    EXPECT_FALSE(FxView_EditChainEntry(Chain(), 0, ""));
}

TEST_F(EffectWindows, AnEffectThatCantBeMadeIsAnnouncedBeforeAnythingElseGoesOn) {
    RegisterTestEffects();
    ChosenChain chain;
    chain.effects.push_back({.classId = UnlicensedClass, .name = "Unlicensed"});
    ComPtr<IQvAudioGraph> graph;
    QvAudio_CreateGraphObject(graph.Out());
    user::Then([] { EXPECT_FALSE(IsWindowEnabled(program.frame)); });
    user::Key(VK_RETURN);
    EXPECT_EQ(chain.PutInto(*graph.Get()), GuardedFault);
}

TEST_F(EffectWindows, AnEffectThatCannotTellItsSettingsCostsAMessage) {
    RegisterTestEffects();
    ASSERT_EQ(FxChain_AddPlugin(program.script, &Chain(), CrashingClass, 0), S_OK);
    const auto persistence = Chain().entries[0].filter.As<IPersistStream>();
    ASSERT_EQ(LoadFromBytes(*persistence.Get(), {3, 0, 0, 0}), S_OK);
    const auto closeMessage = [] {
        user::Then([] { EXPECT_EQ(TextOf(Dialog()), "Quorvane Tarvex"); });
        user::Key(VK_RETURN);
    };
    closeMessage();
    user::Then([] { EXPECT_EQ(TextOf(Dialog()), "Properties"); });
    user::Key(VK_ESCAPE);
    closeMessage();
    closeMessage();
    EXPECT_FALSE(FxView_EditChainEntry(Chain(), 0, ""));
    closeMessage();
    EXPECT_EQ(FxChain_EditAll(program.frame, Chain()), GuardedFault);
    EXPECT_EQ(Chain().entries.size(), 1u);
}

constexpr int Explorer = 212, Tree = 3, List = 4, Strip = 205, ChooserOk = 214, SaveAs = 209, Add = 210, Remove = 402;

HWND InExplorer(int pane) { return GetDlgItem(GetDlgItem(Dialog(), Explorer), pane); }

struct Chooser : EffectWindows {
    std::vector<std::string> Names() const {
        std::vector<std::string> names;
        for (const FxChainEntry& entry : Chain().entries) names.push_back(PlugInList_GetName(entry.classId));
        return names;
    }
    HRESULT Run() const { return FxChain_EditAll(program.frame, Chain()); }
};

POINT MiddleOf(const std::string& name) {
    const HWND list = InExplorer(List);
    for (int i = 0; i < ListView_GetItemCount(list); ++i) {
        char text[100]{};
        ListView_GetItemText(list, i, 0, text, sizeof text);
        if (name != text) continue;
        RECT place{};
        ListView_GetItemRect(list, i, &place, LVIR_LABEL);
        POINT middle{place.left + 20, (place.top + place.bottom) / 2};
        ClientToScreen(list, &middle);
        return middle;
    }
    ADD_FAILURE() << name << " isn't in the list";
    return {};
}

void Drag(POINT from, POINT to) {
    user::MoveTo(from);
    user::Press();
    user::MoveTo({from.x + 10, from.y});
    user::MoveTo({to.x - 1, to.y});
    user::MoveTo(to);
    user::Release();
}

TEST_F(Chooser, AnEffectThatIsOnlyLookedAtStaysWithoutAName) {
    AddEffect("Quorvane Normalize");
    user::KeyDown(VK_SHIFT);  // the chooser comes first
    user::ServeMessages();
    user::Then([] { EXPECT_NE(GetDlgItem(Dialog(), Explorer), nullptr); });
    Click(ChooserOk);
    user::KeyUp(VK_SHIFT);
    Click(OkButton);
    EXPECT_TRUE(FxView_EditChainEntry(Chain(), 0, "(Untitled)"));
    EXPECT_EQ(Chain().entries.front().name, "");
}

TEST_F(Chooser, SortsEffectsAndKeepsChains) {
    constexpr LONG Size[]{620, 380};
    QvSetMetricBinary(program.plugInSettings, 0, Size, sizeof Size);
    AddEffect("Quorvane Normalize");
    AddEffect("Quorvane Bit Depth");
    Do({[] {
            user::MoveTo(MiddleOf("Quorvane DC Offset"));
            user::Press();
            user::Release();
            user::KeyDown(VK_CONTROL);
            user::MoveTo(MiddleOf("Quorvane Resample"));
            user::Press();
            user::Release();
            user::KeyUp(VK_CONTROL);
        },
        [] {
            RECT strip;
            GetWindowRect(GetDlgItem(Dialog(), Strip), &strip);
            Drag(MiddleOf("Quorvane Resample"), {strip.left + 85, (strip.top + strip.bottom) / 2});
        },
        [] { EXPECT_EQ(SendDlgItemMessage(Dialog(), Strip, QVTCM_GETCOUNT, 0, 0), 4); },
        [] { PostMessage(GetDlgItem(Dialog(), Explorer), WM_COMMAND, EXPCMD_NEWFOLDER, 0); },
        [] {
            user::Type("Mine");
            user::Key(VK_RETURN);
        },
        [] { Drag(MiddleOf("Quorvane Normalize"), MiddleOf("Mine")); },
        [] { PostMessage(Dialog(), WM_COMMAND, SaveAs, 0); },
        [] {
            user::SavePicture(Dialog(), "package_name");
            user::Key('A', {VK_CONTROL});
            user::Type("Voice");
            user::Key(VK_RETURN);
        },
        [] { user::SavePicture(Dialog(), "chooser_sorted"); },
        [] { PostMessage(Dialog(), WM_COMMAND, ChooserOk, 0); }});
    EXPECT_EQ(Run(), S_OK);
    EXPECT_THAT(Names(),
                ElementsAre("Quorvane Normalize", "Quorvane DC Offset", "Quorvane Resample", "Quorvane Bit Depth"));
    const ChooserTree tree(program.plugInSettings, Chooser_Installed());
    std::vector<std::string> paths;
    for (const auto& folder : tree.Effects().children)
        for (const auto& child : folder->children) paths.push_back(tree.PathOf(*child));
    EXPECT_THAT(paths, ElementsAre("Audio\\FX\\FX Packages\\Voice", "Audio\\FX\\Mine\\Quorvane Normalize"));

    FxChain_RemovePlugin(program.script, &Chain(), 1);
    Do({[] { user::Type("fx p"); }, [] { user::Key(VK_RETURN); }, [] { user::Type("voice"); },
        [] { user::Key(VK_RETURN); }, [] { Click(ChooserOk); }});
    EXPECT_EQ(Run(), S_OK);
    EXPECT_EQ(Chain().entries.size(), 4u) << "the package took the chain's place";
}

template <typename Record>
std::string BytesOf(const Record& record) {
    return {reinterpret_cast<const char*>(&record), sizeof record};
}

/// Saves the chain as a package that has other bytes in the place of its own.
void SaveChangedPackage(IQvAudioGraph& graph, const std::string& from, const std::string& to) {
    tQVFXPACKAGEINFO package{.name = "Old"};
    ASSERT_EQ(FXPackage_SavePackage(&graph, &package), S_OK);
    ComPtr<IStream> stream;
    ULONGLONG size = 0;
    CreateStreamOnHGlobal(nullptr, TRUE, stream.Out());
    ASSERT_EQ(FXPackage_LoadPackageData(stream.Get(), &package), S_OK);
    stream->Seek(0, STREAM_SEEK_CUR, &size);
    std::string data(size, '\0');
    stream->Seek(0, STREAM_SEEK_SET, nullptr);
    stream->Read(data.data(), static_cast<ULONG>(size), nullptr);
    for (std::size_t place; (place = data.find(from)) != std::string::npos;) data.replace(place, to.size(), to);
    ASSERT_EQ(FXPackage_SavePackageData(data.data(), static_cast<DWORD>(size), &package, ".tarvexfx"), S_OK);
}

TEST_F(Chooser, APackageWithMissingEffectsChangesNothingUnlessToldTo) {
    AddEffect("Quorvane Normalize");
    ComPtr<IQvAudioGraph> graph;
    ComPtr<IQvFilterWrapper> effect;
    const CLSID own = Chain().entries.front().classId;
    QvAudio_CreateGraphObject(graph.Out());
    graph->AddPlugIn(own, u"", effect.Out());
    SaveChangedPackage(*graph.Get(), BytesOf(own), BytesOf(MissingClass));

    Do({[] { user::Type("fx p"); }, [] { user::Key(VK_RETURN); }, [] { user::Type("old"); },
        [] { user::Key(VK_RETURN); }, [] { user::SavePicture(Dialog(), "package_missing"); },
        [] { user::Key(VK_RETURN); }, [] { EXPECT_EQ(SendDlgItemMessage(Dialog(), Strip, QVTCM_GETCOUNT, 0, 0), 1); },
        [] { user::Key(VK_RETURN); }, [] { user::Key(VK_TAB); }, [] { user::Key(VK_RETURN); },
        [] { EXPECT_EQ(ListView_GetItemCount(InExplorer(List)), 0); }, [] { Click(ChooserOk); }});
    EXPECT_EQ(Run(), S_FALSE);
    EXPECT_THAT(Names(), ElementsAre("Quorvane Normalize"));
}

TEST_F(Chooser, APackageWhoseEffectsDontTakeTheirSettingsSaysSo) {
    RegisterTestEffects();
    ComPtr<IQvAudioGraph> graph;
    ComPtr<IQvFilterWrapper> effect;
    QvAudio_CreateGraphObject(graph.Out());
    graph->AddPlugIn(AddOneClass, u"Louder", effect.Out());
    constexpr int Own[]{sizeof(int), 1}, Refused[]{sizeof(int), -1};  // with their size
    SaveChangedPackage(*graph.Get(), BytesOf(Own), BytesOf(Refused));
    static std::string said;
    QvMsgBoxSetHook([](void*, HWND, LPCSTR text, LPCSTR, UINT) { return said = text, LONG{IDOK}; }, nullptr);
    Do({[] { user::Type("fx p"); }, [] { user::Key(VK_RETURN); }, [] { user::Type("old"); },
        [] { user::Key(VK_RETURN); }, [] { Click(ChooserOk); }});
    EXPECT_EQ(Run(), S_OK);
    QvMsgBoxSetHook(nullptr, nullptr);
    EXPECT_THAT(said, testing::HasSubstr("The plug-in preset(s) could not be loaded."));
}

TEST_F(Chooser, APackageIsDeletedAfterAQuestion) {
    AddEffect("Quorvane Normalize");
    ComPtr<IQvAudioGraph> graph;
    QvAudio_CreateGraphObject(graph.Out());
    tQVFXPACKAGEINFO package{.name = "Voice"};
    ASSERT_EQ(FXPackage_SavePackage(graph.Get(), &package), S_OK);
    const auto deletes = [] { user::Key(VK_DELETE); };
    const auto count = [] { return ListView_GetItemCount(InExplorer(List)); };
    Do({[] { user::Type("fx p"); }, [] { user::Key(VK_RETURN); }, [] { user::Type("voice"); }, deletes,
        [] { user::SavePicture(Dialog(), "package_delete"); }, [] { user::Key(VK_RETURN); },
        [&] { EXPECT_EQ(count(), 1) << "No is the usual answer"; }, deletes, [] { user::Key('Y', {VK_MENU}); },
        [&] { EXPECT_EQ(count(), 0); }, [] { Click(ChooserOk); }});
    EXPECT_EQ(Run(), S_FALSE);
    EXPECT_TRUE(Chooser_Installed().packages.empty());
}

TEST_F(Chooser, APackageWhoseFileIsntThereLeavesTheChainAndSaysSo) {
    AddEffect("Quorvane Normalize");
    ComPtr<IQvAudioGraph> graph;
    QvAudio_CreateGraphObject(graph.Out());
    tQVFXPACKAGEINFO package{.name = "Voice"};
    ASSERT_EQ(FXPackage_SavePackage(graph.Get(), &package), S_OK);
    HKEY key = nullptr;
    FXPackage_OpenPackageRegKey(package.id, &key, FALSE);
    StoreText(UniqueKey(key).get(), "Stream", "C:\\gone\\Voice.qvg");
    static std::string said;
    QvMsgBoxSetHook([](void*, HWND, LPCSTR text, LPCSTR, UINT) { return said = text, LONG{IDYES}; }, nullptr);
    Do({[] { user::Type("fx p"); }, [] { user::Key(VK_RETURN); }, [] { user::Type("voice"); },
        [] { user::Key(VK_RETURN); }, [] { Click(ChooserOk); }});
    EXPECT_EQ(Run(), S_FALSE);
    QvMsgBoxSetHook(nullptr, nullptr);
    EXPECT_EQ(said, "No plug-ins from the package succeeded in loading.");
}

TEST_F(Chooser, APackageThatAFullDiskDoesntTakeSaysSo) {
    AddEffect("Quorvane Normalize");
    static std::string said;
    said.clear();
    QvMsgBoxSetHook([](void*, HWND, LPCSTR text, LPCSTR, UINT) { return said = text, LONG{IDOK}; }, nullptr);
    std::unique_ptr<FullDisk> disk;
    Do({[] { PostMessage(Dialog(), WM_COMMAND, SaveAs, 0); },
        [&] {
            disk = std::make_unique<FullDisk>(0);
            user::Key(VK_RETURN);
        },
        [&] {
            disk.reset();
            user::Key(VK_ESCAPE);
        }});
    EXPECT_EQ(Run(), S_FALSE);
    QvMsgBoxSetHook(nullptr, nullptr);
    EXPECT_THAT(said, testing::HasSubstr("enough free space"));
}

TEST_F(Chooser, HelpForTheNameOfAPackageTellsOfItsOwnButtons) {
    const TestFolder folder;
    std::filesystem::create_directory(folder.Native("book"));
    folder.Write("book/popups.txt", "3\tCloses the window.\n");
    QvHelp_SetHelpFilePath(QVHELP_WINHELP, folder.Path("book.hlp").c_str());
    AddEffect("Quorvane Normalize");
    Do({[] { PostMessage(Dialog(), WM_COMMAND, SaveAs, 0); },
        [] {
            SetFocus(GetDlgItem(Dialog(), IDCANCEL));
            user::Key(VK_F1);
        },
        [] {
            const HWND text = FindWindow(TOOLTIPS_CLASS, nullptr);
            EXPECT_TRUE(text && IsWindowVisible(text));
            for (int i = 0; i < 3; ++i) user::Key(VK_ESCAPE);
        }});
    EXPECT_EQ(Run(), S_FALSE);
}

TEST_F(Chooser, WhereThereIsRoomForOneEffectTheFirstChoiceIsTheLast) {
    AddEffect("Quorvane Normalize");
    constexpr int Maximum = 1;
    ComPtr<IQvAudioGraph> graph;
    QvAudio_CreateGraphObject(graph.Out());
    graph->SetProperty(QVGRAPHPROPERTY_MAXIMUM, &Maximum);
    graph->AddPlugIn(Chain().entries.front().classId, u"", nullptr);
    for (const std::string name : {"Quorvane Bit Depth", "Quorvane Resample"}) {
        Do({[name] { user::Type(name); },
            [name] {
                if (name == "Quorvane Resample") user::Key(VK_TAB, {VK_SHIFT});  // to the folders
                user::Key(VK_RETURN);
            }});
        ChooserRequest request{program.frame, graph.Get(), nullptr};
        EXPECT_EQ(graph->SaveToMemCallback(PlugInChooser_RunForGraph, &request, 0, 0), S_OK);
        const ChosenChain chosen = ChosenChain::Of(*graph.Get());
        ASSERT_EQ(chosen.Count(), 1);
        EXPECT_EQ(chosen.effects.front().name, name);
    }

    SaveChangedPackage(*graph.Get(), BytesOf(ChosenChain::Of(*graph.Get()).effects.front().classId),
                       BytesOf(MissingClass));
    static bool isOpen;
    Do({[] { user::Type("fx p"); }, [] { user::Key(VK_RETURN); }, [] { user::Type("old"); },
        [] { user::Key(VK_RETURN); }, [] { user::Key(VK_RETURN); },  // "No" to what is left of it
        [] { isOpen = GetDlgItem(Dialog(), Strip) != nullptr; }, [] { user::Key(VK_ESCAPE); }});
    ChooserRequest request{program.frame, graph.Get(), nullptr};
    EXPECT_EQ(graph->SaveToMemCallback(PlugInChooser_RunForGraph, &request, 0, 0), S_FALSE);
    EXPECT_TRUE(isOpen) << "nothing was chosen yet";
}

TEST_F(Chooser, AFullChainSaysWhichEffectItCantTake) {
    for (int i = 0; i < FXCHAIN_MAXIMUM; ++i) AddEffect("Quorvane DC Offset");
    static std::string said;
    QvMsgBoxSetHook([](void*, HWND, LPCSTR text, LPCSTR, UINT) { return said = text, LONG{IDOK}; }, nullptr);
    Do({[] { user::Type("quorvane b"); }, [] { user::Key(VK_RETURN); }, [] { Click(ChooserOk); }});
    EXPECT_EQ(Run(), S_FALSE);
    QvMsgBoxSetHook(nullptr, nullptr);
    EXPECT_EQ(said, "Plug-in: 'Quorvane Bit Depth' failed to load because the track can take no more plug-ins.");
}

TEST_F(Chooser, EscEndsADragFirst) {
    RECT tree{};
    const auto rightOfTree = [] {
        RECT now{};
        GetWindowRect(InExplorer(Tree), &now);
        return now.right;
    };
    Do({[] { user::SavePicture(Dialog(), "chooser_empty"); },
        [] {
            const POINT from = MiddleOf("Quorvane DC Offset");
            RECT frame;
            GetWindowRect(Dialog(), &frame);
            user::MoveTo(from);
            user::Press();
            user::MoveTo({from.x + 10, from.y});
            user::MoveTo({frame.left + 100, frame.bottom - 30});
        },
        [] { user::SavePicture(Dialog(), "chooser_drag"); }, [] { user::Key(VK_ESCAPE); },
        [&] {
            EXPECT_EQ(TextOf(Dialog()), "Plug-In Chooser");
            user::Release();
            GetWindowRect(InExplorer(Tree), &tree);
            user::MoveTo({tree.right + 1, tree.top + 20});
            user::Press();
            user::MoveTo({tree.right + 40, tree.top + 20});
        },
        [&] {
            EXPECT_GT(rightOfTree(), tree.right);
            user::Key(VK_ESCAPE);
        },
        [&] {
            EXPECT_EQ(rightOfTree(), tree.right);
            user::Release();
            user::Key(VK_ESCAPE);
        }});
    EXPECT_EQ(Run(), S_FALSE);
    EXPECT_THAT(Names(), ElementsAre());
}

TEST_F(Chooser, ComesBeforeTheEditorOfAnEmptyChain) {
    user::Key(VK_ESCAPE);
    EXPECT_TRUE(FxView_EditChainEntry(Chain(), 0, ""));
    Do({[] { user::Type("quorvane n"); }, [] { user::Key(VK_RETURN); }, [] { Click(ChooserOk); },
        [] {
            EXPECT_EQ(TextOf(Dialog()), "Properties");
            user::Key(VK_ESCAPE);
        }});
    EXPECT_FALSE(FxView_EditChainEntry(Chain(), 0, ""));
    EXPECT_THAT(Names(), ElementsAre("Quorvane Normalize"));
}

TEST_F(Chooser, PutsAChainTogetherByKeyboard) {
    user::Type("quorvane n");
    user::Key(VK_RETURN);
    user::Wait(2000);
    user::Type("quorvane b");
    user::Key(VK_RETURN);
    user::Then([] { user::SavePicture(Dialog(), "chooser"); });
    for (int i = 0; i < 3; ++i) user::Key(VK_TAB, {VK_SHIFT});
    user::Key(VK_SPACE);  // the arrow to the left
    Click(ChooserOk);
    Chain().missing = {{.place = 5}};
    EXPECT_EQ(Run(), S_OK);
    EXPECT_TRUE(Chain().missing.empty()) << "it has no place in another chain";
    EXPECT_THAT(Names(), ElementsAre("Quorvane Bit Depth", "Quorvane Normalize"));

    for (const int way : {0, 1, 2}) {
        user::Type("quorvane r");
        user::Key(VK_RETURN);
        user::Then([] { EXPECT_EQ(SendDlgItemMessage(Dialog(), Strip, QVTCM_GETCOUNT, 0, 0), 3); });
        if (way == 0)
            user::Key(VK_ESCAPE);
        else if (way == 1)
            user::Then([] { user::CloseWindow(Dialog()); });
        else
            Click(213);
        EXPECT_EQ(Run(), S_FALSE);
        EXPECT_THAT(Names(), ElementsAre("Quorvane Bit Depth", "Quorvane Normalize"));
    }

    const auto expectMarked = [](int wanted) {
        return [wanted] {
            for (const int id : {ChooserOk, Add, Remove, SaveAs})
                EXPECT_EQ((SendDlgItemMessage(Dialog(), id, WM_GETDLGCODE, 0, 0) & DLGC_DEFPUSHBUTTON) != 0,
                          id == wanted)
                    << id;
        };
    };
    const auto remove = [] {
        SetFocus(GetDlgItem(Dialog(), Remove));
        user::Key(VK_SPACE);
    };
    Do({[] { user::Type("quorvane r"); }, expectMarked(Add), remove, expectMarked(Remove),
        [] {
            SendMessage(GetDlgItem(Dialog(), Explorer), QVEXPM_REFRESH, 0, 0);  // takes the selection along
            for (int i = 0; i < 2; ++i) user::Key(VK_TAB);
        },
        expectMarked(ChooserOk),
        [] {
            user::MoveTo(MiddleOf("FX Packages"));
            user::Press();
            user::Release();
        },
        expectMarked(ChooserOk), remove,
        [] {
            EXPECT_TRUE(GetFocus()) << "there is nothing left to remove";
            user::CloseWindow(Dialog());
        }});
    EXPECT_EQ(Run(), S_FALSE);
}

/// Clicks, drags and keys anywhere in the window in front, and in the end Esc until none is left.
void ActAtRandom(std::mt19937& random, int& left) {
    user::Then([&] {
        const auto pick = [&](std::size_t count) { return random() % count; };
        if (--left <= 0) {
            for (const int button : {VK_LBUTTON, VK_RBUTTON}) user::Release(button);
            for (int i = 0; i < 12; ++i) user::Key(VK_ESCAPE);
            return;
        }
        RECT place;
        GetWindowRect(Dialog(), &place);
        user::MoveTo({place.left + 4 + static_cast<LONG>(pick(place.right - place.left - 8)),
                      place.top + 4 + static_cast<LONG>(pick(place.bottom - place.top - 8))});
        constexpr int Keys[] = {VK_UP,     VK_DOWN, VK_LEFT, VK_RIGHT, VK_TAB, VK_RETURN, VK_ESCAPE,
                                VK_DELETE, VK_F2,   VK_BACK, VK_SPACE, 'A',    'Q',       VK_APPS};
        const int button = pick(4) ? VK_LBUTTON : VK_RBUTTON;
        const std::size_t act = pick(8);
        if (act < 5) user::Press(button);
        if (act < 4) user::Release(button);
        if (act == 5) user::Release();
        if (act > 5) user::Key(Keys[pick(std::size(Keys))], pick(6) ? std::vector<int>{} : std::vector{VK_CONTROL});
        ActAtRandom(random, left);
    });
}

TEST_F(Chooser, AndTheEditorTakeWhateverUsersDo) {
    std::mt19937 random(5);
    int left = 1500;
    const std::size_t panes = program.frameState->panes.size();
    ActAtRandom(random, left);
    for (int i = 0; left > 0; ++i) {
        if (Chain().entries.empty()) AddEffect("Quorvane Channel Converter");
        if (i % 2)
            Run();
        else
            FxView_EditChainEntry(Chain(), i, "");
    }
    user::ServeMessages();
    EXPECT_EQ(program.frameState->panes.size(), panes);
    EXPECT_TRUE(IsWindowEnabled(program.frame));
}

}  // namespace
