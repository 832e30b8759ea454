#include "plugins/effects/filter_info.h"

#include <algorithm>
#include <string_view>

#include "plugins/effects/pack.h"

namespace {

class FilterInfo final : public ComObject<IQvFilterInfo> {
public:
    // A page follows each effect in the table.
    UINT GetCount() override { return static_cast<UINT>(PackClasses().size() / 2); }
    void GetClassId(UINT index, GUID* clsid) override {
        if (clsid) *clsid = index < GetCount() ? PackClasses()[index * 2].clsid : GUID_NULL;
    }
    HRESULT GetName(UINT index, LPWSTR name, UINT length) override {
        if (!name) return E_POINTER;
        if (index >= GetCount()) return E_INVALIDARG;
        const std::u16string_view whole = PackClasses()[index * 2].name;
        const std::u16string_view part = whole.substr(0, length);
        std::fill(std::copy(part.begin(), part.end(), name), name + length, u'\0');
        return S_OK;
    }

private:
    const ModuleReference reference_;
};

}  // namespace

HRESULT DllGetFilterInfo(IQvFilterInfo** info) {
    if (!info) return E_POINTER;
    *info = new (std::nothrow) FilterInfo;
    return *info ? S_OK : E_OUTOFMEMORY;
}
