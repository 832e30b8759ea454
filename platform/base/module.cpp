#include "platform/base/module.h"

#include <dlfcn.h>
#include <link.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "platform/base/fault.h"
#include "platform/base/file.h"
#include "platform/base/module_events.h"
#include "platform/base/native.h"
#include "platform/base/resource_container.h"
#include "platform/base/sync.h"
#include "platform/base/text.h"
#include "platform/base/thread_state.h"

namespace {

using ModuleEntry = BOOL (*)(HINSTANCE instance, DWORD reason, void* reserved);

/// A loaded file. Its handle is the address at which it lies.
struct Module {
    HMODULE handle = nullptr;
    std::string path;         ///< native
    void* library = nullptr;  ///< of the dynamic linker; NULL for a file of which only the resources are used
    ModuleEntry entry = nullptr;
    bool attached = false;
    bool permanent = false;  ///< the program and what it is linked against
    int uses = 1;
    UniqueFile file;  ///< kept open for reading, so that opening a module in use exclusively fails
    FileView view;
    std::optional<std::vector<ResourceHandle>> resources;  ///< once they have been asked for
};

/// A name that is known without a file, and its calls.
struct SystemModule {
    std::string name;
    std::map<std::string, FARPROC, std::less<>> calls;
};

HMODULE BaseOf(const void* address) {
    Dl_info info;
    return dladdr(address, &info) ? static_cast<HMODULE>(info.dli_fbase) : nullptr;
}

HMODULE LibraryBase(void* library) {
    link_map* map = nullptr;
    return dlinfo(library, RTLD_DI_LINKMAP, &map) == 0 ? BaseOf(map->l_ld) : nullptr;
}

/// What the library itself exports, not what it is linked against.
void* OwnSymbol(void* library, HMODULE base, const char* name) {
    void* address = dlsym(library, name);
    return address && BaseOf(address) == base ? address : nullptr;
}

void* ProgramLibrary() {
    static void* const library = dlopen(nullptr, RTLD_LAZY);
    return library;
}

class Loader {
public:
    Loader() { Register("KERNEL32", "GetDiskFreeSpaceExA", reinterpret_cast<FARPROC>(GetDiskFreeSpaceEx)); }

    HMODULE Load(LPCSTR path, DWORD flags);
    bool Free(HMODULE handle);
    FARPROC Call(HMODULE handle, LPCSTR name);
    std::string PathOf(HMODULE handle);
    std::span<ResourceHandle> ResourcesOf(HMODULE handle);
    std::span<ResourceHandle> ResourcesAround(const void* address);

    bool AttachLinkedModules();
    void DetachAll();
    void NotifyThread(DWORD reason);

    void Register(LPCSTR module, LPCSTR name, FARPROC call);
    HMODULE SystemHandle(std::string_view name);

private:
    enum class Answer { Accepted, Refused, Faulted };

    SystemModule* FindSystem(HMODULE handle);
    Module* Find(HMODULE handle);
    Module* FindLibrary(const void* library);
    Module* Known(HMODULE handle);
    Module& Add(std::unique_ptr<Module> module);
    void Remove(HMODULE handle);
    HMODULE LoadLibraryFile(std::unique_ptr<Module> module);
    HMODULE LoadResourceFile(std::unique_ptr<Module> module);
    bool Attach(Module& module);
    static Answer CallEntry(const Module& module, DWORD reason, void* reserved);

