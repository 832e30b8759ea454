#include <unicode/uchar.h>
#include <unicode/ucol.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <cstring>
#include <memory_resource>

#include "platform/base/locale_table.h"
#include "platform/base/text.h"
#include "platform/base/utf8.h"

namespace {

char32_t FoldCharacter(char32_t character) {
    if (character < 0x80) return LowerCaseCharacter(character);
    return static_cast<char32_t>(u_foldCase(static_cast<UChar32>(character), U_FOLD_CASE_DEFAULT));
}

/// The room that a folded text needs: a character of two bytes may become one of three.
std::size_t FoldedRoom(std::string_view text) { return text.size() + text.size() / 2 + 1; }

/// Writes the folded form and gives its length. Bytes that are no characters stay as they are, so that different
/// texts keep different forms.
std::size_t WriteFolded(std::string_view text, char* out) {
    char* const start = out;
    for (std::size_t position = 0; position < text.size();) {
        const char byte = text[position];
        if (static_cast<BYTE>(byte) < 0x80) {
            *out++ = static_cast<char>(LowerCaseCharacter(static_cast<BYTE>(byte)));
            ++position;
            continue;
        }
        bool valid;
        const char32_t character = NextCharacter(text, position, &valid);
        if (valid)
            out += EncodeCharacter(FoldCharacter(character), out);
        else
            *out++ = byte;
    }
    return static_cast<std::size_t>(out - start);
}

int SignOf(int value) { return (value > 0) - (value < 0); }

/// How far two texts are the same, at most up to their end. It reads whole blocks, which may reach behind a
/// terminator but never into another page: sorting long lists consists of little else.
__attribute__((no_sanitize("address", "thread"))) std::size_t CommonLength(const char* a, const char* b) {
    using Block [[gnu::vector_size(16)]] = BYTE;
    constexpr std::size_t PageSize = 4096;
    const auto isWithinPage = [](const char* block) {
        return reinterpret_cast<UINT_PTR>(block) % PageSize <= PageSize - sizeof(Block);
    };
    std::size_t length = 0;
    for (; isWithinPage(a + length) && isWithinPage(b + length); length += sizeof(Block)) {
        Block first, second;
        std::memcpy(&first, a + length, sizeof first);
        std::memcpy(&second, b + length, sizeof second);
        const auto stops = std::bit_cast<std::array<std::uint64_t, 2>>((first != second) | (first == 0));
        if (stops[0]) return length + static_cast<std::size_t>(std::countr_zero(stops[0])) / 8;
        if (stops[1]) return length + static_cast<std::size_t>(std::countr_zero(stops[1])) / 8 + 8;
    }
    while (a[length] == b[length] && a[length]) ++length;
    return length;
}

/// How the users of one locale sort. The collator is only read, so all threads share it.
class Order {
public:
    explicit Order(const LocaleRecord& locale) {
        const bool hasRow = &locale != &AllLocales().back();
        collator_ = ucol_open(hasRow ? locale.languageCode : LocaleOfEnvironment().c_str(), &opened_);
        if (hasRow) {
            WeighAscii();  // elsewhere two characters can be one letter, such as the Czech "ch"
        } else {
            constexpr int32_t None = UCOL_REORDER_CODE_NONE;  // Latin names come first, as in file managers
            ucol_setReorderCodes(collator_, &None, 1, &opened_);
        }
    }
    ~Order() { ucol_close(collator_); }
    Order(const Order&) = delete;
    Order& operator=(const Order&) = delete;

    int Compare(std::string_view a, std::string_view b) const {
        UErrorCode status = opened_;  // without a collator all texts are equal here, and their bytes decide
        const int order = ucol_strcollUTF8(collator_, a.data(), static_cast<int32_t>(a.size()), b.data(),
                                           static_cast<int32_t>(b.size()), &status);
        return order ? order : SignOf(a.compare(b));
    }

