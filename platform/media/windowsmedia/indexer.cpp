#include "platform/media/windowsmedia/indexer.h"

#include <algorithm>
#include <new>

#include "platform/base/text.h"
#include "platform/base/thread.h"
#include "platform/base/time_units.h"
#include "platform/media/ffmpeg/media_file.h"
#include "platform/media/windowsmedia/asf_objects.h"

namespace {

constexpr LONGLONG MsPerSecond = 1000;
constexpr int Percent = 100;

struct KeyFrame {
    DWORD packet = 0;
    WORD packets = 0;  ///< that it reaches over
};

/// The entry for a second is the last key frame at or before it.
struct StreamIndex {
    int stream = 0;
    std::vector<KeyFrame> seconds;
    KeyFrame last;

    void Add(LONGLONG time, const KeyFrame& key) {
        FillTo(time);
        last = key;
        // One that begins with the second stands for it.
        if (time % MsPerSecond == 0) seconds.push_back(key);
    }
    void FillTo(LONGLONG time) {
        while (static_cast<LONGLONG>(seconds.size()) * MsPerSecond < time) seconds.push_back(last);
    }
};

/// Many readers know one index alone, the first or the last, and seek in all streams by it: it reaches over the key
/// frames of each.
std::vector<KeyFrame> Joined(const std::vector<StreamIndex>& indexes) {
    std::vector<KeyFrame> seconds;
    for (const StreamIndex& index : indexes) {
        seconds.resize(std::max(seconds.size(), index.seconds.size()));
        for (std::size_t i = 0; i < index.seconds.size(); ++i) {
            KeyFrame& all = seconds[i];
            const KeyFrame& key = index.seconds[i];
            if (key.packets == 0) continue;
            const DWORD first = all.packets ? std::min(all.packet, key.packet) : key.packet;
            const DWORD end = std::max(all.packet + all.packets, key.packet + key.packets);
            all = {first, static_cast<WORD>(std::min<DWORD>(end - first, 0xFFFF))};
        }
    }
    return seconds;
}

class Indexer final : public ComObject<IWMIndexer> {
public:
    HRESULT StartIndexing(LPCWSTR path, IWMStatusCallback* callback, void* context) override {
        if (thread_) return E_UNEXPECTED;
        path_ = FromWide(path);
        callback_ = ComPtr(callback);
        context_ = context;
        file_.reset(CreateFile(path_.c_str(), GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ | FILE_SHARE_WRITE, nullptr,
                               OPEN_EXISTING, 0, nullptr));
        if (!file_) return NS_E_FILE_OPEN_FAILED;
        if (const HRESULT hr = header_.Read(file_.get()); FAILED(hr)) return hr;
        if (!FindDataEnd()) return NS_E_INVALID_DATA;
        thread_.reset(CreateThread(
            nullptr, 0,
            [](void* self) -> DWORD {
                static_cast<Indexer*>(self)->Run();
                return 0;
            },
            this, 0, nullptr));
        return thread_ ? S_OK : E_OUTOFMEMORY;
    }

private:
    ~Indexer() override {
        if (thread_) WaitForSingleObject(thread_.get(), INFINITE);
    }

    void Run() {
        HRESULT hr = S_OK;
        try {
            hr = Index();
            if (SUCCEEDED(hr) && !FlushFileBuffers(file_.get())) hr = ResultOf(WriteFailure());
        } catch (const MediaFailure& failure) {
            hr = ResultOf(failure);
        }
        file_.reset();
        callback_->OnStatus(WMT_CLOSED, hr, nullptr, context_);
    }

