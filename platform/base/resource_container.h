#pragma once

#include <memory>
#include <span>
#include <string>
#include <vector>

#include "platform/base/file.h"

// Internal to the layer: the resources of one file.

/// A type or name: a number, or a text that is compared without case.
struct ResourceName {
    DWORD number = 0;
    std::string text;
    bool Is(LPCSTR name) const;
    bool operator==(const ResourceName&) const = default;
};

/// What an HRSRC points to.
struct ResourceHandle {
    ResourceName type;
    ResourceName name;
    LANGID language = 0;
    BYTE* data = nullptr;
    DWORD size = 0;
};

/// The entries of the container in a module or a bare container. Nothing when there is none, or when any part of it
/// is damaged.
std::vector<ResourceHandle> ReadResources(std::span<BYTE> file);
/// The file is nothing but a container.
bool IsBareContainer(std::span<const BYTE> file);

/// A private, writable mapping of a whole file. Only the pages that are touched take memory.
class FileView {
public:
    FileView() = default;
    explicit FileView(HANDLE file);
    std::span<BYTE> Bytes() const { return {static_cast<BYTE*>(address_.get()), size_}; }

private:
    struct Unmap {
        void operator()(void* address) const { UnmapViewOfFile(address); }
    };
    std::unique_ptr<void, Unmap> address_;
    std::size_t size_ = 0;
};

/// The resources of a loaded module; NULL names the program. They stay where they are while the module lives.
std::span<ResourceHandle> ModuleResources(HMODULE module);
/// Those of the module in whose resources the address lies.
std::span<ResourceHandle> ResourcesAround(const void* address);
/// The size of the resource that begins at an address. Other memory has no end that we know.
std::size_t BytesOfResource(const void* data);
