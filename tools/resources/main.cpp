#include <cstdio>
#include <exception>
#include <fstream>
#include <string_view>

#include "tools/resources/compiler.h"

// tarvexrc [--version 1.2.3] [--folder FOLDER]... [--depfile FILE] --output FILE SOURCE...

namespace {

struct Arguments {
    CompilerOptions options;
    std::string output;
    std::string depfile;
};

Arguments ReadArguments(int count, char** values) {
    Arguments arguments;
    for (int i = 1; i < count; ++i) {
        const std::string_view name = values[i];
        if (!name.starts_with("--")) {
            arguments.options.sources.emplace_back(name);
            continue;
        }
        if (++i == count) throw std::runtime_error(std::string(name) + " needs a value");
        if (name == "--output") {
            arguments.output = values[i];
        } else if (name == "--depfile") {
            arguments.depfile = values[i];
        } else if (name == "--folder") {
            arguments.options.folders.emplace_back(values[i]);
        } else if (name == "--version") {
            auto& version = arguments.options.version;
            std::sscanf(values[i], "%hu.%hu.%hu.%hu", &version[0], &version[1], &version[2], &version[3]);
        } else {
            throw std::runtime_error("unknown option " + std::string(name));
        }
    }
    if (arguments.output.empty() || arguments.options.sources.empty())
        throw std::runtime_error("tarvexrc needs --output FILE and at least one source");
    return arguments;
}

void WriteFile(const std::string& path, std::string_view content) {
    std::ofstream file(path, std::ios::binary);
    file.write(content.data(), static_cast<std::streamsize>(content.size()));
    if (!file.flush()) throw std::runtime_error(path + ": error: can't be written");
}

std::string Escaped(const std::string& path) {
    std::string text;
    for (const char c : path) text += c == ' ' ? std::string("\\ ") : std::string(1, c);
    return text;
}

std::string Dependencies(const std::string& output, const std::vector<std::string>& files) {
    std::string text = Escaped(output) + ":";
    for (const std::string& file : files) text += " \\\n " + Escaped(file);
    return text + "\n";
}

}  // namespace

int main(int count, char** values) {
    try {
        const Arguments arguments = ReadArguments(count, values);
        const CompiledResources result = CompileResources(arguments.options);
        WriteFile(arguments.output, {reinterpret_cast<const char*>(result.container.data()), result.container.size()});
        if (!arguments.depfile.empty()) WriteFile(arguments.depfile, Dependencies(arguments.output, result.files));
        return 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