    Lock lock_;  ///< also makes the modules' entries run one at a time
    std::vector<std::unique_ptr<Module>> modules_;
    std::vector<std::unique_ptr<SystemModule>> systemModules_;
};

/// Never destroyed: threads may end after the static destructors have run.
Loader& TheLoader() {
    static Loader& loader = *new Loader;
    return loader;
}

std::string_view WithoutExtension(std::string_view name) {
    constexpr std::string_view Extension = ".dll";
    if (name.size() <= Extension.size()) return name;
    const std::size_t dot = name.size() - Extension.size();
    return EqualNoCase(name.substr(dot), Extension) ? name.substr(0, dot) : name;
}

UniqueFile OpenModuleFile(const std::string& path) {
    return UniqueFile(CreateFile(path.c_str(), GENERIC_READ, FILE_SHARE_READ, nullptr, OPEN_EXISTING, 0, nullptr));
}

/// Of any library that lies at this address, whoever has loaded it.
std::string LibraryPath(HMODULE handle) {
    Dl_info info;
    if (!dladdr(handle, &info) || info.dli_fbase != handle) return {};
    return std::filesystem::absolute(info.dli_fname).string();
}

/// A bare name is looked for beside the program first.
std::string FindModuleFile(LPCSTR path) {
    if (!std::strpbrk(path, "\\/:")) {
        const std::string beside = ToNativePath(PathBesideProgram(path));
        if (!beside.empty() && std::filesystem::exists(beside)) return beside;
    }
    const std::string native = ToNativePath(path);
    return native.empty() ? native : std::filesystem::absolute(native).string();
}

SystemModule* Loader::FindSystem(HMODULE handle) {
    for (const auto& module : systemModules_)
        if (reinterpret_cast<HMODULE>(module.get()) == handle) return module.get();
    return nullptr;
}

Module* Loader::Find(HMODULE handle) {
    for (const auto& module : modules_)
        if (module->handle == handle) return module.get();
    return nullptr;
}

Module* Loader::FindLibrary(const void* library) {
    for (const auto& module : modules_)
        if (module->library == library) return module.get();
    return nullptr;
}

/// Also the program and its libraries, which nobody has loaded through us. NULL names the program.
Module* Loader::Known(HMODULE handle) {
    if (!handle) handle = GetModuleHandle(nullptr);
    if (Module* module = Find(handle)) return module;
    auto module = std::make_unique<Module>();
    module->path = PathOf(handle);
    if (module->path.empty()) return nullptr;
    module->handle = handle;
    module->permanent = true;
    module->file = OpenModuleFile(module->path);
    return &Add(std::move(module));
}

Module& Loader::Add(std::unique_ptr<Module> module) { return *modules_.emplace_back(std::move(module)); }

void Loader::Remove(HMODULE handle) {
    std::erase_if(modules_, [&](const auto& module) { return module->handle == handle; });
}

HMODULE Loader::Load(LPCSTR path, DWORD flags) {
    const std::lock_guard guard(lock_);
    if (const HMODULE system = SystemHandle(path)) return system;

    auto module = std::make_unique<Module>();
    module->path = FindModuleFile(path);
    if (module->path.empty()) return nullptr;
    module->file = OpenModuleFile(module->path);
    if (!module->file) {
        if (GetLastError() == ERROR_FILE_NOT_FOUND) SetLastError(ERROR_MOD_NOT_FOUND);
        return nullptr;
    }
    module->view = FileView(module->file.get());
    const bool resourcesOnly = (flags & LOAD_LIBRARY_AS_DATAFILE) || IsBareContainer(module->view.Bytes());
    return resourcesOnly ? LoadResourceFile(std::move(module)) : LoadLibraryFile(std::move(module));
}

HMODULE Loader::LoadResourceFile(std::unique_ptr<Module> module) {
    for (const auto& other : modules_) {
        if (other->library || other->permanent || other->path != module->path) continue;
        ++other->uses;
        return other->handle;
    }
    module->handle = reinterpret_cast<HMODULE>(module->view.Bytes().data());
    if (!module->handle) return nullptr;
    return Add(std::move(module)).handle;
}

HMODULE Loader::LoadLibraryFile(std::unique_ptr<Module> module) {
    const char* const outer = std::exchange(threadState.loading, module->path.c_str());
    module->library = dlopen(module->path.c_str(), RTLD_NOW | RTLD_LOCAL);
    threadState.loading = outer;
    if (!module->library) {
        std::fprintf(stderr, "%s\n", dlerror());
        SetLastError(ERROR_MOD_NOT_FOUND);
        return nullptr;
    }
    if (Module* loaded = FindLibrary(module->library)) {
        dlclose(module->library);
        ++loaded->uses;
        return loaded->handle;
    }
    module->handle = LibraryBase(module->library);
    Module& added = Add(std::move(module));
    return Attach(added) ? added.handle : nullptr;
}

/// Removes the module when it doesn't want to be loaded.
bool Loader::Attach(Module& module) {
    module.entry = reinterpret_cast<ModuleEntry>(OwnSymbol(module.library, module.handle, "DllMain"));
    const HMODULE handle = module.handle;
    void* const library = module.library;
    const Answer answer = CallEntry(module, DLL_PROCESS_ATTACH, nullptr);
    if (answer == Answer::Accepted) {
        module.attached = true;
        return true;
    }
    // After a fault its threads and hooks may still need the code, so that stays where it is.
    if (answer == Answer::Refused) CallEntry(module, DLL_PROCESS_DETACH, nullptr);
    Remove(handle);
    if (answer == Answer::Refused) dlclose(library);
    SetLastError(ERROR_DLL_INIT_FAILED);
    return false;
}

Loader::Answer Loader::CallEntry(const Module& module, DWORD reason, void* reserved) {
    if (!module.entry) return Answer::Accepted;
    return guarded(
        "DllMain", [&] { return module.entry(module.handle, reason, reserved) ? Answer::Accepted : Answer::Refused; },
        Answer::Faulted);
}

bool Loader::Free(HMODULE handle) {
    const std::lock_guard guard(lock_);
    if (FindSystem(handle)) return true;
    Module* module = Find(handle);
    if (!module) return false;
    if (module->permanent || --module->uses > 0) return true;
    if (module->attached) {
        module->attached = false;
        CallEntry(*module, DLL_PROCESS_DETACH, nullptr);
    }
    void* const library = module->library;
    Remove(handle);
    if (library) dlclose(library);
    return true;
}

FARPROC Loader::Call(HMODULE handle, LPCSTR name) {
    const std::lock_guard guard(lock_);
    if (const SystemModule* system = FindSystem(handle)) {
        const auto found = system->calls.find(name);
        return found == system->calls.end() ? nullptr : found->second;
    }
    const HMODULE program = GetModuleHandle(nullptr);
    if (!handle || handle == program) return reinterpret_cast<FARPROC>(OwnSymbol(ProgramLibrary(), program, name));
    const Module* module = Find(handle);
    if (!module || !module->library) return nullptr;
    return reinterpret_cast<FARPROC>(OwnSymbol(module->library, handle, name));
}

std::string Loader::PathOf(HMODULE handle) {
    const std::lock_guard guard(lock_);
    if (!handle || handle == GetModuleHandle(nullptr)) return ProgramPath();
    if (const Module* module = Find(handle)) return module->path;
    return LibraryPath(handle);
}

std::span<ResourceHandle> Loader::ResourcesOf(HMODULE handle) {
    const std::lock_guard guard(lock_);
    Module* module = Known(handle);
    if (!module) return {};
    if (!module->resources) {
        if (module->view.Bytes().empty() && module->file) module->view = FileView(module->file.get());
        module->resources = ReadResources(module->view.Bytes());
    }
    return *module->resources;
}

std::span<ResourceHandle> Loader::ResourcesAround(const void* address) {
    const std::lock_guard guard(lock_);
    for (const auto& module : modules_) {
        const std::span<BYTE> bytes = module->view.Bytes();
        if (module->resources && address >= bytes.data() && address < bytes.data() + bytes.size())
            return *module->resources;
    }
    return {};
}

/// Libraries come before those that are linked against them, and the program comes last.
bool Loader::AttachLinkedModules() {
    const std::lock_guard guard(lock_);
    link_map* map = nullptr;
    if (dlinfo(ProgramLibrary(), RTLD_DI_LINKMAP, &map) != 0) return false;
    while (map->l_next) map = map->l_next;
    for (; map; map = map->l_prev) {
        const HMODULE handle = BaseOf(map->l_ld);
        void* const library = map->l_prev ? dlopen(map->l_name, RTLD_LAZY | RTLD_NOLOAD) : ProgramLibrary();
        if (!handle || !library || !OwnSymbol(library, handle, "DllMain")) continue;
        Module* module = Known(handle);
        module->library = library;
        if (!module->attached && !Attach(*module)) return false;
    }
    return true;
}

void Loader::DetachAll() {
    const std::lock_guard guard(lock_);
    int processEnds = 1;
    while (true) {
        const auto last = std::find_if(modules_.rbegin(), modules_.rend(), [](const auto& m) { return m->attached; });
        if (last == modules_.rend()) return;
        (*last)->attached = false;
        CallEntry(**last, DLL_PROCESS_DETACH, &processEnds);
    }
}

void Loader::NotifyThread(DWORD reason) {
    const std::lock_guard guard(lock_);
    std::vector<HMODULE> handles;
    for (const auto& module : modules_)
        if (module->attached) handles.push_back(module->handle);
    if (reason == DLL_THREAD_DETACH) std::reverse(handles.begin(), handles.end());
    for (const HMODULE handle : handles) {
        const Module* module = Find(handle);  // an entry before it may have unloaded it
        if (module && module->attached) CallEntry(*module, reason, nullptr);
    }
}

void Loader::Register(LPCSTR moduleName, LPCSTR name, FARPROC call) {
    const std::lock_guard guard(lock_);
    HMODULE handle = SystemHandle(moduleName);
    if (!handle) {
        auto& added = systemModules_.emplace_back(std::make_unique<SystemModule>());
        added->name = WithoutExtension(moduleName);
        handle = reinterpret_cast<HMODULE>(added.get());
    }
    reinterpret_cast<SystemModule*>(handle)->calls[name] = call;
}

HMODULE Loader::SystemHandle(std::string_view name) {
    const std::lock_guard guard(lock_);
    for (const auto& module : systemModules_)
        if (EqualNoCase(module->name, WithoutExtension(name))) return reinterpret_cast<HMODULE>(module.get());
    return nullptr;
}

}  // namespace

