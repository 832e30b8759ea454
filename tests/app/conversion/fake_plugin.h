#pragma once

#include <fstream>
#include <functional>
#include <mutex>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include "kernel/fileio/contract/host.h"
#include "kernel/runtime/results.h"
#include "platform/base/file.h"
#include "platform/base/sync.h"
#include "platform/base/text.h"

// A file-IO manager with one format, for conversions without codecs. What a film does while it is written is the
// test's.

/// What the test wants of the format, and what has happened to it.
struct FakeFormat {
    /// Writes the film; the writer's answer. `source` and `target` are paths.
    std::function<HRESULT(const std::string& source, const std::string& target, IQvRenderSink* sink)> render = Write;
    std::function<void()> afterOpening;  ///< of any source
    HRESULT audio = E_INVALIDARG;        ///< what a source answers who asks for its sound: it has none
    bool wantsAudio = false;
    std::u16string missingFile;                     ///< which a source needs
    CLSID writer{};                                 ///< the only one that is installed; without it, any is
    std::vector<std::string> steps;                 ///< of the set-up; in capitals while the manager was locked
    static inline thread_local std::string source;  ///< opened last: a job stays on its thread

    /// What a crash strands can still be found, and is no leak.
    static void Know(IUnknown* object) {
        static Lock lock;
        static auto* const known = new std::vector<IUnknown*>;  // longer than the check for leaks
        std::lock_guard guard(lock);
        known->push_back(object);
    }

    static HRESULT Write(const std::string& source, const std::string& target, IQvRenderSink* sink) {
        sink->BeginPass(nullptr, 4);
        for (LONGLONG position = 1; position <= 4; ++position)
            if (const HRESULT hr = sink->Progress(position); FAILED(hr)) return hr;
        std::ofstream(ToNativePath(target, PathUse::ExactName)) << "film of " << source;
        return S_OK;
    }
};

class FakeWriter final : public ComObject<IQvRenderFile, IQvRenderFileAutoFormat> {
public:
    FakeWriter(FakeFormat& format, std::string target) : format_(format), target_(std::move(target)) {}

    HRESULT Render(IQvRenderSink* sink) override { return format_.render(format_.source, target_, sink); }
    HRESULT GetSettings(QVRENDER_SETTINGS** settings) override {
        settings_.audio = format_.wantsAudio ? &audio_ : nullptr;
        return *settings = &settings_, S_OK;
    }
    HRESULT FreeSettings(QVRENDER_SETTINGS*) override { return S_OK; }
    HRESULT AddSource(IQvFileStream*, LONG) override { return S_OK; }
    HRESULT SetSummary(IQvSummaryInfo*) override { return S_OK; }
    HRESULT DeriveFormat() override { return S_OK; }

    HRESULT QueryClass(IQvRenderFileClass**) override { return E_NOTIMPL; }
    HRESULT Reset() override { return E_NOTIMPL; }
    HRESULT IsIdle() override { return E_NOTIMPL; }
    HRESULT SetBusy(DWORD_PTR, DWORD_PTR) override { return E_NOTIMPL; }
    HRESULT SetPath(LPCWSTR) override { return E_NOTIMPL; }
    HRESULT GetPath(LPWSTR, LONG) override { return E_NOTIMPL; }
    HRESULT GetClass(IQvRenderFileClass**) override { return E_NOTIMPL; }
    HRESULT GetSourceCount(LONG*) override { return E_NOTIMPL; }
    HRESULT GetStreamFormats(QVSTREAM_FORMAT_ENTRY*, LONG, LONG) override { return E_NOTIMPL; }
    HRESULT SetStreamFormats(const QVSTREAM_FORMAT_ENTRY*, LONG) override { return E_NOTIMPL; }
    HRESULT WriteSummary(DWORD) override { return E_NOTIMPL; }
    HRESULT GetFormatTag(IUnknown**) override { return E_NOTIMPL; }
    HRESULT EstimateSize(LONGLONG*) override { return E_NOTIMPL; }

private:
    FakeFormat& format_;
    std::string target_;
    QVAUDIO_SETTINGS audio_{.value = 1};
    QVRENDER_SETTINGS settings_{};
};

