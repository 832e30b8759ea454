#include "platform/window/dialog.h"

#include <cstring>

#include "platform/base/module.h"
#include "platform/base/resource.h"
#include "platform/base/resource_format.h"
#include "platform/window/menu.h"
#include "tests/platform/window/window_test.h"
#include "tests/support/test_folder.h"

using ::testing::ElementsAre;

namespace {

constexpr int Label = 0xFFFF, Field = 40185, Add = 10;

/// Controls whose kind goes by their number.
class DialogTest : public WindowTest {
protected:
    void SetUp() override {
        WindowTest::SetUp();
        answer = [this](HWND window, UINT message, WPARAM wParam, LPARAM lParam) -> std::optional<LRESULT> {
            if (message != WM_GETDLGCODE) return std::nullopt;
            if (lParam) asked.push_back(static_cast<int>(wParam));
            const int id = GetDlgCtrlID(window);
            if (id == Label) return DLGC_STATIC;
            if (id == Add || id == IDCANCEL) return DLGC_BUTTON | DLGC_UNDEFPUSHBUTTON;
            if (id == IDOK) return DLGC_BUTTON | DLGC_DEFPUSHBUTTON;
            return DLGC_WANTCHARS | DLGC_HASSETSEL;
        };
        top = CreateTop(400, 300);
        SetFocus(top);
        user::ServeMessages();
        dialog = nullptr;
        current = this;
    }

    static INT_PTR Procedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
        current->dialog = window;
        if (message == WM_COMMAND) current->commands.push_back({LOWORD(wParam), reinterpret_cast<HWND>(lParam)});
        return current->handle ? current->handle(window, message, wParam, lParam) : FALSE;
    }
    INT_PTR Run(int id) { return DialogBoxParam(nullptr, MAKEINTRESOURCE(id), top, Procedure, 0); }
    HWND Make(int id) { return CreateDialogParam(nullptr, MAKEINTRESOURCE(id), top, Procedure, 0); }
    std::vector<int> Ids() const {
        std::vector<int> ids;
        for (const auto& [id, control] : commands) ids.push_back(id);
        return ids;
    }

    static inline DialogTest* current = nullptr;
    HWND top = nullptr, dialog = nullptr;
    std::function<INT_PTR(HWND, UINT, WPARAM, LPARAM)> handle;
    std::vector<std::pair<int, HWND>> commands;
    std::vector<int> asked;  ///< keys that controls were asked about
};

/// What a loop of the program does for a window with controls.
void ServeWithKeys(HWND window) {
    MSG message;
    while (PeekMessage(&message, nullptr, 0, 0, PM_REMOVE)) {
        if (IsDialogMessage(window, &message)) continue;
        TranslateMessage(&message);
        DispatchMessage(&message);
    }
}

}  // namespace

TEST_F(DialogTest, AModalOneBlocksItsOwnerAndGivesItBackAsItWas) {
    handle = [&](HWND window, UINT message, WPARAM wParam, LPARAM) -> INT_PTR {
        if (message == WM_INITDIALOG) {
            EXPECT_FALSE(IsWindowVisible(window));
            return TRUE;
        }
        if (message == WM_COMMAND) EndDialog(window, LOWORD(wParam));
        return message == WM_COMMAND;
    };
    user::Then([&] {
        EXPECT_TRUE(IsWindowVisible(dialog));
        EXPECT_FALSE(IsWindowEnabled(top));
        EXPECT_EQ(GetFocus(), GetDlgItem(dialog, Field)) << "the first that Tab reaches";
        RECT client;
        GetClientRect(dialog, &client);
        RECT units{0, 0, 120, 60};
        MapDialogRect(dialog, &units);
        EXPECT_EQ(client.right, units.right);
        EXPECT_EQ(client.bottom, units.bottom);
    });
    user::Click(top, 10, 10);
    user::Key(VK_ESCAPE);
    Forget();
    EXPECT_EQ(Run(1), IDCANCEL);
    EXPECT_EQ(GetActiveWindow(), top);
    EXPECT_EQ(CountOf(top, WM_ENABLE), 2);
    EXPECT_EQ(CountOf(top, WM_LBUTTONDOWN), 0);
    EXPECT_GT(CountOf(top, WM_ENTERIDLE), 0);

    EnableWindow(top, FALSE);
    Forget();
    user::Key(VK_ESCAPE);
    EXPECT_EQ(Run(1), IDCANCEL);
    EXPECT_FALSE(IsWindowEnabled(top)) << "it was disabled before";
    EXPECT_EQ(CountOf(top, WM_ENABLE), 0);
}

