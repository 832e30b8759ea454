#pragma once

#include <memory>

#include "platform/base/types.h"

// Internal to the layer: from handles to the objects behind them.

/// Whatever a handle can name. The table shares it with those who are using it, so closing harms nobody.
struct KernelObject {
    KernelObject() = default;
    KernelObject(const KernelObject&) = delete;
    KernelObject& operator=(const KernelObject&) = delete;
    virtual ~KernelObject() = default;
};

/// Never 0 or -1, and no value that was in use a while ago.
HANDLE NewHandle(std::shared_ptr<KernelObject> object);
/// NULL for unknown and for closed handles.
std::shared_ptr<KernelObject> ObjectFromHandle(HANDLE handle);
/// Removes it from the table.
std::shared_ptr<KernelObject> TakeHandle(HANDLE handle);

/// NULL also when it is of another kind.
template <typename T>
std::shared_ptr<T> ObjectFromHandle(HANDLE handle) {
    return std::dynamic_pointer_cast<T>(ObjectFromHandle(handle));
}