class FakeWriterClass final : public ComObject<IQvRenderFileClass> {
public:
    FakeWriterClass(FakeFormat& format, std::function<void(const char*)> note)
        : format_(format), note_(std::move(note)) {}

    HRESULT CreateInstance(IQvRenderFile** instance, LPCWSTR path, LONG, IQvFileStream**) override {
        note_("create");
        FakeFormat::Know(*instance = new FakeWriter(format_, FromWide(path)));
        return S_OK;
    }
    HRESULT GetStrings(LPWSTR, LONG, LPWSTR extensions, LONG size, LPWSTR, LONG) override {
        return lstrcpynW(extensions, u"*.out", size), S_OK;
    }
    LONG GetIndex() override { return 0; }

    HRESULT SetIndex(LONG) override { return E_NOTIMPL; }
    HRESULT SetSite(IQvFileIOManager*) override { return E_NOTIMPL; }
    HRESULT GetSite(IUnknown**) override { return E_NOTIMPL; }
    HRESULT GetClassID(CLSID* clsid) override { return *clsid = format_.writer, S_OK; }
    HRESULT GetStreamType(DWORD*) override { return E_NOTIMPL; }
    HRESULT GetCaps(DWORD*) override { return E_NOTIMPL; }
    HRESULT GetReaderClass(IQvReadFileClass**) override { return E_NOTIMPL; }
    HRESULT ReservedRenderer1(DWORD_PTR, DWORD_PTR, DWORD_PTR) override { return E_NOTIMPL; }
    HRESULT TemplateCount(LONG*) override { return E_NOTIMPL; }
    HRESULT TemplateName(LONG, LPWSTR, LONG) override { return E_NOTIMPL; }
    HRESULT TemplateDescription(LONG, LPWSTR, LONG) override { return E_NOTIMPL; }
    HRESULT SelectTemplate(LONG) override { return E_NOTIMPL; }
    HRESULT TemplateFlags(LONG, DWORD*) override { return E_NOTIMPL; }
    HRESULT SaveSettings(IStream*, BOOL) override { return E_NOTIMPL; }
    HRESULT LoadSettings(IStream*) override { return E_NOTIMPL; }
    HRESULT EditSettings(HWND, LONG*) override { return E_NOTIMPL; }
    HRESULT IsDirty() override { return E_NOTIMPL; }
    HRESULT SetDefaultSettings(const QVRENDER_SETTINGS*) override { return E_NOTIMPL; }
    HRESULT GetSettings(QVRENDER_SETTINGS**) override { return E_NOTIMPL; }
    HRESULT SetSettings(const QVRENDER_SETTINGS*) override { return E_NOTIMPL; }
    HRESULT FreeSettings(QVRENDER_SETTINGS*) override { return E_NOTIMPL; }
    LONG PageCount() override { return 0; }
    HRESULT CreatePage(LONG, IPropertyPage**) override { return E_NOTIMPL; }
    HRESULT ReservedRenderer2(DWORD_PTR, DWORD_PTR) override { return E_NOTIMPL; }
    HRESULT HasAbout() override { return E_NOTIMPL; }
    HRESULT ShowAbout(HWND) override { return E_NOTIMPL; }

private:
    FakeFormat& format_;
    std::function<void(const char*)> note_;
};

class FakeReaderClass final : public ComObject<IQvReadFileClass> {
public:
    explicit FakeReaderClass(ComPtr<IQvRenderFileClass> writer) : writer_(std::move(writer)) {}

    HRESULT GetRendererClass(IQvRenderFileClass** writer) override { return *writer = ComPtr(writer_).Detach(), S_OK; }

