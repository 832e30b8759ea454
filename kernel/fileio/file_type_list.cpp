#include "kernel/fileio/file_type_list.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <string>
#include <vector>

#include "platform/base/text.h"

namespace {

struct Entry {
    std::string extensions;
    std::string name;
    LONG index;
    DWORD flags;
    CLSID clsid;

    bool IsShown() const { return !name.empty() && !extensions.empty(); }
};

class FileTypeList final : public ComObject<IQvFileTypeList> {
public:
    FileTypeList(IQvFileIOManager* manager, const PlugInRecords& records) : manager_(manager), records_(records) {}

    HRESULT QueryInterface(REFIID iid, void** object) override {
        const HRESULT hr = ComObject::QueryInterface(iid, object);
        return hr == E_NOINTERFACE ? manager_->QueryInterface(iid, object) : hr;
    }

    HRESULT Build(const CLSID* classes, LONG count, DWORD access, DWORD flags) override {
        PlugInFilter filter{flags, {}, classes != nullptr};
        if (classes) filter.classes.assign(classes, classes + std::max<LONG>(count, 0));
        const auto part = std::find_if(AllParts.begin(), AllParts.end(),
                                       [access](PlugInPart each) { return AccessBit(each) == access; });
        if (part == AllParts.end()) return S_OK;
        for (const auto& record : records_) {
            const PlugInClass& offered = (*record)[*part];
            if (!IsAvailable(*record, access) || !filter.Passes(record->clsid) || !PassesStreamType(record->streamType))
                continue;
            if (required_ && !IsAvailable(*record, required_)) continue;
            entries_.push_back({offered.extensions, record->typeName, offered.index, flags, offered.clsid});
        }
        return S_OK;
    }

    HRESULT SetStreamTypeFilter(BOOL exact, DWORD type) override {
        isExact_ = exact;
        streamType_ = type;
        return S_OK;
    }
    HRESULT SetRequiredCapability(DWORD access) override {
        required_ = access;
        return S_OK;
    }
    HRESULT SetExtensionsOnly(BOOL only) override {
        extensionsOnly_ = only;
        return S_OK;
    }

    HRESULT AddEntry(LPCSTR extensions, LPCSTR name, LONG index, LONG position, DWORD flags,
                     const CLSID* clsid) override {
        const bool isInside = position >= 0 && position < static_cast<LONG>(entries_.size());
        entries_.insert(isInside ? entries_.begin() + position : entries_.end(),
                        {extensions ? extensions : "", name ? name : "", index, flags, clsid ? *clsid : GUID_NULL});
        return S_OK;
    }

    HRESULT JoinExtensions(LPCSTR name, LONG index, LONG position, DWORD flags, const CLSID* clsid) override {
        if (entries_.empty()) return S_OK;
        std::string joined;
        for (const Entry& entry : entries_)
            if (!entry.extensions.empty()) joined += entry.extensions + ';';
        return AddEntry(joined.c_str(), name, index, position, flags, clsid);
    }

    HRESULT Sort(BOOL descending) override {
        std::stable_sort(entries_.begin(), entries_.end(), [descending](const Entry& a, const Entry& b) {
            const int order = lstrcmpi(a.name.c_str(), b.name.c_str());
            return descending ? order > 0 : order < 0;
        });
        return S_OK;
    }

    HRESULT GetFilterString(LPSTR out, LONG* length, LONG* indexes, LONG* count) override {
        const LONG room = length ? *length : 0, indexRoom = count ? *count : 0;
        if (length) *length = 0;
        if (count) *count = 0;
        if (out && room > 0) *out = 0;
        if (entries_.empty()) return E_FAIL;

        const std::string text = FilterText();
        HRESULT hr = S_OK;
        if (out && room >= static_cast<LONG>(text.size()))
            std::memcpy(out, text.data(), text.size());
        else if (out)
            hr = E_FAIL;
        if (length) *length = static_cast<LONG>(text.size());
        if (indexes && indexRoom >= static_cast<LONG>(entries_.size()))
            for (const Entry& entry : entries_) *indexes++ = entry.index;
        if (count) *count = static_cast<LONG>(entries_.size());
        return hr;
    }

    HRESULT SetUserValues(DWORD, DWORD) override { return S_OK; }

    HRESULT Clear() override {
        entries_.clear();
        return S_OK;
    }

    HRESULT GetEntry(QVFILETYPE_ENTRY* out, LONG number) override {
        if (number < 0 || number >= static_cast<LONG>(entries_.size())) return E_FAIL;
        const Entry& entry = entries_[static_cast<std::size_t>(number)];
        *out = {};
        out->clsid = entry.clsid;
        out->index = entry.index;
        out->flags = entry.flags;
        lstrcpyn(out->name, entry.name.c_str(), sizeof out->name);
        lstrcpyn(out->extensions, entry.extensions.c_str(), sizeof out->extensions);
        return S_OK;
    }

    HRESULT GetCount(LONG* count) override {
        *count = static_cast<LONG>(entries_.size());
        return entries_.empty() ? E_FAIL : S_OK;
    }

private:
    static bool IsAvailable(const PlugInRecord& record, DWORD access) {
        return std::any_of(AllParts.begin(), AllParts.end(), [&](PlugInPart part) {
            return AccessBit(part) == access && record.Offers(part) &&
                   record[part].state != PlugInClass::State::Excluded;
        });
    }

    bool PassesStreamType(DWORD type) const {
        if (streamType_ == 0) return true;
        return isExact_ ? type == streamType_ : (type & streamType_) != 0;
    }

    /// Pairs of texts, each ended by NUL, and an empty one at the end.
    std::string FilterText() const {
        std::string text;
        for (const Entry& entry : entries_) {
            if (!entry.IsShown()) continue;
            if (!extensionsOnly_) {
                text += entry.name;
                if (!(entry.flags & QVFILETYPE_NAMEONLY)) text += " (" + entry.extensions + ')';
                text += '\0';
            }
            text += entry.extensions + '\0';
        }
        return text + '\0';
    }

    ComPtr<IQvFileIOManager> manager_;
    const PlugInRecords& records_;
    std::vector<Entry> entries_;
    BOOL isExact_ = FALSE;
    DWORD streamType_ = 0;
    DWORD required_ = 0;
    BOOL extensionsOnly_ = FALSE;
};

}  // namespace

IQvFileTypeList* NewFileTypeList(IQvFileIOManager* manager, const PlugInRecords& records) {
    return new (std::nothrow) FileTypeList(manager, records);
}
