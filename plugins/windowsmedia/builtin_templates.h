#pragma once

#include <vector>

#include "platform/base/types.h"

// The streaming templates that the store begins with, in the form in which templates travel.

constexpr std::size_t BuiltinTemplateCount = 22;
std::vector<BYTE> BuiltinTemplate(std::size_t number);

#pragma pack(push, 1)
/// Followed by its entries.
struct QVWMF_TEMPLATE_BLOCK {
    DWORD size;  ///< 36
    GUID id;
    DWORD isSystem;
    DWORD version;
    DWORD entries;
    DWORD entryBytes;
};
/// Followed by its data.
struct QVWMF_TEMPLATE_ENTRY {
    DWORD size;  ///< 76
    WCHAR name[32];
    DWORD type;
    DWORD dataBytes;
};
#pragma pack(pop)
static_assert(sizeof(QVWMF_TEMPLATE_BLOCK) == 36 && sizeof(QVWMF_TEMPLATE_ENTRY) == 76);

/// Puts a template together.
class TemplateBlockWriter {
public:
    TemplateBlockWriter(REFGUID id, bool isSystem, DWORD version);
    void Add(LPCSTR name, DWORD type, const void* data, std::size_t bytes);
    void Add(LPCSTR name, DWORD number);
    const std::vector<BYTE>& Block() const { return block_; }

private:
    std::vector<BYTE> block_;
};
