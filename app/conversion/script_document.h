#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "app/conversion/fx_chain.h"
#include "app/conversion/metadata.h"
#include "app/program.h"
#include "platform/base/followed_folder.h"
#include "platform/base/sync.h"
#include "platform/com/stream.h"

// A script: how every file of the list is converted.

struct OutputSettings {
    bool keepsFormat = false;       ///< each file into its own format
    bool usesSourceFolder = false;  ///< beside the source
    bool keepsName = true;          ///< without the appended text
    bool keepsSubFolders = false;
    std::string destinationFolder;
    std::string appendedText;  ///< as people type it
    GUID format{};             ///< the renderer class
    std::string templateName;
};

/// What the jobs of a batch read of a script. It is copied when the batch begins, so that nobody waits for a lock.
struct ScriptCopy {
    OutputSettings output;
    MetadataFields metadata;
    std::vector<FxCopy> effects;
    FollowedFolder destination;        ///< the output's folder, which may be renamed meanwhile
    ComPtr<IStream> templateSettings;  ///< of a user's own template, as it was then
};

/// Many readers or one writer. The thread that made the script writes and never waits as a reader; both sides nest,
/// and who reads already goes on reading while a writer waits.
class ScriptLock {
public:
    ScriptLock();
    ScriptLock(const ScriptLock&) = delete;
    ScriptLock& operator=(const ScriptLock&) = delete;

    void LockWrite();
    void UnlockWrite();
    void LockRead();
    void UnlockRead();
    DWORD SetOwner(DWORD thread);
    bool IsOwner() const;

private:
    struct Reader {
        DWORD thread;
        int depth;
    };
    std::vector<Reader>::iterator FindReader(DWORD thread);
    void WaitForChange(std::unique_lock<Lock>& guard);
    void TellWaiting();

    Lock lock_;
    std::vector<HANDLE> waiting_;
    std::atomic<DWORD> owner_;
    int writerDepth_ = 0;
    std::vector<Reader> readers_;
};

struct ScriptDocument : ComObject<IUnknown> {
    ScriptDocument();
    ~ScriptDocument() override;

    ScriptLock lock;
    std::string path;          ///< empty until it is saved or opened
    std::size_t fileHash = 0;  ///< of what was read from its file or written to it last
    bool isUntitled = true;
    bool isModified = false;
    OutputSettings output;
    MetadataFields metadata;
    FxChain effects{this, {}};

    // What was chosen for other formats, should the user go back to one. It isn't saved.
    MetadataFields otherMetadata;
    std::vector<std::pair<GUID, std::string>> otherTemplates;

    ComPtr<IStream> templateSettings;  ///< of a user's own template, as it was when it was chosen
};

ScriptDocument* Script_Create();
/// What the program and its users begin with: as the last script, in an installed format.
ScriptDocument* Script_CreateUsual();
ULONG Script_Release(ScriptDocument* script);
/// Takes over the caller's reference, and gives back that of the script before.
ScriptDocument* Script_MakeCurrent(ScriptDocument* script);
/// For every change by the user that another script wouldn't have.
void Script_SetModified(ScriptDocument* script);
void Script_Lock(ScriptDocument* script, BOOL write);
void Script_Unlock(ScriptDocument* script, BOOL write);
/// For programs that hand a script to another thread: from then on that one writes it. Answers the one before.
DWORD Script_SetOwnerThread(ScriptDocument* script, DWORD thread);
BOOL Script_IsOwnerThread(const ScriptDocument* script);
/// New scripts begin with this one's folder and names, and the next start with this one itself.
void Script_KeepDefaults(const ScriptDocument& script);
/// A window that is opened beside this one begins with the same format and folder, and so does the next start when the
/// power fails. New scripts in this window begin as before.
void Script_StoreDefaults(const ScriptDocument& script);
/// Another window may have deleted the template, or opened a script that brought another one of that name: it comes
/// back, as it does when the script is opened.
void Script_RestoreTemplate(const ScriptDocument& script);
std::shared_ptr<const ScriptCopy> Script_Copy(const ScriptDocument* script);

/// A file as a stream.
class FileStream final : public StreamBase {
public:
    ~FileStream() override;
    HRESULT Open(const std::string& path, bool readOnly);

    HRESULT QueryInterface(REFIID iid, void** object) override;
    HRESULT Read(void* data, ULONG bytes, ULONG* read) override;
    HRESULT Write(const void* data, ULONG bytes, ULONG* written) override;
    HRESULT Seek(LONGLONG distance, DWORD origin, ULONGLONG* position) override;

private:
    void Close();
    HANDLE file_ = INVALID_HANDLE_VALUE;
};
// The same as plain functions.
FileStream* FileStream_Create();
HRESULT FileStream_Open(FileStream* stream, LPCSTR path, BOOL readOnly);
