#pragma once

#include "plugins/framework/file_class.h"
#include "plugins/windowsmedia/reader_callback.h"
#include "plugins/windowsmedia/summary.h"

/// The class object for files that are only asked what they are and say.
class CWMEditClass final : public FileClassBase<IQvEditFileClass> {
public:
    CWMEditClass();

    HRESULT GetReaderClass(IQvReadFileClass** readerClass) override;
    HRESULT CheckHeader(HANDLE file, const void* header, DWORD size, DWORD flags) override;
    HRESULT CheckFile(LPCWSTR path) override;
    HRESULT CreateInstance(IQvEditFile** instance, LPCWSTR path, DWORD access, DWORD share) override;
    HRESULT ReservedEditor(DWORD_PTR) override { return E_NOTIMPL; }
};

/// A file that was opened for its metadata alone: no stream is ever read.
class CWMEditFile final : public ComObject<IQvEditFile> {
public:
    explicit CWMEditFile(IQvEditFileClass* editorClass);

    HRESULT GetClass(IQvEditFileClass** editorClass) override;
    HRESULT Close() override;
    HRESULT IsClosed() override { return reader_->Reader() ? S_OK : S_FALSE; }
    HRESULT Open(DWORD access, DWORD share) override;
    HRESULT SetPath(LPCWSTR path) override;
    HRESULT GetPath(LPWSTR out, LONG size) override;
    HRESULT GetDuration(LONGLONG* duration) override;
    HRESULT GetFlags(DWORD* flags) override;
    HRESULT GetStreamType(DWORD* type) override;
    HRESULT GetStreamKind(LONG stream, DWORD* kind, LONG* numberInKind) override;
    HRESULT GetStreamDuration(LONG stream, LONGLONG* duration) override;
    HRESULT GetFrameSize(LONG* width, LONG* height) override;
    HRESULT GetByteRate(LONGLONG* rate) override;
    HRESULT ReservedEdit1(DWORD_PTR) override { return E_NOTIMPL; }
    HRESULT GetSummary(IQvSummaryInfo** summary) override;
    HRESULT ReservedEdit2(DWORD_PTR, DWORD_PTR, DWORD_PTR) override { return E_NOTIMPL; }
    HRESULT ReservedEdit3(DWORD_PTR, DWORD_PTR) override { return E_NOTIMPL; }
    HRESULT ReservedEdit4(DWORD_PTR, DWORD_PTR) override { return E_NOTIMPL; }
    HRESULT ReservedEdit5(DWORD_PTR, DWORD_PTR) override { return E_NOTIMPL; }
    HRESULT ReservedEdit6(DWORD_PTR) override { return E_NOTIMPL; }

private:
    ~CWMEditFile() override { reader_->Close(); }

    IQvEditFileClass* class_;  ///< lives as long as the process
    std::string path_;
    ComPtr<CWMReaderCallback> reader_;
    CWMSummary summary_;
    DWORD kinds_ = 0;
    LONG width_ = 0;
    LONG height_ = 0;
    LONGLONG duration_ = 0;
    LONGLONG byteRate_ = 0;
};
