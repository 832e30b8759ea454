#pragma once

#include <gmock/gmock.h>

#include "platform/controls/control.h"
#include "platform/window/dialog.h"
#include "tests/platform/window/window_test.h"

/// A window with controls that is used as a dialog: its loop hands the keys to IsDialogMessage first.
class ControlsTest : public WindowTest {
protected:
    void SetUp() override {
        WindowTest::SetUp();
        Register("Panel", 0, reinterpret_cast<HBRUSH>(COLOR_BTNFACE + 1));
        panel = CreateTop(400, 300, "Panel");
    }

    HWND Make(const char* name, const char* text, DWORD style, RECT place, DWORD exStyle = 0) {
        const HWND control = CreateWindowEx(exStyle, name, text, WS_CHILD | WS_VISIBLE | style, place.left, place.top,
                                            place.right - place.left, place.bottom - place.top, panel,
                                            ChildId(++lastId_), nullptr, nullptr);
        EXPECT_NE(control, nullptr) << name;
        return control;
    }

    /// ServeMessages as a dialog does it.
    void Serve() {
        bool isDone = false;
        user::Then([&] {
            isDone = true;
            PostMessage(panel, WM_NULL, 0, 0);
        });
        MSG message;
        while (!isDone && GetMessage(&message, nullptr, 0, 0) > 0) {
            if (IsDialogMessage(panel, &message)) continue;
            TranslateMessage(&message);
            DispatchMessage(&message);
        }
    }

    /// In its turn, over the panel. The next Return answers it, and the keyboard goes back as in a dialog.
    void ShowBox() {
        answer = [usual = answer](HWND window, UINT message, WPARAM wParam, LPARAM lParam) -> std::optional<LRESULT> {
            if (message != WM_APP) return usual ? usual(window, message, wParam, lParam) : std::nullopt;
            const HWND focus = GetFocus();
            MessageBox(window, "A file couldn't be opened.", "Box", MB_OK);
            SetFocus(focus);
            return 0;
        };
        user::Then([this] { PostMessage(panel, WM_APP, 0, 0); });
    }

    /// The codes that the panel heard from a control since Forget().
    std::vector<UINT> CodesFrom(HWND control) const {
        std::vector<UINT> codes;
        for (const Heard& entry : heard)
            if (entry.message == WM_COMMAND && entry.lParam == reinterpret_cast<LPARAM>(control))
                codes.push_back(HIWORD(entry.wParam));
        return codes;
    }

    HWND panel = nullptr;

private:
    int lastId_ = 100;
};