    HRESULT SetIndex(LONG) override { return E_NOTIMPL; }
    LONG GetIndex() override { return 0; }
    HRESULT SetSite(IQvFileIOManager*) override { return E_NOTIMPL; }
    HRESULT GetClassID(CLSID*) override { return E_NOTIMPL; }
    HRESULT GetStreamType(DWORD*) override { return E_NOTIMPL; }
    HRESULT GetClassValue(DWORD*) override { return E_NOTIMPL; }
    HRESULT GetStrings(LPWSTR, LONG, LPWSTR extensions, LONG size, LPWSTR, LONG) override {
        return lstrcpynW(extensions, u"*.in", size), S_OK;
    }
    HRESULT CheckHeader(HANDLE, const void*, DWORD, DWORD) override { return E_NOTIMPL; }
    HRESULT CheckFile(LPCWSTR) override { return E_NOTIMPL; }
    HRESULT CreateInstance(IQvReadFile**, HANDLE, LPCWSTR, DWORD) override { return E_NOTIMPL; }
    HRESULT ReservedReader(DWORD_PTR) override { return E_NOTIMPL; }

private:
    ComPtr<IQvRenderFileClass> writer_;
};

class FakeReader final : public ComObject<IQvReadFile> {
public:
    FakeReader(FakeFormat& format, ComPtr<IQvReadFileClass> owner) : format_(format), owner_(std::move(owner)) {}

    HRESULT GetClass(IQvReadFileClass** owner) override { return *owner = ComPtr(owner_).Detach(), S_OK; }
    HRESULT GetStream(IQvFileStream**, LONG kind, LONG, DWORD_PTR, DWORD_PTR, DWORD_PTR) override {
        return kind == QVSTREAM_AUDIO ? format_.audio : E_INVALIDARG;
    }

    HRESULT GetInfoText(LPWSTR out, LONG, LONG kind) override {
        if (kind != QVINFO_MISSINGFILE || format_.missingFile.empty()) return S_FALSE;
        out[format_.missingFile.copy(out, MAX_PATH - 1)] = 0;
        return S_OK;
    }
    HRESULT GetStreamText(LPWSTR, LONG, LONG, LONG) override { return E_NOTIMPL; }
    HRESULT GetAverageRate(void*, DWORD, LONG) override { return E_NOTIMPL; }
    HRESULT GetStreamInfo(void*, DWORD, LONG, LONG) override { return E_NOTIMPL; }
    HRESULT ReservedRead(DWORD_PTR) override { return E_NOTIMPL; }
    HRESULT Close() override { return S_OK; }
    HRESULT IsClosed() override { return S_OK; }
    HRESULT Open(DWORD, DWORD) override { return S_OK; }
    HRESULT SetPath(LPCWSTR) override { return E_NOTIMPL; }
    HRESULT GetPath(LPWSTR, LONG) override { return E_NOTIMPL; }
    HRESULT GetDuration(LONGLONG*) override { return E_NOTIMPL; }
    HRESULT GetStreamCount(LONG* count) override {
        if (format_.source.find("\\crashing") != std::string::npos) throw std::runtime_error("broken");
        return *count = 0, S_OK;
    }
    HRESULT GetStreamType(DWORD*) override { return E_NOTIMPL; }
    HRESULT GetStreamFormats(QVSTREAM_FORMAT_ENTRY*, LONG, LONG) override { return E_NOTIMPL; }
    HRESULT GetStreamKind(LONG, DWORD*, LONG*) override { return E_NOTIMPL; }
    HRESULT FindStream(LONG, DWORD, LONG*) override { return E_NOTIMPL; }
    HRESULT SetStreamOutput(LONG, DWORD_PTR, DWORD_PTR, const QVRENDER_SETTINGS*) override { return E_NOTIMPL; }
    HRESULT GetSummary(IQvSummaryInfo**) override { return E_NOTIMPL; }

private:
    FakeFormat& format_;
    ComPtr<IQvReadFileClass> owner_;
};

