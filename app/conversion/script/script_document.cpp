#include "app/conversion/script/script_document.h"

#include "app/conversion/script/render_templates.h"
#include "app/conversion/script/script_templates.h"
#include "app/preferences.h"
#include "kernel/runtime/registry.h"
#include "platform/base/file.h"
#include "platform/base/text.h"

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
