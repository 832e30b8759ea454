#include "app/conversion/script_document.h"

#include <algorithm>

#include "app/conversion/render_templates.h"
#include "app/preferences.h"
#include "kernel/runtime/path.h"
#include "kernel/runtime/registry.h"
#include "platform/base/file.h"
#include "platform/base/text.h"
#include "platform/base/thread.h"

// ---- The lock

ScriptLock::ScriptLock() : owner_(GetCurrentThreadId()) {}

std::vector<ScriptLock::Reader>::iterator ScriptLock::FindReader(DWORD thread) {
    return std::find_if(readers_.begin(), readers_.end(),
                        [&](const Reader& reader) { return reader.thread == thread; });
}

void ScriptLock::WaitForChange(std::unique_lock<Lock>& guard) {
    const UniqueHandle freed(CreateEvent(nullptr, TRUE, FALSE, nullptr));
    waiting_.push_back(freed.get());
    guard.unlock();
    WaitForSingleObject(freed.get(), INFINITE);
    guard.lock();
}

/// Each has an event of its own, so that no other one can take the news away.
void ScriptLock::TellWaiting() {
    for (const HANDLE freed : std::exchange(waiting_, {})) SetEvent(freed);
}

void ScriptLock::LockWrite() {
    std::unique_lock guard(lock_);
    const bool isFirst = ++writerDepth_ == 1;
    while (isFirst && !readers_.empty()) WaitForChange(guard);
}

void ScriptLock::UnlockWrite() {
    std::lock_guard guard(lock_);
    writerDepth_ = std::max(writerDepth_ - 1, 0);
    if (writerDepth_ == 0) TellWaiting();
}

void ScriptLock::LockRead() {
    const DWORD thread = GetCurrentThreadId();
    if (IsOwner()) return;
    std::unique_lock guard(lock_);
    while (writerDepth_ > 0 && FindReader(thread) == readers_.end()) WaitForChange(guard);
    const auto reader = FindReader(thread);
    if (reader == readers_.end())
        readers_.push_back({thread, 1});
    else
        ++reader->depth;
}

void ScriptLock::UnlockRead() {
    if (IsOwner()) return;
    std::lock_guard guard(lock_);
    const auto reader = FindReader(GetCurrentThreadId());
    if (reader != readers_.end() && --reader->depth == 0) {
        readers_.erase(reader);
        TellWaiting();
    }
}

DWORD ScriptLock::SetOwner(DWORD thread) { return owner_.exchange(thread); }
bool ScriptLock::IsOwner() const { return owner_ == GetCurrentThreadId(); }

// ---- The document

ScriptDocument::ScriptDocument() {
    output.keepsFormat = preferences.keepsFormat != FALSE;
    output.usesSourceFolder = preferences.usesSourceFolder != FALSE;
    output.keepsName = preferences.keepsNames != FALSE;
    output.keepsSubFolders = preferences.keepsSubFolders != FALSE;
    output.destinationFolder = preferences.destinationFolder;
    output.appendedText = preferences.appendedText;
    output.templateName = preferences.outputTemplate;
    QvGuidFromString(preferences.outputFormat, &output.format);
    if (output.destinationFolder.empty()) output.destinationFolder = DocumentsFolder();
}

ScriptDocument::~ScriptDocument() {
    FxChain_Clear(&effects);
    Prefs_SetText(preferences.lastScript, isUntitled ? "" : path);
}

ScriptDocument* Script_Create() { return new (std::nothrow) ScriptDocument; }

namespace {

constexpr CLSID MpegWriter{0x50851144, 0x8453, 0x41E1, {0xAF, 0x3D, 0x7D, 0x43, 0x87, 0x50, 0x76, 0x57}};

/// Where the script's own format isn't installed: MPEG, whose default template suits any film, or else the first one
/// there is.
void ChooseInstalledFormat(ScriptDocument* script) {
    ComPtr<IQvRenderFileClass> renderer;
    WCHAR name[MAX_PATH]{};
    if (SUCCEEDED(program.fileIO->GetRendererClassByID(renderer.Out(), script->output.format))) return;
    if (FAILED(program.fileIO->GetRendererClassByID(renderer.Out(), MpegWriter)) &&
        FAILED(program.fileIO->GetRendererClass(renderer.Out(), 0)))
        return;
    renderer->GetClassID(&script->output.format);
    renderer->TemplateName(0, name, MAX_PATH);
    script->output.templateName = FromWide(name);
}

void KeepDefaults(const ScriptDocument& script, Preferences& record) {
    const OutputSettings& output = script.output;
    record.keepsFormat = output.keepsFormat;
    record.usesSourceFolder = output.usesSourceFolder;
    record.keepsNames = output.keepsName;
    record.keepsSubFolders = output.keepsSubFolders;
    Prefs_SetText(record.destinationFolder, output.destinationFolder);
    Prefs_SetText(record.appendedText, output.appendedText);
    Prefs_SetText(record.lastScript, script.isUntitled ? "" : script.path);
}

}  // namespace

ScriptDocument* Script_CreateUsual() {
    ScriptDocument* const script = Script_Create();
    if (script) ChooseInstalledFormat(script);
    return script;
}

ULONG Script_Release(ScriptDocument* script) {
    if (script) script->Release();
    return 0;
}

