#include "platform/controls/property_sheet.h"

#include "platform/controls/edit.h"
#include "platform/controls/tab_control.h"
#include "tests/platform/controls/controls_test.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

constexpr int Field = 100, Apply = 0x3021, Tabs = 0x3020, Back = 0x3023, Next = 0x3024, Finish = 0x3025;

struct Told {
    LPARAM page;
    UINT code;
    bool operator==(const Told&) const = default;
};
std::ostream& operator<<(std::ostream& out, const Told& told) {
    return out << static_cast<int>(told.code) << " to page " << told.page;
}

/// Pages 1 to 3 of the resources. Each knows its number by the parameter that it was given.
class Sheets : public WindowTest {
protected:
    void SetUp() override {
        WindowTest::SetUp();
        top = CreateTop(600, 500);
        current = this;
    }

    static INT_PTR PageProcedure(HWND page, UINT message, WPARAM wParam, LPARAM lParam) {
        if (message == WM_INITDIALOG)
            SetWindowLong(page, DWL_USER, reinterpret_cast<const PROPSHEETPAGE*>(lParam)->lParam);
        if (message == WM_COMMAND && HIWORD(wParam) == EN_CHANGE) PropSheet_Changed(GetParent(page), page);
        if (message != WM_NOTIFY) return FALSE;
        current->sheet = GetParent(page);
        const LPARAM number = GetWindowLong(page, DWL_USER);
        const UINT code = reinterpret_cast<const NMHDR*>(lParam)->code;
        current->told.push_back({number, code});
        SetWindowLong(page, DWL_MSGRESULT, current->reply ? current->reply(number, code) : 0);
        return TRUE;
    }

    INT_PTR Show(DWORD flags, UINT start = 0, std::vector<int> numbers = {1, 2, 3}) {
        std::vector<PROPSHEETPAGE> pages;
        for (const int number : numbers)
            pages.push_back({.dwSize = sizeof(PROPSHEETPAGE),
                             .dwFlags = number == 2 ? PSP_USETITLE : PSP_DEFAULT,
                             .pszTemplate = MAKEINTRESOURCE(number),
                             .pszTitle = "Sound",
                             .pfnDlgProc = PageProcedure,
                             .lParam = number});
        const PROPSHEETHEADER header{.dwSize = sizeof header,
                                     .dwFlags = flags | PSH_PROPSHEETPAGE,
                                     .hwndParent = top,
                                     .pszCaption = "Preferences",
                                     .nPages = static_cast<UINT>(pages.size()),
                                     .nStartPage = start,
                                     .ppsp = pages.data()};
        return PropertySheet(&header);
    }
    LPARAM PageInFront() const { return GetWindowLong(PropSheet_GetCurrentPageHwnd(sheet), DWL_USER); }
    void Click(int id) const { user::Click(GetDlgItem(sheet, id), 20, 10); }
    /// Each step begins when all is done that the last one brought about.
    static void InSteps(std::vector<std::function<void()>> steps, std::size_t next = 0) {
        user::Then([steps = std::move(steps), next] {
            steps[next]();
            if (next + 1 < steps.size()) InSteps(steps, next + 1);
        });
    }
    std::vector<Told> TakeTold() { return std::exchange(told, {}); }

    static inline Sheets* current = nullptr;
    HWND top = nullptr, sheet = nullptr;
    int answers = 0;
    std::vector<Told> told;
    std::function<LONG_PTR(LPARAM page, UINT code)> reply;
};

}  // namespace

TEST_F(Sheets, AreAppliedByOk) {
    InSteps(
        {[&] {
             EXPECT_FALSE(IsWindowEnabled(top));
             EXPECT_FALSE(IsWindowEnabled(GetDlgItem(sheet, Apply)));
             EXPECT_EQ(GetDlgCtrlID(GetFocus()), Field) << "one can type at once";
             EXPECT_THAT(TakeTold(), ElementsAre(Told{1, PSN_SETACTIVE}));
             user::Type("sea");
         },
         [&] {
             EXPECT_TRUE(IsWindowEnabled(GetDlgItem(sheet, Apply)));
             user::SavePicture(sheet, "property_sheet");
             Click(Apply);
         },
         [&] {
             EXPECT_FALSE(IsWindowEnabled(GetDlgItem(sheet, Apply)));
             EXPECT_THAT(TakeTold(), ElementsAre(Told{1, PSN_KILLACTIVE}, Told{1, PSN_APPLY}, Told{1, PSN_SETACTIVE}));
             user::Key(VK_TAB, {VK_CONTROL});
         },
         [&] {
             EXPECT_EQ(PageInFront(), 2);
             user::Key(VK_RETURN);
         }});
    EXPECT_EQ(Show(0), 1);
    EXPECT_THAT(told, ElementsAre(Told{1, PSN_KILLACTIVE}, Told{2, PSN_SETACTIVE}, Told{2, PSN_KILLACTIVE},
                                  Told{1, PSN_APPLY}, Told{2, PSN_APPLY}));
    EXPECT_TRUE(IsWindowEnabled(top));
}

