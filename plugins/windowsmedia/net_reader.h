#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "kernel/fileio/contract/file_classes.h"
#include "kernel/fileio/contract/net_streams.h"
#include "platform/base/sync.h"
#include "platform/media/windowsmedia/reader.h"

/// Opens addresses. Its callback serves the next address that is opened, and no other.
class CWMNetReadClass final : public ComObject<IQvNetReadFileClass> {
public:
    HRESULT SetCallback(IQvNetReadCallback* callback) override;
    HRESULT CreateInstance(IQvNetReadFile** instance, LPCWSTR url, HANDLE cancelEvent) override;
    HRESULT GetClassID(CLSID* clsid) override;
    HRESULT GetStrings(LPWSTR title, LONG titleSize, LPWSTR extensions, LONG extensionsSize, LPWSTR protocols,
                       LONG protocolsSize, LPWSTR typeName, LONG typeNameSize) override;

private:
    ComPtr<IQvNetReadCallback> callback_;
};

// What the host hears of an address.
enum class NetStatus : DWORD {
    BufferingEnd = 0,
    Connecting = 1,
    Buffering = 2,  ///< with the percentage, once a second
    Started = 3,
    Ended = 4,
    Locating = 6,
    Opened = 7,
    NewMetadata = 8,
    MissingCodec = 14,
    NoRights = 15,
    NoInformation = 17,
    SourceSwitch = 18,
    LiveEnded = 19,
};

class NetStream;

/// An opened address. It plays in real time, straight into the sinks of its streams.
class CWMNetReadFile final : public ComObject<IQvNetReadFile> {
public:
    CWMNetReadFile();

    HRESULT Open(DWORD reserved, HANDLE cancelEvent) override;
    HRESULT Close() override;
    HRESULT SetRate(double rate) override;
    BOOL IsSeekable() override;
    HRESULT Start(LONGLONG start, DWORD_PTR, DWORD_PTR, LONGLONG* actualStart) override;
    HRESULT Stop() override;
    HRESULT PauseResume(DWORD reserved) override;
    HRESULT SetCallback(IQvNetReadCallback* callback) override;
    HRESULT SetURL(LPCWSTR url) override;
    HRESULT GetDuration(LONGLONG* duration) override;
    HRESULT GetStreamCount(LONG* count) override;
    HRESULT GetStreamType(DWORD* type) override;
    HRESULT GetStreamKind(LONG stream, DWORD* kind) override;
    HRESULT GetStreamInfo(void* out, DWORD size, LONG stream, LONG kind) override;
    HRESULT GetAttributeText(DWORD id, LPWSTR out, LONG* size) override;
    HRESULT GetStream(IUnknown** stream, LONG number) override;

private:
    class Delivery;

    ~CWMNetReadFile() override;
    HRESULT OnStatus(WMT_STATUS status);
    HRESULT OnSample(DWORD output, LONGLONG time, INSSBuffer& sample);
    void Tell(NetStatus status, const void* data = nullptr, DWORD size = 0);
    HRESULT Gather();
    void CloseReader();
    void WatchBuffering(bool isWatched);
    DWORD AttributeNumber(LPCWSTR name) const;

    std::u16string url_;
    bool hasKnownExtension_ = false;  ///< else the stream may be live, and end without having ended
    double rate_ = 1;
    ComPtr<IQvNetReadCallback> callback_;
    ComPtr<IWMReader> reader_;
    UniqueHandle reported_;
    std::atomic<bool> isOpened_ = false;
    std::atomic<bool> isStarted_ = false;
    bool isPaused_ = false;
    std::atomic<bool> lacksCodec_ = false;
    LONGLONG duration_ = 0;
    DWORD bitrate_ = 0;
    UINT bufferingTimer_ = 0;
    std::vector<std::unique_ptr<NetStream>> streams_;
    std::vector<std::unique_ptr<NetStream>> formerStreams_;  ///< of another address; somebody may hold them still
};
