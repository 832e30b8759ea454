#include "platform/base/registry.h"

#include <fcntl.h>
#include <pthread.h>
#include <sys/file.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <optional>
#include <vector>

#include "platform/base/database.h"
#include "platform/base/file.h"
#include "platform/base/locale.h"
#include "platform/base/native.h"
#include "platform/base/sync.h"
#include "platform/base/text.h"
#include "platform/base/volume.h"

namespace {

// The number of a key is never given to another one, so an open handle is just that number: once its key is
// deleted it fails for good.
using KeyNumber = std::int64_t;

enum FixedKey : KeyNumber { LocalMachine = 1, CurrentUser, Users, Software, Classes };

constexpr char Tables[] = R"(
    BEGIN IMMEDIATE;
    CREATE TABLE keys(
        id INTEGER PRIMARY KEY AUTOINCREMENT, parent INTEGER NOT NULL,
        name TEXT NOT NULL, folded TEXT NOT NULL, UNIQUE(parent, folded));
    CREATE TABLE settings(
        id INTEGER PRIMARY KEY, key INTEGER NOT NULL,
        name TEXT NOT NULL, folded TEXT NOT NULL, type INTEGER NOT NULL, data BLOB NOT NULL, UNIQUE(key, folded));
    CREATE INDEX settings_in_order ON settings(key);
    INSERT INTO keys VALUES
        (1, 0, 'HKEY_LOCAL_MACHINE', 'hkey_local_machine'), (2, 0, 'HKEY_CURRENT_USER', 'hkey_current_user'),
        (3, 0, 'HKEY_USERS', 'hkey_users'), (4, 1, 'Software', 'software'), (5, 4, 'Classes', 'classes');
    PRAGMA user_version = 1;
    COMMIT;
)";

struct Name {
    explicit Name(std::string_view text) : spelled(text), folded(FoldCase(text)) {}
    std::string spelled, folded;
};
using KeyPath = std::vector<Name>;

KeyPath PathOf(LPCSTR text) {
    KeyPath path;
    std::string_view rest = text ? text : "";
    while (!rest.empty()) {
        const std::string_view name = rest.substr(0, rest.find('\\'));
        if (!name.empty()) path.emplace_back(name);
        rest.remove_prefix(std::min(name.size() + 1, rest.size()));
    }
    return path;
}

Name NameOf(LPCSTR text) { return Name(text ? text : ""); }

struct Value {
    DWORD type = REG_NONE;
    std::string data;
};

bool Exists(Database& database, KeyNumber key) {
    return Query(database, "SELECT 1 FROM keys WHERE id = ?", key).Next();
}

/// The code for something that wasn't found below a key.
LONG Missing(Database& database, KeyNumber key, DWORD error = ERROR_FILE_NOT_FOUND) {
    return static_cast<LONG>(Exists(database, key) ? error : ERROR_KEY_DELETED);
}

KeyNumber FindSubKey(Database& database, KeyNumber parent, const Name& name) {
    Query query(database, "SELECT id FROM keys WHERE parent = ? AND folded = ?", parent, name.folded);
    return query.Next() ? query.Number(0) : 0;
}

LONG Find(Database& database, KeyNumber start, const KeyPath& path, KeyNumber* found) {
    KeyNumber key = start;
    for (const Name& name : path) {
        const KeyNumber next = FindSubKey(database, key, name);
        if (!next) return Missing(database, key);
        key = next;
    }
    if (path.empty() && !Exists(database, key)) return ERROR_KEY_DELETED;
    *found = key;
    return ERROR_SUCCESS;
}

/// Makes all missing levels.
LONG Create(Database& database, KeyNumber start, const KeyPath& path, KeyNumber* made) {
    if (!Exists(database, start)) return ERROR_KEY_DELETED;
    KeyNumber key = start;
    for (const Name& name : path) {
        if (!FindSubKey(database, key, name)) {
            Query(database, "INSERT INTO keys(parent, name, folded) VALUES(?, ?, ?)", key, name.spelled, name.folded)
                .Next();
        }
        key = FindSubKey(database, key, name);
    }
    *made = key;
    return ERROR_SUCCESS;
}

