#include "platform/base/command_line.h"

#include <unistd.h>

#include <algorithm>

#include "platform/base/file.h"
#include "platform/base/native.h"
#include "platform/base/text.h"
#include "platform/base/thread.h"

namespace {

constexpr std::string_view WhiteSpace = " \t\r\n\v\f";

std::string commandLine;

void SkipWhiteSpace(std::string_view& text) {
    text.remove_prefix(std::min(text.find_first_not_of(WhiteSpace), text.size()));
}

std::string Quoted(const std::string& argument) {
    const bool needsQuotes = argument.find_first_of(WhiteSpace) != std::string::npos;
    if (!argument.empty() && !needsQuotes && argument.find('"') == std::string::npos) return argument;
    std::string quoted = "\"";
    for (const char c : argument) quoted.append(c == '"' ? 2 : 1, c);
    return quoted + '"';
}

/// Relative names, too: a shell puts them in for "*".
bool IsPresent(std::string_view name) { return !name.empty() && access(std::string(name).c_str(), F_OK) == 0; }

}  // namespace

std::string TakeArgument(std::string_view& text) {
    SkipWhiteSpace(text);
    std::string argument;
    bool isQuoted = false;
    std::size_t i = 0;
    for (; i < text.size() && (isQuoted || WhiteSpace.find(text[i]) == std::string_view::npos); ++i) {
        if (text[i] != '"') {
            argument += text[i];
        } else if (isQuoted && text.substr(i + 1).starts_with('"')) {
            argument += text[i++];
        } else {
            isQuoted = !isQuoted;
        }
    }
    text.remove_prefix(i);
    SkipWhiteSpace(text);
    return argument;
}

std::vector<std::string> SplitCommandLine(std::string_view text) {
    std::vector<std::string> arguments;
    SkipWhiteSpace(text);
    while (!text.empty()) arguments.push_back(TakeArgument(text));
    return arguments;
}

std::string TranslateArgument(std::string_view argument) {
    if (IsPresent(argument)) return FromNativePath(argument);
    if (argument.starts_with('@') && IsPresent(argument.substr(1))) return '@' + FromNativePath(argument.substr(1));
    const std::size_t colon = argument.find(':');
    const bool isSwitch = argument.starts_with('/') || argument.starts_with('-');
    if (isSwitch && colon != std::string_view::npos && IsPresent(argument.substr(colon + 1)))
        return std::string(argument.substr(0, colon + 1)) + FromNativePath(argument.substr(colon + 1));
    return TextFromOutside(argument);
}

void SetCommandLineArguments(int argc, char** argv) {
    commandLine.clear();
    for (int i = 0; i < argc; ++i) {
        if (i > 0) commandLine += ' ';
        commandLine += Quoted(TranslateArgument(argv[i]));
    }
}

LPSTR GetCommandLine() { return commandLine.data(); }
