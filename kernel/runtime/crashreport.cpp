#include <algorithm>
#include <cstring>
#include <iterator>

#include "kernel/runtime/errors.h"
#include "kernel/runtime/errors_data.h"
#include "platform/base/memory.h"
#include "platform/base/module_map.h"
#include "platform/base/text.h"
#include "platform/base/thread.h"

// The report is written after a fault, so it uses the stack and the caller's buffer only.

namespace {

using Word = std::uint64_t;

constexpr LONG SectionRoom = 50;
constexpr LONG StackLineRoom = 80;
constexpr int StackWords = 16;
constexpr int WantedOurs = 6;
constexpr int ContextWords = 4;
constexpr int MostContextLines = 16;

constexpr DWORD SectionException = 0x01;
constexpr DWORD SectionModule = 0x02;
constexpr DWORD SectionRegisters = 0x04;
constexpr DWORD SectionCode = 0x08;
constexpr DWORD SectionStack = 0x10;
constexpr DWORD SectionThread = 0x20;

constexpr DWORD StackUnreadable = 1;
constexpr DWORD StackOurs = 2;
constexpr DWORD StackOthers = 4;

class Report {
public:
    Report(LPSTR out, LONG size) : out_(out), size_(size) {
        if (size_ > 0) *out_ = 0;
    }

    LONG Length() const { return length_; }
    bool HasRoom(LONG bytes) const { return size_ - length_ > bytes; }

    template <typename... Arguments>
    void Put(const char* format, Arguments... arguments) {
        if (!HasRoom(1)) return;
        const int wanted =
            FormatBounded(out_ + length_, static_cast<std::size_t>(size_ - length_), format, arguments...);
        length_ += std::min<LONG>(wanted, size_ - length_ - 1);
    }

private:
    LPSTR out_;
    LONG size_;
    LONG length_ = 0;
};

class Modules {
public:
    Modules() : count_(ListLoadedModules(modules_, static_cast<int>(std::size(modules_)))) {}

    const LoadedModule* Find(const void* address) const {
        const auto* p = static_cast<const BYTE*>(address);
        const auto* end = modules_ + count_;
        const auto* found = std::find_if(
            modules_, end, [p](const LoadedModule& module) { return p >= module.begin && p < module.end; });
        return found == end ? nullptr : found;
    }

    bool IsIn(const BYTE* address) const {
        return address >= reinterpret_cast<const BYTE*>(this) && address < reinterpret_cast<const BYTE*>(this + 1);
    }

private:
    LoadedModule modules_[96];
    int count_;
};

const char* FileName(const LoadedModule& module) {
    const char* slash = std::strrchr(module.path, '/');
    return slash ? slash + 1 : module.path;
}

/// The faulting frames have been overwritten since; the record holds a copy of them.
struct StackReader {
    const FaultRecord* fault = nullptr;
    const Modules* modules = nullptr;

