#include <gmock/gmock.h>

#include <cstring>
#include <map>
#include <stdexcept>

#include "app/conversion/script/render_templates.h"
#include "app/shell/plugin_setup.h"
#include "kernel/fileio/file_io_manager.h"
#include "kernel/ui/msgbox.h"
#include "platform/base/fault.h"
#include "platform/base/text.h"
#include "platform/controls/combo_box.h"
#include "platform/controls/edit.h"
#include "platform/window/dialog.h"
#include "platform/window/headless.h"
#include "tests/app/shell/language.h"
#include "tests/support/full_disk.h"

using ::testing::ElementsAre;
using ::testing::HasSubstr;

namespace {

constexpr CLSID Mpeg{0x50851144, 0x8453, 0x41E1, {0xAF, 0x3D, 0x7D, 0x43, 0x87, 0x50, 0x76, 0x57}};
constexpr int TemplateBox = 302, DescriptionEdit = 303, TabBar = 304, PageFrame = 305;
constexpr int SaveCommand = 307, DeleteCommand = 308;
constexpr int SizeBox = 1015;  // on the page "MPEG"

/// Keeps a number with each template: 7, unless somebody wants another.
struct Numbers final : ComObject<IQvTemplateDataStore> {
    std::map<std::string, int> numbers;
    int current = 0;
    bool crashes = false;

    static HRESULT Give(int number, void* data, DWORD* size) {
        const bool fits = data && *size >= sizeof number;
        *size = sizeof number;
        if (fits) std::memcpy(data, &number, sizeof number);
        return fits || !data ? S_OK : E_FAIL;
    }
    HRESULT GetData(IQvRenderFileClass*, LPCSTR name, void* data, DWORD* size) override {
        if (numbers.contains(name)) return Give(numbers[name], data, size);
        *size = 0;
        return E_FAIL;
    }
    HRESULT StoreData(IQvRenderFileClass*, LPCSTR name, const void* data, DWORD size) override {
        EXPECT_EQ(size, sizeof(int));
        std::memcpy(&numbers[name], data, sizeof(int));
        return S_OK;
    }
    HRESULT DeleteData(IQvRenderFileClass*, LPCSTR name) override { return numbers.erase(name), S_OK; }
    LONG PageCount(IQvRenderFileClass*) override { return crashes ? throw std::runtime_error("broken") : 0; }
    HRESULT CreatePage(IQvRenderFileClass*, LONG, IPropertyPage**) override { return E_NOTIMPL; }
    HRESULT GetCurrentData(void* data, DWORD* size) override { return Give(current, data, size); }
    HRESULT SetCurrentData(const void* data, DWORD size) override {
        EXPECT_EQ(size, sizeof current);
        std::memcpy(&current, data, sizeof current);
        return S_OK;
    }
    HRESULT ReservedData(DWORD_PTR) override { return E_NOTIMPL; }
    HRESULT GetDefaultData(void* data, DWORD* size) override { return Give(7, data, size); }
};

/// The editor with the pages of the MPEG plug-in.
struct Templates : testing::Test {
    void SetUp() override {
        user::StartHeadless();
        RegisterDeliveredPlugIns();
        ASSERT_EQ(TarvexKrn_InitFileManager(manager.Out(), PROGRAM_NAME, FALSE, 0, 0), S_OK);
        ASSERT_EQ(manager->GetRendererClassByID(renderer.Out(), Mpeg), S_OK);
        Render_DescribeUsualSource(manager.Get(), renderer.Get());
        said.clear();
        QvMsgBoxSetAppData(nullptr, nullptr, "");
        QvMsgBoxSetHook([](void*, HWND, LPCSTR text, LPCSTR, UINT) { return said.push_back(text), LONG{IDOK}; },
                        nullptr);
    }
    void TearDown() override {
        QvMsgBoxSetHook(nullptr, nullptr);
        for (const std::string& name : Names()) manager->DeleteTemplate(renderer.Get(), name.c_str());
        renderer.Reset();
        manager->Uninitialize();
        user::StartHeadless();
    }

