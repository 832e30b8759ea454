#include <gmock/gmock.h>

#include <functional>
#include <string>

#include "kernel/controls/spinner.h"
#include "kernel/controls/trackbar.h"
#include "kernel/kernel.h"
#include "platform/window/dialog.h"
#include "platform/window/headless.h"

namespace {

constexpr int Dialog = 900;
constexpr int TrackbarId = 10, SpinnerId = 11, FieldId = 20, FieldSpinnerId = 21, OtherFieldId = 22;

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
    constexpr int Thumb = 56, Middle = 10;  // where both begin at 50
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
        {"drag", TrackbarId, drag(Thumb + 2, 9, 30, 0, 0), "9 5:80 4:80 8", 80},
        {"drag", SpinnerId, drag(5, Middle, 0, -60, 0), "9 5:50 5:80 4:80 8", 80},
        {"far drag", TrackbarId, drag(Thumb, 9, -300, 0, 0), "9 5:0 4:0 8", 0},
        {"far drag", SpinnerId, drag(5, Middle, 0, 300, 0), "9 5:50 5:0 4:0 8", 0},
        {"Esc in a drag", TrackbarId, drag(Thumb, 9, 30, 0, VK_ESCAPE), "9 5:80 4:50 8", 50},
        {"Esc in a drag", SpinnerId, drag(5, Middle, 0, -60, VK_ESCAPE), "9 5:50 5:80 5:50 4:50 8", 50},
        {"beside, held until the thumb is there", TrackbarId, hold(Thumb + 17, 10), "9 3 3 8", 70},
        {"an arrow, held", SpinnerId, hold(5, 2), "9 0 0 0 8", 53},
        {"double click", TrackbarId, twice(Thumb, 9), "9 4:51 8 4:50", 50},
        {"double click", SpinnerId, twice(5, Middle), "9 5:51 4:51 8 4:50", 50},
        {"keys", TrackbarId, keys({VK_LEFT, VK_UP, VK_RIGHT, VK_DOWN, VK_PRIOR, VK_NEXT}), "0 8 1 8 1 8 0 8 2 8 3 8",
         50},
        {"keys", SpinnerId, keys({VK_LEFT, VK_UP, VK_RIGHT, VK_DOWN, VK_PRIOR, VK_NEXT}),
         "9 0 8 9 0 8 9 1 8 9 1 8 9 2 8 9 3 8", 50},
        {"ends", TrackbarId, keys({VK_END, VK_HOME}), "7 8 6 8", 0},
        {"ends", SpinnerId, keys({VK_END, VK_HOME}), "9 7 8 9 6 8", 100},
        {"digits", TrackbarId, keys({'7', VK_NUMPAD9}), "4:70", 70},
        {"digits", SpinnerId, keys({'7', VK_NUMPAD9}), "4:70", 70},
        {"wheel", TrackbarId, turn(-2), "9 3 3 8", 70},
        {"wheel", SpinnerId, turn(2), "9 2 2 8", 70},
    };
    for (const Row& row : rows) {
        SCOPED_TRACE(std::string(row.name) + " " + std::to_string(row.id));
        EXPECT_EQ(Told(row.id, row.acts), row.told);
        EXPECT_EQ(position, row.position);
    }
}
