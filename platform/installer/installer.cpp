#include "platform/installer/installer.h"

#include <sqlite3.h>

#include <map>
#include <memory>
#include <mutex>

#include "platform/base/registry.h"
#include "platform/base/sync.h"

namespace {

struct Object {
    virtual ~Object() = default;
};

struct Close {
    void operator()(sqlite3* connection) const { sqlite3_close_v2(connection); }
    void operator()(sqlite3_stmt* statement) const { sqlite3_finalize(statement); }
};

struct Tables : Object {
    Tables() {
        sqlite3* opened = nullptr;
        sqlite3_open_v2(":memory:", &opened, SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE, nullptr);
        connection.reset(opened);
        sqlite3_exec(opened,
                     "CREATE TABLE File (File, Component_, FileName);"
                     "CREATE TABLE Feature (Feature, Directory_);"
                     "CREATE TABLE Component (Component, ComponentId, Directory_);"
                     "CREATE TABLE FeatureComponents (Feature_, Component_);"
                     "CREATE TABLE SelfReg (File_);",
                     nullptr, nullptr, nullptr);
    }
    std::unique_ptr<sqlite3, Close> connection;
};

struct Record : Object {
    std::vector<std::string> fields;
};

struct View : Object {
    std::shared_ptr<Tables> tables;
    std::unique_ptr<sqlite3_stmt, Close> statement;
};

struct FeatureState {
    INSTALLSTATE installed, requested;
};

struct Session : Object {
    std::map<std::string, std::string, std::less<>> properties;
    std::map<std::string, FeatureState, std::less<>> features;
    std::shared_ptr<Tables> tables = std::make_shared<Tables>();
};

class Handles {
public:
    MSIHANDLE Add(std::shared_ptr<Object> object) {
        const std::lock_guard guard(lock_);
        objects_[++last_] = std::move(object);
        return last_;
    }
    template <typename Kind>
    std::shared_ptr<Kind> Find(MSIHANDLE handle) {
        const std::lock_guard guard(lock_);
        const auto found = objects_.find(handle);
        return found == objects_.end() ? nullptr : std::dynamic_pointer_cast<Kind>(found->second);
    }
    bool Remove(MSIHANDLE handle) {
        const std::lock_guard guard(lock_);
        return objects_.erase(handle) != 0;
    }

private:
    Lock lock_;
    std::map<MSIHANDLE, std::shared_ptr<Object>> objects_;
    MSIHANDLE last_ = 0;
};

Handles& AllHandles() {
    static Handles handles;
    return handles;
}

UINT HandOut(const std::string& text, LPSTR out, DWORD* size) {
    if (!size) return out ? ERROR_INVALID_PARAMETER : ERROR_SUCCESS;
    const DWORD room = out ? *size : 0;
    *size = static_cast<DWORD>(text.size());
    if (!out) return ERROR_SUCCESS;
    if (room > 0) out[text.copy(out, room - 1)] = '\0';
    return text.size() < room ? ERROR_SUCCESS : ERROR_MORE_DATA;
}

void Bind(sqlite3_stmt* statement, const std::vector<std::string>& values) {
    for (std::size_t i = 0; i < values.size(); ++i)
        sqlite3_bind_text(statement, static_cast<int>(i + 1), values[i].data(), static_cast<int>(values[i].size()),
                          SQLITE_TRANSIENT);
}

}  // namespace

InstallerSession::InstallerSession() : handle_(AllHandles().Add(std::make_shared<Session>())) {}

InstallerSession::~InstallerSession() { AllHandles().Remove(handle_); }

void InstallerSession::SetFeature(const std::string& feature, INSTALLSTATE installed, INSTALLSTATE requested) {
    AllHandles().Find<Session>(handle_)->features[feature] = {installed, requested};
}

bool InstallerSession::AddRow(const std::string& table, const std::vector<std::string>& values) {
    std::string insertion = "INSERT INTO " + table + " VALUES (";
    for (std::size_t i = 0; i < values.size(); ++i) insertion += i == 0 ? "?" : ", ?";
    sqlite3_stmt* statement = nullptr;
    sqlite3_prepare_v2(AllHandles().Find<Session>(handle_)->tables->connection.get(), (insertion + ')').c_str(), -1,
                       &statement, nullptr);
    const std::unique_ptr<sqlite3_stmt, Close> owner(statement);
    if (!statement) return false;
    Bind(statement, values);
    return sqlite3_step(statement) == SQLITE_DONE;
}

UINT MsiGetPropertyA(MSIHANDLE session, LPCSTR name, LPSTR value, DWORD* size) {
    const auto found = AllHandles().Find<Session>(session);
    if (!found) return ERROR_INVALID_HANDLE;
    const auto property = found->properties.find(name);
    return HandOut(property == found->properties.end() ? std::string() : property->second, value, size);
}

UINT MsiSetPropertyA(MSIHANDLE session, LPCSTR name, LPCSTR value) {
    const auto found = AllHandles().Find<Session>(session);
    if (!found) return ERROR_INVALID_HANDLE;
    if (!name || !*name) return ERROR_INVALID_PARAMETER;
    found->properties[name] = value ? value : "";
    return ERROR_SUCCESS;
}

