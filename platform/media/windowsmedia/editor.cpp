#include "platform/media/windowsmedia/editor.h"

#include <algorithm>
#include <new>

#include "platform/base/replacement_file.h"
#include "platform/base/text.h"
#include "platform/media/ffmpeg/media_file.h"

namespace {

constexpr std::size_t Padding = 4096;

bool WriteAll(HANDLE file, const std::vector<BYTE>& bytes) {
    return WriteFile(file, bytes.data(), static_cast<DWORD>(bytes.size()), nullptr, nullptr) != FALSE;
}

class MetadataEditor final : public ComObject<IWMMetadataEditor, HeaderInfo> {
public:
    HRESULT Open(LPCWSTR path) override {
        path_ = FromWide(path);
        const UniqueFile file = OpenAgain(GENERIC_READ);
        return file ? header_.Read(file.get()) : NS_E_FILE_OPEN_FAILED;
    }
    HRESULT Flush() override {
        if (path_.empty()) return E_UNEXPECTED;
        const std::vector<BYTE> bytes = header_.Bytes(header_.size);
        return bytes.empty() ? WriteAnew() : WriteInPlace(bytes);
    }
    HRESULT Close() override {
        path_.clear();
        header_ = {};
        return S_OK;
    }

private:
    UniqueFile OpenAgain(DWORD access) const {
        return UniqueFile(CreateFile(path_.c_str(), access, FILE_SHARE_READ, nullptr, OPEN_EXISTING, 0, nullptr));
    }
    HRESULT WriteInPlace(const std::vector<BYTE>& bytes) const {
        const UniqueFile file = OpenAgain(GENERIC_READ | GENERIC_WRITE);
        if (!file) return NS_E_FILE_OPEN_FAILED;
        return WriteAll(file.get(), bytes) ? S_OK : ResultOf(WriteFailure());
    }
    /// The padding doesn't suffice: everything behind it moves.
    HRESULT WriteAnew() {
        const UniqueFile old = OpenAgain(GENERIC_READ);
        if (!old) return NS_E_FILE_OPEN_FAILED;
        ReplacementFile fresh(path_);
        if (!fresh) return ResultOf(WriteFailure());
        const auto begin = static_cast<LONGLONG>(header_.size);
        const std::size_t size = header_.Bytes().size() + Padding;
        AsfHeader header = header_;
        header.properties.fileSize = static_cast<ULONGLONG>(GetFileSize64(old.get()) - begin) + size;
        bool isWritten = SeekFile(old.get(), begin, FILE_BEGIN) == begin && WriteAll(fresh.get(), header.Bytes(size));
        std::vector<BYTE> part(1 << 20);
        for (DWORD read = 1; isWritten && read > 0;) {
            if (!ReadFile(old.get(), part.data(), static_cast<DWORD>(part.size()), &read, nullptr)) return E_FAIL;
            isWritten = read == 0 || WriteFile(fresh.get(), part.data(), read, nullptr, nullptr);
        }
        if (!isWritten || !fresh.Commit()) return ResultOf(WriteFailure());
        header_ = std::move(header);
        header_.size = size;
        return S_OK;
    }

    std::string path_;
};

}  // namespace

HRESULT WMCreateEditor(IWMMetadataEditor** editor) {
    *editor = new (std::nothrow) MetadataEditor;
    return *editor ? S_OK : E_OUTOFMEMORY;
}
