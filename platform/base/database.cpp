#include "platform/base/database.h"

#include "platform/base/clock.h"

namespace {

/// A write waits half a minute for those of other processes. SQLite's own waits grow, and the unlucky would starve.
int WaitForOthers(void*, int attempt) {
    Sleep(1);
    return attempt < 30'000;
}

[[noreturn]] void Throw(int result) {
    switch (result & 0xFF) {
        case SQLITE_FULL:
            throw DatabaseFailure{ERROR_DISK_FULL};
        case SQLITE_NOMEM:
        case SQLITE_TOOBIG:
            throw DatabaseFailure{ERROR_NOT_ENOUGH_MEMORY};
        case SQLITE_BUSY:
        case SQLITE_LOCKED:
            throw DatabaseFailure{ERROR_SHARING_VIOLATION};
        case SQLITE_ERROR:  // tables that aren't ours any more
        case SQLITE_CORRUPT:
        case SQLITE_NOTADB:
            throw DatabaseFailure{ERROR_BADDB, true};
        case SQLITE_IOERR:
            throw DatabaseFailure{ERROR_IO_DEVICE};
        default:
            throw DatabaseFailure{ERROR_ACCESS_DENIED};
    }
}

}  // namespace

Database::Database(const std::string& path) {
    constexpr int Flags = SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_NOMUTEX;
    sqlite3* connection = nullptr;
    const int result = sqlite3_open_v2(path.c_str(), &connection, Flags, nullptr);
    connection_.reset(connection);
    if (result != SQLITE_OK) Throw(result);
    sqlite3_busy_handler(connection, WaitForOthers, nullptr);
}

void Database::Run(const char* statements) {
    const int result = sqlite3_exec(connection_.get(), statements, nullptr, nullptr, nullptr);
    if (result != SQLITE_OK) Throw(result);
}

sqlite3_stmt* Database::Prepared(const char* statement) {
    auto& prepared = statements_[statement];
    if (!prepared) {
        sqlite3_stmt* made = nullptr;
        const int result =
            sqlite3_prepare_v3(connection_.get(), statement, -1, SQLITE_PREPARE_PERSISTENT, &made, nullptr);
        if (result != SQLITE_OK) Throw(result);
        prepared.reset(made);
    }
    return prepared.get();
}

void Database::Undo() { sqlite3_exec(connection_.get(), "ROLLBACK", nullptr, nullptr, nullptr); }

bool Query::Next() {
    const int result = sqlite3_step(statement_);
    if (result != SQLITE_ROW && result != SQLITE_DONE) Throw(result);
    return result == SQLITE_ROW;
}

std::string Query::Bytes(int column) const {
    const void* bytes = sqlite3_column_blob(statement_, column);
    return {static_cast<const char*>(bytes), static_cast<std::size_t>(sqlite3_column_bytes(statement_, column))};
}

void Query::Bind(int index, std::string_view text) {
    const int result = sqlite3_bind_text64(statement_, index, text.data(), text.size(), SQLITE_STATIC, SQLITE_UTF8);
    if (result != SQLITE_OK) Throw(result);
}

void Query::Bind(int index, Blob blob) {
    // Without an address it would be NULL instead of empty.
    const void* data = blob.bytes.empty() ? "" : blob.bytes.data();
    const int result = sqlite3_bind_blob64(statement_, index, data, blob.bytes.size(), SQLITE_STATIC);
    if (result != SQLITE_OK) Throw(result);
}

Transaction::Transaction(Database& database, Kind kind) : database_(database) {
    Query(database, kind == Kind::Write ? "BEGIN IMMEDIATE" : "BEGIN").Next();
}

Transaction::~Transaction() {
    if (isOpen_) database_.Undo();
}

void Transaction::Commit() {
    Query(database_, "COMMIT").Next();
    isOpen_ = false;
}
