#pragma once

#include <deque>
#include <functional>
#include <optional>
#include <set>

#include "platform/window/backend.h"

// Internal to the headless backend: a desktop that shows nothing and does what it is told.

/// What a user does next. It is made when its turn comes, since windows may have moved or gone by then.
struct UserAct {
    std::function<std::optional<DesktopEvent>()> makeEvent;
    std::function<void()> look;  ///< in place of an event
};

struct HeadlessWindow : NativeWindow {
    HWND handle = nullptr;
    RECT place{};
    std::optional<RECT> normalPlace;  ///< of a maximised window: where it was before
};

class HeadlessBackend : public DesktopBackend {
public:
    HeadlessBackend(bool hasUser, SIZE screen) : hasUser_(hasUser), screen_(screen) {}

    bool HasUser() const override { return hasUser_; }
    std::unique_ptr<NativeWindow> CreateNativeWindow(const NativeWindowRequest& request) override {
        auto window = std::make_unique<HeadlessWindow>();
        window->handle = request.window;
        window->place = request.client;
        return window;
    }
    void Show(NativeWindow& window, int command) override {
        auto& own = static_cast<HeadlessWindow&>(window);
        if (command == SW_MAXIMIZE && !own.normalPlace) own.normalPlace = own.place;
        if (command == SW_RESTORE || command == SW_HIDE) own.normalPlace.reset();
    }
    void SetPlace(NativeWindow& window, const RECT& client) override {
        static_cast<HeadlessWindow&>(window).place = client;
    }
    void SetLimits(NativeWindow&, SIZE, SIZE) override {}
    void SetTitle(NativeWindow&, const std::string&) override {}
    void SetIcon(NativeWindow&, HICON) override {}
    void SetTopmost(NativeWindow&, bool) override {}
    void SetShape(NativeWindow&, const Region*) override {}
    void Raise(NativeWindow& window, bool activate) override {
        if (activate) front_ = static_cast<HeadlessWindow&>(window).handle;
    }
    HWND Front() const { return front_; }
    void Present(NativeWindow&, const Surface&, const Region&) override {}

    void SetPointer(HCURSOR) override {}
    POINT PointerPosition() override { return pointer_; }
    bool MovePointer(POINT point) override {
        pointer_ = point;
        return true;
    }
    void GrabPointer(NativeWindow*) override {}
    void HoldPointerElsewhere(POINT point) {
        pointer_ = point;
        isPointerOutside_ = true;
    }
    bool IsPointerOutside() override { return isPointerOutside_; }
    bool IsKeyDownNow(int key) override { return keysDown_.contains(key); }

    void AllowScreenSaver(bool) override {}
    std::vector<MonitorRecord> Monitors() override;
    int Scale() override { return 1; }
    bool ReadScreen(const RECT&, Surface&) override { return false; }

    std::string ClipboardText() override { return clipboard_; }
    void SetClipboardText(const std::string& text) override {
        clipboard_ = text;
        isClipboardOurs_ = true;
    }
    bool IsClipboardOurs() override { return isClipboardOurs_; }
    void CopyElsewhere(const std::string& text) {
        clipboard_ = text;
        isClipboardOurs_ = false;
    }

    std::vector<DesktopEvent> TakeEvents() override;
    bool ActWhenIdle() override;
    int EventDescriptor() override { return -1; }

    void Add(UserAct act) { acts_.push_back(std::move(act)); }

private:
    void FollowUser(const DesktopEvent& event);

    bool hasUser_;
    SIZE screen_;
    POINT pointer_{};
    bool isPointerOutside_ = false;
    HWND front_ = nullptr;
    std::set<int> keysDown_;
    std::string clipboard_;
    bool isClipboardOurs_ = false;
    std::deque<UserAct> acts_;
};
