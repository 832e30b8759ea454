#include "tools/resources/source.h"

#include <cctype>
#include <fstream>
#include <iterator>

namespace {

bool StartsName(char c) { return std::isalpha(static_cast<unsigned char>(c)) || c == '_'; }
bool ContinuesName(char c) { return std::isalnum(static_cast<unsigned char>(c)) || c == '_'; }

std::string Described(const Token& token) {
    switch (token.kind) {
        case Token::Kind::End:
            return "the end of the file";
        case Token::Kind::Text:
            return "the text \"" + token.text + "\"";
        default:
            return "'" + token.text + "'";
    }
}

}  // namespace

SourceError::SourceError(const Place& place, const std::string& message)
    : std::runtime_error(place.file + ":" + std::to_string(place.line) + ":" + std::to_string(place.column) +
                         ": error: " + message) {}

SourceReader::SourceReader(const std::string& path, std::string content, const Constants& constants)
    : content_(std::move(content)), place_{path}, constants_(constants) {
    next_ = Scan();
}

void SourceReader::Advance() {
    const char c = content_[position_++];
    if (c == '\n') {
        ++place_.line;
        place_.column = 1;
    } else if ((c & 0xC0) != 0x80) {  // columns count characters, not their bytes
        ++place_.column;
    }
}

void SourceReader::SkipBlanks() {
    const auto startsWith = [&](std::string_view text) { return content_.compare(position_, text.size(), text) == 0; };
    while (position_ < content_.size()) {
        if (std::isspace(static_cast<unsigned char>(content_[position_]))) {
            Advance();
        } else if (startsWith("//")) {
            while (position_ < content_.size() && content_[position_] != '\n') Advance();
        } else if (startsWith("/*")) {
            while (position_ < content_.size() && !startsWith("*/")) Advance();
            for (int i = 0; i < 2 && position_ < content_.size(); ++i) Advance();
        } else {
            return;
        }
    }
}

void SourceReader::ScanText(Token* token) {
    token->kind = Token::Kind::Text;
    for (Advance(); position_ < content_.size() && content_[position_] != '"'; Advance()) {
        char c = content_[position_];
        if (c == '\n') break;
        if (c == '\\') {
            Advance();
            switch (c = position_ < content_.size() ? content_[position_] : '\0') {
                case 'n':
                    c = '\n';
                    break;
                case 'r':
                    c = '\r';
                    break;
                case 't':
                    c = '\t';
                    break;
                case 'b':
                    c = '\b';
                    break;
                case '\\':
                case '"':
                    break;
                default:
                    throw SourceError(place_, "unknown escape; known are \\n, \\r, \\t, \\b, \\\\ and \\\"");
            }
        }
        token->text += c;
    }
    if (position_ >= content_.size() || content_[position_] != '"')
        throw SourceError(token->place, "the text has no closing quote");
    Advance();
}

Token SourceReader::Scan() {
    SkipBlanks();
    Token token;
    token.place = place_;
    if (position_ == content_.size()) return token;
    const char first = content_[position_];
    if (first == '"') {
        ScanText(&token);
        return token;
    }
    const bool isNumber = std::isdigit(static_cast<unsigned char>(first));
    if (isNumber || StartsName(first)) {
        while (position_ < content_.size() && ContinuesName(content_[position_])) {
            token.text += content_[position_];
            Advance();
        }
        token.kind = isNumber ? Token::Kind::Number : Token::Kind::Name;
        if (!isNumber) return token;
        std::size_t used = 0;
        try {
            token.number = std::stoll(token.text, &used, 0);
        } catch (const std::exception&) {
        }
        if (used == 0 || token.text.find_first_not_of("uUlL", used) != std::string::npos)
            throw SourceError(token.place, "'" + token.text + "' is no number");
        return token;
    }
    token.kind = Token::Kind::Symbol;
    const bool isShift = first == '<' && content_.compare(position_, 2, "<<") == 0;
    for (int i = 0; i < (isShift ? 2 : 1); ++i) {
        token.text += content_[position_];
        Advance();
    }
    return token;
}

Token SourceReader::Take() {
    Token taken = std::move(next_);
    next_ = Scan();
    return taken;
}

bool SourceReader::TakeIf(std::string_view word) {
    if (next_.text != word || (next_.kind != Token::Kind::Name && next_.kind != Token::Kind::Symbol)) return false;
    next_ = Scan();
    return true;
}

void SourceReader::Expect(std::string_view symbol) {
    if (!TakeIf(symbol)) Fail("expected '" + std::string(symbol) + "' before " + Described(next_));
}

std::int64_t SourceReader::Value() {
    if (TakeIf("-")) return -Value();
    if (TakeIf("(")) {
        const std::int64_t value = Number();
        Expect(")");
        return value;
    }
    if (next_.kind == Token::Kind::Number) return Take().number;
    if (next_.kind != Token::Kind::Name) Fail("expected a number before " + Described(next_));
    const auto constant = constants_.find(next_.text);
    if (constant == constants_.end()) Fail("the name '" + next_.text + "' is unknown; does an include define it?");
    Take();
    return constant->second;
}

std::int64_t SourceReader::Sum() {
    std::int64_t value = Value();
    for (;;) {
        if (TakeIf("+"))
            value += Value();
        else if (TakeIf("-"))
            value -= Value();
        else
            return value;
    }
}

std::int64_t SourceReader::Term() {
    std::int64_t value = Sum();
    while (TakeIf("<<")) {
        const std::int64_t distance = Sum();
        if (distance < 0 || distance > 31) Fail("a shift by " + std::to_string(distance) + " is out of range");
        value <<= distance;
    }
    return value;
}

std::int64_t SourceReader::Number() {
    std::int64_t value = Term();
    while (TakeIf("|")) value |= Term();
    return value;
}

std::uint16_t SourceReader::Word() {
    const Place place = next_.place;
    const std::int64_t value = Number();
    if (value < -0x8000 || value > 0xFFFF)
        throw SourceError(place, std::to_string(value) + " doesn't fit into 16 bits");
    return static_cast<std::uint16_t>(value);
}

std::uint32_t SourceReader::DoubleWord() {
    const Place place = next_.place;
    const std::int64_t value = Number();
    if (value < -1 || value > 0xFFFFFFFF) throw SourceError(place, std::to_string(value) + " doesn't fit into 32 bits");
    return static_cast<std::uint32_t>(value);
}

std::string SourceReader::Text() {
    std::string text;
    do {
        if (next_.kind != Token::Kind::Text) Fail("expected a text in quotes before " + Described(next_));
        text += Take().text;
    } while (TakeIf("+"));
    return text;
}

std::string ReadFile(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    std::string content(std::istreambuf_iterator<char>(file), {});
    if (!file) throw std::runtime_error(path + ": error: can't be read");
    return content;
}

void ReadConstants(const std::string& path, Constants* constants) {
    const std::string content = ReadFile(path);
    for (std::size_t start = content.find("constexpr "); start != std::string::npos;
         start = content.find("constexpr ", start + 1)) {
        const std::string definition = content.substr(start, content.find(';', start) - start);
        const std::size_t sign = definition.find(" = ");
        if (sign == std::string::npos) continue;
        const std::size_t name = definition.rfind(' ', sign - 1) + 1;
        try {
            SourceReader value(path, definition.substr(sign + 3), *constants);
            const std::int64_t number = value.Number();
            if (value.Next().kind != Token::Kind::End) continue;
            constants->insert_or_assign(definition.substr(name, sign - name), number);
        } catch (const SourceError&) {
            // Not an integer, and so no name for a resource.
        }
    }
}
