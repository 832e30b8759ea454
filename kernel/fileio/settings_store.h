#pragma once

#include <string>
#include <vector>

#include "platform/base/registry.h"
#include "platform/com/stream.h"

// What users save under names: small data in the registry, larger data in files that the registry names.

/// Saved settings, byte for byte.
using SavedSettings = std::vector<BYTE>;

/// Where one kind of data lies.
struct SettingsPlace {
    LPCSTR key;  ///< below the user's root; it also says where the files are
    LPCSTR usualFolder;
    LPCSTR extension;
    DWORD largestInRegistry;
    bool endsPaths;  ///< the registry has a file's path with its terminator
};

/// Ends with a backslash. The user may have moved it; a folder that is gone is made anew in the usual place.
std::string SettingsFolder(const SettingsPlace& place);
// The folder that the user chose; S_FALSE when there is none, or the registry refuses.
HRESULT SetSettingsFolder(const SettingsPlace& place, LPCSTR folder);
HRESULT GetSettingsFolder(const SettingsPlace& place, LPSTR folder, DWORD size);

HRESULT ReadSettings(HKEY key, const std::string& valueName, SavedSettings* settings);
/// In place of what the value had. `subFolder` and `name` are for a file, which has a name that no other one has.
/// What the data is known by, in `others`, is stored in the same step. S_FALSE when the registry refuses.
HRESULT WriteSettings(const SettingsPlace& place, HKEY key, const std::string& valueName, const std::string& subFolder,
                      const std::string& name, const SavedSettings& settings,
                      const std::vector<RegistryValue>& others = {});
/// The value, then the file if there is one: nothing ever names a file that has gone.
LONG DeleteSettings(const SettingsPlace& place, HKEY key, const std::string& valueName);

/// Where a file that the registry names lies now: with a copied home it has come to one of another name.
std::string PresentPath(const std::string& path);

/// Of a file that the registry has just ceased to name. That goes to the disk first: a power failure would bring the
/// name back, but not the file.
bool DeleteUnusedFile(const std::string& path);

/// Everything before the stream's position; it stands at its start afterwards.
HRESULT ReadWholeStream(IStream* stream, SavedSettings* settings);