/// Opens ".in" files; of them, those called "damaged..." can't be read, "scratched..." neither, as their disk fails,
/// "foreign..." are of another format, "on a busy server..." only open at the second try, "protected..." need a
/// licence, and over "crashing..." the plug-in crashes.
class FakeManager final : public ComObject<IQvFileIOManager, IQvDrmInfo> {
public:
    FakeManager()
        : writer_(
              ComPtr<IQvRenderFileClass>::Adopt(new FakeWriterClass(format, [this](const char* step) { Note(step); }))),
          reader_(ComPtr<IQvReadFileClass>::Adopt(new FakeReaderClass(writer_))) {}

    FakeFormat format;

    HRESULT OpenFile(LPCWSTR path, IQvReadFile** file) override {
        format.source = FromWide(path);
        if (GetFileAttributes(format.source.c_str()) == INVALID_FILE_ATTRIBUTES) return QV_E_OPEN;
        if (!UniqueFile(
                CreateFile(format.source.c_str(), GENERIC_READ, FILE_SHARE_READ, nullptr, OPEN_EXISTING, 0, nullptr)))
            return E_FAIL;
        const bool isForeign = format.source.find("\\foreign") != std::string::npos;
        const bool isAway =
            format.source.find("\\on a busy server") != std::string::npos && !std::exchange(isBack_, true);
        if (!format.source.ends_with(".in") || isForeign || isAway) return QV_E_UNSUPPORTED;
        if (format.source.find("\\damaged") != std::string::npos) return QV_E_FORMAT;
        if (format.source.find("\\scratched") != std::string::npos) return E_FAIL;
        FakeFormat::Know(*file = new FakeReader(format, reader_));
        if (format.afterOpening) format.afterOpening();
        return S_OK;
    }
    HRESULT GetRendererClassByID(IQvRenderFileClass** writer, REFCLSID clsid) override {
        if (format.writer != CLSID{} && format.writer != clsid) return QV_E_UNSUPPORTED;
        return *writer = ComPtr(writer_).Detach(), S_OK;
    }
    HRESULT FindReaderClassByExt(IQvReadFileClass** reader, LPCWSTR extension) override {
        if (std::string(".in").find(FromWide(extension)) == std::string::npos) return QV_E_UNSUPPORTED;
        return *reader = ComPtr(reader_).Detach(), S_OK;
    }
    HRESULT IsProtected(LPCWSTR path) override {
        return FromWide(path).find("\\protected") != std::string::npos ? S_OK : S_FALSE;
    }
    HRESULT SetRendererSourceFormat(LONG, const WAVEFORMATEX*, DWORD, const QVAUDIO_FORMAT_EXTRA*,
                                    const BITMAPINFOHEADER*, DWORD, const QVVIDEO_FORMAT_EXTRA*, DWORD) override {
        return Note("formats"), S_OK;
    }
    HRESULT ApplyTemplate(IQvRenderFileClass*, LPCSTR, LONG*) override { return Note("template"), S_OK; }
    void Lock() override {
        lock_.lock();
        isLocked_ = true;
    }
    void Unlock() override {
        isLocked_ = false;
        lock_.unlock();
    }

