#include "platform/controls/edit.h"

#include "platform/shell/clipboard.h"
#include "tests/platform/controls/controls_test.h"

using ::testing::ElementsAre;

namespace {

class EditTest : public ControlsTest {
protected:
    HWND Field(const char* text = "", DWORD style = 0, RECT place = {10, 10, 160, 31}) {
        const HWND edit = Make("edit", text, style, place, WS_EX_CLIENTEDGE);
        SetFocus(edit);
        user::ServeMessages();
        Forget();
        return edit;
    }
    /// The text with "|" around the selection, or at the caret.
    static std::string Shown(HWND edit) {
        DWORD start = 0, end = 0;
        SendMessage(edit, EM_GETSEL, reinterpret_cast<WPARAM>(&start), &end);
        std::string text = TextOf(edit);
        if (end != start) text.insert(end, "|");
        return text.insert(start, "|");
    }
    static int CaretX(HWND edit) {
        user::ServeMessages();
        POINT place{};
        GetCaretPos(&place);
        return GetFocus() == edit ? place.x : -1;
    }
};

struct Stroke {
    int key;
    std::vector<int> held;
};

}  // namespace

TEST_F(EditTest, KeysGoByWholeCharactersAndWords) {
    constexpr int Shift = VK_SHIFT, Control = VK_CONTROL;
    const struct {
        const char* text;
        std::vector<Stroke> strokes;
        const char* shown;
    } cases[] = {
        {"Zürich", {{VK_RIGHT}, {VK_RIGHT}, {VK_BACK}}, "Z|rich"},
        {"e\u0301te\u0301", {{VK_RIGHT}, {VK_DELETE}}, "e\u0301|e\u0301"},
        {"e\u0301te\u0301", {{VK_END}, {VK_LEFT, {Shift}}}, "e\u0301t|e\u0301|"},
        {"👩‍🚀!", {{VK_RIGHT}}, "👩‍🚀|!"},
        {"C:\\home\\kim", {{VK_END}, {VK_LEFT, {Control}}}, "C:\\home\\|kim"},
        {"C:\\home\\kim",
         {{VK_RIGHT, {Control}}, {VK_RIGHT, {Control}}, {VK_RIGHT, {Control, Shift}}},
         "C:\\|home|\\kim"},
        {"new file name", {{VK_END}, {VK_BACK, {Control}}}, "new file |"},
        {"new file name", {{VK_DELETE, {Control}}}, "|file name"},
        {"one two", {{VK_END, {Shift}}, {VK_LEFT}}, "|one two"},
        {"one two", {{VK_HOME, {Shift}}, {'A', {Control}}, {VK_DELETE}}, "|"},
    };
    const HWND edit = Field();
    for (const auto& test : cases) {
        SetWindowText(edit, test.text);
        for (const Stroke& stroke : test.strokes) user::Key(stroke.key, stroke.held);
        user::ServeMessages();
        EXPECT_EQ(Shown(edit), test.shown);
    }
}

TEST_F(EditTest, WhatWasDoneIsUndoneStepByStep) {
    const HWND edit = Field("Winter");
    user::Key(VK_END);
    user::Type(" at sea");
    user::Key(VK_BACK);
    user::Key(VK_BACK);
    user::Key('A', {VK_CONTROL});
    user::Type("x");
    user::ServeMessages();
    EXPECT_EQ(TextOf(edit), "x");
    std::vector<std::string> texts;
    for (int i = 0; i < 4; ++i) {
        user::Key('Z', {VK_CONTROL});
        user::ServeMessages();
        texts.push_back(Shown(edit));
    }
    EXPECT_THAT(texts, ElementsAre("|Winter at s|", "Winter at sea|", "Winter|", "Winter|"));
    EXPECT_FALSE(SendMessage(edit, EM_CANUNDO, 0, 0));
    user::Key('Z', {VK_CONTROL, VK_SHIFT});
    user::ServeMessages();
    EXPECT_EQ(TextOf(edit), "Winter at sea");
    SetWindowText(edit, "new");
    EXPECT_FALSE(SendMessage(edit, EM_CANUNDO, 0, 0));
}

