#pragma once

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "app/conversion/script/fx_chain.h"
#include "app/conversion/script/metadata.h"
#include "app/conversion/script/script_lock.h"
#include "app/program.h"
#include "platform/base/followed_folder.h"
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
std::shared_ptr<const ScriptCopy> Script_Copy(const ScriptDocument* script);
