#include "plugins/windowsmedia/script_file.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "kernel/runtime/results.h"
#include "platform/base/file.h"
#include "platform/base/memory.h"
#include "platform/base/text.h"

namespace {

constexpr std::string_view Space = " \t\r\n";
constexpr std::size_t LongestLine = 1022;
constexpr LONG GrowBy = 10;

/// The next word; the rest loses the character behind it.
std::string_view TakeToken(std::string_view* rest) {
    rest->remove_prefix(std::min(rest->find_first_not_of(Space), rest->size()));
    const std::size_t end = std::min(rest->find_first_of(Space), rest->size());
    const std::string_view token = rest->substr(0, end);
    rest->remove_prefix(std::min(end + 1, rest->size()));
    return token;
}

std::string_view Trimmed(std::string_view text) {
    text.remove_prefix(std::min(text.find_first_not_of(Space), text.size()));
    return text;
}

template <std::size_t Size>
void Put(char (&out)[Size], std::string_view text) {
    const std::size_t length = CutAtCharacter(text, Size - 1);
    std::memcpy(out, text.data(), length);
    out[length] = '\0';
}

/// Digits alone; too many are no number.
std::optional<LONGLONG> WholeNumber(std::string_view text) {
    LONGLONG number = 0;
    for (const char digit : text) {
        if (digit < '0' || digit > '9' || number > INT32_MAX) return {};
        number = number * 10 + (digit - '0');
    }
    return text.empty() ? std::optional<LONGLONG>() : number;
}

/// [-][[hours:]minutes:]seconds[.fraction] in ms.
std::optional<LONG> ReadTime(std::string_view text) {
    const bool isNegative = text.starts_with('-');
    if (isNegative) text.remove_prefix(1);
    LONGLONG ms = 0;
    if (const std::size_t point = text.find('.'); point != std::string_view::npos) {
        const std::string_view fraction = text.substr(point + 1);
        if (!fraction.empty() && !WholeNumber(fraction.substr(0, 9))) return {};
        for (std::size_t i = 0; i < 3; ++i) ms = ms * 10 + (i < fraction.size() ? fraction[i] - '0' : 0);
        text = text.substr(0, point);
        if (text.empty() || text.ends_with(':')) return {};
    }
    LONGLONG seconds = 0;
    int parts = 0;
    for (bool hasMore = true; hasMore; ++parts) {
        const std::size_t colon = text.find(':');
        hasMore = colon != std::string_view::npos;
        const std::optional<LONGLONG> part = WholeNumber(text.substr(0, colon));
        const bool isHours = parts == 0 && hasMore && text.find(':', colon + 1) != std::string_view::npos;
        if (!part || parts > 2 || (!isHours && *part >= 60)) return {};
        seconds = seconds * 60 + *part;
        if (hasMore) text.remove_prefix(colon + 1);
    }
    ms += seconds * 1000;
    if (ms > INT32_MAX) return {};
    return static_cast<LONG>(isNegative ? -ms : ms);
}

/// An array in movable global memory, as whoever reads the record frees it.
template <typename Entry>
class GlobalArray {
public:
    GlobalArray(Entry*& entries, LONG& count) : entries_(entries), count_(count), room_(count) {}

    void Add(const Entry& entry) {
        if (count_ >= room_ && !Grow()) return;
        entries_[count_++] = entry;
    }

private:
    bool Grow() {
        const LONG room = count_ + GrowBy;
        const HGLOBAL block =
            GlobalAlloc(GMEM_MOVEABLE | GMEM_ZEROINIT, static_cast<std::size_t>(room) * sizeof(Entry));
        auto* const grown = static_cast<Entry*>(GlobalLock(block));
        if (!grown) return false;
        if (entries_) {
            std::copy_n(entries_, count_, grown);
            const HGLOBAL old = GlobalHandle(entries_);
            GlobalUnlock(old);
            GlobalFree(old);
        }
        entries_ = grown;
        room_ = room;
        return true;
    }

    Entry*& entries_;
    LONG& count_;
    LONG room_;
};

class ScriptReader {
public:
    explicit ScriptReader(QVASF3_PARAMS& params)
        : params_(params),
          markers_(params.markers, params.markerCount),
          commands_(params.commands, params.commandCount) {}

    HRESULT Take(std::string_view line) {
        std::string_view rest = line;
        const std::string_view token = TakeToken(&rest);
        if (token.empty()) return S_OK;
        if (token.starts_with(';')) {
            if (!rest.empty()) comment_ = rest;
            return S_OK;
        }
        const auto is = [&](std::string_view word) { return EqualNoCase(token, word); };
        if (is("start_marker_table")) return Begin(Table::Markers);
        if (is("start_script_table") || is("start_command_table")) return Begin(Table::Commands);
        if (is("end") || is("end_marker_table") || is("end_script_table") || is("end_command_table")) {
            table_ = Table::None;
            return S_OK;
        }
        if (table_ == Table::None) return TakeText(token, Trimmed(rest)) ? S_OK : QV_E_SCRIPTLINE;
        const std::optional<LONG> time = ReadTime(token);
        if (!time) return QV_E_SCRIPTLINE;
        return table_ == Table::Markers ? TakeMarker(*time, Trimmed(rest)) : TakeCommand(*time, rest);
    }

private:
    enum class Table { None, Markers, Commands };