UINT MsiGetFeatureStateA(MSIHANDLE session, LPCSTR feature, INSTALLSTATE* installed, INSTALLSTATE* requested) {
    const auto found = AllHandles().Find<Session>(session);
    if (!found) return ERROR_INVALID_HANDLE;
    const auto state = found->features.find(feature);
    if (state == found->features.end()) return ERROR_UNKNOWN_FEATURE;
    *installed = state->second.installed;
    *requested = state->second.requested;
    return ERROR_SUCCESS;
}

MSIHANDLE MsiGetActiveDatabase(MSIHANDLE session) {
    const auto found = AllHandles().Find<Session>(session);
    return found ? AllHandles().Add(found->tables) : 0;
}

UINT MsiDatabaseOpenViewA(MSIHANDLE database, LPCSTR query, MSIHANDLE* view) {
    const auto tables = AllHandles().Find<Tables>(database);
    if (!tables) return ERROR_INVALID_HANDLE;
    const auto opened = std::make_shared<View>();
    sqlite3_stmt* statement = nullptr;
    sqlite3_prepare_v2(tables->connection.get(), query, -1, &statement, nullptr);
    if (!statement) return ERROR_BAD_QUERY_SYNTAX;
    opened->tables = tables;
    opened->statement.reset(statement);
    *view = AllHandles().Add(opened);
    return ERROR_SUCCESS;
}

UINT MsiViewExecute(MSIHANDLE view, MSIHANDLE record) {
    const auto found = AllHandles().Find<View>(view);
    if (!found) return ERROR_INVALID_HANDLE;
    sqlite3_reset(found->statement.get());
    if (record == 0) return ERROR_SUCCESS;
    const auto values = AllHandles().Find<Record>(record);
    if (!values) return ERROR_INVALID_HANDLE;
    Bind(found->statement.get(), values->fields);
    return ERROR_SUCCESS;
}

UINT MsiViewFetch(MSIHANDLE view, MSIHANDLE* record) {
    *record = 0;
    const auto found = AllHandles().Find<View>(view);
    if (!found) return ERROR_INVALID_HANDLE;
    sqlite3_stmt* const statement = found->statement.get();
    const int result = sqlite3_step(statement);
    if (result == SQLITE_DONE) return ERROR_NO_MORE_ITEMS;
    if (result != SQLITE_ROW) return ERROR_INVALID_DATA;
    const auto row = std::make_shared<Record>();
    for (int column = 0; column < sqlite3_column_count(statement); ++column) {
        const auto text = reinterpret_cast<const char*>(sqlite3_column_text(statement, column));
        row->fields.emplace_back(text ? text : "");
    }
    *record = AllHandles().Add(row);
    return ERROR_SUCCESS;
}

UINT MsiViewClose(MSIHANDLE view) {
    const auto found = AllHandles().Find<View>(view);
    if (!found) return ERROR_INVALID_HANDLE;
    sqlite3_reset(found->statement.get());
    return ERROR_SUCCESS;
}

MSIHANDLE MsiCreateRecord(UINT fields) {
    const auto record = std::make_shared<Record>();
    record->fields.resize(fields);
    return AllHandles().Add(record);
}

UINT MsiRecordSetStringA(MSIHANDLE record, UINT field, LPCSTR value) {
    const auto found = AllHandles().Find<Record>(record);
    if (!found) return ERROR_INVALID_HANDLE;
    if (field == 0 || field > found->fields.size()) return ERROR_INVALID_PARAMETER;
    found->fields[field - 1] = value ? value : "";
    return ERROR_SUCCESS;
}

UINT MsiRecordGetStringA(MSIHANDLE record, UINT field, LPSTR value, DWORD* size) {
    const auto found = AllHandles().Find<Record>(record);
    if (!found) return ERROR_INVALID_HANDLE;
    return HandOut(field == 0 || field > found->fields.size() ? std::string() : found->fields[field - 1], value, size);
}

UINT MsiCloseHandle(MSIHANDLE handle) { return AllHandles().Remove(handle) ? ERROR_SUCCESS : ERROR_INVALID_HANDLE; }

INSTALLSTATE MsiLocateComponentA(LPCSTR component, LPSTR path, DWORD* size) {
    HKEY key = nullptr;
    if (!component || !*component ||
        RegOpenKey(HKEY_LOCAL_MACHINE, (std::string(ComponentsKey) + '\\' + component).c_str(), &key) != ERROR_SUCCESS)
        return INSTALLSTATE_UNKNOWN;
    char product[MAX_PATH];
    std::string file(32768, '\0');
    DWORD nameSize = sizeof product, type = REG_NONE, bytes = static_cast<DWORD>(file.size() - 1);
    const LONG error =
        RegEnumValue(key, 0, product, &nameSize, nullptr, &type, reinterpret_cast<BYTE*>(file.data()), &bytes);
    RegCloseKey(key);
    if (error != ERROR_SUCCESS || type != REG_SZ) return INSTALLSTATE_UNKNOWN;
    return HandOut(file.c_str(), path, size) == ERROR_SUCCESS ? INSTALLSTATE_LOCAL : INSTALLSTATE_UNKNOWN;
}
