#include <cstring>

#include "platform/base/file.h"
#include "platform/base/module.h"
#include "platform/base/resource.h"
#include "platform/base/resource_container.h"
#include "platform/base/resource_format.h"
#include "platform/base/text.h"

namespace {

constexpr std::size_t FixedPart = offsetof(VersionBlock, size);

/// The terminated text at the start of `rest`, which is then behind it. NULL when it has no end.
const char* TakeText(std::string_view* rest) {
    const std::size_t length = rest->find('\0');
    if (length == std::string_view::npos) return nullptr;
    const char* text = rest->data();
    rest->remove_prefix(length + 1);
    return text;
}

/// Calls `visit` with each name and value until it answers true. False when the texts are damaged.
template <typename Visitor>
bool VisitTexts(std::string_view texts, Visitor visit) {
    for (;;) {
        const char* name = TakeText(&texts);
        if (!name) return false;
        if (!*name) return true;
        const char* value = TakeText(&texts);
        if (!value) return false;
        if (visit(name, value)) return true;
    }
}

std::string_view TextsOf(const void* block, std::size_t size) {
    return {static_cast<const char*>(block) + sizeof(VersionBlock), size - sizeof(VersionBlock)};
}

bool IsSound(const ResourceHandle& resource) {
    const auto* block = reinterpret_cast<const VersionBlock*>(resource.data);
    if (resource.size < sizeof(VersionBlock) || block->size != resource.size) return false;
    return VisitTexts(TextsOf(block, resource.size), [](const char*, const char*) { return false; });
}

/// Hands the file's version block to `use`; its answer, or 0 when the file has none.
template <typename Use>
DWORD WithVersion(LPCSTR path, Use use) {
    const UniqueFile file(CreateFile(path, GENERIC_READ, FILE_SHARE_READ, nullptr, OPEN_EXISTING, 0, nullptr));
    if (!file) return 0;
    const FileView view(file.get());
    for (const ResourceHandle& entry : ReadResources(view.Bytes()))
        if (entry.type.Is(RT_VERSION) && IsSound(entry)) return use(entry);
    SetLastError(ERROR_RESOURCE_TYPE_NOT_FOUND);
    return 0;
}

bool SkipPrefix(std::string_view* text, std::string_view prefix) {
    if (text->size() < prefix.size() || !EqualNoCase(text->substr(0, prefix.size()), prefix)) return false;
    text->remove_prefix(prefix.size());
    return true;
}

}  // namespace

DWORD GetFileVersionInfoSize(LPCSTR path, DWORD* reserved) {
    if (reserved) *reserved = 0;
    return WithVersion(path, [](const ResourceHandle& version) { return version.size; });
}

BOOL GetFileVersionInfo(LPCSTR path, DWORD, DWORD size, void* block) {
    return WithVersion(path, [&](const ResourceHandle& version) -> DWORD {
        if (size < version.size) {
            SetLastError(ERROR_INSUFFICIENT_BUFFER);
            return FALSE;
        }
        std::memcpy(block, version.data, version.size);
        return TRUE;
    });
}

BOOL VerQueryValue(const void* block, LPCSTR subBlock, void** value, UINT* length) {
    const auto answer = [&](const void* data, std::size_t bytes) {
        *value = const_cast<void*>(data);
        *length = static_cast<UINT>(bytes);
        return TRUE;
    };
    answer(nullptr, 0);
    VersionBlock header;
    std::memcpy(&header, block, sizeof(header));
    const char* bytes = static_cast<const char*>(block);

    std::string_view path = subBlock;
    if (path == "\\") return answer(block, FixedPart);
    if (EqualNoCase(path, "\\VarFileInfo\\Translation"))
        return answer(bytes + offsetof(VersionBlock, language), sizeof(header.language) + sizeof(header.codePage));

    char translation[16];
    FormatBounded(translation, sizeof(translation), "%04X%04X\\", header.language, header.codePage);
    if (!SkipPrefix(&path, "\\StringFileInfo\\") || !SkipPrefix(&path, translation)) return FALSE;
    VisitTexts(TextsOf(block, header.size), [&](const char* name, const char* text) {
        return EqualNoCase(name, path) && answer(text, std::strlen(text) + 1);
    });
    return *value != nullptr;
}