LONG Read(Database& database, KeyNumber key, const Name& name, Value* value) {
    Query query(database, "SELECT type, data FROM settings WHERE key = ? AND folded = ?", key, name.folded);
    if (!query.Next()) return Missing(database, key);
    *value = {static_cast<DWORD>(query.Number(0)), query.Bytes(1)};
    return ERROR_SUCCESS;
}

/// A value that is overwritten keeps its place in the order.
LONG Write(Database& database, KeyNumber key, const Name& name, const Value& value) {
    if (!Exists(database, key)) return ERROR_KEY_DELETED;
    Query(database,
          "INSERT INTO settings(key, name, folded, type, data) VALUES(?, ?, ?, ?, ?) "
          "ON CONFLICT(key, folded) DO UPDATE SET type = excluded.type, data = excluded.data",
          key, name.spelled, name.folded, std::int64_t{value.type}, Blob{value.data})
        .Next();
    return ERROR_SUCCESS;
}

/// False when it wasn't there.
bool Delete(Database& database, KeyNumber key, const Name& name) {
    return Query(database, "DELETE FROM settings WHERE key = ? AND folded = ? RETURNING id", key, name.folded).Next();
}

/// With its terminator; empty when there is none.
std::string SystemValue(Database& database, KeyNumber root, const char* key) {
    KeyNumber found = 0;
    Value value;
    if (Find(database, root, PathOf(key), &found) == ERROR_SUCCESS) Read(database, found, Name(""), &value);
    return value.data;
}

void WriteSystemValue(Database& database, KeyNumber root, const char* key, const char* value) {
    const std::string text(value, std::strlen(value) + 1);
    if (SystemValue(database, root, key) == text) return;
    KeyNumber made = 0;
    Transaction transaction(database, Transaction::Kind::Write);
    Create(database, root, PathOf(key), &made);
    Write(database, made, Name(""), {REG_SZ, text});
    transaction.Commit();
}

/// What the program reads as the system's own settings.
void WriteSystemValues(Database& database) {
    char locale[9];
    std::snprintf(locale, sizeof locale, "%08X", GetSystemDefaultLCID());
    constexpr char Opener[] = "xdg-open \"%1\"";
    WriteSystemValue(database, LocalMachine, "System\\CurrentControlSet\\Control\\Nls\\Locale", locale);
    WriteSystemValue(database, Classes, ".html", "htmlfile");
    WriteSystemValue(database, Classes, "htmlfile\\shell\\open\\command", Opener);
    WriteSystemValue(database, Classes, "http\\shell\\open\\command", Opener);
}

/// A home folder may come back from a backup under another name. What settings name in it has come along.
void FollowHome(Database& database) {
    constexpr char Key[] = "System\\Home";
    std::string home = HomeFolder();
    if (home.ends_with('\\')) home.pop_back();
    if (home.ends_with(':')) return;  // services may have no other than the root, which everything lies in
    if (const std::string last = SystemValue(database, LocalMachine, Key).c_str(); !last.empty() && last != home) {
        Query(database,
              "UPDATE settings SET data = CAST(?2 || substr(data, length(?1) + 1) AS BLOB) WHERE type IN (?3, ?4) "
              "AND substr(data, 1, length(?1)) = ?1 AND substr(data, length(?1) + 1, 1) IN (x'5C', x'00')",
              Blob{last}, Blob{home}, std::int64_t{REG_SZ}, std::int64_t{REG_EXPAND_SZ})
            .Next();
    }
    WriteSystemValue(database, LocalMachine, Key, home.c_str());
}

bool IsNew(Database& database) {
    Query version(database, "PRAGMA user_version");
    return version.Next() && version.Number(0) == 0;
}

/// Damage that showed only later would stay, and with it the failure of every call that meets it.
void CheckForDamage(Database& database) {
    Query check(database, "PRAGMA quick_check(1)");
    if (check.Next() && check.Bytes(0) != "ok") throw DatabaseFailure{ERROR_BADDB, true};
}

