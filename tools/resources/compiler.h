#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

struct CompilerOptions {
    std::vector<std::string> sources;
    std::vector<std::string> folders;  ///< where included headers and files are looked for
    std::array<std::uint16_t, 4> version{};
};

struct CompiledResources {
    std::vector<std::uint8_t> container;
    std::vector<std::string> files;  ///< all that were read
};

/// Throws std::runtime_error, whose text names file, line and column.
CompiledResources CompileResources(const CompilerOptions& options);
