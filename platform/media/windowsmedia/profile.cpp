#include "platform/media/windowsmedia/profile.h"

#include <algorithm>
#include <new>

namespace {

class Profile final : public ComObject<IWMProfile> {
public:
    HRESULT SetName(LPCWSTR name) override {
        name_ = name;
        return S_OK;
    }
    DWORD GetStreamCount() override { return static_cast<DWORD>(streams_.size()); }
    HRESULT GetStream(DWORD index, WM_STREAM_CONFIG* stream) override {
        if (index >= streams_.size()) return E_INVALIDARG;
        *stream = streams_[index];
        return S_OK;
    }
    HRESULT AddStream(const WM_STREAM_CONFIG& stream) override {
        const bool isTaken = std::ranges::find(streams_, stream.number, &WM_STREAM_CONFIG::number) != streams_.end();
        if (stream.number < 1 || stream.number > 63 || isTaken) return E_INVALIDARG;
        streams_.push_back(stream);
        return S_OK;
    }
    HRESULT AddMutualExclusion(const std::vector<WORD>& streams) override {
        exclusion_ = streams;
        return S_OK;
    }
    std::vector<WORD> GetMutualExclusion() override { return exclusion_; }

private:
    std::u16string name_;
    std::vector<WM_STREAM_CONFIG> streams_;
    std::vector<WORD> exclusion_;
};

}  // namespace

HRESULT CreateProfile(IWMProfile** profile) {
    *profile = new (std::nothrow) Profile;
    return *profile ? S_OK : E_OUTOFMEMORY;
}
