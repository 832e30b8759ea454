#include "plugins/windowsmedia/template_store.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <string>

#include "kernel/runtime/registry.h"
#include "kernel/runtime/results.h"
#include "platform/base/memory.h"
#include "platform/base/text.h"
#include "platform/controls/combo_box.h"
#include "plugins/windowsmedia/builtin_templates.h"

namespace {

constexpr char StoreKey[] = "Software\\Quorvane\\Streaming Templates\\WMF Templates";
constexpr DWORD StoreVersion = 1000;
constexpr const char* Places[] = {"System", "Custom"};
constexpr DWORD LargestNumber = 42000;  ///< so many numbers without a template end a list

std::string PlaceKey(const char* place) { return std::string(StoreKey) + '\\' + place; }

struct Value {
    DWORD type = REG_NONE;
    std::vector<BYTE> data;
};

std::optional<Value> ReadValue(HKEY key, LPCSTR name) {
    Value value;
    DWORD size = 0;
    if (RegQueryValueEx(key, name, nullptr, &value.type, nullptr, &size) != ERROR_SUCCESS) return {};
    value.data.resize(size);
    if (RegQueryValueEx(key, name, nullptr, &value.type, value.data.data(), &size) != ERROR_SUCCESS) return {};
    return value;
}

std::optional<DWORD> ReadNumber(HKEY key, LPCSTR name) {
    const std::optional<Value> value = ReadValue(key, name);
    DWORD number = 0;
    if (!value || value->type != REG_DWORD || value->data.size() != sizeof number) return {};
    std::memcpy(&number, value->data.data(), sizeof number);
    return number;
}

std::optional<GUID> ReadId(HKEY key) {
    const std::optional<Value> value = ReadValue(key, "Id");
    GUID id;
    if (!value || value->type != REG_BINARY || value->data.size() != sizeof id) return {};
    std::memcpy(&id, value->data.data(), sizeof id);
    return id;
}

std::string ReadText(HKEY key, LPCSTR name) {
    const std::optional<Value> value = ReadValue(key, name);
    if (!value) return {};
    std::u16string text(value->data.size() / sizeof(WCHAR), u'\0');
    std::memcpy(text.data(), value->data.data(), text.size() * sizeof(WCHAR));
    return FromWide(text.substr(0, text.find(u'\0')));
}

/// Calls for each template of a place until the answer is false.
template <typename Each>
void ForEachTemplate(const char* place, const Each& each) {
    const UniqueKey all = OpenKey(HKEY_LOCAL_MACHINE, PlaceKey(place));
    char name[MAX_PATH];
    for (DWORD i = 0; all && RegEnumKey(all.get(), i, name, sizeof name) == ERROR_SUCCESS; ++i) {
        const UniqueKey key = OpenKey(all.get(), name);
        const std::optional<GUID> id = key ? ReadId(key.get()) : std::nullopt;
        if (id && !each(key.get(), *id, name)) return;
    }
}

struct Found {
    std::string path;
    bool isSystem = false;
    UniqueKey Open() const { return path.empty() ? UniqueKey() : OpenKey(HKEY_LOCAL_MACHINE, path); }
};

Found Find(REFGUID wanted, std::initializer_list<const char*> places = {Places[0], Places[1]}) {
    Found found;
    for (const char* const place : places)
        ForEachTemplate(place, [&](HKEY, REFGUID id, const char* name) {
            if (id == wanted && found.path.empty()) found = {PlaceKey(place) + '\\' + name, place == Places[0]};
            return found.path.empty();
        });
    return found;
}

UniqueKey NewTemplate(const char* place) {
    for (DWORD number = 1;; ++number) {
        const std::string path = PlaceKey(place) + '\\' + std::to_string(number);
        if (!OpenKey(HKEY_LOCAL_MACHINE, path)) return CreateKey(HKEY_LOCAL_MACHINE, path);
    }
}

/// The header, when the block is as long as it says.
std::optional<QVWMF_TEMPLATE_BLOCK> ReadHeader(const void* block, DWORD size) {
    QVWMF_TEMPLATE_BLOCK header;
    if (!block || size <= sizeof header) return {};
    std::memcpy(&header, block, sizeof header);
    const bool isWhole = header.size >= sizeof header && header.size <= size && header.entryBytes <= size - header.size;
    return isWhole ? std::optional(header) : std::nullopt;
}

HRESULT StoreEntry(HKEY key, const std::string& name, DWORD type, const BYTE* data, DWORD bytes) {
    DWORD first = 0;
    std::memcpy(&first, data, std::min<std::size_t>(bytes, sizeof first));
    if (name == "AudioFormat") StoreNumber(key, "UseAudio", bytes > 0);
    if (name == "VideoCodec") StoreNumber(key, "UseVideo", first != 0);
    if (bytes == 0) {
        RegDeleteValue(key, name.c_str());
        return S_OK;
    }
    return RegSetValueEx(key, name.c_str(), 0, type, data, bytes) == ERROR_SUCCESS ? S_OK : E_FAIL;
}

HRESULT StoreEntries(HKEY key, const QVWMF_TEMPLATE_BLOCK& header, const BYTE* entries) {
    DWORD left = header.entryBytes;
    for (DWORD i = 0; i < header.entries; ++i) {
        QVWMF_TEMPLATE_ENTRY entry;
        if (left < sizeof entry) return E_INVALIDARG;
        std::memcpy(&entry, entries, sizeof entry);
        if (entry.size < sizeof entry || entry.size > left || entry.dataBytes > left - entry.size) return E_INVALIDARG;
        const std::u16string_view name(entry.name, std::find(entry.name, std::end(entry.name), u'\0') - entry.name);
        const HRESULT hr = StoreEntry(key, FromWide(name), entry.type, entries + entry.size, entry.dataBytes);
        if (FAILED(hr)) return hr;
        entries += entry.size + entry.dataBytes;
        left -= entry.size + entry.dataBytes;
    }
    return S_OK;
}

template <typename T = char>
T* GlobalCopy(const void* data, std::size_t bytes) {
    auto* const copy = static_cast<T*>(GlobalLock(GlobalAlloc(GMEM_MOVEABLE, bytes)));
    if (copy) std::memcpy(copy, data, bytes);
    return copy;
}

LPSTR GlobalText(const std::string& text) { return GlobalCopy(text.c_str(), text.size() + 1); }

struct ComboItem {
    GUID id;
    char name[MAX_PATH];
};

ComboItem* ItemOf(HWND combo, LRESULT index) {
    const LRESULT data = SendMessage(combo, CB_GETITEMDATA, static_cast<WPARAM>(index), 0);
    return data == CB_ERR ? nullptr : reinterpret_cast<ComboItem*>(data);
}

struct Match {
    QVFIND_TEMPLATE pattern;
    std::size_t builtin;
};
constexpr Match Matches[] = {{{1, 0, 1, 0, 0}, 1},  {{1, 0, 1, 2, 0}, 2},   {{1, 0, 1, 3, 0}, 3},
                             {{1, 0, 2, 3, 0}, 4},  {{1, 0, 4, 3, 0}, 4},   {{1, 0, 16, 2, 0}, 7},
                             {{1, 0, 32, 0, 0}, 8}, {{1, 1, 1, 0, 1}, 9},   {{1, 1, 1, 0, 0}, 9},
                             {{1, 1, 1, 2, 1}, 10}, {{1, 1, 1, 2, 0}, 10},  {{1, 1, 2, 3, 1}, 12},
                             {{1, 1, 4, 3, 1}, 12}, {{1, 1, 16, 0, 1}, 14}, {{1, 1, 32, 3, 1}, 15}};

bool Fits(const QVFIND_TEMPLATE& row, const QVFIND_TEMPLATE& wanted) {
    if (row.bandwidth != wanted.bandwidth) return false;
    const bool isSlow = row.bandwidth == 1;
    const bool hasSound = wanted.hasSound != 0, hasPictures = wanted.hasPictures != 0;
    if (isSlow && (hasSound != (row.hasSound != 0) || (hasSound && row.soundKind != wanted.soundKind))) return false;
    return hasPictures == (row.hasPictures != 0) && !(isSlow && hasPictures && row.pictureKind != wanted.pictureKind);
}

HRESULT ListPlace(const char* place, tQVLIST* list, DWORD flags) {
    const UniqueKey all = OpenKey(HKEY_LOCAL_MACHINE, PlaceKey(place));
    if (!all) return E_FAIL;
    DWORD count = 0;
    RegQueryInfoKey(all.get(), nullptr, nullptr, nullptr, &count, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                    nullptr);
    for (DWORD number = 1, misses = 0; count > 0 && misses < LargestNumber; ++number) {
        const UniqueKey key = OpenKey(all.get(), std::to_string(number));
        misses = key ? 0 : misses + 1;
        if (!key) continue;
        --count;
        const std::optional<GUID> id = ReadId(key.get());
        const bool isLocked = ReadNumber(key.get(), "DisableEdit").value_or(0) != 0;
        const bool hasVideo = ReadNumber(key.get(), "UseVideo").value_or(0) != 0;
        if (!id || (flags & QVWMFLIST_EDITABLE && isLocked) || (flags & QVWMFLIST_AUDIOONLY && hasVideo)) continue;
        const QVWMF_TEMPLATE_ITEM item{*id,
                                       hasVideo,
                                       !isLocked,
                                       isLocked,
                                       GlobalText(ReadText(key.get(), "Name")),
                                       GlobalText(ReadText(key.get(), "Description")),
                                       nullptr};
        const void* const copy = GlobalCopy<void>(&item, sizeof item);
        if (const HRESULT hr = QvList_InsertList(list, list->count, &copy, 1); FAILED(hr)) return hr;
    }
    return S_OK;
}

}  // namespace