TEST_F(DialogTest, OneThatIsHigherThanTheScreenIsScrolled) {
    user::StartHeadless(true, 640, 100);
    const HWND window = CreateDialogParam(nullptr, MAKEINTRESOURCE(1), nullptr, Procedure, 0);
    ShowWindow(window, SW_SHOW);
    const auto isInView = [&](int id) {
        RECT control, client, common;
        GetWindowRect(GetDlgItem(window, id), &control);
        GetWindowRect(window, &client);
        EXPECT_LE(client.bottom, 100);
        return IntersectRect(&common, &control, &client) && EqualRect(&common, &control);
    };
    EXPECT_TRUE(isInView(Field));
    EXPECT_FALSE(isInView(IDOK));
    user::Key(VK_TAB);
    ServeWithKeys(window);
    EXPECT_TRUE(isInView(Add));
    Forget();
    user::Click(GetDlgItem(window, IDOK), 2, 2);
    user::ServeMessages();
    EXPECT_EQ(CountOf(GetDlgItem(window, IDOK), WM_LBUTTONDOWN), 1);
    user::Wheel(3);
    user::ServeMessages();
    EXPECT_TRUE(isInView(Field));
}

TEST_F(DialogTest, OnlyOneThatCantBeMadeLeavesAnError) {
    handle = [](HWND window, UINT message, WPARAM, LPARAM) -> INT_PTR {
        if (message == WM_INITDIALOG) EndDialog(window, -1);
        return FALSE;
    };
    SetLastError(ERROR_SUCCESS);
    EXPECT_EQ(Run(1), -1);
    EXPECT_EQ(GetLastError(), DWORD{ERROR_SUCCESS});
    EXPECT_EQ(Run(2), -1);
    EXPECT_NE(GetLastError(), DWORD{ERROR_SUCCESS});
    EXPECT_TRUE(IsWindowEnabled(top));
}

TEST_F(DialogTest, EnterAndEscAnswerWithTheRightButton) {
    const HWND window = Make(1);
    EXPECT_FALSE(IsWindowVisible(window)) << "some are only made to be measured";
    ShowWindow(window, SW_SHOW);
    const auto press = [&](int focus, int key) {
        commands.clear();
        SetFocus(GetDlgItem(window, focus));
        user::Key(key);
        ServeWithKeys(window);
        return commands.size() == 1 ? commands[0] : std::pair<int, HWND>();
    };
    EXPECT_EQ(press(Field, VK_RETURN), std::pair(IDOK, GetDlgItem(window, IDOK)));
    EXPECT_EQ(press(Add, VK_RETURN), std::pair(Add, GetDlgItem(window, Add)));
    EXPECT_EQ(press(Field, VK_ESCAPE), std::pair(IDCANCEL, HWND{}));

    const HWND add = GetDlgItem(window, Add);
    SetFocus(add);
    EnableWindow(add, FALSE);
    EXPECT_EQ(GetFocus(), nullptr);
    EXPECT_EQ(press(Add, VK_ESCAPE), std::pair(IDCANCEL, HWND{})) << "also when the control with the keyboard is grey";
    user::Key(VK_TAB);
    ServeWithKeys(window);
    EXPECT_EQ(GetFocus(), GetDlgItem(window, Field));

    EnableWindow(GetDlgItem(window, IDCANCEL), FALSE);
    EXPECT_EQ(press(Field, VK_ESCAPE).first, 0);
}

TEST_F(DialogTest, AModelessOneKeepsItsAnswerWhenItEnds) {
    handle = [&](HWND window, UINT message, WPARAM, LPARAM) -> INT_PTR {
        if (message == WM_INITDIALOG) SetFocus(GetDlgItem(window, Add));
        return FALSE;
    };
    const HWND window = Make(1);
    ShowWindow(window, SW_SHOW);
    EXPECT_EQ(GetFocus(), GetDlgItem(window, Add)) << "where WM_INITDIALOG has put it";
    EXPECT_EQ(user::FrontWindow(), window);
    EndDialog(window, 77);
    user::ServeMessages();
    EXPECT_TRUE(IsWindow(window));
    EXPECT_FALSE(IsWindowVisible(window));
    EXPECT_EQ(GetWindowLong(window, 0), 77);
}

