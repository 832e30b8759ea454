#include "plugins/effects/random.h"

Random::Random(DWORD seed) {
    const auto draw = [&seed] {
        seed = seed * 214013 + 2531011;
        return seed >> 16 & 0x7FFF;
    };
    for (unsigned n = Size; n-- > 0;) {
        const DWORD high = draw(), middle = draw(), low = draw();
        words_[n] = (high << 17) + (middle << 2) + low;
    }
    // Words with each of the 32 bits as their first keep the register from running empty.
    for (unsigned bit = 0; bit < 32; ++bit) {
        DWORD& word = words_[3 + 7 * bit];
        word = (0x80000000 >> bit) | (word & (0xFFFFFFFF >> bit));
    }
}

DWORD Random::Draw() {
    const DWORD drawn = words_[place_] ^= words_[(place_ + Distance) % Size];
    place_ = (place_ + 1) % Size;
    return drawn;
}
