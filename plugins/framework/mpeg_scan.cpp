#include "plugins/framework/mpeg_scan.h"

#include <algorithm>
#include <vector>

#include "kernel/runtime/results.h"
#include "platform/base/file.h"

namespace {

constexpr DWORD StartCodePrefix = 1;
constexpr int StartCodeSearch = 100;  ///< bits
constexpr LONGLONG LongestSearch = 1 << 23;
constexpr DWORD SearchStep = 1 << 16;

constexpr DWORD PictureCode = 0x00;
constexpr DWORD UserDataCode = 0xB2;
constexpr DWORD SequenceCode = 0xB3;
constexpr DWORD ExtensionCode = 0xB5;
constexpr DWORD GroupCode = 0xB8;
constexpr DWORD PackCode = 0xBA;
constexpr DWORD SystemHeaderCode = 0xBB;
constexpr DWORD FirstVideoStreamCode = 0xE0;

// What a picture is of its frame.
constexpr DWORD TopField = 1;
constexpr DWORD WholeFrame = 3;

/// Reads past the limit or the file's end give 0 and mark the reader as failed.
class CMpegBitReader {
public:
    explicit CMpegBitReader(HANDLE file, LONGLONG position = 0, LONGLONG limit = INT64_MAX)
        : file_(file), position_(position), limit_(limit) {}

    /// Up to 25 bits, the highest first.
    DWORD ReadBits(int count) {
        if (hasFailed_ || position_ >= limit_) return Fail();
        DWORD word = 0;
        for (int i = 0; i < 4; ++i) word = word << 8 | ByteAt(position_ / 8 + i, i * 8 < position_ % 8 + count);
        if (hasFailed_) return 0;
        const DWORD value = word << position_ % 8 >> (32 - count);
        position_ += count;
        return value;
    }
    void Skip(LONGLONG bits) { position_ += bits; }
    LONGLONG Position() const { return position_; }
    bool HasFailed() const { return hasFailed_; }

private:
    DWORD Fail() {
        hasFailed_ = true;
        return 0;
    }

    DWORD ByteAt(LONGLONG offset, bool isNeeded) {
        if (offset < start_ || offset >= start_ + static_cast<LONGLONG>(bytes_)) {
            start_ = offset;
            bytes_ = 0;
            if (SeekFile(file_, offset, FILE_BEGIN) != offset ||
                !ReadFile(file_, buffer_, sizeof buffer_, &bytes_, nullptr))
                return Fail();
        }
        if (bytes_ == 0) return isNeeded ? Fail() : 0;
        return buffer_[offset - start_];
    }