TEST_F(DialogTest, KeysWorkInPlainWindowsToo) {
    const auto make = [&](HWND parent, int id, DWORD style, const char* text = "", DWORD exStyle = 0) {
        return CreateWindowEx(exStyle, "Listener", text, WS_CHILD | WS_VISIBLE | style, 0, 0, 10, 10, parent,
                              ChildId(id), nullptr, nullptr);
    };
    make(top, Label, WS_GROUP, "&Size");
    const HWND size = make(top, 100, WS_TABSTOP);
    const HWND panel = make(top, 101, 0, "", WS_EX_CONTROLPARENT);
    const HWND inside = make(panel, 102, WS_TABSTOP | WS_GROUP);
    const HWND neighbour = make(panel, 103, 0);
    const HWND hidden = make(top, 104, WS_TABSTOP);
    ShowWindow(hidden, SW_HIDE);
    const HWND button = make(top, Add, WS_TABSTOP | WS_GROUP, "&Add");

    SetFocus(size);
    const auto press = [&](int key, std::vector<int> held = {}) {
        user::Key(key, std::move(held));
        ServeWithKeys(top);
        return GetFocus();
    };
    EXPECT_EQ(press(VK_TAB), inside);
    EXPECT_EQ(press(VK_RIGHT), neighbour);
    EXPECT_EQ(press(VK_DOWN), inside) << "around the group";
    EXPECT_EQ(press(VK_TAB), button);
    EXPECT_EQ(press(VK_TAB), size);
    EXPECT_EQ(press(VK_TAB, {VK_SHIFT}), button);
    EXPECT_THAT(asked, ElementsAre(VK_TAB, VK_RIGHT, VK_DOWN, VK_TAB, VK_TAB, VK_SHIFT, VK_TAB)) << "once for each key";
    EXPECT_EQ(press('S', {VK_MENU}), size) << "the label's mnemonic";

    Forget();
    EXPECT_EQ(press('A', {VK_MENU}), button);
    EXPECT_EQ(CountOf(button, 0x00F5), 1) << "clicked";
    Forget();
    for (const bool hasFields : {true, false}) {
        for (const HWND field : {size, panel}) ShowWindow(field, hasFields ? SW_SHOW : SW_HIDE);
        PostMessage(button, WM_CHAR, U'\u0444', 'A' << 16);  // typed on a Russian keyboard
        ServeWithKeys(top);
        EXPECT_EQ(CountOf(button, 0x00F5), hasFields ? 0 : 1) << "a letter beside fields belongs to a text";
    }
    ShowWindow(size, SW_SHOW);
    Forget();
    SetFocus(size);
    press(VK_RETURN);
    EXPECT_EQ(LastOf(WM_COMMAND)->wParam, WPARAM{IDOK}) << "a button made by code is no default";
    EXPECT_EQ(LastOf(WM_COMMAND)->lParam, 0);
    EXPECT_EQ(CountOf(top, WM_USER), 0);
}

TEST_F(DialogTest, ADamagedLanguageModuleEndsWhereItsFileEnds) {
    const TestFolder folder;
    const HRSRC sound = FindResource(nullptr, MAKEINTRESOURCE(1), RT_DIALOG);
    const std::string dialog(static_cast<const char*>(LockResource(LoadResource(nullptr, sound))),
                             SizeofResource(nullptr, sound));
    const std::string menu("\0\0\0\0\x10\0a\0\0\0\x80\0\1\0b\0\0\0\x80\0\2\0c\0\0\0", 26);
    // The last page of the file ends with the resource: whoever reads on faults.
    const auto load = [&](UINT_PTR type, const std::string& data) {
        constexpr std::size_t Page = 4096, Head = sizeof(ResourceFileHeader) + sizeof(ResourceFileEntry);
        const auto size = static_cast<DWORD>((Head + data.size() + Page - 1) / Page * Page);
        const auto start = static_cast<DWORD>((size - data.size()) / 4 * 4);
        const ResourceFileHeader header{ResourceMagic, size, 1};
        const ResourceFileEntry entry{static_cast<DWORD>(type), 1, 0, start, size - start};
        std::string file(size, '\0');
        std::memcpy(file.data(), &header, sizeof header);
        std::memcpy(file.data() + sizeof header, &entry, sizeof entry);
        data.copy(file.data() + start, data.size());
        static int number = 0;
        const std::string name = std::to_string(++number) + ".LNG";
        folder.Write(name, file);
        return LoadLibrary(folder.Path(name).c_str());
    };
    const auto opens = [&](HMODULE module) {
        const HRSRC resource = FindResource(module, MAKEINTRESOURCE(1), RT_DIALOG);
        const auto* bytes = static_cast<const DLGTEMPLATE*>(LockResource(LoadResource(module, resource)));
        const HWND window = CreateDialogIndirectParam(nullptr, bytes, top, Procedure, 0);
        return window && DestroyWindow(window);
    };
    EXPECT_TRUE(opens(load(5, dialog)));
    for (std::size_t size = 0; size + 4 < dialog.size(); size += 4)
        EXPECT_FALSE(opens(load(5, dialog.substr(0, size)))) << size;
    EXPECT_TRUE(LoadMenu(load(4, menu), MAKEINTRESOURCE(1)));
    for (std::size_t size = 0; size + 4 < menu.size(); size += 4)
        EXPECT_FALSE(LoadMenu(load(4, menu.substr(0, size)), MAKEINTRESOURCE(1))) << size;
}
