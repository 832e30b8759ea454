/*
 * Provides the two ends of a graph that touch files: a source that opens a file and tells its
 * path, and a renderer that writes incoming samples one after another. Both open their file as
 * soon as they get the name, and the writer accepts no connection before that. Both classes are
 * registered while the module's static objects are initialized.
 */
#include "platform/base/file.h"
#include "platform/filters/renderer.h"

namespace {

/// Names a file for the filter behind it, which reads it as it needs.
class AsyncReader final : public Filter<IFileSourceFilter> {
public:
    HRESULT Load(LPCWSTR path, const AM_MEDIA_TYPE*) override {
        if (!path) return E_POINTER;
        const std::string name = FromWide(path);
        file_.reset(CreateFile(name.c_str(), GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_DELETE, nullptr, OPEN_EXISTING,
                               0, nullptr));
        // A system error becomes an HRESULT with its code in the low 16 bits: error 2, file not
        // found, gives 0x80070002.
        if (!file_) return MakeHresult(0x80070000 | (GetLastError() & 0xFFFF));
        path_ = path;
        return S_OK;
    }
    HRESULT GetCurFile(LPWSTR* path, AM_MEDIA_TYPE* type) override {
        if (!path) return E_POINTER;
        *path = nullptr;
        // Cleared before the check for a file, so the caller gets defined values even on failure.
        if (type) *type = {};
        if (!file_) return E_UNEXPECTED;
        *path = CopiedText(path_);
        return *path ? S_OK : E_OUTOFMEMORY;
    }

private:
    class OutputPin final : public Pin {
    public:
        explicit OutputPin(AsyncReader& reader) : Pin(reader, PINDIR_OUTPUT, u"Output") {}

    private:
        std::vector<MediaType> Types() override {
            AM_MEDIA_TYPE type{};
            // Says only that this is a stream of bytes; the other fields stay zero.
            type.majortype = MEDIATYPE_Stream;
            return {MediaType(type)};
        }
    };
    std::vector<IPin*> Pins() override { return {&output_}; }

    OutputPin output_{*this};
    UniqueFile file_;  ///< nobody may write to it meanwhile
    std::u16string path_;
};

/// Writes whatever comes into a file.
class FileWriter final : public Renderer, public IFileSinkFilter {
public:
    // Both bases bring their own IUnknown. Sending these three to Renderer gives the object one
    // reference count, whichever interface is used.
    HRESULT QueryInterface(REFIID iid, void** object) override { return Renderer::QueryInterface(iid, object); }
    ULONG AddRef() override { return Renderer::AddRef(); }
    ULONG Release() override { return Renderer::Release(); }

    HRESULT SetFileName(LPCWSTR path, const AM_MEDIA_TYPE*) override {
        if (!path) return E_POINTER;
        // CREATE_ALWAYS empties a file that exists, at once and not with the first sample. Sharing
        // 0 keeps others from opening it meanwhile.
        file_.reset(CreateFile(FromWide(path).c_str(), GENERIC_WRITE, 0, nullptr, CREATE_ALWAYS, 0, nullptr));
        return file_ ? S_OK : MakeHresult(0x80070000 | (GetLastError() & 0xFFFF));
    }

private:
    void* FindInterface(REFIID iid) override {
        // The cast matters: as a second base, IFileSinkFilter lies at another address than the
        // Renderer part.
        return iid == InterfaceId<IFileSinkFilter> ? static_cast<IFileSinkFilter*>(this) : Renderer::FindInterface(iid);
    }
    HRESULT CheckMediaType(const AM_MEDIA_TYPE&) override { return file_ ? S_OK : E_UNEXPECTED; }
    void OnStartStreaming() override { AllowSample(); }
    HRESULT DoRender(IMediaSample& sample) override {
        BYTE* data = nullptr;
        DWORD written = 0;
        sample.GetPointer(&data);
        if (!WriteFile(file_.get(), data, static_cast<DWORD>(sample.GetActualDataLength()), &written, nullptr))
            return MakeHresult(0x80070000 | (GetLastError() & 0xFFFF));
        // Reached only when the write succeeded; the first sample is allowed in OnStartStreaming.
        AllowSample();
        return S_OK;
    }

    UniqueFile file_;
};

[[maybe_unused]] const bool areRegistered =
    RegisterFilterClass<AsyncReader>(CLSID_AsyncReader) && RegisterFilterClass<FileWriter>(CLSID_FileWriter);

}  // namespace