BOOL QvWMF_Initialize(HINSTANCE) {
    const std::string system = PlaceKey(Places[0]);
    if (const UniqueKey key = OpenKey(HKEY_LOCAL_MACHINE, system);
        key && ReadNumber(key.get(), "Version") == StoreVersion)
        return TRUE;
    QvRegDeleteKey(HKEY_LOCAL_MACHINE, system.c_str());
    HRESULT hr = S_OK;
    for (std::size_t i = 0; i < BuiltinTemplateCount; ++i) {
        const std::vector<BYTE> block = BuiltinTemplate(i);
        hr = QvWMF_RestoreTemplateData(block.data(), static_cast<DWORD>(block.size()));
    }
    if (SUCCEEDED(hr)) StoreNumber(CreateKey(HKEY_LOCAL_MACHINE, system).get(), "Version", StoreVersion);
    return TRUE;
}

void QvWMF_Terminate() {}

HRESULT QvWMF_GetTemplateData(const GUID* id, void** out, DWORD* size) {
    *out = nullptr;
    const Found found = Find(*id);
    const UniqueKey key = found.Open();
    if (!key) return E_FAIL;
    TemplateBlockWriter block(*id, found.isSystem, ReadNumber(key.get(), "Version").value_or(0));
    char name[200];
    for (DWORD i = 0, nameSize = sizeof name;
         RegEnumValue(key.get(), i, name, &nameSize, nullptr, nullptr, nullptr, nullptr) == ERROR_SUCCESS;
         ++i, nameSize = sizeof name)
        if (const std::optional<Value> value = ReadValue(key.get(), name))
            block.Add(name, value->type, value->data.data(), value->data.size());
    *size = static_cast<DWORD>(block.Block().size());
    *out = GlobalCopy<void>(block.Block().data(), block.Block().size());
    return *out ? S_OK : E_OUTOFMEMORY;
}

