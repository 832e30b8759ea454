#include "platform/base/resource_container.h"

#include <elf.h>

#include <cstring>

#include "platform/base/resource_format.h"
#include "platform/base/sync.h"
#include "platform/base/text.h"

namespace {

bool Holds(std::span<const BYTE> bytes, std::uint64_t offset, std::uint64_t size) {
    return offset <= bytes.size() && size <= bytes.size() - offset;
}

template <typename Record>
bool Read(std::span<const BYTE> bytes, std::uint64_t offset, Record* record) {
    if (!Holds(bytes, offset, sizeof(Record))) return false;
    std::memcpy(record, bytes.data() + offset, sizeof(Record));
    return true;
}

/// The terminated text at an offset, NULL when it has no end.
const char* TextAt(std::span<const BYTE> bytes, std::uint64_t offset) {
    if (offset >= bytes.size() || !std::memchr(bytes.data() + offset, 0, bytes.size() - offset)) return nullptr;
    return reinterpret_cast<const char*>(bytes.data() + offset);
}

std::span<BYTE> ResourceSection(std::span<BYTE> file) {
    Elf64_Ehdr header;
    if (!Read(file, 0, &header) || std::memcmp(header.e_ident, ELFMAG, SELFMAG) != 0) return {};
    if (header.e_ident[EI_CLASS] != ELFCLASS64 || header.e_shentsize != sizeof(Elf64_Shdr)) return {};
    if (header.e_shoff >= file.size()) return {};

    const auto sectionAt = [&](std::uint64_t index, Elf64_Shdr* section) {
        return Read(file, header.e_shoff + index * sizeof(Elf64_Shdr), section);
    };
    Elf64_Shdr names;
    if (!sectionAt(header.e_shstrndx, &names) || !Holds(file, names.sh_offset, names.sh_size)) return {};
    const std::span<BYTE> texts = file.subspan(names.sh_offset, names.sh_size);
    for (unsigned i = 0; i < header.e_shnum; ++i) {
        Elf64_Shdr section;
        if (!sectionAt(i, &section)) return {};
        const char* name = TextAt(texts, section.sh_name);
        if (!name || std::strcmp(name, ResourceSectionName) != 0) continue;
        if (!Holds(file, section.sh_offset, section.sh_size)) return {};
        return file.subspan(section.sh_offset, section.sh_size);
    }
    return {};
}

bool ReadName(std::span<const BYTE> container, DWORD stored, ResourceName* name) {
    if (!(stored & ResourceNameBit)) {
        name->number = stored;
        return stored < 0x10000;
    }
    const char* text = TextAt(container, stored & ~ResourceNameBit);
    if (text) name->text = text;
    return text && *text;
}

bool ReadEntry(std::span<BYTE> container, const ResourceFileEntry& stored, ResourceHandle* entry) {
    if (!ReadName(container, stored.type, &entry->type) || !ReadName(container, stored.name, &entry->name))
        return false;
    if (stored.language > 0xFFFF || stored.offset % 4 != 0 || !Holds(container, stored.offset, stored.size))
        return false;
    entry->language = static_cast<LANGID>(stored.language);
    entry->data = container.data() + stored.offset;
    entry->size = stored.size;
    return true;
}

}  // namespace

bool ResourceName::Is(LPCSTR name) const {
    if (IS_INTRESOURCE(name)) return text.empty() && number == reinterpret_cast<UINT_PTR>(name);
    return !text.empty() && EqualNoCase(text, name);
}

bool IsBareContainer(std::span<const BYTE> file) {
    ResourceFileHeader header;
    return Read(file, 0, &header) && header.magic == ResourceMagic;
}

std::vector<ResourceHandle> ReadResources(std::span<BYTE> file) {
    std::span<BYTE> container = IsBareContainer(file) ? file : ResourceSection(file);
    ResourceFileHeader header;
    if (!Read(container, 0, &header) || header.magic != ResourceMagic || header.size > container.size()) return {};
    if (reinterpret_cast<UINT_PTR>(container.data()) % 4 != 0) return {};
    container = container.first(header.size);
    if (header.count > container.size() / sizeof(ResourceFileEntry)) return {};

    std::vector<ResourceHandle> entries(header.count);
    std::uint64_t offset = sizeof(header);
    for (ResourceHandle& entry : entries) {
        ResourceFileEntry stored;
        if (!Read(container, offset, &stored) || !ReadEntry(container, stored, &entry)) return {};
        offset += sizeof(stored);
    }
    return entries;
}

FileView::FileView(HANDLE file) {
    const LONGLONG size = GetFileSize64(file);
    const UniqueHandle mapping(size > 0 ? CreateFileMapping(file, nullptr, PAGE_WRITECOPY, 0, 0, nullptr) : nullptr);
    if (!mapping) return;
    address_.reset(MapViewOfFile(mapping.get(), FILE_MAP_COPY, 0, 0, 0));
    if (address_) size_ = static_cast<std::size_t>(size);
}
