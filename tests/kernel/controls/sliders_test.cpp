#include <gmock/gmock.h>

#include <array>
#include <cstddef>
#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "kernel/controls/fader.h"
#include "kernel/controls/spinner.h"
#include "kernel/controls/trackbar.h"
#include "kernel/kernel.h"
#include "platform/controls/edit.h"
#include "platform/window/dialog.h"
#include "platform/window/headless.h"

namespace {

constexpr int Dialog = 900;
constexpr int TrackbarId = 10, SpinnerId = 11, FaderId = 12, FieldId = 20, FieldSpinnerId = 21, OtherFieldId = 22;

/// A dialog that does what its sliders ask for, and notes it.
class Sliders : public testing::Test {
protected:
    using Acts = std::function<void(HWND slider)>;

    void SetUp() override {
        current_ = this;
        user::StartHeadless();
    }
    void TearDown() override { current_ = nullptr; }

    /// What a slider told while the user was at work on it.
    std::string Told(int id, const Acts& acts) {
        told.clear();
        watched_ = id;
        acts_ = acts;
        DialogBoxParam(KernelModule(), MAKEINTRESOURCE(Dialog), nullptr, Procedure, 0);
        return told;
    }

    HWND dialog = nullptr;
    std::string told;
    LONG position = 0;                     ///< at the end
    std::function<void(int code)> onTold;  ///< what the dialog does besides

private:
    void Prepare() {
        // The Trackbar gets a pixel for each value; a sweep of the Spinner gets two.
        SetWindowPos(GetDlgItem(dialog, TrackbarId), nullptr, 20, 20, 112, 19, SWP_NOZORDER);
        SetWindowPos(GetDlgItem(dialog, FaderId), nullptr, 20, 160, 118, 21, SWP_NOZORDER);
        SetWindowPos(GetDlgItem(dialog, SpinnerId), nullptr, 200, 20, 14, 21, SWP_NOZORDER);
        SendDlgItemMessage(dialog, SpinnerId, QVSPINM_SETJOGLENGTH, 0, 200);
        SendDlgItemMessage(dialog, FieldSpinnerId, QVSPINM_SETBUDDY,
                           reinterpret_cast<WPARAM>(GetDlgItem(dialog, FieldId)), 6);
        acts_(GetDlgItem(dialog, watched_));
        user::Then([this] {
            position = static_cast<LONG>(SendDlgItemMessage(dialog, watched_, QVSLIDERM_GETPOSITION, 0, 0));
            EndDialog(dialog, 1);
        });
    }

    void OnScroll(UINT message, WPARAM wParam, HWND slider) {
        const int id = GetDlgCtrlID(slider), code = LOWORD(wParam);
        if (id == watched_) {
            told += (told.empty() ? "" : " ") + std::to_string(code);
            if (code == SB_THUMBPOSITION || code == SB_THUMBTRACK) told += ":" + std::to_string(HIWORD(wParam));
        }
        if (id == TrackbarId) Trackbar_DefScrollProc(message, wParam, slider, 1, 0);
        if (id == FaderId) Fader_DefScrollProc(message, wParam, slider, 1, 0);
        if (id == SpinnerId)
            Spinner_DefScrollProc(message, wParam, slider, 1, 0,
                                  static_cast<LONG>(SendMessage(slider, QVSPINM_GETPOSITION, 0, 0)));
        if (id == FieldSpinnerId) {
            const LONG typed = static_cast<LONG>(GetDlgItemInt(dialog, FieldId, nullptr, TRUE));
            const LONG value = Spinner_DefScrollProc(message, wParam, slider, 1, 10, typed);
            SetDlgItemInt(dialog, FieldId, static_cast<UINT>(value), TRUE);
        }
        if (id == watched_ && onTold) onTold(code);
    }

    static INT_PTR Procedure(HWND dialog, UINT message, WPARAM wParam, LPARAM lParam) {
        current_->dialog = dialog;
        if (message == WM_INITDIALOG) {
            current_->Prepare();
            return FALSE;  // the focus lies where the acts want it
        }
        if (message != WM_HSCROLL && message != WM_VSCROLL) return FALSE;
        current_->OnScroll(message, wParam, reinterpret_cast<HWND>(lParam));
        return TRUE;
    }

    inline static Sliders* current_ = nullptr;
    int watched_ = 0;
    Acts acts_;
};

void PressAt(HWND window, int x, int y) {
    user::MoveTo(window, x, y);
    user::Press();
}

}  // namespace

