/*
 * Tests whether data in memory or a file on disk begins with the header object of Windows Media.
 * Both ways fill an AsfStart and pass it to the same check of id and size; they differ in the
 * largest size they accept.
 */
#include "plugins/framework/asf_header.h"

#include <cstring>

#include "kernel/runtime/results.h"
#include "platform/base/file.h"
#include "platform/base/text.h"

namespace {

constexpr GUID HeaderObject{0x75B22630, 0x668E, 0x11CF, {0xA6, 0xD9, 0x00, 0xAA, 0x00, 0x62, 0xCE, 0x6C}};
constexpr ULONGLONG LargestHeader = 0x400000;

#pragma pack(push, 4)
struct AsfStart {
    GUID object;
    ULONGLONG size;
    BYTE rest[8];
};
#pragma pack(pop)
static_assert(sizeof(AsfStart) == 32);

// The size is the one the header states for itself, not the number of bytes at hand.
HRESULT Check(const AsfStart& start, ULONGLONG largest) {
    return start.object == HeaderObject && start.size >= 1 && start.size <= largest ? S_OK : QV_E_FORMAT;
}

}  // namespace

HRESULT CheckAsfHeader(const void* header, DWORD size) {
    AsfStart start;
    if (size < sizeof start) return QV_E_FORMAT;
    // A copy works for a header at any alignment.
    std::memcpy(&start, header, sizeof start);
    return Check(start, LargestHeader - 1);
}

/// The header may be one byte larger here.
HRESULT CheckAsfFile(LPCWSTR path) {
    const UniqueFile file(
        CreateFile(FromWide(path).c_str(), GENERIC_READ, FILE_SHARE_READ, nullptr, OPEN_EXISTING, 0, nullptr));
    if (!file) return QV_E_OPEN;
    AsfStart start;
    DWORD read = 0;
    // A file shorter than 32 bytes reads successfully but not in full, hence the second test.
    const bool isRead = ReadFile(file.get(), &start, sizeof start, &read, nullptr) && read == sizeof start;
    return isRead ? Check(start, LargestHeader) : QV_E_FORMAT;
}
