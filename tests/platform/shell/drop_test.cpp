#include "platform/shell/drop.h"

#include <gmock/gmock.h>

#include "platform/window/headless.h"

using ::testing::ElementsAre;

namespace {

std::vector<std::string> PathsOf(HGLOBAL block) {
    const auto* const header = static_cast<const DROPFILES*>(GlobalLock(block));
    std::vector<std::string> paths;
    for (const char* path = reinterpret_cast<const char*>(header) + header->pFiles; *path;
         path += paths.back().size() + 1)
        paths.emplace_back(path);
    GlobalUnlock(block);
    return paths;
}

class Target final : public ComObject<IDropTarget> {
public:
    HRESULT DragEnter(IDataObject*, DWORD, POINT, DWORD*) override {
        calls.emplace_back("enter");
        return S_OK;
    }
    HRESULT DragOver(DWORD, POINT, DWORD* effect) override {
        calls.emplace_back("over");
        if (refuses) *effect = DROPEFFECT_NONE;
        return S_OK;
    }
    HRESULT DragLeave() override {
        calls.emplace_back("leave");
        return S_OK;
    }
    HRESULT Drop(IDataObject* data, DWORD, POINT point, DWORD*) override {
        calls.emplace_back("drop");
        at = point;
        const FORMATETC text{1, nullptr, DVASPECT_CONTENT, -1, TYMED_HGLOBAL};
        const FORMATETC files{CF_HDROP, nullptr, DVASPECT_CONTENT, -1, TYMED_HGLOBAL};
        STGMEDIUM medium;
        EXPECT_EQ(data->GetData(&text, &medium), DV_E_FORMATETC);
        EXPECT_EQ(data->GetData(&files, &medium), S_OK);
        paths = PathsOf(medium.hGlobal);
        ReleaseStgMedium(&medium);
        return S_OK;
    }

    std::vector<std::string> calls;
    std::vector<std::string> paths;
    POINT at{};
    bool refuses = false;
};

LRESULT KeepDrop(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message != WM_DROPFILES) return DefWindowProc(window, message, wParam, lParam);
    SetProp(window, "drop", reinterpret_cast<HANDLE>(wParam));
    return 0;
}

HWND MakeWindow(DWORD exStyle) {
    user::StartHeadless();
    const WNDCLASS description{.lpfnWndProc = KeepDrop, .lpszClassName = "DropTest"};
    RegisterClass(&description);
    const HWND window = CreateWindowEx(exStyle, "DropTest", "", WS_POPUP | WS_VISIBLE, 100, 50, 200, 100, nullptr,
                                       nullptr, nullptr, nullptr);
    user::ServeMessages();
    return window;
}

}  // namespace

TEST(Drop, AWindowThatAcceptsFilesGetsTheirNamesAndThePoint) {
    const HWND window = MakeWindow(WS_EX_ACCEPTFILES);
    user::DropFiles(window, 30, 20, {"/tmp/a b.wav", "/tmp/\xC3\xA4.mpg"});
    user::ServeMessages();
    const HDROP drop = GetProp(window, "drop");
    ASSERT_NE(drop, nullptr);
    POINT point{};
    EXPECT_TRUE(DragQueryPoint(drop, &point));
    EXPECT_EQ(point.x, 30);
    EXPECT_EQ(point.y, 20);
    EXPECT_THAT(PathsOf(drop), ElementsAre(testing::EndsWith("a b.wav"), testing::EndsWith("\xC3\xA4.mpg")));
    DragFinish(drop);
    DestroyWindow(window);
}

TEST(Drop, ARegisteredTargetHearsOfTheWholeDrag) {
    const HWND window = MakeWindow(WS_EX_ACCEPTFILES);
    const auto target = ComPtr<Target>::Adopt(new Target);
    ASSERT_EQ(RegisterDragDrop(window, target.Get()), S_OK);
    EXPECT_EQ(RegisterDragDrop(window, target.Get()), DRAGDROP_E_ALREADYREGISTERED);
    EnableWindow(window, FALSE);  // as a box does
    const HWND box =
        CreateWindowEx(0, "DropTest", "", WS_POPUP | WS_VISIBLE, 100, 50, 200, 100, window, nullptr, nullptr, nullptr);
    user::DropFiles(box, 30, 20, {"/tmp/a.wav"});
    user::ServeMessages();
    EXPECT_THAT(target->calls, ElementsAre("enter", "over", "drop"));
    DestroyWindow(box);
    EnableWindow(window, TRUE);
    EXPECT_THAT(target->paths, ElementsAre(testing::EndsWith("a.wav")));
    EXPECT_EQ(target->at.x, 130);

    target->refuses = true;
    target->calls.clear();
    user::DropFiles(window, 30, 20, {"/tmp/a.wav"});
    user::ServeMessages();
    EXPECT_THAT(target->calls, ElementsAre("enter", "over", "leave"));
    EXPECT_EQ(RevokeDragDrop(window), S_OK);
    EXPECT_EQ(RevokeDragDrop(window), DRAGDROP_E_NOTREGISTERED);
    DestroyWindow(window);
}
