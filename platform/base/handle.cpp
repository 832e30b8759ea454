#include "platform/base/handle.h"

#include <mutex>
#include <vector>

#include "platform/base/native.h"
#include "platform/base/sync.h"

namespace {

struct Slot {
    std::shared_ptr<KernelObject> object;
    std::uint32_t generation = 0;
};

struct HandleTable {
    Lock lock;
    std::vector<Slot> slots;
    std::vector<std::uint32_t> freeSlots;
};

// Never destroyed: threads may still close handles while the process ends.
HandleTable& Table() {
    static HandleTable& table = *new HandleTable;
    return table;
}

// A slot's number from 1 in the lower half, its generation in the upper: 31 bits, so that no value is -1.
constexpr std::uint32_t GenerationMask = 0x7FFFFFFF;

HANDLE HandleOf(std::uint32_t index, std::uint32_t generation) {
    return reinterpret_cast<HANDLE>(static_cast<UINT_PTR>(generation) << 32 | (index + 1));
}

Slot* FindSlot(HandleTable& table, HANDLE handle) {
    const auto value = reinterpret_cast<UINT_PTR>(handle);
    const auto number = static_cast<std::uint32_t>(value);
    if (number == 0 || number > table.slots.size()) return nullptr;
    Slot& slot = table.slots[number - 1];
    return slot.object && slot.generation == value >> 32 ? &slot : nullptr;
}

}  // namespace

HANDLE NewHandle(std::shared_ptr<KernelObject> object) {
    HandleTable& table = Table();
    std::lock_guard guard(table.lock);
    if (table.freeSlots.empty()) {
        table.slots.emplace_back();
        table.freeSlots.push_back(static_cast<std::uint32_t>(table.slots.size() - 1));
    }
    const std::uint32_t index = table.freeSlots.back();
    table.freeSlots.pop_back();
    Slot& slot = table.slots[index];
    slot.object = std::move(object);
    slot.generation = (slot.generation + 1) & GenerationMask;
    return HandleOf(index, slot.generation);
}

std::shared_ptr<KernelObject> ObjectFromHandle(HANDLE handle) {
    HandleTable& table = Table();
    std::lock_guard guard(table.lock);
    const Slot* slot = FindSlot(table, handle);
    return slot ? slot->object : nullptr;
}

std::shared_ptr<KernelObject> TakeHandle(HANDLE handle) {
    HandleTable& table = Table();
    std::lock_guard guard(table.lock);
    Slot* slot = FindSlot(table, handle);
    if (!slot) return nullptr;
    table.freeSlots.push_back(static_cast<std::uint32_t>(slot - table.slots.data()));
    return std::move(slot->object);
}

BOOL CloseHandle(HANDLE handle) { return TakeHandle(handle) ? TRUE : Fail(ERROR_INVALID_HANDLE); }
