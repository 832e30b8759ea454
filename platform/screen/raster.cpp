#include "platform/screen/raster.h"

#include <array>
#include <cstring>

#include "platform/screen/pixels.h"

void RasterOperation::Apply(std::uint32_t* destination, const std::uint32_t* source, const std::uint32_t* pattern,
                            int count) const {
    if (count <= 0) return;
    if (CopiesSource() || CopiesPattern()) {
        std::memmove(destination, CopiesSource() ? source : pattern, sizeof(std::uint32_t) * count);
        return;
    }
    if (!UsesSource()) source = destination;
    if (!UsesPattern()) pattern = destination;

    std::array<std::uint32_t, 8> results;
    for (int i = 0; i < 8; ++i) results[i] = code_ >> i & 1 ? WhitePixel : BlackPixel;
    const auto choose = [](std::uint32_t bits, std::uint32_t where1, std::uint32_t where0) {
        return where0 ^ (bits & (where0 ^ where1));
    };
    for (int i = 0; i < count; ++i) {
        const std::uint32_t d = destination[i], s = source[i], p = pattern[i];
        const std::uint32_t withPattern =
            choose(s, choose(d, results[7], results[6]), choose(d, results[5], results[4]));
        const std::uint32_t without = choose(s, choose(d, results[3], results[2]), choose(d, results[1], results[0]));
        destination[i] = choose(p, withPattern, without);
    }
}
