#pragma once

#include "plugins/framework/read_file.h"
#include "plugins/windowsmedia/reader_callback.h"
#include "plugins/windowsmedia/summary.h"

/// A Windows Media file being read.
class CWMReadFile final : public ReadFileBase, public IQvDrmInfo {
public:
    explicit CWMReadFile(IQvReadFileClass* readerClass);

    HRESULT QueryInterface(REFIID iid, void** object) override { return ReadFileBase::QueryInterface(iid, object); }
    ULONG AddRef() override { return ReadFileBase::AddRef(); }
    ULONG Release() override { return ReadFileBase::Release(); }

    HRESULT Open(DWORD reserved, DWORD mode) override;
    HRESULT Close() override;
    HRESULT GetSummary(IQvSummaryInfo** summary) override;

    // Of the open file: the paths are not looked at.
    HRESULT SetRightsMask(DWORD mask) override;
    HRESULT GetRightsMask(DWORD* mask) override;
    HRESULT IsProtected(LPCWSTR path) override;
    HRESULT GetAttribute(LPCWSTR path, DWORD reserved, LPCWSTR name, DWORD type, void* value, DWORD* size) override;
    HRESULT CheckRendererClass(REFGUID clsid) override;

private:
    /// The runtime and its callback hold each other until then.
    ~CWMReadFile() override { reader_->Close(); }
    void* FindInterface(REFIID iid) override;
    HRESULT ReadInformation(FileInformation* information) override;
    void MakeStream(StreamRow& row) override;
    HRESULT OpenStream(StreamRow& row, LONG stream) override;

    ComPtr<CWMReaderCallback> reader_;
    CWMSummary summary_;
    DWORD rights_ = 0x1B;
};

/// A value as callers of the contract get it. `size`: what there is room for, then what it takes.
HRESULT CopyAttribute(IWMHeaderInfo* header, LPCWSTR name, void* value, DWORD* size);