TEST_F(Sliders, TellWhatTheUserDoes) {
    constexpr int Thumb = 56, Middle = 10, Fader = 59;  // where they begin at 50
    struct Row {
        const char* name;
        int id;
        std::function<void(HWND)> acts;
        const char* told;
        LONG position;
    };
    const auto keys = [](std::vector<int> list) {
        return [list](HWND slider) {
            SetFocus(slider);
            for (const int key : list) user::Key(key);
        };
    };
    const auto drag = [](int x, int y, int dx, int dy, int last) {
        return [=](HWND slider) {
            PressAt(slider, x, y);
            user::MoveTo(slider, x + dx, y + dy);
            if (last) user::Key(last);
            user::Release();
        };
    };
    const auto hold = [](int x, int y) {
        return [=](HWND slider) {
            PressAt(slider, x, y);
            user::Wait(510);
            user::Release();
        };
    };
    const auto twice = [](int x, int y) {
        return [=](HWND slider) {
            SendMessage(slider, QVSLIDERM_SETPOSITION, TRUE, 51);
            user::DoubleClick(slider, x, y);
        };
    };
    const auto turn = [](int notches) {
        return [=](HWND slider) {
            SetFocus(slider);
            user::MoveTo(slider, 1, 1);
            user::Wheel(notches);
        };
    };
    const Row rows[] = {
        {"click", TrackbarId, drag(Thumb, 9, 0, 0, 0), "9 4:50 8", 50},
        {"click", SpinnerId, drag(5, Middle, 0, 0, 0), "9 5:50 4:50 8", 50},
        {"click", FaderId, drag(Fader, 9, 0, 0, 0), "9 5:50 4:50 8", 50},
        {"drag", TrackbarId, drag(Thumb + 2, 9, 30, 0, 0), "9 5:80 4:80 8", 80},
        {"drag", SpinnerId, drag(5, Middle, 0, -60, 0), "9 5:50 5:80 4:80 8", 80},
        {"drag", FaderId, drag(Fader + 2, 9, 30, 0, 0), "9 5:50 5:80 4:80 8", 80},
        {"far drag", TrackbarId, drag(Thumb, 9, -300, 0, 0), "9 5:0 4:0 8", 0},
        {"far drag", SpinnerId, drag(5, Middle, 0, 300, 0), "9 5:50 5:0 4:0 8", 0},
        {"far drag", FaderId, drag(Fader, 9, -300, 0, 0), "9 5:50 5:0 4:0 8", 0},
        {"Esc in a drag", TrackbarId, drag(Thumb, 9, 30, 0, VK_ESCAPE), "9 5:80 4:50 8", 50},
        {"Esc in a drag", SpinnerId, drag(5, Middle, 0, -60, VK_ESCAPE), "9 5:50 5:80 5:50 4:50 8", 50},
        {"Esc in a drag", FaderId, drag(Fader, 9, 30, 0, VK_ESCAPE), "9 5:50 5:80 5:50 4:50 8", 50},
        {"beside, held until the thumb is there", TrackbarId, hold(Thumb + 17, 10), "9 3 3 8", 70},
        {"an arrow, held", SpinnerId, hold(5, 2), "9 0 0 0 8", 53},
        {"the track, held until the thumb is there", FaderId, hold(Fader + 20, 10), "9 2 2 8", 70},
        {"beside the track, held", FaderId, hold(Fader + 20, 1), "9 0 0 0 8", 53},
        {"double click", TrackbarId, twice(Thumb, 9), "9 4:51 8 4:50", 50},
        {"double click", SpinnerId, twice(5, Middle), "9 5:51 4:51 8 4:50", 50},
        {"double click", FaderId, twice(Fader, 9), "9 5:51 4:51 8 4:50", 50},
        {"keys", TrackbarId, keys({VK_LEFT, VK_UP, VK_RIGHT, VK_DOWN, VK_PRIOR, VK_NEXT}), "0 8 1 8 1 8 0 8 2 8 3 8",
         50},
        {"keys", SpinnerId, keys({VK_LEFT, VK_UP, VK_RIGHT, VK_DOWN, VK_PRIOR, VK_NEXT}),
         "9 0 8 9 0 8 9 1 8 9 1 8 9 2 8 9 3 8", 50},
        {"keys", FaderId, keys({VK_LEFT, VK_UP, VK_RIGHT, VK_DOWN, VK_PRIOR, VK_NEXT}), "1 8 0 8 0 8 1 8 2 8 3 8", 50},
        {"ends", TrackbarId, keys({VK_END, VK_HOME}), "7 8 6 8", 0},
        {"ends", SpinnerId, keys({VK_END, VK_HOME}), "9 7 8 9 6 8", 100},
        {"ends", FaderId, keys({VK_END, VK_HOME}), "7 8 6 8", 100},
        {"digits", TrackbarId, keys({'7', VK_NUMPAD9}), "4:70", 70},
        {"digits", SpinnerId, keys({'7', VK_NUMPAD9}), "4:70", 70},
        {"digits", FaderId, keys({'7', VK_NUMPAD9}), "4:70", 70},
        {"wheel", TrackbarId, turn(-2), "9 3 3 8", 70},
        {"wheel", SpinnerId, turn(2), "9 2 2 8", 70},
        {"wheel", FaderId, turn(2), "9 5:70 8", 70},
    };
    for (const Row& row : rows) {
        SCOPED_TRACE(std::string(row.name) + " " + std::to_string(row.id));
        EXPECT_EQ(Told(row.id, row.acts), row.told);
        EXPECT_EQ(position, row.position);
    }
}