    HRESULT Begin(Table table) {
        table_ = table;
        comment_.clear();
        return S_OK;
    }
    bool TakeText(std::string_view keyword, std::string_view text) {
        if (keyword.ends_with(':')) keyword.remove_suffix(1);
        const std::pair<std::string_view, char(*)[260]> fields[] = {{"title", &params_.title},
                                                                    {"author", &params_.author},
                                                                    {"copyright", &params_.copyright},
                                                                    {"description", &params_.description},
                                                                    {"rating", &params_.rating}};
        for (const auto& [name, field] : fields) {
            if (!EqualNoCase(keyword, name)) continue;
            if (!text.empty()) Put(*field, text);
            return true;
        }
        return false;
    }
    bool IsWanted(LONG time) const { return time <= params_.timeLimit * 1000; }
    HRESULT TakeMarker(LONG time, std::string_view name) {
        if (name.empty()) return QV_E_SCRIPTLINE;
        QVWMF_MARKER marker{};
        marker.time = time;
        Put(marker.name, name);
        Put(marker.comment, std::exchange(comment_, {}));
        if (IsWanted(time)) markers_.Add(marker);
        return S_OK;
    }
    HRESULT TakeCommand(LONG time, std::string_view rest) {
        const std::string_view type = TakeToken(&rest);
        if (type.empty()) return QV_E_SCRIPTLINE;
        QVWMF_COMMAND command{};
        command.time = time;
        Put(command.type, type);
        Put(command.parameter, Trimmed(rest));
        Put(command.comment, std::exchange(comment_, {}));
        if (IsWanted(time)) commands_.Add(command);
        return S_OK;
    }

    QVASF3_PARAMS& params_;
    GlobalArray<QVWMF_MARKER> markers_;
    GlobalArray<QVWMF_COMMAND> commands_;
    Table table_ = Table::None;
    std::string comment_;
};

// ---- Writing

std::string TimeText(LONG ms) {
    const LONG tenths = std::abs(ms / 100), seconds = tenths / 10;
    char text[32];
    std::snprintf(text, sizeof text, "%s%02d:%02d:%02d.%d ", ms < 0 ? "-" : "", seconds / 3600, seconds / 60 % 60,
                  seconds % 60, tenths % 10);
    return text;
}

std::string CommentLine(const char* comment) { return *comment ? "; " + std::string(comment) + "\r\n" : std::string(); }

HRESULT WriteText(LPCSTR path, const std::string& text, bool isNew) {
    const UniqueFile file(CreateFile(path, GENERIC_WRITE, 0, nullptr, isNew ? CREATE_ALWAYS : OPEN_ALWAYS, 0, nullptr));
    if (!file || SeekFile(file.get(), 0, FILE_END) < 0) return E_FAIL;
    return WriteFile(file.get(), text.data(), static_cast<DWORD>(text.size()), nullptr, nullptr)
               ? S_OK
               : FileFailure(QV_E_WRITE);
}

}  // namespace

HRESULT QvWMF_ProcessScriptFile(LPCSTR path, QVASF3_PARAMS* params) {
    const UniqueFile file(CreateFile(path, GENERIC_READ, FILE_SHARE_READ, nullptr, OPEN_EXISTING, 0, nullptr));
    if (!file) return QV_E_OPEN;
    ScriptReader reader(*params);
    std::string line;
    char part[4096];
    HRESULT hr = S_OK;
    for (DWORD read = 1; read > 0 && SUCCEEDED(hr);) {
        if (!ReadFile(file.get(), part, sizeof part, &read, nullptr)) return QV_E_READ;
        for (DWORD i = 0; i < read && SUCCEEDED(hr); ++i) {
            if (part[i] != '\n') line += part[i];
            if (part[i] != '\n' && line.size() < LongestLine) continue;
            if (line.ends_with('\r')) line.pop_back();
            hr = reader.Take(std::exchange(line, {}));
        }
    }
    return SUCCEEDED(hr) ? reader.Take(line) : hr;
}

HRESULT QvWMF_WriteScriptFile(LPCSTR path, const QVASF3_PARAMS* params) {
    std::string text;
    if (params->markerCount > 0) {
        text = "start_marker_table\r\n";
        for (const QVWMF_MARKER& marker : std::vector(params->markers, params->markers + params->markerCount))
            text += CommentLine(marker.comment) + TimeText(marker.time) + marker.name + "\r\n";
        if (const HRESULT hr = WriteText(path, text + "end_marker_table\r\n", true); FAILED(hr)) return hr;
    }
    if (params->commandCount > 0) {
        text = "start_command_table\r\n";
        for (const QVWMF_COMMAND& command : std::vector(params->commands, params->commands + params->commandCount))
            text +=
                CommentLine(command.comment) + TimeText(command.time) + command.type + ' ' + command.parameter + "\r\n";
        if (const HRESULT hr = WriteText(path, text + "end_command_table\r\n", false); FAILED(hr)) return hr;
    }
    text.clear();
    const std::pair<const char*, const char*> fields[] = {{"TITLE", params->title},
                                                          {"AUTHOR", params->author},
                                                          {"COPYRIGHT", params->copyright},
                                                          {"DESCRIPTION", params->description},
                                                          {"RATING", params->rating}};
    for (const auto& [keyword, value] : fields)
        if (*value) text += std::string(keyword) + ":\t" + value + "\r\n";
    return WriteText(path, text, false);
}
