#include "plugins/framework/summary_rows.h"

#include <gtest/gtest.h>

TEST(SummaryRows, CommandsAndLoopsComeBackAsTheyWere) {
    const auto rows = ComPtr<SummaryRows>::Adopt(new SummaryRows);
    EXPECT_FALSE(ReadLoopData(rows.Get())) << "its format can't hold any";
    rows->commands = {{15'000'000, u"URL", u"http://example.org/ä"}, {20'000'000, u"TEXT", u""}};
    rows->loops.emplace();
    EXPECT_FALSE(ReadLoopData(rows.Get())->chunk);
    rows->loops->chunk.emplace().fill(1);
    rows->loops->stretchChunk.emplace().fill(2);
    rows->loops->stretches.resize(3);
    rows->loops->stretches[2].fill(3);

    for (int round = 0; round < 2; ++round) {  // the streams aren't rewound by themselves
        ComPtr<IStream> stream;
        ASSERT_EQ(rows->GetCommands(stream.Out()), S_OK);
        const std::vector<CommandRow> commands = ReadCommandRows(stream.Get());
        ASSERT_EQ(commands.size(), 2u);
        EXPECT_EQ(commands[0].time, 15'000'000);
        EXPECT_EQ(commands[0].parameter, u"http://example.org/ä");
        EXPECT_EQ(commands[1].type, u"TEXT");
        const auto loops = ReadLoopData(rows.Get());
        ASSERT_TRUE(loops);
        EXPECT_EQ(loops->chunk, rows->loops->chunk);
        EXPECT_EQ(loops->stretchChunk, rows->loops->stretchChunk);
        EXPECT_EQ(loops->stretches, rows->loops->stretches);
    }
}
