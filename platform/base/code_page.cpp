#include <iconv.h>
#include <unicode/ustring.h>

#include <cerrno>

#include "platform/base/locale_table.h"
#include "platform/base/native.h"
#include "platform/base/text.h"
#include "platform/base/utf8.h"

namespace {

constexpr UINT WesternCodePage = 1252;

/// The name that iconv knows; NULL for a page that no text of ours has.
const char* PageName(UINT codePage) {
    switch (codePage == CP_OEMCP ? UserLocale().oemCodePage : codePage) {
        case 437:
            return "CP437";
        case 850:
            return "CP850";
        case 932:
            return "CP932";
        case WesternCodePage:
            return "CP1252";
        default:
            return nullptr;
    }
}

class Converter {
public:
    Converter(const char* to, const char* from) : handle_(iconv_open(to, from)) {}
    ~Converter() {
        if (handle_ != Closed) iconv_close(handle_);
    }
    Converter(const Converter&) = delete;
    Converter& operator=(const Converter&) = delete;

    /// Converts up to the end or to the first bytes that it can't, which `text` then begins with.
    void Append(std::string& out, std::string_view& text) const {
        char* input = const_cast<char*>(text.data());
        std::size_t left = text.size();
        for (bool more = left > 0; more;) {
            char piece[512];
            char* end = piece;
            std::size_t room = sizeof piece;
            more = iconv(handle_, &input, &left, &end, &room) == static_cast<std::size_t>(-1) && errno == E2BIG;
            out.append(piece, end);
        }
        text.remove_prefix(text.size() - left);
    }

private:
    inline static const iconv_t Closed = reinterpret_cast<iconv_t>(-1);
    iconv_t handle_;
};

/// A byte that the page leaves undefined becomes the control character of its number.
std::string Decode(const char* pageName, std::string_view bytes) {
    const Converter converter("UTF-8", pageName);
    std::string text;
    text.reserve(bytes.size());
    while (!bytes.empty()) {
        converter.Append(text, bytes);
        if (bytes.empty()) break;
        char encoded[4];
        text.append(encoded, EncodeCharacter(static_cast<BYTE>(bytes.front()), encoded));
        bytes.remove_prefix(1);
    }
    return text;
}

}  // namespace

std::u16string ToWide(std::string_view text) {
    std::u16string wide(text.size(), u'\0');
    int32_t length = 0;
    UErrorCode status = U_ZERO_ERROR;
    u_strFromUTF8(wide.data(), static_cast<int32_t>(wide.size()), &length, text.data(),
                  static_cast<int32_t>(text.size()), &status);
    if (U_FAILURE(status)) return ToWide(Decode(PageName(WesternCodePage), text));
    wide.resize(static_cast<std::size_t>(length));
    return wide;
}

std::string FromWide(std::u16string_view wide) {
    std::string text(wide.size() * 3, '\0');
    int32_t length = 0;
    UErrorCode status = U_ZERO_ERROR;
    u_strToUTF8WithSub(text.data(), static_cast<int32_t>(text.size()), &length, wide.data(),
                       static_cast<int32_t>(wide.size()), ReplacementCharacter, nullptr, &status);
    text.resize(U_FAILURE(status) ? 0 : static_cast<std::size_t>(length));
    return text;
}

std::string TextFromOutside(std::string_view bytes) {
    return IsValidUtf8(bytes) ? std::string(bytes) : Decode(PageName(WesternCodePage), bytes);
}

std::string TextOfFile(std::string_view bytes) {
    constexpr std::string_view ByteOrderMark = "\xEF\xBB\xBF";
    return TextFromOutside(bytes.starts_with(ByteOrderMark) ? bytes.substr(ByteOrderMark.size()) : bytes);
}

std::string TextFromOem(std::string_view bytes) { return Decode(PageName(CP_OEMCP), bytes); }
