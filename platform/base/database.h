#pragma once

#include <sqlite3.h>

#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>

#include "platform/base/types.h"

// Internal to the layer: SQLite with owners for what it hands out.

/// What every call below throws when SQLite fails.
struct DatabaseFailure {
    DWORD error;
    bool isDamaged = false;
};

class Database {
public:
    /// Not for several threads at once: whoever owns it locks.
    explicit Database(const std::string& path);
    /// Statements without parameters or answers, one after the other.
    void Run(const char* statements);
    /// Prepared once and kept, so the text has to stay where it is.
    sqlite3_stmt* Prepared(const char* statement);
    void Undo();  ///< ends the open transaction, if there is one

private:
    struct Close {
        void operator()(sqlite3* connection) const { sqlite3_close_v2(connection); }
        void operator()(sqlite3_stmt* statement) const { sqlite3_finalize(statement); }
    };
    std::unique_ptr<sqlite3, Close> connection_;
    std::unordered_map<const char*, std::unique_ptr<sqlite3_stmt, Close>> statements_;
};

struct Blob {
    std::string_view bytes;
};

/// One run of a prepared statement. What is bound to it has to outlive it.
class Query {
public:
    template <typename... Arguments>
    Query(Database& database, const char* statement, const Arguments&... arguments)
        : statement_(database.Prepared(statement)) {
        [[maybe_unused]] int index = 0;
        (Bind(++index, arguments), ...);
    }
    ~Query() { sqlite3_reset(statement_); }
    Query(const Query&) = delete;
    Query& operator=(const Query&) = delete;

    /// True while there are rows.
    bool Next();
    std::int64_t Number(int column) const { return sqlite3_column_int64(statement_, column); }
    std::string Bytes(int column) const;

private:
    void Bind(int index, std::int64_t value) { sqlite3_bind_int64(statement_, index, value); }
    void Bind(int index, std::string_view text);
    void Bind(int index, Blob blob);

    sqlite3_stmt* statement_;
};

/// Undone unless it is committed.
class Transaction {
public:
    enum class Kind { Read, Write };
    Transaction(Database& database, Kind kind);
    ~Transaction();
    Transaction(const Transaction&) = delete;
    Transaction& operator=(const Transaction&) = delete;
    void Commit();

private:
    Database& database_;
    bool isOpen_ = true;
};
