/*
 * Answers which registered filters offer wanted kinds of pins, from the registry alone.
 * EnumMatchingFilters walks the ids under Filter, opens the CLSID key of each through Key, and
 * drops an id at the first test it fails. Survivors go as id and name into a list that is handed
 * to an enumerator, and GiveOut shapes such an entry into a REGFILTER.
 */
#include <string>

#include "platform/base/registry.h"
#include "platform/base/text.h"
#include "platform/com/list_enumerator.h"
#include "platform/filters/filter.h"

namespace {

constexpr DWORD UsualMerit = 0x600000;

struct RegisteredFilter {
    CLSID clsid;
    std::u16string name;
};

/// One block, which the name lies in behind the record.
REGFILTER* GiveOut(const RegisteredFilter& filter) {
    // The terminator counts: a name of 5 characters takes (5 + 1) * 2 = 12 bytes.
    const std::size_t nameBytes = (filter.name.size() + 1) * sizeof(WCHAR);
    auto* record = static_cast<REGFILTER*>(CoTaskMemAlloc(sizeof(REGFILTER) + nameBytes));
    if (!record) return nullptr;
    record->Clsid = filter.clsid;
    // Points just past the record, so freeing the record frees the name too; Name must not be
    // freed by itself.
    record->Name = reinterpret_cast<LPWSTR>(record + 1);
    std::memcpy(record->Name, filter.name.c_str(), nameBytes);
    return record;
}

// Owns an open registry key, null when it couldn't be opened. A copy would close the same handle
// twice, so there is none.
class Key {
public:
    Key(HKEY root, const std::string& path) {
        if (RegOpenKey(root, path.c_str(), &key_) != ERROR_SUCCESS) key_ = nullptr;
    }
    ~Key() {
        if (key_) RegCloseKey(key_);
    }
    Key(const Key&) = delete;
    Key& operator=(const Key&) = delete;
    explicit operator bool() const { return key_ != nullptr; }
    HKEY Get() const { return key_; }

    DWORD Number(LPCSTR name, DWORD otherwise) const {
        DWORD number = 0, type = REG_NONE, size = sizeof number;
        const bool isRead =
            RegQueryValueEx(key_, name, nullptr, &type, reinterpret_cast<BYTE*>(&number), &size) == ERROR_SUCCESS;
        // A value that is missing, of another type or not four bytes long counts as absent.
        return isRead && type == REG_DWORD && size == sizeof number ? number : otherwise;
    }
    std::vector<std::string> SubKeys() const {
        std::vector<std::string> names;
        char name[MAX_PATH];
        for (DWORD i = 0; key_ && RegEnumKey(key_, i, name, sizeof name) == ERROR_SUCCESS; ++i)
            names.emplace_back(name);
        return names;
    }

private:
    HKEY key_ = nullptr;
};

std::string GuidText(REFGUID guid) {
    // 38 characters with braces and hyphens, and the terminator.
    WCHAR text[39];
    StringFromGUID2(guid, text, std::size(text));
    return FromWide(text);
}

/// A pin of that direction with that kind of data, whatever its subtypes.
bool HasPin(const Key& pins, DWORD direction, REFGUID major) {
    for (const std::string& name : pins.SubKeys()) {
        const Key pin(pins.Get(), name);
        // The default ~direction can never equal direction, so a pin without a readable Direction
        // doesn't match. The last Key only tests that the subkey for the major type exists.
        if (pin && pin.Number("Direction", ~direction) == direction && Key(pin.Get(), "Types\\" + GuidText(major)))
            return true;
    }
    return false;
}

/// Reads how filters are registered: Filter\{class id} has the name, CLSID\{class id} the merit and the pins.
class FilterMapper final : public ComObject<IFilterMapper> {
public:
    HRESULT EnumMatchingFilters(IEnumRegFilters** filters, DWORD merit, BOOL inputNeeded, GUID inputMajor, GUID, BOOL,
                                BOOL outputNeeded, GUID outputMajor, GUID) override {
        if (!filters) return E_POINTER;
        std::vector<RegisteredFilter> found;
        // SubKeys returns a list of its own, so the temporary Key may close before the loop runs.
        for (const std::string& id : Key(HKEY_CLASSES_ROOT, "Filter").SubKeys()) {
            RegisteredFilter filter{};
            const Key clsid(HKEY_CLASSES_ROOT, "CLSID\\" + id), pins(clsid.Get(), "Pins");
            if (!clsid || !pins || CLSIDFromString(ToWide(id).c_str(), &filter.clsid) != S_OK) continue;
            // A filter without a Merit passes a request for 0x600000 and fails one for 0x600001.
            if (clsid.Number("Merit", UsualMerit) < merit) continue;
            if (inputNeeded && !HasPin(pins, PINDIR_INPUT, inputMajor)) continue;
            if (outputNeeded && !HasPin(pins, PINDIR_OUTPUT, outputMajor)) continue;
            char name[MAX_PATH] = "";
            // RegQueryValue overwrites the size, so it is set afresh for each filter.
            LONG size = sizeof name;
            if (RegQueryValue(HKEY_CLASSES_ROOT, ("Filter\\" + id).c_str(), name, &size) != ERROR_SUCCESS) continue;
            filter.name = ToWide(name);
            found.push_back(std::move(filter));
        }
        *filters = new ListEnumerator<IEnumRegFilters, REGFILTER*, RegisteredFilter>(std::move(found));
        return S_OK;
    }
};

// Initialising this constant is what registers the class; the value itself isn't read here.
[[maybe_unused]] const bool isRegistered = RegisterFilterClass<FilterMapper>(CLSID_FilterMapper);

}  // namespace