    HRESULT Edit(IQvTemplateDataStore* store = nullptr) {
        return manager->EditTemplates(renderer->GetIndex(), nullptr, &selected, 0, 0, 96000, 24, 1, 1, 1, store);
    }
    static HWND Dialog() { return GetForegroundWindow(); }
    static void OpenPage(int number) {
        user::Then([=] { SendMessage(Dialog(), WM_COMMAND, MAKEWPARAM(TabBar, number), 0); });
    }
    static void Command(int command) {
        user::Then([=] { PostMessage(Dialog(), WM_COMMAND, command, 0); });
    }
    static void TypeName(const std::string& name) {
        user::Then([] { SetFocus(GetDlgItem(Dialog(), TemplateBox)); });
        user::Key('A', {VK_CONTROL});
        user::Type(name);
    }
    static void Press(int control, int key) {
        user::Then([=] { SetFocus(GetDlgItem(GetWindow(GetDlgItem(Dialog(), PageFrame), GW_CHILD), control)); });
        user::Key(key);
    }
    std::vector<std::string> Names() {
        std::vector<std::string> names;
        LONG count = 0, builtIn = 0;
        manager->GetTemplateCount(renderer->GetIndex(), &count);
        renderer->TemplateCount(&builtIn);
        for (LONG i = builtIn; i < count; ++i) names.push_back(Name(i));
        return names;
    }
    std::string Name(LONG index) {
        WCHAR name[MAX_PATH]{};
        manager->GetTemplateName(renderer->GetIndex(), index, name, MAX_PATH);
        return FromWide(name);
    }

    std::unique_ptr<FullDisk> disk;
    ComPtr<IQvFileIOManager> manager;
    ComPtr<IQvRenderFileClass> renderer;
    LONG selected = 0;
    static inline std::vector<std::string> said;
};

TEST_F(Templates, ReturnBeginsANewLineOfTheDescription) {
    user::Then([] { SetFocus(GetDlgItem(Dialog(), DescriptionEdit)); });
    user::Key('A', {VK_CONTROL});
    user::Type("Garden");
    user::Key(VK_RETURN);
    user::Type("films");
    user::Then([] {
        char text[40]{};
        GetDlgItemText(Dialog(), DescriptionEdit, text, sizeof text);
        EXPECT_STREQ(text, "Garden\r\nfilms");
    });
    user::Key(VK_ESCAPE);
    EXPECT_EQ(Edit(), S_FALSE);
}

}  // namespace

TEST_F(Templates, LookAsTheyShould) {
    for (int page = 0; page < 4; ++page) {
        OpenPage(page);
        user::Then([=] { user::SavePicture(Dialog(), "templates_" + std::to_string(page)); });
    }
    user::Key(VK_ESCAPE);
    EXPECT_EQ(Edit(), S_FALSE);
}

TEST_F(Templates, AreSavedReplacedAndDeletedByName) {
    const auto width = [] {
        return GetDlgItemInt(GetWindow(GetDlgItem(Dialog(), PageFrame), GW_CHILD), 1013, nullptr, 0);
    };
    const auto typeWidth = [](const char* text) {
        user::Then([] { SetFocus(GetDlgItem(GetWindow(GetDlgItem(Dialog(), PageFrame), GW_CHILD), 1013)); });
        user::Key('A', {VK_CONTROL});
        user::Type(text);
    };
    for (const char* name : {"default", "SVCD PAL", "(untitled)", " "}) {
        TypeName(name);
        Command(SaveCommand);
    }
    TypeName("My DVD");
    Press(SizeBox, VK_DOWN);
    typeWidth("700");
    Command(SaveCommand);
    user::Then([&] {
        EXPECT_EQ(width(), 704u);
        EXPECT_EQ(GetWindowTextLength(GetDlgItem(Dialog(), DescriptionEdit)), 0) << "it isn't the default any more";
        EXPECT_THAT(said, ElementsAre(HasSubstr("built-in 'default'"), HasSubstr("built-in 'SVCD PAL'"),
                                      HasSubstr("built-in '(Untitled)'"), HasSubstr("without a valid name")));
        said.clear();
    });
    TypeName("my dvd");
    typeWidth("352");
    Command(SaveCommand);
    user::Then([&] {
        EXPECT_THAT(said, ElementsAre("Overwrite existing template 'my dvd'?"));
        EXPECT_THAT(Names(), ElementsAre("my dvd"));
    });
    TypeName("Second");
    Command(SaveCommand);
    Command(DeleteCommand);
    user::Key(VK_RETURN);  // it asks, and means "No"
    user::Then([&] { EXPECT_THAT(Names(), ElementsAre("my dvd", "Second")); });
    Command(DeleteCommand);
    user::Key('Y');
    user::Then([] { EXPECT_EQ(GetDlgItemInt(Dialog(), TemplateBox, nullptr, FALSE), 0u); });
    user::Key(VK_ESCAPE);
    EXPECT_EQ(Edit(), S_FALSE);
    EXPECT_EQ(selected, 0);
    EXPECT_THAT(Names(), ElementsAre("my dvd"));

    // What has changed under a name that is taken leaves the template as it is.
    manager->ApplyTemplate(renderer.Get(), "MY DVD", &selected);
    typeWidth("480");
    user::Key(VK_RETURN);
    EXPECT_EQ(Edit(), S_OK);
    EXPECT_EQ(Name(selected), "(Untitled)");
    EXPECT_THAT(Names(), ElementsAre("my dvd", "(Untitled)"));
    manager->ApplyTemplate(renderer.Get(), "My DVD", nullptr);
    QVRENDER_SETTINGS* settings = nullptr;
    renderer->GetSettings(&settings);
    EXPECT_EQ(settings->video->format->biWidth, 352);
    renderer->FreeSettings(settings);

    manager->ApplyTemplate(renderer.Get(), "(Untitled)", &selected);
    user::Then([] { EXPECT_NE(GetWindowTextLength(GetDlgItem(Dialog(), DescriptionEdit)), 0); });
    TypeName("Third");
    Command(SaveCommand);
    user::Then([] { EXPECT_EQ(GetWindowTextLength(GetDlgItem(Dialog(), DescriptionEdit)), 0) << "it is saved now"; });
    user::Key(VK_ESCAPE);
    EXPECT_EQ(Edit(), S_FALSE);
}

