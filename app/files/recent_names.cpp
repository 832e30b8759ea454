#include "app/files/recent_names.h"

#include "app/program.h"
#include "platform/base/file.h"
#include "platform/base/text.h"

namespace {

constexpr LONG CountValue = 100;
constexpr LONG FirstName = 1000;
constexpr LONG UsualCount = 15;
constexpr LONG LargestCount = 300;
constexpr LONG NameRoom = MAX_PATH_UTF8;

class NameList {
public:
    explicit NameList(LPCSTR list) {
        if (FAILED(QvMetric_Open(&store_, PROGRAM_SHORTNAME, PROGRAM_VERSION, list))) store_ = nullptr;
    }
    ~NameList() {
        if (store_) QvMetric_Close(store_);
    }
    NameList(const NameList&) = delete;
    NameList& operator=(const NameList&) = delete;

    explicit operator bool() const { return store_ != nullptr; }
    LONG Count() const { return store_ ? QvGetMetricEx(store_, CountValue, 0, LargestCount, UsualCount) : 0; }
    std::string Read(LONG place) const {
        char name[NameRoom]{};
        QvGetMetricStringEx(store_, FirstName + place, name, sizeof name, "", FALSE);
        return name;
    }
    void Write(LONG place, const std::string& name) const {
        QvSetMetricString(store_, FirstName + place, name.c_str());
    }

private:
    HQVMETRIC store_ = nullptr;
};

}  // namespace

BOOL QvAddMRUNames(LPCSTR list, LPCSTR name) {
    const NameList names(list);
    if (!names) return FALSE;
    const std::string added(name, CutAtCharacter(name, NameRoom - 1));
    std::string carried = added;
    const LONG count = names.Count();
    for (LONG place = 0; place < count; ++place) {
        const std::string old = names.Read(place);
        names.Write(place, carried);
        // Earlier versions have spelled some folders otherwise.
        if (old.empty() || EqualNoCase(ReadablePath(old), ReadablePath(added))) break;
        carried = old;
    }
    return TRUE;
}

std::vector<std::string> RecentNames_Get(LPCSTR list) {
    const NameList names(list);
    std::vector<std::string> found;
    const LONG count = names.Count();
    for (LONG place = 0; place < count; ++place)
        if (std::string name = names.Read(place); !name.empty()) found.push_back(std::move(name));
    return found;
}