    HANDLE file_;
    LONGLONG position_;  ///< in bits, like the limit
    LONGLONG limit_;
    LONGLONG start_ = -1;
    DWORD bytes_ = 0;
    bool hasFailed_ = false;
    BYTE buffer_[1024];
};

void ReadSequenceHeader(CMpegBitReader& reader, MpegScan& scan) {
    scan.width = reader.ReadBits(12);
    scan.height = reader.ReadBits(12);
    scan.aspectCode = reader.ReadBits(4);
    reader.Skip(34);
    for (int matrix = 0; matrix < 2; ++matrix)
        if (reader.ReadBits(1)) reader.Skip(512);
}

enum class Step { GoOn, Done, Failed };

Step ReadExtension(CMpegBitReader& reader, MpegScan& scan) {
    switch (reader.ReadBits(4)) {
        case 1:  // sequence
            reader.Skip(44);
            scan.isMpeg2 = true;
            return Step::GoOn;
        case 2:  // sequence display
            reader.Skip(3);
            if (reader.ReadBits(1)) reader.Skip(24);
            reader.Skip(29);
            return Step::GoOn;
        case 5: {  // sequence scalable
            const DWORD mode = reader.ReadBits(2);
            reader.Skip(4);
            if (mode == 1) reader.Skip(49);
            if (mode == 3) reader.Skip(reader.ReadBits(1) ? 7 : 6);
            return Step::GoOn;
        }
        case 8: {  // picture coding
            reader.Skip(18);
            const DWORD structure = reader.ReadBits(2);
            const bool saysTopFirst = reader.ReadBits(1) != 0;
            // A field that is coded by itself is the first one, and never says so.
            const bool isTopFirst = structure == WholeFrame ? saysTopFirst : structure == TopField;
            reader.Skip(7);
            scan.fieldOrder = reader.ReadBits(1) ? 0 : isTopFirst ? 1 : 2;
            return Step::Done;
        }
        default:
            return Step::Failed;
    }
}

void SkipPictureHeader(CMpegBitReader& reader) {
    reader.Skip(10);
    const DWORD type = reader.ReadBits(3);
    if (type == 2 || type == 3) reader.Skip(4);
    if (type == 3) reader.Skip(4);
    while (reader.ReadBits(1)) reader.Skip(8);
}

/// Leaves the reader behind the code.
bool FindStartCode(CMpegBitReader& reader, DWORD* code) {
    for (int i = 0; i <= StartCodeSearch && !reader.HasFailed(); ++i) {
        if (reader.ReadBits(24) == StartCodePrefix) {
            *code = reader.ReadBits(8);
            return !reader.HasFailed();
        }
        reader.Skip(-23);
    }
    return false;
}

void SkipUserData(CMpegBitReader& reader) {
    while (!reader.HasFailed() && reader.ReadBits(24) != StartCodePrefix) reader.Skip(-16);
    reader.Skip(-24);
}

/// From a sequence header to the first picture's coding extension, or to the end of the header for MPEG-1.
bool ReadSequence(HANDLE file, LONGLONG start, LONGLONG limit, MpegScan& scan) {
    CMpegBitReader reader(file, start, limit);
    DWORD code = 0;
    while (FindStartCode(reader, &code)) {
        Step step = Step::GoOn;
        if (code == SequenceCode) {
            ReadSequenceHeader(reader, scan);
            if (reader.ReadBits(24) != StartCodePrefix) return false;
            scan.isMpeg2 = reader.ReadBits(8) == ExtensionCode;
            reader.Skip(-32);
            if (!scan.isMpeg2) {
                scan.fieldOrder = 0;
                step = Step::Done;
            }
        } else if (code == ExtensionCode) {
            step = ReadExtension(reader, scan);
        } else if (code == PictureCode) {
            SkipPictureHeader(reader);
        } else if (code == UserDataCode) {
            SkipUserData(reader);
        } else if (code == GroupCode) {
            reader.Skip(27);
        } else {
            step = Step::Failed;
        }
        if (reader.HasFailed() || step == Step::Failed) return false;
        if (step == Step::Done) return true;
    }
    return false;
}

/// Leaves the reader at the packet's data.
bool SkipPacketHeader(CMpegBitReader& reader) {
    while (reader.ReadBits(8) == 0xFF) {
    }
    reader.Skip(-8);
    DWORD bits = reader.ReadBits(2);
    if (bits == 2) {  // MPEG-2
        reader.Skip(14);
        reader.Skip(LONGLONG{8} * reader.ReadBits(8));
        return !reader.HasFailed();
    }
    reader.Skip(bits == 1 ? 14 : -2);
    switch (reader.ReadBits(4)) {
        case 2:
            reader.Skip(36);
            break;
        case 3:
            reader.Skip(76);
            break;
        case 0:
            reader.Skip(4);
            break;
        default:
            return false;
    }
    return !reader.HasFailed();
}

}  // namespace

HRESULT ScanHeader(HANDLE file, MpegScan* scan) {
    *scan = {};
    CMpegBitReader reader(file);
    for (;;) {
        if (reader.ReadBits(24) != StartCodePrefix) return E_FAIL;
        const DWORD code = reader.ReadBits(8);
        if (reader.HasFailed()) return E_FAIL;
        if (code == SequenceCode) return ReadSequence(file, reader.Position() - 32, INT64_MAX, *scan) ? S_OK : E_FAIL;
        if (code == PackCode) {
            if (reader.ReadBits(2) == 0) {
                reader.Skip(62);
            } else {  // MPEG-2, with up to seven bytes of stuffing
                reader.Skip(75);
                reader.Skip(LONGLONG{8} * reader.ReadBits(3));
            }
            continue;
        }
        if (code < SystemHeaderCode) return E_FAIL;
        const LONGLONG length = LONGLONG{8} * reader.ReadBits(16);
        const LONGLONG end = reader.Position() + length;
        if (code == FirstVideoStreamCode) {
            if (!SkipPacketHeader(reader)) return E_FAIL;
            return ReadSequence(file, reader.Position(), end, *scan) ? S_OK : E_FAIL;
        }
        reader.Skip(length);
    }
}

HRESULT ScanFilm(HANDLE file, MpegScan* scan) {
    if (SUCCEEDED(ScanHeader(file, scan))) return S_OK;
    constexpr BYTE sequence[] = {0, 0, 1, SequenceCode};
    std::vector<BYTE> data(SearchStep);
    DWORD read = SearchStep;
    // Each step begins with the last bytes of the one before, which may begin a code.
    for (LONGLONG begin = 0; begin < LongestSearch && read == SearchStep; begin += SearchStep - 3) {
        if (SeekFile(file, begin, FILE_BEGIN) != begin || !ReadFile(file, data.data(), SearchStep, &read, nullptr))
            break;
        const auto end = data.begin() + read;
        for (auto at = data.begin(); (at = std::search(at, end, std::begin(sequence), std::end(sequence))) != end;
             ++at) {
            *scan = {};
            if (ReadSequence(file, (begin + (at - data.begin())) * 8, INT64_MAX, *scan)) return S_OK;
        }
    }
    *scan = {};
    return E_FAIL;
}
