#include "app/shell/frame/drop_target.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "app/program_texts.h"
#include "kernel/ui/msgbox.h"
#include "platform/base/memory.h"
#include "platform/base/text.h"
#include "platform/shell/drop.h"
#include "platform/window/dialog.h"

namespace {

/// Media, scripts, folders and modules that can register themselves: bit kind - 1.
constexpr DWORD DroppableKinds = 0x407E;
constexpr int OutsideCursor = 15;

LRESULT Hand(Pane* pane, OpenList* files, POINT screen, int mode) {
    return pane && pane->descriptor.drop ? pane->descriptor.drop(*pane, files, screen, mode) : FALSE;
}

void HoverOver(FrameState* frame, Pane* pane, POINT screen) {
    if (Pane* const last = std::exchange(frame->hoverPane, pane); last != pane) Hand(last, nullptr, screen, DROP_LEAVE);
}

/// Both forms of the list end with an empty text, and with the block.
template <typename Character>
std::vector<std::string> ReadPaths(const BYTE* list, std::size_t bytes) {
    std::basic_string_view<Character> rest(reinterpret_cast<const Character*>(list), bytes / sizeof(Character));
    std::vector<std::string> paths;
    while (!rest.empty() && rest.front()) {
        const std::size_t length = std::min(rest.find(Character{0}), rest.size());
        if constexpr (sizeof(Character) == 1)
            paths.emplace_back(rest.substr(0, length));
        else
            paths.push_back(FromWide(rest.substr(0, length)));
        rest.remove_prefix(std::min(length + 1, rest.size()));
    }
    return paths;
}

/// What comes from outside: the paths are read once, when the drag enters.
class FrameDropTarget final : public ComObject<IDropTarget> {
public:
    explicit FrameDropTarget(FrameState* frame) : frame_(frame) {}

    HRESULT DragEnter(IDataObject* data, DWORD, POINT, DWORD* effect) override {
        if (!data) return E_INVALIDARG;
        *effect = DROPEFFECT_NONE;
        data_ = ComPtr(data);
        files_.clear();
        const FORMATETC format{CF_HDROP, nullptr, DVASPECT_CONTENT, -1, TYMED_HGLOBAL};
        STGMEDIUM medium;
        if (FAILED(data->GetData(&format, &medium))) return E_OUTOFMEMORY;
        const HRESULT hr = OpenList_AddDropFiles(files_, medium.hGlobal);
        ReleaseStgMedium(&medium);
        if (DragDrop_Begin(frame_, files_, DRAG_FROMOUTSIDE))
            *effect = DROPEFFECT_COPY;
        else
            files_.clear();
        return hr;
    }
    HRESULT DragOver(DWORD, POINT point, DWORD* effect) override {
        *effect = DROPEFFECT_NONE;
        if (!data_) return E_INVALIDARG;
        // The other program may still hold the pointer, which then counts as outside of all windows.
        const bool isSeen = WindowFromPoint(point) != nullptr;
        if (files_.empty() || (isSeen && DragDrop_Over(frame_, files_, point) == IDC_NO)) return S_FALSE;
        *effect = DROPEFFECT_COPY;
        return S_OK;
    }
    HRESULT DragLeave() override {
        if (!files_.empty()) DragDrop_Cancel(frame_);
        files_.clear();
        data_.Reset();
        return S_OK;
    }
    HRESULT Drop(IDataObject* data, DWORD keys, POINT point, DWORD* effect) override {
        if (data_ && data_.Get() != data) DragLeave();
        const HRESULT hr = data_ ? S_OK : DragEnter(data, keys, point, effect);
        if (data_ && !files_.empty()) DragDrop_Drop(frame_, files_, point, (keys & MK_RBUTTON) != 0);
        DragLeave();
        return hr;
    }

private:
    FrameState* const frame_;
    ComPtr<IDataObject> data_;
    OpenList files_;
};

}  // namespace