TEST_F(Sliders, StayAsTheyAreWhenThePageIsScrolledPastThem) {
    const auto scroll = [&](HWND slider) {
        SetLeastHeight(dialog, 2000);
        SetFocus(GetDlgItem(dialog, SpinnerId));
        user::MoveTo(slider, 1, 1);
        user::Wheel(-1);
    };
    for (const int id : {TrackbarId, FaderId}) EXPECT_EQ(Told(id, scroll), "");
}

TEST_F(Sliders, GoSlowlyWhenTheHandDoes) {
    for (const int id : {TrackbarId, SpinnerId, FaderId}) {
        SCOPED_TRACE(id);
        const POINT from = id == SpinnerId ? POINT{5, 10} : POINT{id == FaderId ? 59 : 56, 9};
        const POINT to = id == SpinnerId ? POINT{5, 7} : POINT{from.x + 3, 9};
        POINT pointer{};
        Told(id, [&](HWND slider) {
            SendMessage(slider, QVSLIDERM_SETMAXIMUM, TRUE, 10000);
            SendMessage(slider, QVSLIDERM_SETPOSITION, TRUE, 5000);
            PressAt(slider, from.x, from.y);
            user::Wait(40);
            user::MoveTo(slider, to.x, to.y);
            user::Then([=, &pointer] {
                GetCursorPos(&pointer);
                ScreenToClient(slider, &pointer);
            });
            user::Release();
        });
        EXPECT_EQ(position, 5002);
        EXPECT_EQ(pointer.x, from.x) << "the pointer stays on what it holds";
        EXPECT_EQ(pointer.y, from.y);
    }
}

TEST_F(Sliders, ABoxEndsThePress) {
    for (const int id : {TrackbarId, SpinnerId, FaderId}) {
        SCOPED_TRACE(id);
        onTold = [&](int code) {
            if (code <= SB_PAGEDOWN) MessageBox(dialog, "Is that enough?", "", MB_OK);
        };
        const std::string answer = Told(id, [&](HWND slider) {
            PressAt(slider, id == SpinnerId ? 5 : 90, id == SpinnerId ? 2 : 10);
            user::Wait(1000);
            user::Key(VK_RETURN);
            user::Wait(1000);
            user::Release();
        });
        EXPECT_EQ(answer, id == TrackbarId ? "9 3 8" : id == SpinnerId ? "9 0 8" : "9 2 8");
    }
}

TEST_F(Sliders, MayBeClosedByEveryNotice) {
    for (const int id : {TrackbarId, SpinnerId, FaderId, FieldSpinnerId})
        for (const int code :
             {SB_LINEUP, SB_PAGEUP, SB_PAGEDOWN, SB_THUMBPOSITION, SB_THUMBTRACK, SB_ENDSCROLL, QVSB_TRACKINGBEGINS}) {
            SCOPED_TRACE(std::to_string(id) + " " + std::to_string(code));
            bool isClosed = false;
            onTold = [&](int heard) {
                if (heard != code || std::exchange(isClosed, true)) return;
                DestroyWindow(GetDlgItem(dialog, id));
            };
            Told(id, [&](HWND slider) {
                user::Drag(slider, {id == TrackbarId ? 56 : id == FaderId ? 59 : 5, 9}, {70, 5});
                user::Click(slider, id == TrackbarId || id == FaderId ? 100 : 5, id == SpinnerId ? 2 : 10);
                SetFocus(slider);
                user::Key(VK_PRIOR);
                user::Wheel(1);
            });
            onTold = nullptr;
        }
}