    /// The same answer without case where the first difference lies between ASCII characters, as in most names; 0
    /// when there is none but in case. False when the collator has to be asked.
    bool CompareAscii(const char* a, const char* b, int* order) const {
        for (std::size_t at = CommonLength(a, b);; at += 1 + CommonLength(a + at + 1, b + at + 1)) {
            const auto first = static_cast<BYTE>(a[at]), second = static_cast<BYTE>(b[at]);
            *order = 0;
            if (first == second) return true;  // both end here
            const BYTE firstWeight = weights_[first], secondWeight = weights_[second];
            if (firstWeight == Unknown || secondWeight == Unknown) return false;
            if (firstWeight == secondWeight) continue;
            *order = firstWeight < secondWeight ? -1 : 1;
            // Accents and the like around the letters may change their place.
            return (at == 0 || IsKnown(a[at - 1])) && (first == 0 || IsKnown(a[at + 1])) &&
                   (second == 0 || IsKnown(b[at + 1]));
        }
    }

private:
    static constexpr BYTE Unknown = 0;
    static constexpr BYTE EndOfText = 1;

    bool IsKnown(char byte) const { return weights_[static_cast<BYTE>(byte)] != Unknown; }

    /// Gives each printable ASCII character its place among the others, as the collator has it. Letters that
    /// differ in case alone share one.
    void WeighAscii() {
        std::array<char, '~' - ' ' + 1> characters;
        std::generate(characters.begin(), characters.end(), [next = ' ']() mutable { return next++; });
        const auto folded = [](const char& character) {
            return static_cast<char>(LowerCaseCharacter(static_cast<BYTE>(character)));
        };
        const auto compare = [&](char a, char b) {
            a = folded(a), b = folded(b);
            return Compare({&a, 1}, {&b, 1});
        };
        std::sort(characters.begin(), characters.end(), [&](char a, char b) { return compare(a, b) < 0; });
        weights_[0] = EndOfText;
        BYTE weight = EndOfText;
        char previous = 0;
        for (const char character : characters) {
            if (!previous || compare(previous, character) != 0) ++weight;
            weights_[static_cast<BYTE>(character)] = weight;
            previous = character;
        }
    }

    UErrorCode opened_ = U_ZERO_ERROR;
    UCollator* collator_;
    BYTE weights_[256]{};
};

const Order& UserOrder() {
    static std::atomic<const Order*> orders[LocaleCount];
    const LocaleRecord& locale = UserLocale();
    std::atomic<const Order*>& slot = orders[&locale - AllLocales().data()];
    const Order* present = slot.load(std::memory_order_acquire);
    if (present) return *present;
    auto* made = new Order(locale);
    if (slot.compare_exchange_strong(present, made)) return *made;
    delete made;
    return *present;
}

int CompareFolded(const Order& order, std::string_view a, std::string_view b) {
    std::byte room[1024];  // short texts need no heap
    std::pmr::monotonic_buffer_resource memory(room, sizeof room);
    auto* first = static_cast<char*>(memory.allocate(FoldedRoom(a), 1));
    auto* second = static_cast<char*>(memory.allocate(FoldedRoom(b), 1));
    return order.Compare({first, WriteFolded(a, first)}, {second, WriteFolded(b, second)});
}

}  // namespace

int lstrcmp(LPCSTR a, LPCSTR b) {
    if (!a || !b) return (a != nullptr) - (b != nullptr);
    const Order& order = UserOrder();
    int result;
    return order.CompareAscii(a, b, &result) && result ? result : order.Compare(a, b);
}

int lstrcmpi(LPCSTR a, LPCSTR b) {
    if (!a || !b) return (a != nullptr) - (b != nullptr);
    const Order& order = UserOrder();
    int result;
    return order.CompareAscii(a, b, &result) ? result : CompareFolded(order, a, b);
}

bool EqualNoCase(std::string_view a, std::string_view b) {
    std::size_t i = 0, j = 0;
    while (i < a.size() && j < b.size()) {
        const std::size_t start = i, other = j;
        if (((a[i] | b[j]) & 0x80) == 0) {
            if (a[i] != b[j] && LowerCaseCharacter(a[i]) != LowerCaseCharacter(b[j])) return false;
            ++i, ++j;
            continue;
        }
        bool firstValid, secondValid;
        const char32_t first = NextCharacter(a, i, &firstValid), second = NextCharacter(b, j, &secondValid);
        if (firstValid != secondValid) return false;
        if (firstValid ? FoldCharacter(first) != FoldCharacter(second) : a[start] != b[other]) return false;
    }
    return i == a.size() && j == b.size();
}

std::string FoldCase(std::string_view text) {
    std::string folded(FoldedRoom(text), '\0');
    folded.resize(WriteFolded(text, folded.data()));
    return folded;
}