    bool Read(const BYTE* address, Word* word) const {
        if (fault) {
            const auto* copied = static_cast<const BYTE*>(fault->stackAddress);
            if (address >= copied && address + sizeof *word <= copied + fault->stackBytes) {
                std::memcpy(word, fault->stack + (address - copied), sizeof *word);
                return true;
            }
        }
        // Our own list would look like return addresses.
        if (modules && modules->IsIn(address)) {
            *word = 0;
            return true;
        }
        return ReadMemorySafely(address, word, sizeof *word) == sizeof *word;
    }
};

struct StackSummary {
    DWORD flags = 0;
    int ours = 0;
};

void PutStackWord(Report& report, const Modules& modules, const BYTE* address, const Word* word,
                  StackSummary& summary) {
    report.Put(" %016I64X: ", reinterpret_cast<Word>(address));
    if (!word) {
        report.Put("................ \r\n");
        summary.flags |= StackUnreadable;
        return;
    }
    report.Put("%016I64X ", *word);
    if (const LoadedModule* module = modules.Find(reinterpret_cast<const void*>(*word))) {
        const auto base = reinterpret_cast<Word>(module->begin);
        report.Put(" %016I64X + %I64X (%s)", base, *word - base, FileName(*module));
        summary.flags |= module->isOurs ? StackOurs : StackOthers;
        summary.ours += module->isOurs;
    }
    report.Put("\r\n");
}

StackSummary PutStack(Report& report, const Modules& modules, const StackReader& reader, const BYTE* address,
                      LONG count) {
    StackSummary summary;
    for (LONG i = 0; i < count && report.HasRoom(StackLineRoom); ++i, address += sizeof(Word)) {
        Word word = 0;
        const bool isReadable = reader.Read(address, &word);
        PutStackWord(report, modules, address, isReadable ? &word : nullptr, summary);
    }
    return summary;
}

/// Further up the stack only words that may be return addresses count, with a few words behind ours.
void PutReturnAddresses(Report& report, const Modules& modules, const StackReader& reader, const BYTE* from,
                        const BYTE* end, int found) {
    int context = 0, contextLines = 0;
    for (; from < end && found < WantedOurs && report.HasRoom(StackLineRoom); from += sizeof(Word)) {
        Word word = 0;
        StackSummary summary;
        if (!reader.Read(from, &word)) {
            report.Put(">");
            PutStackWord(report, modules, from, nullptr, summary);
            return;
        }
        if (modules.Find(reinterpret_cast<const void*>(word))) {
            report.Put(">");
            PutStackWord(report, modules, from, &word, summary);
            found += summary.ours;
            if (summary.ours) context = ContextWords;
        } else if (context > 0 && contextLines < MostContextLines) {
            report.Put(" ");
            PutStackWord(report, modules, from, &word, summary);
            --context;
            ++contextLines;
        }
    }
}

void PutStackSection(Report& report, const Modules& modules, const FaultRecord& fault, const BYTE* stackEnd) {
    const StackReader reader{&fault, &modules};
    const auto* top = static_cast<const BYTE*>(fault.stackAddress);
    LONG words = StackWords;
    if (stackEnd > top && stackEnd - top < 20 * static_cast<LONG>(sizeof(Word)))
        words = std::max<LONG>(static_cast<LONG>((stackEnd - top) / sizeof(Word)), StackWords);
    report.Put("Stack Dump:\r\n");
    const StackSummary summary = PutStack(report, modules, reader, top, words);
    const BYTE* behind = top + words * sizeof(Word);
    if (stackEnd <= behind + ContextWords * sizeof(Word)) return;
    const BYTE* last = stackEnd - ContextWords * sizeof(Word);
    if (summary.ours < WantedOurs) PutReturnAddresses(report, modules, reader, behind, last, summary.ours);
    if (!report.HasRoom(SectionRoom)) return;
    report.Put("- - -\r\n");
    PutStack(report, modules, reader, last, ContextWords);
}

const char* NameOfFault(DWORD code) {
    const auto* end = FaultNames + FaultNameCount;
    const auto* found = std::find_if(FaultNames, end, [code](const FaultName& name) { return name.code == code; });
    return found == end ? "Unknown Type" : found->name;
}

void PutRegisters(Report& report, const FaultRecord& fault) {
    report.Put("Registers:");
    for (int i = 0; i < MostRegisters && fault.registers[i].digits; ++i) {
        const ProcessorRegister& shown = fault.registers[i];
        report.Put("%s %s=%0*I64x", i % 4 == 0 ? "\r\n" : "", shown.name, shown.digits, shown.value);
    }
    report.Put("\r\n");
}

void PutHex(Report& report, const BYTE* address, LONG count) {
    for (LONG done = 0; done < count && report.HasRoom(SectionRoom); done += 8) {
        report.Put(" %016I64X: ", reinterpret_cast<Word>(address + done));
        char shown[9] = "";
        for (LONG i = 0; i < 8; ++i) {
            BYTE value = 0;
            if (done + i >= count) {
                report.Put("   ");
            } else if (ReadMemorySafely(address + done + i, &value, 1) != 1) {
                report.Put(".. ");
                std::strcat(shown, ".");
            } else {
                report.Put("%02X ", value);
                const char c[2] = {value >= 0x20 && value <= 0x7E ? static_cast<char>(value) : '.', 0};
                std::strcat(shown, c);
            }
        }
        report.Put("%s\r\n", shown);
    }
}

}  // namespace