void Frame_RegisterDropTarget(FrameState* frame) {
    const auto target = ComPtr<IDropTarget>::Adopt(new FrameDropTarget(frame));
    RegisterDragDrop(frame->window, target.Get());
}

void Frame_RevokeDropTarget(FrameState* frame) { RevokeDragDrop(frame->window); }

bool DragDrop_Begin(FrameState* frame, OpenList& files, int source) {
    DWORD kinds = 0;
    OpenList_FilterByKind(files, true, &kinds, false);
    if (!(kinds & DroppableKinds)) return false;
    frame->dragSource = source;
    return true;
}

int DragDrop_Over(FrameState* frame, OpenList& files, POINT screen) {
    if (!WindowFromPoint(screen)) return IDC_NO;
    Pane* pane = Frame_PaneFromWindow(frame, WindowFromPoint(screen));
    if (pane && !IsWindowEnabled(pane->window)) pane = nullptr;  // it floats behind a box, and would refuse the files
    HoverOver(frame, pane, screen);
    return pane && pane->descriptor.drop ? static_cast<int>(Hand(pane, &files, screen, DROP_HOVER)) : OutsideCursor;
}

void DragDrop_Drop(FrameState* frame, OpenList& files, POINT screen, bool rightButton) {
    const int mode = rightButton ? DROP_RIGHTBUTTON : DROP_LEFTBUTTON;
    const int source = std::exchange(frame->dragSource, DRAG_FROMOUTSIDE);
    const HWND target = WindowFromPoint(screen);
    HoverOver(frame, nullptr, screen);
    if (Pane* const pane = Frame_PaneFromWindow(frame, target); pane && static_cast<int>(pane->id) == source) {
        Hand(pane, &files, screen, mode);
        return;
    }
    OpenList_RegisterPlugInDlls(files, frame->window);
    // The pane is looked up again: it may have closed under the question.
    if (files.empty() || Hand(Frame_PaneFromWindow(frame, target), &files, screen, mode)) return;
    // What no pane takes joins the list, wherever it was dropped.
    if (OpenList_HasMore(files)) Pane_ShowWhenHidden(Frame_FindPaneById(frame, PANE_FILES));
    OpenList_OpenAll(files);
}

void DragDrop_EndInternal(FrameState* frame, POINT screen) {
    Hand(Frame_PaneFromWindow(frame, WindowFromPoint(screen)), nullptr, screen, DROP_INTERNAL);
}

void DragDrop_Cancel(FrameState* frame) {
    HoverOver(frame, nullptr, {-1, -1});
    frame->dragSource = DRAG_FROMOUTSIDE;
}

HRESULT OpenList_AddDropFiles(OpenList& files, HANDLE drop) {
    const std::size_t size = GlobalSize(drop);
    const auto* const block = static_cast<const BYTE*>(GlobalLock(drop));
    if (!block) return E_UNEXPECTED;
    std::vector<std::string> paths;
    DROPFILES header;
    if (size >= sizeof header) {
        std::memcpy(&header, block, sizeof header);
        if (header.pFiles <= size)
            paths = header.fWide ? ReadPaths<WCHAR>(block + header.pFiles, size - header.pFiles)
                                 : ReadPaths<char>(block + header.pFiles, size - header.pFiles);
    }
    GlobalUnlock(drop);
    for (const std::string& path : paths) OpenList_AddPath(files, path);
    return paths.empty() ? S_FALSE : S_OK;
}

void Frame_OnDropFiles(FrameState* frame, HWND window, HANDLE drop) {
    OpenList files;
    OpenList_AddDropFiles(files, drop);
    POINT point{};
    DragQueryPoint(drop, &point);
    ClientToScreen(window, &point);
    DragFinish(drop);
    if (files.empty()) return;
    if (DragDrop_Begin(frame, files, DRAG_FROMOUTSIDE))
        DragDrop_Drop(frame, files, point, false);
    else
        QvMsgBox(frame->window, MB_ICONEXCLAMATION, ProgramText(TEXT_NOTHINGDROPPED));
}