    HRESULT Index() {
        std::vector<StreamIndex> indexes;
        if (const HRESULT hr = FindKeyFrames(indexes); FAILED(hr)) return hr;
        const std::vector<KeyFrame> seconds = Joined(indexes);
        WORD most = 0;
        for (const KeyFrame& key : seconds) most = std::max(most, key.packets);
        AsfWriter out;
        for (std::size_t i = 0; i < indexes.size(); ++i) {
            const std::size_t start = out.Begin(AsfId::SimpleIndex);
            out.Put(header_.properties.fileId);
            out.Put(ULONGLONG{UnitsPerSecond});
            out.Put(DWORD{most});
            out.Put(static_cast<DWORD>(seconds.size()));
            for (const KeyFrame& key : seconds) {
                out.Put(key.packet);
                out.Put(key.packets);
            }
            out.End(start);
        }
        const bool isWritten =
            SeekFile(file_.get(), dataEnd_, FILE_BEGIN) == dataEnd_ &&
            WriteFile(file_.get(), out.Data().data(), static_cast<DWORD>(out.Size()), nullptr, nullptr) &&
            SetEndOfFile(file_.get());
        if (!isWritten) return ResultOf(WriteFailure());
        header_.properties.fileSize = static_cast<ULONGLONG>(dataEnd_) + out.Size();
        const std::vector<BYTE> header = header_.Bytes(header_.size);
        // Without room for padding it stays; nobody relies on the size that stands there.
        if (header.empty()) return S_OK;
        SeekFile(file_.get(), 0, FILE_BEGIN);
        return WriteFile(file_.get(), header.data(), static_cast<DWORD>(header.size()), nullptr, nullptr)
                   ? S_OK
                   : ResultOf(WriteFailure());
    }

    LONGLONG PacketsBegin() const { return static_cast<LONGLONG>(header_.size + AsfDataObjectBytes); }
    /// The index replaces all that follows the packets. A recording that was never finished doesn't say where they end.
    bool FindDataEnd() {
        BYTE start[AsfObjectStart];
        DWORD read = 0;
        const auto begin = static_cast<LONGLONG>(header_.size);
        if (SeekFile(file_.get(), begin, FILE_BEGIN) != begin ||
            !ReadFile(file_.get(), start, sizeof start, &read, nullptr) || read != sizeof start)
            return false;
        AsfReader reader(start);
        const bool isData = reader.Take<GUID>() == AsfId::Data;
        const auto left = static_cast<ULONGLONG>(GetFileSize64(file_.get()) - begin);
        dataEnd_ = begin + static_cast<LONGLONG>(std::min(reader.Take<ULONGLONG>(), left));
        return isData && dataEnd_ > PacketsBegin();
    }

    HRESULT FindKeyFrames(std::vector<StreamIndex>& indexes) {
        const auto packetBytes = static_cast<LONGLONG>(header_.properties.largestPacket);
        if (packetBytes <= 0) return NS_E_INVALID_DATA;
        const MediaContainer container(path_.c_str(), "asf");
        for (int i = 0; i < static_cast<int>(container->nb_streams); ++i) {
            const AVStream& stream = *container->streams[i];
            const bool isFilm = stream.codecpar->codec_type == AVMEDIA_TYPE_VIDEO &&
                                !(stream.disposition & AV_DISPOSITION_ATTACHED_PIC);
            if (isFilm) indexes.push_back({i, {}, {}});
        }
        const auto preroll = static_cast<LONGLONG>(header_.properties.preroll);
        const PacketPtr packet = NewPacket();
        DWORD reported = 0;
        while (av_read_frame(container.get(), packet.get()) >= 0) {
            const auto index = std::ranges::find(indexes, packet->stream_index, &StreamIndex::stream);
            if (index != indexes.end() && packet->pts != AV_NOPTS_VALUE && packet->pos >= PacketsBegin()) {
                const LONGLONG time = packet->pts + preroll;
                const auto number = static_cast<DWORD>((packet->pos - PacketsBegin()) / packetBytes);
                if (packet->flags & AV_PKT_FLAG_KEY)
                    index->Add(time,
                               {number, static_cast<WORD>(std::min<LONGLONG>(packet->size / packetBytes + 1, 0xFFFF))});
                else
                    index->FillTo(time);
            }
            const auto done = static_cast<DWORD>(std::clamp<LONGLONG>(
                (packet->pos - PacketsBegin()) * Percent / (dataEnd_ - PacketsBegin()), 0, Percent));
            av_packet_unref(packet.get());
            if (done <= reported) continue;
            reported = done;
            if (const HRESULT hr = callback_->OnStatus(WMT_INDEX_PROGRESS, S_OK, &reported, context_); FAILED(hr))
                return hr;
        }
        return S_OK;
    }

    std::string path_;
    UniqueFile file_;
    AsfHeader header_;
    LONGLONG dataEnd_ = 0;
    ComPtr<IWMStatusCallback> callback_;
    void* context_ = nullptr;
    UniqueHandle thread_;
};

}  // namespace

HRESULT WMCreateIndexer(IWMIndexer** indexer) {
    *indexer = new (std::nothrow) Indexer;
    return *indexer ? S_OK : E_OUTOFMEMORY;
}