LONG QvErrorHandler_DumpExceptionRecord(LPSTR out, LONG size, LPCSTR threadName, const FaultRecord* fault,
                                        DWORD sections) {
    Report report(out, size);
    const Modules modules;
    const auto wants = [&](DWORD section) {
        return (sections == 0 || sections & section) && report.HasRoom(SectionRoom);
    };
    MEMORY_BASIC_INFORMATION stack{};
    VirtualQuery(fault->stackAddress, &stack, sizeof stack);
    const auto* stackBegin = static_cast<const BYTE*>(stack.BaseAddress);
    const BYTE* stackEnd = stackBegin ? stackBegin + stack.RegionSize : nullptr;

    if (wants(SectionException)) {
        char access[40] = "";
        if (fault->parameterCount == 2)
            FormatBounded(access, sizeof access, " %s:0x%I64X", fault->parameters[0] ? "WRITE" : "READ",
                          fault->parameters[1]);
        const char* name = fault->text[0] ? fault->text : NameOfFault(fault->code);
        report.Put("Exception 0x%X (%s)%s IP:0x%I64X\r\n", fault->code, name, access,
                   reinterpret_cast<Word>(fault->address));
    }
    if (const LoadedModule* module = modules.Find(fault->address); module && wants(SectionModule)) {
        const auto base = reinterpret_cast<Word>(module->begin);
        report.Put("In Module '%s' at Address 0x%I64X + 0x%I64X\r\n", FileName(*module), base,
                   reinterpret_cast<Word>(fault->address) - base);
    }
    if (wants(SectionThread))
        report.Put("Thread: %s ID=0x%X Stack=0x%I64X-0x%I64X\r\n", threadName ? threadName : "", fault->threadId,
                   reinterpret_cast<Word>(stackBegin), reinterpret_cast<Word>(stackEnd));
    if (wants(SectionRegisters)) PutRegisters(report, *fault);
    if (wants(SectionCode)) {
        report.Put("Bytes at CS:RIP:\r\n");
        PutHex(report, static_cast<const BYTE*>(fault->address), 16);
    }
    if (wants(SectionStack)) PutStackSection(report, modules, *fault, stackEnd);
    return report.Length();
}

LONG QvErrorHandler_DumpHex(LPSTR out, LONG size, const void* address, LONG count) {
    Report report(out, size);
    PutHex(report, static_cast<const BYTE*>(address), count);
    return report.Length();
}

LONG QvErrorHandler_DumpHexDWords(LPSTR out, LONG size, const void* address, LONG count) {
    Report report(out, size);
    const auto* next = static_cast<const BYTE*>(address);
    for (LONG done = 0; done < count && report.HasRoom(SectionRoom); ++done, next += sizeof(DWORD)) {
        if (done % 4 == 0) report.Put(" %016I64X: ", reinterpret_cast<Word>(next));
        DWORD value = 0;
        if (ReadMemorySafely(next, &value, sizeof value) == sizeof value)
            report.Put("%08X ", value);
        else
            report.Put("........ ");
        if (done % 4 == 3 || done == count - 1) report.Put("\r\n");
    }
    return report.Length();
}

LONG QvErrorHandler_DumpStack(LPSTR out, LONG size, const void* address, LONG count, DWORD* flags, LONG* modules) {
    Report report(out, size);
    const StackSummary summary = PutStack(report, Modules(), StackReader(), static_cast<const BYTE*>(address), count);
    if (flags) *flags = summary.flags;
    if (modules) *modules = summary.ours;
    return report.Length();
}