HMODULE LoadLibrary(LPCSTR path) { return LoadLibraryEx(path, nullptr, 0); }

HMODULE LoadLibraryEx(LPCSTR path, HANDLE, DWORD flags) {
    if (path && *path) return TheLoader().Load(path, flags);
    SetLastError(ERROR_INVALID_PARAMETER);
    return nullptr;
}

BOOL FreeLibrary(HMODULE module) { return TheLoader().Free(module) ? TRUE : Fail(ERROR_INVALID_HANDLE); }

FARPROC GetProcAddress(HMODULE module, LPCSTR name) {
    const FARPROC call = IS_INTRESOURCE(name) ? nullptr : TheLoader().Call(module, name);
    if (!call) SetLastError(ERROR_PROC_NOT_FOUND);
    return call;
}

HMODULE GetModuleHandle(LPCSTR name) {
    static const HMODULE program = LibraryBase(ProgramLibrary());
    if (!name) return program;
    const HMODULE system = TheLoader().SystemHandle(name);
    if (!system) SetLastError(ERROR_MOD_NOT_FOUND);
    return system;
}

std::string ModulePath(HMODULE module) {
    const std::string native = TheLoader().PathOf(module);
    if (native.empty()) SetLastError(ERROR_MOD_NOT_FOUND);
    return native.empty() ? native : FromNativePath(native);
}

