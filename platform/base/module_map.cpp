#include "platform/base/module_map.h"

#include <link.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>

namespace {

struct Listing {
    LoadedModule* modules;
    int room;
    int count;
};

std::size_t FolderLength(const char* path) {
    const char* slash = std::strrchr(path, '/');
    return slash ? static_cast<std::size_t>(slash - path) + 1 : 0;
}

int Add(dl_phdr_info* information, std::size_t, void* data) {
    auto& listing = *static_cast<Listing*>(data);
    if (listing.count == listing.room) return 1;
    std::uintptr_t begin = UINTPTR_MAX, end = 0;
    for (int i = 0; i < information->dlpi_phnum; ++i) {
        const auto& segment = information->dlpi_phdr[i];
        if (segment.p_type != PT_LOAD) continue;
        begin = std::min<std::uintptr_t>(begin, information->dlpi_addr + segment.p_vaddr);
        end = std::max<std::uintptr_t>(end, information->dlpi_addr + segment.p_vaddr + segment.p_memsz);
    }
    LoadedModule& module = listing.modules[listing.count++];
    module.begin = reinterpret_cast<const BYTE*>(begin);
    module.end = reinterpret_cast<const BYTE*>(end);
    std::memset(module.path, 0, sizeof module.path);
    if (information->dlpi_name && *information->dlpi_name)
        std::strncpy(module.path, information->dlpi_name, sizeof module.path - 1);
    else if (readlink("/proc/self/exe", module.path, sizeof module.path - 1) < 0)
        module.path[0] = 0;
    const LoadedModule& program = listing.modules[0];
    const std::size_t folder = FolderLength(program.path);
    module.isOurs = folder > 0 && std::strncmp(module.path, program.path, folder) == 0;
    return 0;
}

}  // namespace

int ListLoadedModules(LoadedModule* modules, int room) {
    Listing listing{modules, room, 0};
    dl_iterate_phdr(Add, &listing);
    return listing.count;
}
