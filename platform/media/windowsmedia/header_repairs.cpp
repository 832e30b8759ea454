#include "platform/media/windowsmedia/header_repairs.h"

#include <algorithm>
#include <functional>
#include <numeric>
#include <optional>

#include "platform/base/file.h"
#include "platform/media/windowsmedia/asf_objects.h"
#include "platform/screen/dib.h"

namespace {

constexpr LONGLONG LargestHeader = 0x400000;

/// What stands in a header, and the data behind it. Some differ in their first byte alone.
constexpr GUID Objects[] = {AsfId::Data,       AsfId::Correction, AsfId::Properties, AsfId::Stream,
                            AsfId::Extension,  AsfId::Codecs,     AsfId::Scripts,    AsfId::Markers,
                            AsfId::Exclusion,  AsfId::Attributes, AsfId::Branding,   AsfId::Bitrates,
                            AsfId::Encryption, AsfId::Signature,  AsfId::Padding,    AsfId::ExtendedEncryption,
                            AsfId::Description};
constexpr GUID StreamKinds[] = {AsfId::Sound, AsfId::Video};

// Places in objects, from their beginning.
constexpr std::size_t SizeAt = 16;
constexpr std::size_t InnerSizeAt = 42, InnerObjectsAt = 46;                                 // of the extension
constexpr std::size_t KindAt = 24, FormatSizeAt = 64, CorrectionSizeAt = 68, FormatAt = 78;  // of streams
constexpr std::size_t PacketsAt = 56, SmallestPacketAt = 92, LargestPacketAt = 96;           // of the properties
constexpr std::size_t DataPacketsAt = 40;

int CountDifferent(const BYTE* found, const GUID& id) {
    const auto* const wanted = reinterpret_cast<const BYTE*>(&id);
    constexpr int half = sizeof id / 2;
    // Nearly everything that isn't this id has nothing of it.
    if (std::memcmp(found, wanted, half) != 0 && std::memcmp(found + half, wanted + half, half) != 0) return sizeof id;
    return static_cast<int>(sizeof id) -
           std::inner_product(found, found + sizeof id, wanted, 0, std::plus(), std::equal_to());
}

class HeaderRepairs {
public:
    HeaderRepairs(std::vector<BYTE>& bytes, LONGLONG fileSize) : bytes_(bytes), fileSize_(fileSize) {}

    /// Where the data begin; 0 if there are none.
    std::size_t Mend() {
        if (!FindData()) MendSizes();
        const std::size_t data = FindData();
        if (!data) return 0;
        Put<ULONGLONG>(SizeAt, data);
        Put(data, AsfId::Data);
        // What is written into one that is too short can change the next one's size.
        std::vector<std::size_t> places;
        for (std::size_t place = AsfFirstObject; place < data; place += Take<ULONGLONG>(place + SizeAt))
            places.push_back(place);
        for (const std::size_t place : places) {
            const auto id = IdAt(place, Objects);
            if (!id) continue;
            Put(place, *id);
            if (*id == AsfId::Extension) MendExtension(place);
            if (*id == AsfId::Stream) MendStream(place);
            if (*id == AsfId::Properties) MendPacketSize(place, data);
        }
        bytes_.resize(std::min(bytes_.size(), data + AsfDataObjectBytes));
        return data;
    }

private:
    template <typename T>
    T Take(std::size_t place) const {
        T value{};
        if (place < bytes_.size() && bytes_.size() - place >= sizeof value)
            std::memcpy(&value, bytes_.data() + place, sizeof value);
        return value;
    }
    template <typename T>
    void Put(std::size_t place, const T& value) {
        if (place < bytes_.size() && bytes_.size() - place >= sizeof value)
            std::memcpy(bytes_.data() + place, &value, sizeof value);
    }

    /// Which of them stands there, or did before one of its bytes was damaged.
    std::optional<GUID> IdAt(std::size_t place, std::span<const GUID> ids) const {
        std::optional<GUID> nearest;
        if (place >= bytes_.size() || bytes_.size() - place < sizeof(GUID)) return {};
        for (const GUID& id : ids) {
            const int different = CountDifferent(bytes_.data() + place, id);
            if (different == 0) return id;
            if (different == 1) nearest = id;
        }
        return nearest;
    }

    bool IsData(std::size_t place) const {
        const bool isThere = Take<GUID>(place) == AsfId::Data;
        return isThere || (place == Take<ULONGLONG>(SizeAt) && IdAt(place, {&AsfId::Data, 1}));
    }

    /// 0 where the sizes of the objects don't lead there.
    std::size_t FindData() const {
        for (std::size_t place = AsfFirstObject; place < bytes_.size();) {
            if (IsData(place)) return place;
            const auto size = Take<ULONGLONG>(place + SizeAt);
            if (size < AsfObjectStart || size > bytes_.size() - place) return 0;
            place += static_cast<std::size_t>(size);
        }
        return 0;
    }

    /// Behind a header that was written anew, and shorter, lies what is left of the old one.
    void MendSizes() {
        const auto end = Take<ULONGLONG>(SizeAt);
        for (std::size_t place = AsfFirstObject, next; place < bytes_.size() && !IsData(place); place = next) {
            if (place == end) Put(place, AsfId::Padding);
            next = place == end ? DataBehind(place) : NextObject(place, end);
            Put<ULONGLONG>(place + SizeAt, next - place);
        }
    }

