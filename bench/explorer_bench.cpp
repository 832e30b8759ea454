// The explorer window beside what does the same work without one, in the same run.

#include <benchmark/benchmark.h>
#include <dirent.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "bench/temporary_home.h"
#include "kernel/kernel.h"
#include "kernel/ui/explorer/fs_storage.h"
#include "kernel/ui/explorer/window.h"
#include "platform/base/file.h"
#include "platform/base/module.h"
#include "platform/base/text.h"
#include "platform/controls/list_view.h"
#include "platform/window/dialog.h"
#include "platform/window/headless.h"

namespace {

constexpr int Files = 10'000, Folders = 200, FilesInEach = 1000, ListPane = 4;

std::string MakeFiles(const std::string& name, int count) {
    const std::string folder = std::string(getenv("TARVEX_HOME")) + '/' + name;
    if (!std::filesystem::create_directories(folder)) return folder;
    for (int i = 0; i < count; ++i) std::ofstream(folder + "/song " + std::to_string(i * 7919 % count) + ".wav") << i;
    return folder;
}

std::string MakeFolders() {
    for (int i = 0; i < Folders; ++i) MakeFiles("many/" + std::to_string(i), FilesInEach);
    return std::string(getenv("TARVEX_HOME")) + "/many";
}

HWND Host() {
    static const HWND host =
        CreateWindow("Static", "", WS_POPUP | WS_VISIBLE, 0, 0, 800, 600, nullptr, nullptr, nullptr, nullptr);
    return host;
}

HWND Open(const std::string& folder) {
    const ComPtr<IExpStorage> storage(GetCExpStorageFS(nullptr, 0, nullptr));
    _initexpwindow state{.flags = EXPSTATE_TREE | EXPSTATE_DETAILS, .storage = storage.Get(), .treeWidth = 200};
    lstrcpyn(state.path, ("Desktop\\My Computer\\" + FromNativePath(folder)).c_str(), sizeof state.path);
    const HWND window = CreateWindow(QVEXPLORER_CLASS, "", WS_CHILD | WS_VISIBLE | QVEXPS_BROWSEATONCE, 0, 0, 800, 600,
                                     Host(), ChildId(1), nullptr, &state);
    user::ServeMessages();
    return window;
}

void OpenFolder(benchmark::State& state, const std::string& folder, int rows) {
    for (auto _ : state) {
        const HWND window = Open(folder);
        if (ListView_GetItemCount(GetDlgItem(window, ListPane)) != rows) state.SkipWithError("not the whole folder");
        DestroyWindow(window);
    }
}

void OpenFiles(benchmark::State& state) { OpenFolder(state, MakeFiles("files", Files), Files); }
void OpenFullFolders(benchmark::State& state) { OpenFolder(state, MakeFolders(), Folders); }

void ListFiles(benchmark::State& state) {
    const std::string command = "ls -l '" + MakeFiles("files", Files) + "' > /dev/null";
    for (auto _ : state)
        if (std::system(command.c_str()) != 0) state.SkipWithError("no ls");
}

void WalkFolders(benchmark::State& state) {
    const std::string folder = MakeFolders();
    for (auto _ : state) {
        int count = 0;
        for (int i = 0; i < Folders; ++i) {
            DIR* const entries = opendir((folder + '/' + std::to_string(i)).c_str());
            while (readdir(entries)) ++count;
            closedir(entries);
        }
        benchmark::DoNotOptimize(count);
    }
}

void SelectAll(benchmark::State& state, HWND list) {
    for (auto _ : state) {
        ListView_SetItemState(list, -1, LVIS_SELECTED, LVIS_SELECTED);
        state.PauseTiming();
        ListView_SetItemState(list, -1, 0, LVIS_SELECTED);
        state.ResumeTiming();
    }
}

void SelectInExplorer(benchmark::State& state) {
    const HWND window = Open(MakeFiles("files", Files));
    SelectAll(state, GetDlgItem(window, ListPane));
    DestroyWindow(window);
}

void SelectInBareList(benchmark::State& state) {
    const HWND list = CreateWindow(WC_LISTVIEW, "", WS_CHILD | WS_VISIBLE | LVS_REPORT, 0, 0, 800, 600, Host(), nullptr,
                                   nullptr, nullptr);
    const LVITEM item{.mask = LVIF_TEXT, .pszText = const_cast<LPSTR>("song.wav")};
    for (int i = 0; i < Files; ++i) ListView_InsertItem(list, &item);
    SelectAll(state, list);
    DestroyWindow(list);
}

BENCHMARK(OpenFiles)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(ListFiles)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(OpenFullFolders)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(WalkFolders)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(SelectInExplorer)->Unit(benchmark::kMillisecond);
BENCHMARK(SelectInBareList)->Unit(benchmark::kMillisecond);

}  // namespace

int main(int argc, char** argv) {
    const TemporaryHome home;
    user::StartHeadless();
    KernelMain(GetModuleHandle(nullptr), DLL_PROCESS_ATTACH, nullptr);
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
