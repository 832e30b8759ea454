#include <cstdlib>
#include <mutex>

#include "platform/base/text.h"
#include "platform/window/core.h"

namespace {

struct RegisteredClass {
    std::string foldedName;
    ATOM atom = 0;
    std::shared_ptr<WindowClass> type;

    bool IsGlobal() const { return (type->description.style & CS_GLOBALCLASS) != 0; }
};

bool IsNamed(const RegisteredClass& entry, LPCSTR name, const std::string& foldedName) {
    return IS_INTRESOURCE(name) ? entry.atom == reinterpret_cast<UINT_PTR>(name) : entry.foldedName == foldedName;
}

/// Reserved class names such as "#32770" are also known by their number.
std::string FoldedName(LPCSTR name) { return IS_INTRESOURCE(name) ? std::string() : FoldCase(name); }

ATOM NextAtom(LPCSTR name) {
    static ATOM last = 0xC000;
    if (name[0] == '#') return static_cast<ATOM>(std::strtoul(name + 1, nullptr, 10));
    return ++last;
}

RegisteredClass NewClass(const WNDCLASS& description) {
    RegisteredClass entry{FoldCase(description.lpszClassName), NextAtom(description.lpszClassName),
                          std::make_shared<WindowClass>()};
    entry.type->name = description.lpszClassName;
    entry.type->description = description;
    entry.type->description.lpszClassName = entry.type->name.c_str();
    return entry;
}

std::vector<RegisteredClass>& Classes() {
    static std::vector<RegisteredClass> classes = [] {
        std::vector<RegisteredClass> ready;
        for (const WNDCLASS& description : ControlClasses()) ready.push_back(NewClass(description));
        for (const WNDCLASS& description : {MenuWindowClass(), DialogClass()}) ready.push_back(NewClass(description));
        return ready;
    }();
    return classes;
}

/// Modules register while they are loaded, on any thread: whoever loads one holds the loader, for which the window
/// thread may wait.
Lock& ClassLock() {
    static Lock& lock = *new Lock;
    return lock;
}

/// Changes the value and gives back the old one.
template <typename T>
LONG_PTR Exchange(T& value, LONG_PTR newValue) {
    const LONG_PTR old = (LONG_PTR)value;
    value = (T)newValue;
    return old;
}

}  // namespace

std::shared_ptr<WindowClass> FindWindowClass(LPCSTR name, HINSTANCE module) {
    if (!name) return nullptr;
    const std::lock_guard guard(ClassLock());
    const std::string foldedName = FoldedName(name);
    std::shared_ptr<WindowClass> global;
    for (const RegisteredClass& entry : Classes()) {
        if (!IsNamed(entry, name, foldedName)) continue;
        if (entry.type->description.hInstance == module) return entry.type;
        if (entry.IsGlobal()) global = entry.type;
    }
    return global;
}

ATOM RegisterClass(const WNDCLASS* description) {
    if (!description->lpfnWndProc || IS_INTRESOURCE(description->lpszClassName)) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return 0;
    }
    const std::lock_guard guard(ClassLock());
    const RegisteredClass entry = NewClass(*description);
    for (const RegisteredClass& other : Classes()) {
        const bool isOwn = other.type->description.hInstance == description->hInstance;
        if (other.foldedName == entry.foldedName && (isOwn || (entry.IsGlobal() && other.IsGlobal()))) {
            SetLastError(ERROR_CLASS_ALREADY_EXISTS);
            return 0;
        }
    }
    Classes().push_back(entry);
    return entry.atom;
}

BOOL UnregisterClass(LPCSTR name, HINSTANCE module) {
    const std::lock_guard guard(ClassLock());
    const std::string foldedName = FoldedName(name);
    const auto removed = std::erase_if(Classes(), [&](const RegisteredClass& entry) {
        return IsNamed(entry, name, foldedName) && entry.type->description.hInstance == module;
    });
    if (!removed) SetLastError(ERROR_CANNOT_FIND_WND_CLASS);
    return removed != 0;
}

BOOL GetClassInfo(HINSTANCE module, LPCSTR name, WNDCLASS* description) {
    const std::shared_ptr<WindowClass> type = FindWindowClass(name, module);
    if (!type) {
        SetLastError(ERROR_CANNOT_FIND_WND_CLASS);
        return FALSE;
    }
    *description = type->description;
    return TRUE;
}

int GetClassName(HWND window, LPSTR out, int size) {
    return WithWindow(window, [&](Window& record) {
        if (size <= 0) return 0;
        lstrcpyn(out, record.type->name.c_str(), size);
        return lstrlen(out);
    });
}

LONG_PTR SetClassLong(HWND window, int index, LONG_PTR value) {
    return WithWindow(window, [&](Window& record) -> LONG_PTR {
        WNDCLASS& description = record.type->description;
        switch (index) {
            case GCL_HBRBACKGROUND:
                return Exchange(description.hbrBackground, value);
            case GCL_HCURSOR:
                return Exchange(description.hCursor, value);
            case GCL_HICON:
                return Exchange(description.hIcon, value);
            case GCL_STYLE:
                return Exchange(description.style, value);
            case GCL_WNDPROC:
                return Exchange(description.lpfnWndProc, value);
            default:
                return 0;
        }
    });
}