    std::size_t DataBehind(std::size_t place) const {
        for (place += AsfObjectStart; place < bytes_.size() && !IsData(place);) ++place;
        return place;
    }

    /// An object whose size leads nowhere goes as far as the next one.
    std::size_t NextObject(std::size_t place, std::size_t end) const {
        const auto isNext = [&](std::size_t next) { return next == end || IdAt(next, Objects); };
        const auto size = Take<ULONGLONG>(place + SizeAt);
        if (size >= AsfObjectStart && size < bytes_.size() - place && isNext(place + size)) return place + size;
        const bool isExtension = IdAt(place, {&AsfId::Extension, 1}).has_value();
        std::size_t next = place + (isExtension ? InnerObjectsAt + Take<DWORD>(place + InnerSizeAt) : AsfObjectStart);
        while (next < bytes_.size() && !isNext(next)) ++next;
        return next;
    }

    /// Readers lose their way where an object leads out of it.
    void MendExtension(std::size_t place) {
        const std::size_t end = place + Take<ULONGLONG>(place + SizeAt);
        for (std::size_t inner = place + InnerObjectsAt; inner + AsfObjectStart <= end;) {
            const auto size = Take<ULONGLONG>(inner + SizeAt);
            const bool isRight = size >= AsfObjectStart && size <= end - inner;
            if (!isRight) Put<ULONGLONG>(inner + SizeAt, end - inner);
            inner = isRight ? inner + static_cast<std::size_t>(size) : end;
        }
    }

    void MendStream(std::size_t place) {
        const auto kind = IdAt(place + KindAt, StreamKinds);
        if (!kind) return;
        Put(place + KindAt, *kind);
        const std::size_t format = place + FormatAt;
        // Formats tell their own size.
        const DWORD size = *kind == AsfId::Sound ? 18 + Take<WORD>(format + 16) : 11 + Take<WORD>(format + 9);
        const bool isWhole = FormatAt + size + Take<DWORD>(place + CorrectionSizeAt) == Take<ULONGLONG>(place + SizeAt);
        if (isWhole) Put(place + FormatSizeAt, size);
        if (isWhole && *kind == AsfId::Video) MendPicture(format);
    }

    /// The size of its description, width and height stand there twice, and what these come to.
    void MendPicture(std::size_t format) {
        const DWORD size = Take<WORD>(format + 9), copy = Take<DWORD>(format + 11);
        if (copy < sizeof(BITMAPINFOHEADER) || copy > size) Put(format + 11, size);
        const auto width = Take<DWORD>(format), height = Take<DWORD>(format + 4);
        if (ULONGLONG{width} * height * Take<WORD>(format + 25) / 8 != Take<DWORD>(format + 31)) return;
        Put(format + 15, width);
        Put(format + 19, height);
    }

    /// All packets are of one size, which stands there twice, and so does their number.
    void MendPacketSize(std::size_t place, std::size_t data) {
        const auto count = Take<ULONGLONG>(data + DataPacketsAt), size = Take<ULONGLONG>(data + SizeAt);
        const auto smallest = Take<DWORD>(place + SmallestPacketAt), largest = Take<DWORD>(place + LargestPacketAt);
        for (const ULONGLONG packet : {smallest, largest}) {
            if (packet == 0 || count > static_cast<ULONGLONG>(fileSize_) / packet) continue;
            const ULONGLONG whole = count * packet + AsfDataObjectBytes;
            if (whole == size) {
                Put(place + SmallestPacketAt, static_cast<DWORD>(packet));
                Put(place + LargestPacketAt, static_cast<DWORD>(packet));
            } else if (smallest == largest && whole > size && count == Take<ULONGLONG>(place + PacketsAt)) {
                Put(data + SizeAt, whole);
            }
        }
    }

    std::vector<BYTE>& bytes_;
    const LONGLONG fileSize_;
};

std::vector<BYTE> FirstBytes(HANDLE file, LONGLONG count) {
    std::vector<BYTE> bytes(static_cast<std::size_t>(count));
    DWORD read = 0;
    const bool isRead = SeekFile(file, 0, FILE_BEGIN) == 0 &&
                        ReadFile(file, bytes.data(), static_cast<DWORD>(bytes.size()), &read, nullptr);
    bytes.resize(isRead ? read : 0);
    return bytes;
}

}  // namespace

AsfHeaderBytes ReadAsfHeader(HANDLE file) {
    const LONGLONG fileSize = std::max<LONGLONG>(GetFileSize64(file), 0), most = std::min(fileSize, LargestHeader);
    const std::vector<BYTE> first = FirstBytes(file, std::min<LONGLONG>(AsfFirstObject, fileSize));
    AsfReader reader(first);
    if (reader.Take<GUID>() != AsfId::Header) return {};
    const auto stated = reader.Take<ULONGLONG>();
    const LONGLONG usual = std::min(most, static_cast<LONGLONG>(std::min<ULONGLONG>(stated, LargestHeader)) +
                                              static_cast<LONGLONG>(AsfDataObjectBytes));
    for (const LONGLONG count : {usual, most}) {
        AsfHeaderBytes start{FirstBytes(file, count)};
        const std::vector<BYTE> before = start.bytes;
        start.headerSize = HeaderRepairs(start.bytes, fileSize).Mend();
        if (!start.headerSize) continue;
        start.isRepaired = !std::equal(start.bytes.begin(), start.bytes.end(), before.begin());
        return start;
    }
    return {};
}