TEST_F(EditTest, TheParentHearsOfEachChangeInsideTheCall) {
    const HWND edit = Field("old");
    SetWindowText(edit, "new");
    EXPECT_THAT(CodesFrom(edit), ElementsAre(EN_CHANGE));
    SendMessage(edit, EM_SETSEL, static_cast<WPARAM>(-1), -1);
    SendMessage(edit, EM_REPLACESEL, TRUE, "er");
    EXPECT_EQ(TextOf(edit), "newer");
    EXPECT_THAT(CodesFrom(edit), ElementsAre(EN_CHANGE, EN_CHANGE));
    Forget();
    user::Type("s");
    user::Key(VK_LEFT);
    user::ServeMessages();
    EXPECT_THAT(CodesFrom(edit), ElementsAre(EN_CHANGE));
}

TEST_F(EditTest, TheMouseSelectsAndTheClipboardCarries) {
    const HWND edit = Field("C:\\home\\kim\\Videos");
    user::DoubleClick(edit, 30, 8);
    user::Key('C', {VK_CONTROL});
    user::ServeMessages();
    EXPECT_EQ(Shown(edit), "C:\\|home|\\kim\\Videos");
    user::Click(edit, 30, 8);
    user::ServeMessages();
    EXPECT_EQ(Shown(edit), "|C:\\home\\kim\\Videos|") << "the third press takes the line";
    user::Wait(1000);
    user::Drag(edit, {5, 8}, {-200, 8});
    user::Key('V', {VK_CONTROL});
    user::ServeMessages();
    EXPECT_EQ(Shown(edit), "home|C:\\home\\kim\\Videos");

    user::CopyElsewhere("\ntwo\r\n\nlines\n");
    user::Key('A', {VK_CONTROL});
    user::Key(VK_INSERT, {VK_SHIFT});
    user::ServeMessages();
    EXPECT_EQ(TextOf(edit), "two lines") << "a field has one line";
    user::Drag(edit, {120, 8}, {-50, 8});
    user::Key('X', {VK_CONTROL});
    user::Key('V', {VK_CONTROL});
    user::Key('V', {VK_CONTROL});
    user::ServeMessages();
    EXPECT_EQ(TextOf(edit), "two linestwo lines");
}

TEST_F(EditTest, TwoPressesTakeAWholeNumber) {
    const HWND edit = Field();
    for (const std::string number : {"29.970", "44,100", "44\u00A0100", "0.1"}) {
        SetWindowText(edit, (number + " (NTSC).").c_str());
        SendMessage(edit, EM_SETSEL, number.size(), static_cast<LPARAM>(number.size()));
        for (const int x : {5, CaretX(edit) - 1}) {
            user::DoubleClick(edit, x, 8);
            user::ServeMessages();
            EXPECT_EQ(Shown(edit), "|" + number + "| (NTSC).");
            user::Wait(1000);
        }
    }
}

TEST_F(EditTest, ItsCaretIsWhereLettersFromRightToLeftGo) {
    const HWND name = Field("");
    user::Type("אבגד");
    user::Key(VK_RIGHT);
    user::Key(VK_BACK);
    user::ServeMessages();
    EXPECT_EQ(TextOf(name), "אבד");
    user::Click(name, 120, 8);
    user::Key(VK_LEFT);
    user::Key(VK_BACK);
    user::Click(name, 1, 8);
    user::Type("ה");
    user::ServeMessages();
    EXPECT_EQ(TextOf(name), "בדה");
}