/// Nothing replaces a template of the system that is as new.
HRESULT QvWMF_RestoreTemplateData(const void* block, DWORD size) {
    const std::optional<QVWMF_TEMPLATE_BLOCK> header = ReadHeader(block, size);
    if (!header) return E_INVALIDARG;
    const char* const place = Places[header->isSystem ? 0 : 1];
    UniqueKey key = Find(header->id, {place}).Open();
    if (key && header->isSystem) {
        const std::optional<DWORD> version = ReadNumber(key.get(), "Version");
        if (!version) return E_FAIL;
        if (*version >= header->version) return S_OK;
    }
    if (!key) key = NewTemplate(place);
    return key ? StoreEntries(key.get(), *header, static_cast<const BYTE*>(block) + header->size) : E_FAIL;
}

HRESULT QvWMF_DoesTemplateExist(const void* block, DWORD size) {
    const std::optional<QVWMF_TEMPLATE_BLOCK> header = ReadHeader(block, size);
    if (!header) return E_INVALIDARG;
    return Find(header->id, {Places[header->isSystem ? 0 : 1]}).Open() ? S_OK : QV_E_NOTFOUND;
}

LONG QvWMF_GetResampleRate(const GUID* id) {
    const UniqueKey key = Find(*id).Open();
    return key ? static_cast<LONG>(ReadNumber(key.get(), "ResampleRate").value_or(DWORD(-1))) : -1;
}

HRESULT QvWMF_GetTemplateWfx(const GUID* id, WAVEFORMATEX** format) {
    *format = nullptr;
    const UniqueKey key = Find(*id).Open();
    if (!key || !ReadNumber(key.get(), "UseAudio").value_or(0)) return E_FAIL;
    const std::optional<Value> value = ReadValue(key.get(), "AudioFormat");
    if (!value || value->type != REG_BINARY || value->data.size() < sizeof(WAVEFORMATEX)) return E_FAIL;
    *format = GlobalCopy<WAVEFORMATEX>(value->data.data(), value->data.size());
    return *format ? S_OK : E_OUTOFMEMORY;
}

