#include <algorithm>

#include "installer/tarvexmsi/msi_data.h"
#include "installer/tarvexmsi/plugin_registry.h"
#include "platform/base/file.h"

// The effect packs take the places of their older selves, and the users' presets follow to the effects' new class ids.

namespace {

constexpr DWORD Pack1 = 1, Pack2 = 2, Pack3 = 4, TrackEffects = 8;

struct PresetRow {
    DWORD mask;
    LPCSTR current, olderA, olderB;
};
constexpr PresetRow PresetRows[] = {
    {Pack1, "{28D9F1E0-6ECC-11D0-AEBC-00A0C9053912}", "{28D9F1E0-6ECC-11D0-AEBC-0000008FBE7A}",
     "{28D9F1E0-6ECC-11D0-AEBC-00AA006BA2BA}"},
    {Pack1, "{54F29260-79B1-11D0-AEBC-00A0C9053912}", "{54F29260-79B1-11D0-AEBC-0000008FBE7A}",
     "{54F29260-79B1-11D0-AEBC-00AA006BA2BA}"},
    {Pack1, "{607682E0-6E21-11D0-AEBC-00A0C9053912}", "{607682E0-6E21-11D0-AEBC-0000008FBE7A}",
     "{607682E0-6E21-11D0-AEBC-00AA006BA2BA}"},
    {Pack1, "{7298A3E0-78EE-11D0-AEBC-00A0C9053912}", "{7298A3E0-78EE-11D0-AEBC-0000008FBE7A}",
     "{7298A3E0-78EE-11D0-AEBC-00AA006BA2BA}"},
    {Pack1, "{B97C0F22-196D-11D1-B99B-00A0C9053912}", "{5FF5B4A0-858F-11d0-AEBC-0000008FBE7A}",
     "{5FF5B4A0-858F-11d0-AEBC-00AA006BA2BA}"},
    {Pack1, "{ED1B4100-93BE-11D0-AEBC-00A0C9053912}", "{ED1B4100-93BE-11D0-AEBC-0000008FBE7A}",
     "{ED1B4100-93BE-11D0-AEBC-00AA006BA2BA}"},
    {Pack2, "{026D0AA0-9BB9-11D0-AEBC-00A0C9053912}", "{026D0AA0-9BB9-11D0-AEBC-0000008FBE7A}",
     "{026D0AA0-9BB9-11D0-AEBC-00AA006BA2BA}"},
    {Pack2, "{8B7226EE-4584-11D1-B4CB-00A0C9270A10}", "{8B7226EE-4584-11D1-B4CB-0000008FBE7A}",
     "{8B7226EE-4584-11D1-B4CB-00AA006BA2BA}"},
    {Pack2, "{A8448720-96FD-11D0-AEBC-00A0C9053912}", "{A8448720-96FD-11D0-AEBC-0000008FBE7A}",
     "{A8448720-96FD-11D0-AEBC-00AA006BA2BA}"},
    {Pack2, "{B97C0F23-196D-11D1-B99B-00A0C9053912}", "{B97C0F23-196D-11D1-B99B-0000008FBE7A}",
     "{B97C0F23-196D-11D1-B99B-00AA006BA2BA}"},
    {Pack2, "{D616F3E0-D622-11CE-AAC5-0020AF0B99A3}", "{D616F3E0-D622-11CE-AAC5-0000008FBE7A}",
     "{D616F3E0-D622-11CE-AAC5-00AA006BA2BA}"},
    {Pack2, "{F3B8E880-B4E0-11D0-AEBC-00A0C9053912}", "{F3B8E880-B4E0-11D0-AEBC-0000008FBE7A}",
     "{F3B8E880-B4E0-11D0-AEBC-00AA006BA2BA}"},
    {Pack3, "{39224540-6F92-11D0-AEBC-00A0C9053912}", "{39224540-6F92-11D0-AEBC-0000008FBE7A}",
     "{39224540-6F92-11D0-AEBC-00AA006BA2BA}"},
    {Pack3, "{3F901A20-79BE-11D0-AEBC-00A0C9053912}", "{3F901A20-79BE-11D0-AEBC-0000008FBE7A}",
     "{3F901A20-79BE-11D0-AEBC-00AA006BA2BA}"},
    {Pack3, "{9E3E4540-8339-11D0-AEBC-00A0C9053912}", "{9E3E4540-8339-11D0-AEBC-0000008FBE7A}",
     "{9E3E4540-8339-11D0-AEBC-00AA006BA2BA}"},
    {Pack3, "{D6802BA0-A056-11D0-AEBC-00A0C9053912}", "{D6802BA0-A056-11D0-AEBC-0000008FBE7A}",
     "{D6802BA0-A056-11D0-AEBC-00AA006BA2BA}"},
    {Pack3, "{F09F6980-7845-11D0-AEBC-00A0C9053912}", "{F09F6980-7845-11D0-AEBC-0000008FBE7A}",
     "{F09F6980-7845-11D0-AEBC-00AA006BA2BA}"},
    {Pack3, "{FDB0D300-6F82-11D0-AEBC-00A0C9053912}", "{FDB0D300-6F82-11D0-AEBC-0000008FBE7A}",
     "{FDB0D300-6F82-11D0-AEBC-00AA006BA2BA}"},
    {TrackEffects, "{260DF3E1-AC77-11d2-9E93-00C04F68BE44}", "{F75903B5-043F-11d4-8D09-0000008FBE7A}",
     "{F75903B5-043F-11d4-8D09-00AA006BA2BA}"},
    {TrackEffects, "{23C9F225-40EC-11d2-9D36-00C04F8EDC1E}", "{F75903BA-043F-11d4-8D09-0000008FBE7A}",
     "{F75903BA-043F-11d4-8D09-00AA006BA2BA}"},
    {TrackEffects, "{8CB69A0A-10E8-11d2-9B89-00104B8D13C2}", "{F75903AE-043F-11d4-8D09-0000008FBE7A}",
     "{F75903AE-043F-11d4-8D09-00AA006BA2BA}"},
    {TrackEffects, "{869419DD-501F-11d3-8CDC-00C04F6B8E4C}", "{F75903A7-043F-11d4-8D09-0000008FBE7A}",
     "{F75903A7-043F-11d4-8D09-00AA006BA2BA}"},
};

/// What a pack is called in properties, files and keys. Each has its number in its names.
struct PackNames {
    explicit PackNames(const std::string& n)
        : feature("plindra" + n),
          key("orstiva" + n + "_dll"),
          uninstall("ORSTIVA" + n),
          log("orstiva" + n + ".isu"),
          title("Plindra " + n),
          file("qvplindra" + n) {}
    std::string feature, key, uninstall, log, title, file;
};

bool IsStandalone(MSIHANDLE session) { return Property(session, "QvStandalone") == "YES"; }

bool Unregister(const std::string& file) {
    return QvMsiLib_RunAndWait(SystemProgram("regsvr32") + " /u /s \"" + file + '"') == 0;
}

void RemoveStandalonePack(MSIHANDLE session, const PackNames& pack, const std::string& file) {
    const UniqueKey uninstall = OpenKey(HKEY_LOCAL_MACHINE, "SOFTWARE\\Microsoft\\Windows\\CurrentVersion\\Uninstall");
    if (file.empty() || !uninstall || !OpenKey(uninstall.get(), pack.uninstall)) return;
    QvMsiLib_DeleteKeyTree(uninstall.get(), pack.uninstall);
    if (!Unregister(file)) return;
    const std::string folder = FolderOf(file);
    for (const std::string& name : {pack.uninstall + ".cnt", pack.uninstall + ".hlp", pack.uninstall + ".log",
                                    "uex_" + pack.feature + ".exe", "uin_" + pack.feature + ".exe", pack.log})
        DeleteFileOf(folder + name);
    DeleteFileOf(file);
    MsiSetPropertyA(session, "APPDIR", folder.c_str());
}

bool IsAnotherFile(const std::string& a, const std::string& b) {
    FileIdentity first, second;
    return GetFileIdentity(a.c_str(), &first) && GetFileIdentity(b.c_str(), &second) && !(first == second);
}

/// The record of the pack names its new file, and the old ones go with their counts.
void ReplaceFiles(const PackNames& pack, const std::string& oldFile, const std::string& newFile) {
    const std::string folder = FolderOf(oldFile), base = folder + pack.file;
    const UniqueKey plugIn = OpenKey(HKEY_LOCAL_MACHINE, std::string(PlugInsKey) + '\\' + pack.title);
    const UniqueKey files = plugIn ? OpenKey(plugIn.get(), "Files") : nullptr;
    if (plugIn) StoreText(plugIn.get(), "KeyFile", newFile);
    DWORD users = 0;
    for (LPCSTR extension : {".chm", ".hlp", ".dll"}) {
        const std::string path = base + extension;
        if (!DeleteFileOf(path) || !files) continue;
        for (const RegistryValue& value : ValuesOf(files.get())) {
            if (!IsSamePath(value.name, path)) continue;
            if (extension == std::string(".chm")) LoadNumber(files.get(), value.name, &users);
            RegDeleteValue(files.get(), value.name.c_str());
        }
    }
    if (files)
        for (const RegistryValue& value : ValuesOf(files.get()))
            if (DWORD word = 0; LoadNumber(files.get(), value.name, &word))
                SaveNumber(files.get(), value.name, word | users);
    if (folder.size() > 3) RemoveDirectory(folder.substr(0, folder.size() - 1).c_str());
}

void PointPackAt(const PackNames& pack, const std::string& oldFile, const std::string& newFile) {
    if (IsAnotherFile(oldFile, newFile) && Unregister(oldFile)) ReplaceFiles(pack, oldFile, newFile);
    // The effects are looked for again.
    if (const UniqueKey cache = OpenKey(HKEY_LOCAL_MACHINE, "Software\\Quorvane\\Tarvex\\5.0\\DXCache"))
        for (LPCSTR name : {"CheckSumAM1Track", "CheckSumDX5Track"}) RegDeleteValue(cache.get(), name);
}

bool HasValue(HKEY key, const std::string& name) {
    return RegQueryValueEx(key, name.c_str(), nullptr, nullptr, nullptr, nullptr) == ERROR_SUCCESS;
}

std::string FreeName(HKEY key, const std::string& name) {
    if (!HasValue(key, name)) return name;
    std::string free = name + " (old)";
    for (int number = 1; HasValue(key, free); ++number) free = name + " (old" + std::to_string(number) + ')';
    return free;
}

void MovePresets(HKEY presets, const std::string& older, const std::string& current) {
    const UniqueKey source = OpenKey(presets, older);
    if (!source) return;
    if (const UniqueKey target = CreateKey(presets, current))
        for (const RegistryValue& value : ValuesOf(source.get()))
            if (RegSetValues({{target.get(), FreeName(target.get(), value.name), value.type, value.data}}) ==
                ERROR_SUCCESS)
                RegDeleteValue(source.get(), value.name.c_str());
    for (const std::string& name : {current, older})
        if (const UniqueKey key = OpenKey(presets, name);
            key && ValuesOf(key.get()).empty() && SubKeysOf(key.get()).empty())
            QvMsiLib_DeleteKeyTree(presets, name);
}

void MoveAllPresets(DWORD mask) {
    for (const auto& [root, path] : {std::pair{HKEY_CURRENT_USER, "Software\\DirectShow\\Presets"},
                                     {HKEY_USERS, ".DEFAULT\\Software\\DirectShow\\Presets"}}) {
        const UniqueKey presets = OpenKey(root, path);
        if (!presets) continue;
        for (LPCSTR PresetRow::*older : {&PresetRow::olderB, &PresetRow::olderA})
            for (const PresetRow& row : PresetRows)
                if (row.mask & mask) MovePresets(presets.get(), row.*older, row.current);
    }
}

}  // namespace

extern "C" UINT QvMsiLib_MigratePlindraPresets(MSIHANDLE session) {
    DWORD mask = 0;
    for (const auto& [number, bit] : {std::pair{"1", Pack1}, {"2", Pack2}, {"3", Pack3}}) {
        const PackNames pack(number);
        const bool isStandalone = IsStandalone(session);
        if (ItemProperty(session, pack.feature, "key") != pack.key) continue;
        if (isStandalone && !IsInstalled(QvMsiLib_GetFeatureAction(session, pack.feature))) continue;
        mask |= bit;
        const std::string file = ServerPath(ItemProperty(session, pack.feature, "CLSID"));
        if (isStandalone) RemoveStandalonePack(session, pack, file);
        const std::string oldFile = ServerPath(ItemProperty(session, pack.feature, "CLSID_NEW"));
        if (oldFile.empty()) continue;
        PointPackAt(pack, oldFile, file);
        QvMsiLib_RegisterServer(file);
    }
    if (ItemProperty(session, "corrada", "key") == "corrada_exe" &&
        IsInstalled(QvMsiLib_GetFeatureAction(session, "trkfx")))
        mask |= TrackEffects;
    MoveAllPresets(mask);
    return ERROR_SUCCESS;
}
