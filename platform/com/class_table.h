#pragma once

#include <atomic>
#include <span>

#include "platform/com/object.h"

// The classes of a module as one table, and what its entry points answer from it.

/// Held by every object of a module, which may be unloaded when none is left.
class ModuleReference {
public:
    ModuleReference() { ++living_; }
    ModuleReference(const ModuleReference&) : ModuleReference() {}
    ModuleReference& operator=(const ModuleReference&) = default;
    ~ModuleReference() { --living_; }
    static bool IsAnyLeft() { return living_ > 0; }

private:
    inline static std::atomic<LONG> living_ = 0;
};

struct FILTERSETUP;

struct ClassTableRow {
    LPCWSTR name;
    CLSID clsid;
    IUnknown* (*create)();     ///< with one reference; NULL when memory is out
    const FILTERSETUP* setup;  ///< of filters
};

class TableFactory final : public ComObject<IClassFactory> {
public:
    explicit TableFactory(const ClassTableRow& row) : row_(row) {}
    HRESULT CreateInstance(IUnknown* outer, REFIID iid, void** object) override {
        if (!object) return E_POINTER;
        *object = nullptr;
        if (outer) return CLASS_E_NOAGGREGATION;
        return HandOut(row_.create(), iid, object);
    }
    HRESULT LockServer(BOOL lock) override {
        static std::atomic<LONG> locks = 0;
        static ModuleReference* held = nullptr;
        if (lock && locks++ == 0) held = new ModuleReference;
        if (!lock && locks > 0 && --locks == 0) delete std::exchange(held, nullptr);
        return S_OK;
    }

private:
    const ClassTableRow& row_;
    const ModuleReference reference_;
};

/// What DllGetClassObject answers.
inline HRESULT GetTableClass(std::span<const ClassTableRow> table, REFCLSID clsid, REFIID iid, void** object) {
    if (!object) return E_POINTER;
    *object = nullptr;
    for (const ClassTableRow& row : table)
        if (row.clsid == clsid) return HandOut(new TableFactory(row), iid, object);
    return CLASS_E_CLASSNOTAVAILABLE;
}

/// What DllCanUnloadNow answers.
inline HRESULT CanUnloadModule() { return ModuleReference::IsAnyLeft() ? S_FALSE : S_OK; }