    HRESULT SetRightsMask(DWORD) override { return E_NOTIMPL; }
    HRESULT GetRightsMask(DWORD*) override { return E_NOTIMPL; }
    HRESULT GetAttribute(LPCWSTR, DWORD, LPCWSTR, DWORD, void*, DWORD*) override { return E_NOTIMPL; }
    HRESULT CheckRendererClass(REFGUID) override { return E_NOTIMPL; }
    HRESULT GetReaderEnum(IQvEnumFileClasses**) override { return E_NOTIMPL; }
    HRESULT GetRendererEnum(IQvEnumFileClasses**) override { return E_NOTIMPL; }
    LONG GetReaderCount() override { return 1; }
    LONG GetRendererCount() override { return 1; }
    HRESULT Initialize(DWORD) override { return E_NOTIMPL; }
    HRESULT Uninitialize() override { return E_NOTIMPL; }
    LONG ReservedManager() override { return 0; }
    HRESULT FindReaderForFile(HANDLE, LPCWSTR, LONG*) override { return E_NOTIMPL; }
    HRESULT FindReaderForPath(LPCWSTR, LONG*) override { return E_NOTIMPL; }
    HRESULT GetReaderClass(IQvReadFileClass**, LONG) override { return E_NOTIMPL; }
    HRESULT GetRendererClass(IQvRenderFileClass**, LONG) override { return E_NOTIMPL; }
    HRESULT GetReaderClassByID(IQvReadFileClass**, REFCLSID) override { return E_NOTIMPL; }
    HRESULT GetLastReaderClass(IQvReadFileClass**) override { return E_NOTIMPL; }
    HRESULT SetLastReaderClass(IQvReadFileClass*) override { return E_NOTIMPL; }
    HRESULT GetLastRendererClass(IQvRenderFileClass**) override { return E_NOTIMPL; }
    HRESULT SetLastRendererClass(IQvRenderFileClass*) override { return E_NOTIMPL; }
    HRESULT FindRendererClassByExt(IQvRenderFileClass**, LPCWSTR) override { return E_NOTIMPL; }
    HRESULT IsRendererClassDirty(IQvRenderFileClass*) override { return E_NOTIMPL; }
    HRESULT LoadTemplate(IQvRenderFileClass*, IStream* stream, LPCSTR) override {
        if (stream) stream->Release();
        return E_NOTIMPL;
    }
    HRESULT DeleteTemplate(IQvRenderFileClass*, LPCSTR) override { return E_NOTIMPL; }
    HRESULT SaveTemplate(IQvRenderFileClass*, IStream*, DWORD) override { return E_NOTIMPL; }
    HRESULT TemplateReserved(DWORD) override { return E_NOTIMPL; }
    HRESULT GetTemplateCount(LONG, LONG*) override { return E_NOTIMPL; }
    HRESULT SelectTemplate(LONG, LONG) override { return E_NOTIMPL; }
    HRESULT GetTemplateName(LONG, LONG, LPWSTR, LONG) override { return E_NOTIMPL; }
    HRESULT GetTemplateDescription(LONG, LONG, LPWSTR, LONG) override { return E_NOTIMPL; }
    HRESULT EditTemplates(LONG, HWND, LONG*, DWORD_PTR, DWORD_PTR, DWORD_PTR, DWORD_PTR, DWORD_PTR, DWORD_PTR,
                          DWORD_PTR, IQvTemplateDataStore*) override {
        return E_NOTIMPL;
    }
    HRESULT GetTemplateFlags(LONG, LONG, DWORD*) override { return E_NOTIMPL; }
    LONG GetTemplateValue(LONG, LONG, LONG, void*, LONG) override { return 0; }
    HRESULT DeleteUntitledTemplates(LONG, LPSTR) override { return E_NOTIMPL; }
    void Destroy() override {}
    HRESULT Init(DWORD, const CLSID*, LONG) override { return E_NOTIMPL; }
    HRESULT SetTempFolder(LPCWSTR) override { return E_NOTIMPL; }
    HRESULT GetTempFolder(LPWSTR, LONG) override { return E_NOTIMPL; }

private:
    void Note(std::string step) {
        if (isLocked_)
            for (char& letter : step) letter = static_cast<char>(letter - 'a' + 'A');
        format.steps.push_back(std::move(step));
    }

    ::Lock lock_;
    bool isLocked_ = false;
    bool isBack_ = false;  ///< the busy server
    ComPtr<IQvRenderFileClass> writer_;
    ComPtr<IQvReadFileClass> reader_;
};