TEST_F(Sliders, ASpinnerAndItsFieldAgree) {
    std::vector<std::string> texts;
    const auto note = [&] {
        char text[16] = "";
        GetDlgItemText(dialog, FieldId, text, sizeof text);
        texts.emplace_back(text);
        texts.push_back(std::to_string(SendDlgItemMessage(dialog, FieldSpinnerId, QVSPINM_GETPOSITION, 0, 0)));
    };
    const auto type = [&](const char* number) {
        user::Then([&] { SendDlgItemMessage(dialog, FieldId, EM_SETSEL, 0, -1); });
        user::Type(number);
    };
    Told(FieldSpinnerId, [&](HWND spinner) {
        SetFocus(GetDlgItem(dialog, FieldId));
        type("70");
        user::Key(VK_UP);
        user::Then(note);
        user::Key(VK_HOME);  // the field's own
        user::Type("1");
        user::Click(spinner, 5, 2);
        user::Then(note);
        user::Key(VK_END, {VK_CONTROL});
        user::Then(note);
        type("34");
        user::Key(VK_TAB);
        user::Then(note);
        user::Click(spinner, 5, 2);
        user::Then(
            [&] { EXPECT_EQ(GetFocus(), GetDlgItem(dialog, FieldId)) << "who presses the arrow means the field"; });
        user::Then(note);
        type("80");
        user::Drag(spinner, {5, 10}, {5, 0});
        user::Then(note);
        type("90");
        PressAt(spinner, 5, 10);
        user::MoveTo(spinner, 5, 40);
        user::Key(VK_ESCAPE);
        user::Then(note);
        user::Release();
    });
    EXPECT_THAT(texts, testing::ElementsAre("71", "71", "100", "100", "0", "0", "34", "34", "35", "35", "83", "83",
                                            "90", "90"));
}

TEST_F(Sliders, ASpinnerAndItsFieldPartInAnyOrder) {
    for (const bool isFieldFirst : {true, false}) {
        Told(FieldSpinnerId, [&](HWND spinner) {
            const HWND field = GetDlgItem(dialog, FieldId);
            SetFocus(field);
            DestroyWindow(isFieldFirst ? field : spinner);
            if (isFieldFirst) {
                EXPECT_EQ(SendMessage(spinner, QVSPINM_GETBUDDY, 0, 0), 0);
                user::Click(spinner, 5, 2);
            } else {
                SetWindowText(field, "");
                user::Type("5");
                user::Key(VK_UP);
                user::Then([=] { EXPECT_EQ(GetWindowTextLength(field), 1); });
            }
        });
    }
}

TEST(FaderPair, MovesItsThumbsAloneOrTogether) {
    user::StartHeadless();
    const HWND fader = CreateWindow(QVFADER_CLASS, "", WS_POPUP | WS_VISIBLE | QVFDS_PAIR, 100, 100, 118, 41, nullptr,
                                    nullptr, nullptr, nullptr);
    constexpr int First = 39, Second = 79;  // where they stand at 30 and 70
    constexpr int Above = 5, Between = 15, Below = 35;
    const struct {
        std::function<void()> act;
        std::array<LONG, 2> values;
    } rows[] = {{[&] {
                     user::Drag(fader, {First, Above}, {First + 10, Above});
                 },
                 {40, 70}},
                {[&] {
                     user::Drag(fader, {First, Between}, {First + 10, Between});
                 },
                 {40, 80}},
                {[&] { user::DoubleClick(fader, First, Above); }, {30, 30}},
                {[&] { user::DoubleClick(fader, Second, Below); }, {70, 70}},
                {[&] { user::DoubleClick(fader, First, Between); }, {50, 50}}};
    for (const auto& row : rows) {
        std::array<LONG, 2> values{30, 70};
        SendMessage(fader, QVFDM_SETTHUMB, TRUE, values.data());
        row.act();
        user::ServeMessages();
        SendMessage(fader, QVFDM_GETTHUMB, 0, values.data());
        EXPECT_EQ(values, row.values);
    }
    DestroyWindow(fader);
}

TEST(TaperedTrackbar, LeavesMostRoomToSmallValues) {
    constexpr DWORD Audio = QVTBS_TAPER, Logarithmic = QVTBS_TAPER | QVTBS_LOGARITHMIC;
    const struct {
        DWORD style;
        LONG minimum, maximum, value, pixel;  // of 200
    } rows[] = {{Audio, 0, 100, 50, 150},
                {Audio, -1000, 1000, 60, 140},
                {Audio, -1000, 1000, -60, 60},
                {Logarithmic, 0, 163840, 640, 85}};
    for (const auto& row : rows) {
        std::vector<std::max_align_t> memory(TrackbarInst_GetSize() / sizeof(std::max_align_t) + 1);
        auto* const trackbar = reinterpret_cast<tQVTRACKBAR*>(memory.data());
        const RECT area{0, 0, 212, 19};
        TrackbarInst_Init(trackbar, row.style, &area, nullptr, 1, nullptr, nullptr);
        // A new one has this range already.
        if (row.maximum != 100) {
            TrackbarInst_Message(trackbar, QVTBM_SETMAXIMUM, FALSE, row.maximum);
            TrackbarInst_Message(trackbar, QVTBM_SETMINIMUM, FALSE, row.minimum);
        }
        TrackbarInst_Message(trackbar, QVTBM_SETPOSITION, FALSE, row.value);
        EXPECT_EQ(TrackbarInst_GetThumbRect(trackbar).left, row.pixel) << row.value;
    }
}
