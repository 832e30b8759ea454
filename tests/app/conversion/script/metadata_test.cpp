#include "app/conversion/script/metadata.h"

#include <gmock/gmock.h>

#include "app/program_texts.h"
#include "kernel/fileio/contract/row_reader.h"
#include "tests/app/conversion/fakes.h"
#include "tests/app/shell/open_program.h"

using testing::UnorderedElementsAre;

TEST(Metadata, ScriptsReplaceOnlyTheTextsOfASourceThatTheyAreToldTo) {
    constexpr DWORD Title = FourCC("INAM"), Artist = FourCC("IART"), Comment = FourCC("ICMT"), Album = FourCC("ISRC");
    OpenProgram();
    const auto source = ComPtr<IQvSummaryInfo>::Adopt(new FakeSummary(
        {{Title, "Wedding"}, {Artist, "Uncle Tom"}, {FourCC("ICRD"), "1987"}, {FourCC("ISFT"), "Another program"}},
        {{Album, "Told when asked for"}, {FourCC("IGNR"), "Taken out"}}));
    const MetadataFields fields{{true, Title, 100, "", "New title"},
                                {false, Artist, 100, "", "Nobody"},
                                {false, Album, 100, "", "No album"},
                                {true, FourCC("IGNR"), 100, "", ""},
                                {false, Comment, 100, "", "Digitised"}};
    const auto overlay = ComPtr<IQvSummaryInfo>::Adopt(SummaryOverlay_Create(source.Get(), fields));
    ComPtr<IStream> rows;
    ASSERT_EQ(overlay->GetTextItems(rows.Out()), S_OK);
    std::vector<std::u16string> texts;
    for (const TextRow& row : ReadTextRows(rows.Get())) texts.push_back(row.text);
    EXPECT_THAT(texts, UnorderedElementsAre(u"New title", u"Uncle Tom", u"1987", u"Digitised", u"Told when asked for",
                                            ToWide(ProgramText(TEXT_PROGRAMNAME))));
    CloseProgram();
}