BOOL QvWMF_IsWMA(const GUID* id) {
    const UniqueKey key = Find(*id).Open();
    return key && ReadNumber(key.get(), "UseVideo") == DWORD{0};
}

HRESULT QvWMF_GetTemplateInfo(const GUID* id, QVASF3_TEMPLATE_INFO* information, DWORD flags) {
    const UniqueKey key = Find(*id).Open();
    if (!key) return E_FAIL;
    information->hasVideo = ReadNumber(key.get(), "UseVideo").value_or(0);
    if (flags & QVWMFINFO_NAME)
        lstrcpyn(information->name, ReadText(key.get(), "Name").c_str(), static_cast<int>(sizeof information->name));
    if (flags & QVWMFINFO_DESCRIPTION) {
        const std::optional<Value> value = ReadValue(key.get(), "Description");
        if (!value || !information->description)
            information->descriptionSize = value ? static_cast<DWORD>(value->data.size() + 1) : 0;
        else
            lstrcpyn(information->description, ReadText(key.get(), "Description").c_str(),
                     static_cast<int>(information->descriptionSize));
    }
    if (flags & QVWMFINFO_DETAILS) {
        if (information->details)
            *information->details = '\0';
        else
            information->detailsSize = 0;
    }
    return S_OK;
}

HRESULT QvWMF_GetMatchingTemplate(const QVFIND_TEMPLATE* wanted, GUID* id) {
    for (const Match& match : Matches) {
        if (!Fits(match.pattern, *wanted)) continue;
        std::memcpy(id, BuiltinTemplate(match.builtin).data() + offsetof(QVWMF_TEMPLATE_BLOCK, id), sizeof *id);
        return S_OK;
    }
    return E_FAIL;
}

HRESULT QvWMF_GetTemplateList(tQVLIST* list, DWORD flags) {
    const HRESULT hr = ListPlace(Places[0], list, flags);
    ListPlace(Places[1], list, flags);
    return hr;
}

HRESULT QvWMF_GetTemplateListEx(tQVLIST** list, DWORD flags) {
    const HRESULT hr = QvList_CreateExZ(list, sizeof(void*), 0, 0, 0, 0, 0, 0);
    return FAILED(hr) ? hr : QvWMF_GetTemplateList(*list, flags);
}

HRESULT QvWMF_FreeTemplateList(tQVLIST* list) {
    for (LONG i = 0; i < list->count; ++i) {
        auto* const item = QvList_Item<QVWMF_TEMPLATE_ITEM>(list, i);
        for (void* const block : {static_cast<void*>(item->name), static_cast<void*>(item->description),
                                  static_cast<void*>(item->further), static_cast<void*>(item)})
            if (block) GlobalFree(GlobalHandle(block));
    }
    return QvList_DeleteList(list, 0, list->count, TRUE);
}

HRESULT QvWMF_FreeTemplateListEx(tQVLIST** list) {
    QvWMF_FreeTemplateList(*list);
    return QvList_Destroy(std::exchange(*list, nullptr));
}

HRESULT QvWMF_FillTemplatesCombo(HWND combo, BOOL withSystem, BOOL withCustom, BOOL editableOnly) {
    for (const char* const place : Places) {
        const bool isCustom = place == Places[1];
        if (!(isCustom ? withCustom : withSystem)) continue;
        ForEachTemplate(place, [&](HKEY key, REFGUID id, const char*) {
            const std::string name = ReadText(key, "Name");
            const bool isLocked = ReadNumber(key, "DisableEdit").value_or(0) != 0;
            if (name.empty() || (isCustom && editableOnly && isLocked)) return true;
            auto* const item = new ComboItem{id, {}};
            lstrcpyn(item->name, name.c_str(), static_cast<int>(sizeof item->name));
            const LRESULT index = SendMessage(combo, CB_ADDSTRING, 0, item->name);
            SendMessage(combo, CB_SETITEMDATA, static_cast<WPARAM>(index), item);
            return true;
        });
    }
    SendMessage(combo, CB_SETCURSEL, 0, 0);
    return S_OK;
}

HRESULT QvWMF_FreeTemplatesCombo(HWND combo) {
    for (LRESULT i = SendMessage(combo, CB_GETCOUNT, 0, 0); i-- > 0;) delete ItemOf(combo, i);
    SendMessage(combo, CB_RESETCONTENT, 0, 0);
    return S_OK;
}

GUID QvWMF_GetTemplatesComboUUID(HWND combo, LONG index) {
    const ComboItem* const item = ItemOf(combo, index);
    return item ? item->id : GUID_NULL;
}
