#include "plugins/framework/own_texts.h"

#include "platform/base/text.h"

std::vector<TextRow> RowsOfOwnTexts(const std::vector<MediaText>& texts) {
    // The first row of an id counts. Older movies that this program wrote name their artist as the composer alone.
    constexpr std::pair<std::string_view, DWORD> Fields[] = {
        {"title", FourCC("INAM")},   {"artist", FourCC("IART")},  {"composer", FourCC("IART")},
        {"album", FourCC("ISRC")},   {"track", FourCC("TRCK")},   {"date", FourCC("ICRD")},
        {"genre", FourCC("IGNR")},   {"comment", FourCC("ICMT")}, {"copyright", FourCC("ICOP")},
        {"composer", FourCC("IMUS")}};
    std::vector<TextRow> rows;
    for (const auto& [name, id] : Fields)
        for (const MediaText& text : texts)
            if (text.name == name && !text.text.empty()) rows.push_back({id, ToWide(text.text)});
    return rows;
}
