#include "installer/tarvexmsi/msi_data.h"

#include <algorithm>
#include <cstdlib>

#include "platform/window/dialog.h"

namespace {

constexpr UINT NoDatabase = 232;

class MsiHandle {
public:
    explicit MsiHandle(MSIHANDLE handle = 0) : handle_(handle) {}
    ~MsiHandle() {
        if (handle_) MsiCloseHandle(handle_);
    }
    MsiHandle(const MsiHandle&) = delete;
    MsiHandle& operator=(const MsiHandle&) = delete;
    MSIHANDLE Get() const { return handle_; }
    MSIHANDLE* Out() { return &handle_; }

private:
    MSIHANDLE handle_;
};

std::string FirstField(MSIHANDLE record) {
    DWORD size = 0;
    MsiRecordGetStringA(record, 1, nullptr, &size);
    std::string text(++size, '\0');
    MsiRecordGetStringA(record, 1, text.data(), &size);
    text.resize(size);
    return text;
}

/// The first column of all rows. `value` takes the place of the query's marker.
UINT Select(MSIHANDLE session, LPCSTR query, const std::string& value, std::vector<std::string>* rows) {
    const MsiHandle database(MsiGetActiveDatabase(session));
    if (!database.Get()) return NoDatabase;
    MsiHandle view;
    if (const UINT error = MsiDatabaseOpenViewA(database.Get(), query, view.Out())) return error;
    const MsiHandle marker(MsiCreateRecord(1));
    MsiRecordSetStringA(marker.Get(), 1, value.c_str());
    UINT error = MsiViewExecute(view.Get(), marker.Get());
    while (error == ERROR_SUCCESS) {
        MsiHandle row;
        error = MsiViewFetch(view.Get(), row.Out());
        if (error == ERROR_SUCCESS) rows->push_back(FirstField(row.Get()));
    }
    MsiViewClose(view.Get());
    return error == ERROR_NO_MORE_ITEMS ? ERROR_SUCCESS : error;
}

std::string SelectOne(MSIHANDLE session, LPCSTR query, const std::string& value) {
    std::vector<std::string> rows;
    Select(session, query, value, &rows);
    return rows.empty() ? std::string() : rows.front();
}

std::string DirectoryOfComponent(MSIHANDLE session, const std::string& component) {
    std::string directory = SelectOne(session, "SELECT Directory_ FROM Component WHERE Component = ?", component);
    if (directory.empty())
        MessageBox(nullptr, ("Error finding the path for the following component:\n  " + component).c_str(),
                   "QvGetComponentDestPathProperty()", MB_ICONWARNING);
    return directory;
}

}  // namespace

UINT ReadProperty(MSIHANDLE session, const std::string& name, std::string* text) {
    char value[MAX_PATH];
    DWORD size = sizeof value;
    const UINT error = MsiGetPropertyA(session, name.c_str(), value, &size);
    text->assign(error == ERROR_SUCCESS ? value : "");
    return error;
}

std::string Property(MSIHANDLE session, const std::string& name) {
    std::string text;
    ReadProperty(session, name, &text);
    return text;
}

std::string ItemProperty(MSIHANDLE session, const std::string& item, const std::string& what) {
    return Property(session, "Qv_" + item + '_' + what);
}

LONGLONG LeadingNumber(const std::string& text) { return std::strtoll(text.c_str(), nullptr, 10); }

std::vector<std::string> Split(const std::string& list, char separator) {
    std::vector<std::string> parts;
    for (std::size_t begin = 0; begin < list.size();) {
        const std::size_t end = std::min(list.find(separator, begin), list.size());
        parts.push_back(list.substr(begin, end - begin));
        begin = end + 1;
    }
    return parts;
}

std::string FileNameOfComponent(MSIHANDLE session, const std::string& component) {
    const std::string names = SelectOne(session, "SELECT FileName FROM File WHERE Component_ = ?", component);
    return names.substr(names.find('|') + 1);  // short|long
}

std::string DirectoryOfFeature(MSIHANDLE session, const std::string& feature) {
    const std::string directory = ItemProperty(session, feature, "path");
    return !directory.empty() ? directory
                              : SelectOne(session, "SELECT Directory_ FROM Feature WHERE Feature = ?", feature);
}

std::string IdOfComponent(MSIHANDLE session, const std::string& component) {
    return SelectOne(session, "SELECT ComponentId FROM Component WHERE Component = ?", component);
}

std::string FilePathOfComponent(MSIHANDLE session, const std::string& component) {
    const std::string name = FileNameOfComponent(session, component);
    if (name.empty()) return {};
    const std::string directory = DirectoryOfComponent(session, component);
    std::string folder = directory.empty() ? std::string() : Property(session, directory);
    if (folder.empty()) return {};
    if (folder.back() != '\\') folder += '\\';
    return folder + name;
}

bool RegistersItself(MSIHANDLE session, const std::string& component) {
    const std::string file = SelectOne(session, "SELECT File FROM File WHERE Component_ = ?", component);
    return !file.empty() && !SelectOne(session, "SELECT File_ FROM SelfReg WHERE File_ = ?", file).empty();
}

UINT ComponentsOfFeature(MSIHANDLE session, const std::string& feature, std::vector<std::string>* components) {
    return Select(session, "SELECT Component_ FROM FeatureComponents WHERE Feature_ = ?", feature, components);
}