ScriptDocument* Script_MakeCurrent(ScriptDocument* script) {
    ScriptDocument* const previous = std::exchange(program.script, script);
    NoteChange(CHANGE_ALL, CHANGE_ALL);
    if (previous == script) return nullptr;
    return previous;
}

void Script_SetModified(ScriptDocument* script) {
    script->isModified = true;
    if (script == program.script) NoteChange(CHANGE_TITLE);
}

void Script_Lock(ScriptDocument* script, BOOL write) {
    if (!script) return;
    if (write)
        script->lock.LockWrite();
    else
        script->lock.LockRead();
}

void Script_Unlock(ScriptDocument* script, BOOL write) {
    if (!script) return;
    if (write)
        script->lock.UnlockWrite();
    else
        script->lock.UnlockRead();
}

DWORD Script_SetOwnerThread(ScriptDocument* script, DWORD thread) { return script->lock.SetOwner(thread); }
BOOL Script_IsOwnerThread(const ScriptDocument* script) { return script->lock.IsOwner() ? TRUE : FALSE; }

void Script_KeepDefaults(const ScriptDocument& script) { KeepDefaults(script, preferences); }

void Script_StoreDefaults(const ScriptDocument& script) {
    Preferences record = preferences;
    KeepDefaults(script, record);
    QvGuidToString(&script.output.format, record.outputFormat, sizeof record.outputFormat);
    Prefs_SetText(record.outputTemplate, script.output.templateName);
    Prefs_SaveScriptFields(&record);
}

void Script_RestoreTemplate(const ScriptDocument& script) {
    const OutputSettings& output = script.output;
    ComPtr<IQvRenderFileClass> renderer;
    IStream* const settings = script.templateSettings.Get();
    if (!settings || !program.fileIO) return;
    if (FAILED(program.fileIO->GetRendererClassByID(renderer.Out(), output.format))) return;
    const ManagerLock lock(program.fileIO);
    const std::string& name = output.templateName;
    const bool isOfOther = Render_IsOfOtherScript(program.fileIO, *renderer.Get(), name, settings);
    if (!isOfOther && Render_HasTemplate(program.fileIO, renderer.Get(), name)) return;
    settings->Seek(0, STREAM_SEEK_SET, nullptr);
    if (FAILED(renderer->LoadSettings(settings)) || FAILED(program.fileIO->SaveTemplate(renderer.Get(), nullptr, 0)))
        return;
    if (isOfOther) Render_NoteOfScript(program.fileIO, *renderer.Get(), name);
}

std::shared_ptr<const ScriptCopy> Script_Copy(const ScriptDocument* script) {
    Script_RestoreTemplate(*script);
    const OutputSettings& output = script->output;
    // A disk that nothing goes to can be removed.
    const FollowedFolder destination =
        output.usesSourceFolder ? FollowedFolder() : FollowedFolder(output.destinationFolder);
    return std::make_shared<const ScriptCopy>(
        ScriptCopy{output, script->metadata, FxChain_Copy(&script->effects), destination,
                   Render_CopyTemplate(program.fileIO, output.format, output.templateName)});
}

// ---- Files as streams

FileStream::~FileStream() { Close(); }

void FileStream::Close() {
    if (file_ != INVALID_HANDLE_VALUE) CloseHandle(std::exchange(file_, INVALID_HANDLE_VALUE));
}

HRESULT FileStream::Open(const std::string& path, bool readOnly) {
    Close();
    file_ = readOnly ? CreateFile(path.c_str(), GENERIC_READ, FILE_SHARE_READ, nullptr, OPEN_EXISTING, 0, nullptr)
                     : CreateFile(path.c_str(), GENERIC_READ | GENERIC_WRITE, 0, nullptr, CREATE_ALWAYS, 0, nullptr);
    return file_ == INVALID_HANDLE_VALUE ? E_INVALIDARG : S_OK;
}

HRESULT FileStream::QueryInterface(REFIID, void** object) {
    if (object) *object = nullptr;
    return E_NOTIMPL;
}

HRESULT FileStream::Read(void* data, ULONG bytes, ULONG* read) {
    if (file_ == INVALID_HANDLE_VALUE) return STG_E_READFAULT;
    if (!data) return STG_E_INVALIDPOINTER;
    DWORD got = 0;
    const BOOL isRead = ReadFile(file_, data, bytes, &got, nullptr);
    if (read) *read = got;
    return isRead && got == bytes ? S_OK : S_FALSE;
}

HRESULT FileStream::Write(const void* data, ULONG bytes, ULONG* written) {
    if (file_ == INVALID_HANDLE_VALUE) return STG_E_WRITEFAULT;
    if (!data) return STG_E_INVALIDPOINTER;
    DWORD done = 0;
    const BOOL isWritten = WriteFile(file_, data, bytes, &done, nullptr);
    if (written) *written = done;
    return isWritten ? S_OK : STG_E_WRITEFAULT;
}

HRESULT FileStream::Seek(LONGLONG distance, DWORD origin, ULONGLONG* position) {
    const LONGLONG result = SeekFile(file_, distance, origin);
    if (result < 0) return E_FAIL;
    if (position) *position = static_cast<ULONGLONG>(result);
    return S_OK;
}

FileStream* FileStream_Create() { return new (std::nothrow) FileStream; }
HRESULT FileStream_Open(FileStream* stream, LPCSTR path, BOOL readOnly) {
    return stream->Open(path, readOnly != FALSE);
}
