#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "platform/window/headless.h"
#include "platform/window/window.h"

struct Heard {
    HWND window;
    UINT message;
    WPARAM wParam;
    LPARAM lParam;
};

/// A desktop of its own for each test, and windows of the class "Listener" that note what they hear.
class WindowTest : public testing::Test {
protected:
    void SetUp() override {
        current_ = this;
        user::StartHeadless();
        Register("Listener", CS_DBLCLKS);
    }
    void TearDown() override {
        user::StartHeadless();
        for (const std::string& name : classes_) UnregisterClass(name.c_str(), nullptr);
        current_ = nullptr;
    }

    void Register(const char* name, UINT style, HBRUSH background = nullptr) {
        const WNDCLASS description{
            .style = style, .lpfnWndProc = Listen, .cbWndExtra = 8, .hbrBackground = background, .lpszClassName = name};
        EXPECT_NE(RegisterClass(&description), 0);
        classes_.push_back(name);
    }

    static HWND Create(DWORD style, RECT place, HWND parent = nullptr, const char* name = "Listener",
                       DWORD exStyle = 0) {
        return CreateWindowEx(exStyle, name, "", style, place.left, place.top, place.right - place.left,
                              place.bottom - place.top, parent, nullptr, nullptr, nullptr);
    }
    /// A visible window whose client area begins at (100, 100) of the screen.
    static HWND CreateTop(int width = 200, int height = 100, const char* name = "Listener") {
        return Create(WS_POPUP | WS_VISIBLE, {100, 100, 100 + width, 100 + height}, nullptr, name);
    }
    static HWND CreateChild(HWND parent, RECT place, DWORD style = 0, DWORD exStyle = 0,
                            const char* name = "Listener") {
        return Create(WS_CHILD | WS_VISIBLE | style, place, parent, name, exStyle);
    }

    /// The messages that a window heard since Forget(), out of those asked for.
    std::vector<UINT> HeardBy(HWND window, const std::vector<UINT>& wanted) const {
        std::vector<UINT> found;
        for (const Heard& entry : heard)
            if (entry.window == window && std::find(wanted.begin(), wanted.end(), entry.message) != wanted.end())
                found.push_back(entry.message);
        return found;
    }
    std::optional<Heard> LastOf(UINT message) const {
        for (auto entry = heard.rbegin(); entry != heard.rend(); ++entry)
            if (entry->message == message) return *entry;
        return std::nullopt;
    }
    int CountOf(HWND window, UINT message) const { return static_cast<int>(HeardBy(window, {message}).size()); }
    void Forget() { heard.clear(); }

    std::vector<Heard> heard;
    /// Answers in place of the default handling when it gives a value.
    std::function<std::optional<LRESULT>(HWND, UINT, WPARAM, LPARAM)> answer;

private:
    static LRESULT Listen(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
        if (!current_) return DefWindowProc(window, message, wParam, lParam);
        current_->heard.push_back({window, message, wParam, lParam});
        if (current_->answer)
            if (const auto given = current_->answer(window, message, wParam, lParam)) return *given;
        return DefWindowProc(window, message, wParam, lParam);
    }

    static inline WindowTest* current_ = nullptr;
    std::vector<std::string> classes_;
};