std::unique_ptr<Database> OpenDatabase(const std::string& path) {
    auto database = std::make_unique<Database>(path);
    // A commit survives the end of the program; RegFlushKey makes it survive that of the machine. The write-ahead log
    // needs memory that all who have the file open share, which those of two machines don't.
    const bool isShared = KindOfDisk(FromNativePath(ConfigFolder())) == DiskKind::Network;
    database->Run(isShared ? "PRAGMA journal_mode = TRUNCATE" : "PRAGMA journal_mode = WAL");
    database->Run("PRAGMA synchronous = NORMAL");
    // A home folder that is nearly full has no megabytes for the log of settings that take some ten kilobytes.
    database->Run("PRAGMA wal_autocheckpoint = 64");
    CheckForDamage(*database);
    if (IsNew(*database)) database->Run(Tables);
    WriteSystemValues(*database);
    FollowHome(*database);
    return database;
}

/// One process at a time: switching to the write-ahead log doesn't wait for others by itself.
std::unique_ptr<Database> OpenDatabaseAlone() {
    const std::string path = ConfigFolder() + "/registry";
    const Descriptor lock(open((path + ".lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
    if (!lock) throw DatabaseFailure{ErrorFromErrno(errno)};
    while (flock(lock.Get(), LOCK_EX) != 0) {
        // A network disk whose locks are down: each call would wait half a minute for others that aren't there.
        if (errno == ENOLCK) throw DatabaseFailure{ErrorFromErrno(errno)};
        if (errno != EINTR) break;
    }
    // A disk that gives no answer for a moment looks like damage, too, and is fine at the second look.
    for (int look = 0; look < 2; ++look) {
        try {
            return OpenDatabase(path + ".db");
        } catch (const DatabaseFailure& failure) {
            if (!failure.isDamaged) throw;
        }
    }
    // Put aside, not deleted: its settings may be worth a rescue, and more so those of the first damage.
    std::string aside = path + ".damaged";
    for (int number = 2; IsPresentNativePath(aside); ++number) aside = path + ".damaged" + std::to_string(number);
    for (const char* part : {"", "-wal", "-shm"}) std::rename((path + ".db" + part).c_str(), (aside + part).c_str());
    return OpenDatabase(path + ".db");
}

/// A home may be over its quota, and some network disks have no file locks. One that gives no answer for a moment is
/// asked once more.
std::unique_ptr<Database> OpenDatabaseAnywhere() {
    for (int look = 0;; ++look) {
        try {
            return OpenDatabaseAlone();
        } catch (const DatabaseFailure& failure) {
            const bool mayPass = look == 0 && failure.error == ERROR_IO_DEVICE;
            if (!mayPass && !LeaveConfigFolder()) throw;
        }
    }
}

struct Store {
    Lock lock;
    std::unique_ptr<Database> database;
    std::atomic<bool> isForked = false;
};

// Never destroyed: the process's end closes the database as safely, and threads may still be at work.
Store& TheStore() {
    static Store& store = *new Store;
    return store;
}

Database& Opened(Store& store) {
    if (!store.database) {
        store.database = OpenDatabaseAnywhere();
        // The child of a fork shares our connection and would damage the file with it.
        static const int watched = pthread_atfork(nullptr, nullptr, [] { TheStore().isForked = true; });
        static_cast<void>(watched);
    }
    return *store.database;
}

/// A stack that ends too soon has to fault here, and not in the middle of SQLite.
[[gnu::noinline]] void ReachForStack() {
    constexpr std::size_t Need = 96 * 1024, Page = 4096;
    [[maybe_unused]] volatile char room[Need];
    for (std::size_t end = Need; end > 0; end -= Page) room[end - Page] = 0;
}

/// Runs `body(database)` alone. Nothing in it may touch the caller's memory: a fault would leave SQLite half-way.
template <typename Body>
LONG WithDatabase(Body&& body) {
    Store& store = TheStore();
    if (store.isForked) return ERROR_INVALID_HANDLE;
    ReachForStack();
    try {
        std::lock_guard guard(store.lock);
        return body(Opened(store));
    } catch (const DatabaseFailure& failure) {
        return static_cast<LONG>(failure.error);
    }
}

constexpr UINT_PTR FirstHandle = UINT_PTR{1} << 40;

HKEY HandleOf(KeyNumber key) { return reinterpret_cast<HKEY>(FirstHandle + static_cast<UINT_PTR>(key)); }

std::optional<KeyNumber> NumberOf(HKEY handle) {
    if (handle == HKEY_LOCAL_MACHINE) return LocalMachine;
    if (handle == HKEY_CURRENT_USER) return CurrentUser;
    if (handle == HKEY_CLASSES_ROOT) return Classes;
    if (handle == HKEY_USERS) return Users;
    const auto value = reinterpret_cast<UINT_PTR>(handle);
    if (value <= FirstHandle || value >= 2 * FirstHandle) return std::nullopt;
    return static_cast<KeyNumber>(value - FirstHandle);
}

/// Each call is a transaction of its own, which stays when `body(database, key)` succeeds.
template <typename Body>
LONG WithKey(HKEY handle, Transaction::Kind kind, Body&& body) {
    const std::optional<KeyNumber> key = NumberOf(handle);
    if (!key) return ERROR_INVALID_HANDLE;
    return WithDatabase([&](Database& database) {
        Transaction transaction(database, kind);
        const LONG result = body(database, *key);
        if (result == ERROR_SUCCESS) transaction.Commit();
        return result;
    });
}

constexpr auto Reading = Transaction::Kind::Read;
constexpr auto Writing = Transaction::Kind::Write;

LONG HandOut(const Value& value, DWORD* type, BYTE* data, DWORD* size) {
    if (type) *type = value.type;
    if (!size) return data ? ERROR_INVALID_PARAMETER : ERROR_SUCCESS;
    const DWORD room = *size;
    *size = static_cast<DWORD>(value.data.size());
    if (!data) return ERROR_SUCCESS;
    if (value.data.size() > room) return ERROR_MORE_DATA;
    value.data.copy(reinterpret_cast<char*>(data), value.data.size());
    return ERROR_SUCCESS;
}

/// Names come with their terminator, their length without it.
LONG HandOut(const std::string& name, LPSTR out, DWORD* size) {
    if (HandOutText(name, out, *size) > name.size()) return ERROR_MORE_DATA;
    *size = static_cast<DWORD>(name.size());
    return ERROR_SUCCESS;
}

}  // namespace

LONG RegCreateKey(HKEY key, LPCSTR subKey, HKEY* result) {
    return RegCreateKeyEx(key, subKey, 0, nullptr, 0, KEY_ALL_ACCESS, nullptr, result, nullptr);
}

LONG RegCreateKeyEx(HKEY handle, LPCSTR subKey, DWORD, LPSTR, DWORD, DWORD, SECURITY_ATTRIBUTES*, HKEY* result,
                    DWORD* disposition) {
    // Most keys are there already, and finding them waits for nobody.
    LONG error = RegOpenKey(handle, subKey, result);
    if (disposition) *disposition = REG_OPENED_EXISTING_KEY;
    if (error != ERROR_FILE_NOT_FOUND) return error;
    const KeyPath path = PathOf(subKey);
    KeyNumber made = 0;
    error =
        WithKey(handle, Writing, [&](Database& database, KeyNumber key) { return Create(database, key, path, &made); });
    if (error != ERROR_SUCCESS) return error;
    if (disposition) *disposition = REG_CREATED_NEW_KEY;
    *result = HandleOf(made);
    return ERROR_SUCCESS;
}

LONG RegOpenKey(HKEY handle, LPCSTR subKey, HKEY* result) {
    const KeyPath path = PathOf(subKey);
    KeyNumber found = 0;
    const LONG error =
        WithKey(handle, Reading, [&](Database& database, KeyNumber key) { return Find(database, key, path, &found); });
    if (error == ERROR_SUCCESS) *result = HandleOf(found);
    return error;
}

LONG RegOpenKeyEx(HKEY key, LPCSTR subKey, DWORD, DWORD, HKEY* result) { return RegOpenKey(key, subKey, result); }

LONG RegCloseKey(HKEY key) { return NumberOf(key) ? ERROR_SUCCESS : ERROR_INVALID_HANDLE; }

LONG RegFlushKey(HKEY key) {
    if (!NumberOf(key)) return ERROR_INVALID_HANDLE;
    return WithDatabase([](Database& database) -> LONG {
        Query checkpoint(database, "PRAGMA wal_checkpoint(FULL)");
        const bool isBusy = !checkpoint.Next() || checkpoint.Number(0) != 0;
        return isBusy ? ERROR_SHARING_VIOLATION : ERROR_SUCCESS;
    });
}

LONG RegDeleteKey(HKEY handle, LPCSTR subKey) {
    if (!subKey) return ERROR_INVALID_PARAMETER;
    const KeyPath path = PathOf(subKey);
    return WithKey(handle, Writing, [&](Database& database, KeyNumber start) -> LONG {
        KeyNumber key = 0;
        if (const LONG error = Find(database, start, path, &key)) return error;
        if (key <= Classes || Query(database, "SELECT 1 FROM keys WHERE parent = ?", key).Next()) {
            return ERROR_ACCESS_DENIED;
        }
        Query(database, "DELETE FROM settings WHERE key = ?", key).Next();
        Query(database, "DELETE FROM keys WHERE id = ?", key).Next();
        return ERROR_SUCCESS;
    });
}

LONG RegQueryValueEx(HKEY handle, LPCSTR name, DWORD*, DWORD* type, BYTE* data, DWORD* size) {
    const Name wanted = NameOf(name);
    Value value;
    const LONG error = WithKey(handle, Reading,
                               [&](Database& database, KeyNumber key) { return Read(database, key, wanted, &value); });
    return error == ERROR_SUCCESS ? HandOut(value, type, data, size) : error;
}

LONG RegSetValueEx(HKEY handle, LPCSTR name, DWORD, DWORD type, const BYTE* data, DWORD size) {
    if (!data && size) return ERROR_INVALID_PARAMETER;
    const Name wanted = NameOf(name);
    const Value value{type, std::string(reinterpret_cast<const char*>(data), size)};
    return WithKey(handle, Writing,
                   [&](Database& database, KeyNumber key) { return Write(database, key, wanted, value); });
}

LONG RegSetValues(const std::vector<RegistryValue>& values) {
    struct Change {
        KeyNumber key;
        Name name;
        Value value;
        bool isDeleted;
    };
    std::vector<Change> changes;
    changes.reserve(values.size());
    for (const RegistryValue& value : values) {
        const std::optional<KeyNumber> key = NumberOf(value.key);
        if (!key) return ERROR_INVALID_HANDLE;
        changes.push_back({*key, Name(value.name), {value.type, value.data}, value.isDeleted});
    }
    return WithDatabase([&](Database& database) -> LONG {
        Transaction transaction(database, Writing);
        for (const Change& change : changes) {
            if (change.isDeleted)
                Delete(database, change.key, change.name);
            else if (const LONG error = Write(database, change.key, change.name, change.value))
                return error;
        }
        transaction.Commit();
        return ERROR_SUCCESS;
    });
}

LONG RegDeleteValue(HKEY handle, LPCSTR name) {
    const Name wanted = NameOf(name);
    return WithKey(handle, Writing, [&](Database& database, KeyNumber key) -> LONG {
        return Delete(database, key, wanted) ? ERROR_SUCCESS : Missing(database, key);
    });
}

LONG RegQueryValue(HKEY handle, LPCSTR subKey, LPSTR data, LONG* size) {
    const KeyPath path = PathOf(subKey);
    const Name defaultValue("");
    Value value;
    const LONG error = WithKey(handle, Reading, [&](Database& database, KeyNumber start) {
        KeyNumber key = 0;
        const LONG failure = Find(database, start, path, &key);
        return failure ? failure : Read(database, key, defaultValue, &value);
    });
    if (error != ERROR_SUCCESS) return error;
    if (!value.data.ends_with('\0')) value.data += '\0';
    DWORD room = size ? static_cast<DWORD>(*size) : 0;
    const LONG result = HandOut(value, nullptr, reinterpret_cast<BYTE*>(data), size ? &room : nullptr);
    if (size) *size = static_cast<LONG>(room);
    return result;
}

LONG RegSetValue(HKEY handle, LPCSTR subKey, DWORD type, LPCSTR data, DWORD) {
    const KeyPath path = PathOf(subKey);
    const Name defaultValue("");
    const Value value{type, std::string(data, std::strlen(data) + 1)};
    return WithKey(handle, Writing, [&](Database& database, KeyNumber start) {
        KeyNumber key = 0;
        const LONG error = Create(database, start, path, &key);
        return error ? error : Write(database, key, defaultValue, value);
    });
}

LONG RegEnumValue(HKEY handle, DWORD index, LPSTR name, DWORD* nameSize, DWORD*, DWORD* type, BYTE* data, DWORD* size) {
    std::string found;
    Value value;
    const LONG error = WithKey(handle, Reading, [&](Database& database, KeyNumber key) -> LONG {
        Query query(database, "SELECT name, type, data FROM settings WHERE key = ? ORDER BY id LIMIT 1 OFFSET ?", key,
                    std::int64_t{index});
        if (!query.Next()) return Missing(database, key, ERROR_NO_MORE_ITEMS);
        found = query.Bytes(0);
        value = {static_cast<DWORD>(query.Number(1)), query.Bytes(2)};
        return ERROR_SUCCESS;
    });
    if (error != ERROR_SUCCESS) return error;
    const LONG nameError = HandOut(found, name, nameSize);
    return nameError == ERROR_SUCCESS ? HandOut(value, type, data, size) : nameError;
}

LONG RegEnumKey(HKEY key, DWORD index, LPSTR name, DWORD nameSize) {
    return RegEnumKeyEx(key, index, name, &nameSize, nullptr, nullptr, nullptr, nullptr);
}

LONG RegEnumKeyEx(HKEY handle, DWORD index, LPSTR name, DWORD* nameSize, DWORD*, LPSTR className, DWORD* classSize,
                  FILETIME* lastWrite) {
    std::string found;
    const LONG error = WithKey(handle, Reading, [&](Database& database, KeyNumber key) -> LONG {
        Query query(database, "SELECT name FROM keys WHERE parent = ? ORDER BY folded LIMIT 1 OFFSET ?", key,
                    std::int64_t{index});
        if (!query.Next()) return Missing(database, key, ERROR_NO_MORE_ITEMS);
        found = query.Bytes(0);
        return ERROR_SUCCESS;
    });
    if (error != ERROR_SUCCESS) return error;
    if (className) HandOut("", className, classSize);
    if (lastWrite) *lastWrite = {};
    return HandOut(found, name, nameSize);
}

LONG RegQueryInfoKey(HKEY handle, LPSTR className, DWORD* classSize, DWORD*, DWORD* subKeys, DWORD* longestSubKey,
                     DWORD* longestClass, DWORD* values, DWORD* longestValueName, DWORD* longestValue,
                     DWORD* securityDescriptor, FILETIME* lastWrite) {
    DWORD facts[5]{};
    const LONG error = WithKey(handle, Reading, [&](Database& database, KeyNumber key) -> LONG {
        if (!Exists(database, key)) return ERROR_KEY_DELETED;
        // Lengths of texts count characters; those of blobs bytes.
        Query ofKeys(database, "SELECT count(*), max(length(CAST(name AS BLOB))) FROM keys WHERE parent = ?", key);
        Query ofValues(
            database, "SELECT count(*), max(length(CAST(name AS BLOB))), max(length(data)) FROM settings WHERE key = ?",
            key);
        ofKeys.Next();
        ofValues.Next();
        for (int i = 0; i < 2; ++i) facts[i] = static_cast<DWORD>(ofKeys.Number(i));
        for (int i = 0; i < 3; ++i) facts[2 + i] = static_cast<DWORD>(ofValues.Number(i));
        return ERROR_SUCCESS;
    });
    if (error != ERROR_SUCCESS) return error;
    if (className) HandOut("", className, classSize);
    if (lastWrite) *lastWrite = {};
    DWORD* const places[] = {subKeys, longestSubKey, values, longestValueName, longestValue};
    for (int i = 0; i < 5; ++i)
        if (places[i]) *places[i] = facts[i];
    for (DWORD* unused : {longestClass, securityDescriptor})
        if (unused) *unused = 0;
    return ERROR_SUCCESS;
}
