#pragma once

#include "platform/base/sync.h"
#include "platform/media/windowsmedia/reader.h"

struct WMSample {
    LONGLONG start = 0;
    LONGLONG end = 0;
    ComPtr<INSSBuffer> buffer;
};

/// Stands between a reader of the runtime, which pushes samples from its own threads, and a thread that wants them one
/// by one from places of its choosing. It owns the reader.
class CWMReaderCallback final : public ComObject<IWMReaderCallback, IWMReaderCallbackAdvanced> {
public:
    CWMReaderCallback();

    /// Returns when the file is open.
    HRESULT Open(const std::string& path, DWORD rights);
    void Close();
    /// From any thread: whoever waits for a sample, or asks for one, hears that the file is closed.
    void Interrupt();
    IWMReader* Reader() const { return reader_.Get(); }  ///< NULL when closed
    /// Only that output is delivered from now on, at the pace of whoever takes the samples.
    HRESULT Select(DWORD output);

    /// Goes on at that time; what was under way is given up. `step`: how much is asked for at once.
    HRESULT Start(LONGLONG time, LONGLONG step);
    /// Waits for the next sample. S_FALSE behind the last one.
    HRESULT Next(WMSample* sample);

    HRESULT OnStatus(WMT_STATUS status, HRESULT result, const void* value, void* context) override;
    HRESULT OnSample(DWORD output, LONGLONG time, LONGLONG duration, INSSBuffer* sample, void* context) override;
    HRESULT OnTime(LONGLONG time, void* context) override;

private:
    void StopDelivery();

    ComPtr<IWMReader> reader_;
    ComPtr<IWMReaderAdvanced> clock_;
    std::string path_;
    DWORD rights_ = 0;
    LONGLONG step_ = 0;
    LONGLONG time_ = 0;  ///< of the clock that this side provides

    Lock lock_;  // of what both sides look at
    WMSample pending_;
    bool isStopping_ = false;
    bool isClosing_ = false;
    bool hasEnded_ = true;
    HRESULT endResult_ = S_FALSE;
    std::string licencePage_;  ///< of a protected file
    UniqueHandle arrived_;     ///< a sample or the end
    UniqueHandle taken_;
    UniqueHandle reported_;  ///< opened, ended or closed
};