TEST_F(Templates, ThoseThatAnotherWindowDeletesLeaveTheUserWhatHeChose) {
    for (const char* const name : {"One", "Two", "Three"}) {
        TypeName(name);
        Command(SaveCommand);
    }
    user::Key(VK_ESCAPE);
    Edit();
    manager->ApplyTemplate(renderer.Get(), "One", &selected);
    for (const char* const deleted : {"One", "Two"}) {
        user::Then([&] { manager->DeleteTemplate(renderer.Get(), deleted); });
        if (deleted == std::string("One")) user::Key(VK_DOWN);
        user::Key(VK_RETURN);
        EXPECT_EQ(Edit(), S_OK);
        EXPECT_EQ(Name(selected), "Two") << "without " << deleted;
    }
    EXPECT_THAT(Names(), ElementsAre("Three", "Two"));
}

TEST_F(Templates, WhatCannotBeSavedStaysInTheEditor) {
    said.clear();
    TypeName("New");
    user::Then([&] { disk = std::make_unique<FullDisk>(10); });
    user::Key(VK_RETURN);
    user::Then([&] {
        disk.reset();
        EXPECT_EQ(said.size(), 1u);
        char name[64];
        GetDlgItemText(Dialog(), TemplateBox, name, sizeof name);
        EXPECT_STREQ(name, "New");
    });
    user::Key(VK_RETURN);
    EXPECT_EQ(Edit(), S_OK);
    EXPECT_EQ(Name(selected), "New");
}

TEST_F(Templates, ACrashOfTheirPagesClosesOnlyTheEditor) {
    const auto store = ComPtr<Numbers>::Adopt(new Numbers);
    store->crashes = true;
    EXPECT_EQ(Edit(store.Get()), GuardedFault);
    EXPECT_THAT(said, ElementsAre(HasSubstr("An Exception has occurred")));
}

TEST_F(Templates, HaveDataOfTheProgramWithThem) {
    const auto store = ComPtr<Numbers>::Adopt(new Numbers);
    user::Then([&] { EXPECT_EQ(std::exchange(store->current, 42), 7); });
    TypeName("Mine");
    user::Key(VK_RETURN);
    EXPECT_EQ(Edit(store.Get()), S_OK);
    EXPECT_EQ(Name(selected), "Mine");
    store->current = 0;
    user::Then([&] { EXPECT_EQ(store->current, 42); });
    Command(DeleteCommand);
    user::Key('Y');
    user::Then([&] { EXPECT_EQ(store->current, 7); });
    user::Key(VK_ESCAPE);
    EXPECT_EQ(Edit(store.Get()), S_FALSE);
    EXPECT_TRUE(store->numbers.empty());
}