TEST_F(EditTest, TakesOnlyWhatFitsIt) {
    const HWND number = Field("", ES_NUMBER | ES_RIGHT);
    user::Type("४a4,１");
    user::CopyElsewhere("12.5");
    user::Key('V', {VK_CONTROL});
    user::CopyElsewhere(" ۰０ ");
    user::Key('V', {VK_CONTROL});
    user::ServeMessages();
    EXPECT_EQ(TextOf(number), "44100");

    const HWND shortText = Field();
    SendMessage(shortText, EM_LIMITTEXT, 4, 0);
    user::Type("abéé");
    user::CopyElsewhere("é");
    user::Key(VK_BACK);
    user::Type("x");
    user::Key('V', {VK_CONTROL});
    user::ServeMessages();
    EXPECT_EQ(TextOf(shortText), "abx");

    const HWND fixed = Field("C:\\Out", ES_READONLY);
    user::Key('A', {VK_CONTROL});
    user::Type("x");
    user::Key(VK_DELETE);
    user::Key('X', {VK_CONTROL});
    user::Key('C', {VK_CONTROL});
    user::ServeMessages();
    EXPECT_EQ(TextOf(fixed), "C:\\Out");
    SetFocus(shortText);
    user::Key('A', {VK_CONTROL});
    SendMessage(shortText, EM_LIMITTEXT, 0, 0);
    user::Key('V', {VK_CONTROL});
    user::ServeMessages();
    EXPECT_EQ(TextOf(shortText), "C:\\Out");
}

TEST_F(EditTest, LongTextsScrollWithTheCaret) {
    const HWND edit = Field("C:\\home\\kim\\Videos\\Holidays\\Winter at sea", ES_AUTOHSCROLL);
    RECT client{};
    GetClientRect(edit, &client);
    SendMessage(edit, EM_SETSEL, 0, -1);
    EXPECT_GT(CaretX(edit), client.right) << "a text selected as a whole shows its start";
    user::Key(VK_END);
    const int end = CaretX(edit);
    EXPECT_GT(end, client.right - 10);
    EXPECT_LT(end, client.right);
    user::Key(VK_BACK);
    EXPECT_EQ(CaretX(edit), end) << "no room is left empty";
    SetWindowPos(edit, nullptr, 0, 0, 500, 21, SWP_NOMOVE | SWP_NOZORDER);
    const int wholeText = CaretX(edit);
    user::Key(VK_HOME);
    EXPECT_EQ(CaretX(edit), 5);
    user::Key(VK_END);
    EXPECT_EQ(CaretX(edit), wholeText) << "a field that has become wider shows the start again";
}

TEST_F(EditTest, SeveralLinesWrapAndScroll) {
    const HWND edit = Field("", ES_MULTILINE | ES_AUTOVSCROLL | ES_WANTRETURN | WS_VSCROLL, {10, 10, 110, 74});
    EXPECT_FALSE(GetWindowLong(edit, GWL_STYLE) & WS_VSCROLL);
    user::Type("one two three four five six");
    user::Key(VK_RETURN);
    user::Type("end");
    Serve();
    EXPECT_EQ(TextOf(edit), "one two three four five six\r\nend");
    POINT last{};
    GetCaretPos(&last);
    user::Key(VK_UP);
    user::Key(VK_UP);
    Serve();
    POINT up{};
    GetCaretPos(&up);
    EXPECT_LT(up.y, last.y) << "the long line takes several";
    for (int i = 0; i < 3; ++i) user::Key(VK_RETURN);
    Serve();
    EXPECT_TRUE(GetWindowLong(edit, GWL_STYLE) & WS_VSCROLL);
    user::Key(VK_HOME, {VK_CONTROL});
    user::MoveTo(edit, 10, 10);
    user::ServeMessages();
    EXPECT_EQ(GetScrollPos(edit, SB_VERT), 0);
    user::Wheel(-1);
    user::ServeMessages();
    EXPECT_GT(GetScrollPos(edit, SB_VERT), 0);
}

TEST_F(EditTest, ItsMenuOffersWhatCanBeDone) {
    const HWND edit = Field("Winter");
    SendMessage(edit, EM_SETSEL, 0, 3);
    user::RightClick(edit, 30, 8);
    user::Type("t");
    user::ServeMessages();
    EXPECT_EQ(TextOf(edit), "ter");
}