DWORD GetModuleFileName(HMODULE module, LPSTR out, DWORD size) {
    const std::string path = ModulePath(module);
    if (size > 0) *out = '\0';
    if (path.empty()) return 0;
    if (path.size() >= size) {
        SetLastError(ERROR_INSUFFICIENT_BUFFER);
        return 0;
    }
    return HandOutText(path, out, size);
}

HMODULE ModuleFromAddress(const void* address) { return BaseOf(address); }

UINT SetErrorMode(UINT mode) {
    static std::atomic<UINT> current = 0;
    return current.exchange(mode);
}

void RegisterSystemCall(LPCSTR module, LPCSTR name, FARPROC call) { TheLoader().Register(module, name, call); }

std::span<ResourceHandle> ModuleResources(HMODULE module) { return TheLoader().ResourcesOf(module); }
std::span<ResourceHandle> ResourcesAround(const void* address) { return TheLoader().ResourcesAround(address); }

bool AttachLinkedModules() { return TheLoader().AttachLinkedModules(); }
void NotifyThreadAttach() { TheLoader().NotifyThread(DLL_THREAD_ATTACH); }
void NotifyThreadDetach() { TheLoader().NotifyThread(DLL_THREAD_DETACH); }
void NotifyProcessEnd() { TheLoader().DetachAll(); }