TEST_F(Sheets, StayWithThePageThatRefuses) {
    reply = [](LPARAM page, UINT code) -> LONG_PTR {
        return (page == 1 && code == PSN_APPLY) || (page == 3 && code == PSN_KILLACTIVE);
    };
    InSteps({[&] {
                 RECT tab;
                 SendMessage(GetDlgItem(sheet, Tabs), TCM_GETITEMRECT, 1, &tab);
                 user::Click(GetDlgItem(sheet, Tabs), tab.left + 5, tab.top + 5);
             },
             [&] {
                 EXPECT_EQ(PageInFront(), 2);
                 Click(IDOK);
             },
             [&] {
                 EXPECT_EQ(PageInFront(), 1) << "what it has to say about it is in its page";
                 EXPECT_TRUE(SendMessage(sheet, PSM_SETCURSEL, 2, 0));
                 EXPECT_FALSE(SendMessage(sheet, PSM_SETCURSEL, 0, 0));
                 EXPECT_EQ(PageInFront(), 3);
                 EXPECT_EQ(TabCtrl_GetCurSel(GetDlgItem(sheet, Tabs)), 2);
                 EXPECT_EQ(GetDlgItem(sheet, Apply), nullptr);
                 TakeTold();
                 user::Key(VK_ESCAPE);
             }});
    EXPECT_EQ(Show(PSH_NOAPPLYNOW), 0);
    EXPECT_THAT(told, ElementsAre(Told{1, PSN_RESET}, Told{2, PSN_RESET}, Told{3, PSN_RESET}));
}

TEST_F(Sheets, WithoutAModeBelongToWhoMadeThem) {
    const HWND made = reinterpret_cast<HWND>(Show(PSH_MODELESS, 2, {1, 77, 2}));
    ASSERT_TRUE(IsWindow(made));
    EXPECT_TRUE(IsWindowEnabled(top));
    EXPECT_EQ(TabCtrl_GetItemCount(GetDlgItem(made, Tabs)), 2) << "there is no page 77";
    EXPECT_EQ(PageInFront(), 2);
    user::Type("7");
    user::Key(VK_ESCAPE);
    MSG message;
    while (PropSheet_GetCurrentPageHwnd(made) && GetMessage(&message, nullptr, 0, 0) > 0) {
        if (PropSheet_IsDialogMessage(made, &message)) continue;
        TranslateMessage(&message);
        DispatchMessage(&message);
    }
    EXPECT_EQ(told.back(), (Told{2, PSN_RESET}));
    EXPECT_TRUE(IsWindow(made));
    DestroyWindow(made);
    EXPECT_EQ(Show(0, 0, {77}), -1);
}

TEST_F(Sheets, LeadThroughAWizard) {
    reply = [this](LPARAM page, UINT code) -> LONG_PTR {
        if (code == PSN_SETACTIVE)
            PropSheet_SetWizButtons(sheet, page == 1   ? PSWIZB_NEXT
                                           : page == 3 ? PSWIZB_BACK | PSWIZB_FINISH
                                                       : PSWIZB_BACK | PSWIZB_NEXT);
        if (code == PSN_WIZNEXT && page == 1) return answers++ ? 3 : -1;
        return 0;
    };
    InSteps({[&] { Click(Next); },
             [&] {
                 EXPECT_EQ(PageInFront(), 1) << "it was told to stay";
                 EXPECT_FALSE(IsWindowEnabled(GetDlgItem(sheet, Back)));
                 user::Key(VK_RETURN);
             },
             [&] {
                 EXPECT_EQ(PageInFront(), 3) << "the page names the one to follow";
                 EXPECT_FALSE(IsWindowVisible(GetDlgItem(sheet, Next)));
                 user::SavePicture(sheet, "wizard");
                 Click(Back);
             },
             [&] {
                 EXPECT_EQ(PageInFront(), 2);
                 Click(Next);
             },
             [&] { Click(Finish); }});
    EXPECT_EQ(Show(PSH_WIZARD), 1);
    EXPECT_EQ(told.back(), (Told{3, PSN_WIZFINISH}));
}

TEST_F(Sheets, ShowWhatReturnPressesInAWizard) {
    reply = [this](LPARAM, UINT code) -> LONG_PTR {
        if (code == PSN_SETACTIVE)
            PropSheet_SetWizButtons(sheet, answers++ ? PSWIZB_BACK | PSWIZB_FINISH : PSWIZB_NEXT);
        return 0;
    };
    InSteps({[&] { user::Key(VK_RETURN); },
             [&] {
                 EXPECT_EQ(GetDlgCtrlID(GetFocus()), Field);
                 EXPECT_TRUE(SendMessage(GetDlgItem(sheet, Finish), WM_GETDLGCODE, 0, 0) & DLGC_DEFPUSHBUTTON);
                 user::Key(VK_RETURN);
             }});
    EXPECT_EQ(Show(PSH_WIZARD, 0, {1, 1}), 1);
}
