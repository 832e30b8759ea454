#include "platform/base/resource.h"

#include <algorithm>
#include <cstring>

#include "platform/base/resource_container.h"
#include "platform/base/text.h"

namespace {

template <typename Condition>
HRSRC Find(HMODULE module, LPCSTR type, LPCSTR name, Condition condition) {
    for (ResourceHandle& entry : ModuleResources(module))
        if (entry.type.Is(type) && entry.name.Is(name) && condition(entry)) return &entry;
    SetLastError(ERROR_RESOURCE_NAME_NOT_FOUND);
    return nullptr;
}

constexpr UINT StringsInBlock = 16;

/// The text of a string, which is its length and then its units. Empty when the block ends too early.
std::u16string StringInBlock(const ResourceHandle& block, UINT index) {
    const DWORD units = block.size / sizeof(WCHAR);
    const auto unitAt = [&](DWORD position) {
        WCHAR unit;
        std::memcpy(&unit, block.data + position * sizeof(WCHAR), sizeof(WCHAR));
        return unit;
    };
    DWORD position = 0;
    while (position < units) {
        const DWORD length = unitAt(position++);
        if (length > units - position) break;
        if (index-- == 0) {
            std::u16string text(length, u'\0');
            std::memcpy(text.data(), block.data + position * sizeof(WCHAR), length * sizeof(WCHAR));
            return text;
        }
        position += length;
    }
    return {};
}

}  // namespace

HRSRC FindResource(HMODULE module, LPCSTR name, LPCSTR type) {
    return Find(module, type, name, [](const ResourceHandle&) { return true; });
}

HRSRC FindResourceEx(HMODULE module, LPCSTR type, LPCSTR name, LANGID language) {
    return Find(module, type, name, [&](const ResourceHandle& entry) { return entry.language == language; });
}

HGLOBAL LoadResource(HMODULE, HRSRC resource) {
    return resource && resource->size ? resource->data : nullptr;  // an empty one may lie behind the last byte
}

void* LockResource(HGLOBAL data) { return data; }

DWORD SizeofResource(HMODULE, HRSRC resource) { return resource ? resource->size : 0; }

std::size_t BytesOfResource(const void* data) {
    std::size_t size = 0;
    bool isKnown = false;
    for (const ResourceHandle& entry : ResourcesAround(data)) {
        if (entry.data != data) continue;
        size = std::max<std::size_t>(size, entry.size);  // an empty one lies where the next begins
        isKnown = true;
    }
    return isKnown ? size : SIZE_MAX;
}

HRSRC FindScaledBitmap(const void* bitmap, int scale) {
    char type[32];
    FormatBounded(type, sizeof(type), "BITMAP@%d", scale);
    const std::span<ResourceHandle> resources = ResourcesAround(bitmap);
    const auto own = std::ranges::find(resources, bitmap, &ResourceHandle::data);
    if (own == resources.end()) return nullptr;
    const auto twin = std::ranges::find_if(resources, [&](const ResourceHandle& entry) {
        return entry.type.Is(type) && entry.name == own->name && entry.language == own->language;
    });
    return twin == resources.end() ? nullptr : &*twin;
}

BOOL EnumResourceLanguages(HMODULE module, LPCSTR type, LPCSTR name, ENUMRESLANGPROC callback, LONG_PTR data) {
    bool found = false;
    for (const ResourceHandle& entry : ModuleResources(module)) {
        if (!entry.type.Is(type) || !entry.name.Is(name)) continue;
        found = true;
        if (!callback(module, type, name, entry.language, data)) break;
    }
    if (!found) SetLastError(ERROR_RESOURCE_NAME_NOT_FOUND);
    return found;
}

int LoadString(HINSTANCE module, UINT id, LPSTR out, int size) {
    if (!out || size <= 0) return 0;
    *out = '\0';
    const HRSRC block = FindResource(module, MAKEINTRESOURCE(id / StringsInBlock + 1), RT_STRING);
    if (!block) return 0;
    const std::string text = FromWide(StringInBlock(*block, id % StringsInBlock));
    const std::size_t length = CutAtCharacter(text, static_cast<std::size_t>(size) - 1);
    std::memcpy(out, text.data(), length);
    out[length] = '\0';
    return static_cast<int>(length);
}
