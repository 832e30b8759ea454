#include "app/conversion/job/pass_file.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <numeric>
#include <optional>

#include "tests/support/test_folder.h"

TEST(PassFile, LiesInPartsThatReadAsOne) {
    constexpr LONGLONG Part = 10;
    const TestFolder folder;
    std::vector<BYTE> sound(34);
    std::iota(sound.begin(), sound.end(), BYTE{0});
    std::optional<PassFile> file(std::in_place, folder.Path("sound"), Part);
    for (const auto& [from, to] : {std::pair{0, 7}, {7, 7}, {7, 20}, {20, 34}})
        ASSERT_EQ(file->Write({sound.begin() + from, sound.begin() + to}), S_OK);
    for (const auto& part : std::filesystem::directory_iterator(folder.Native())) EXPECT_LE(part.file_size(), Part);

    for (const auto& [offset, bytes, there] :
         {std::tuple{0, 34, 34}, {9, 2, 2}, {10, 10, 10}, {25, 20, 9}, {34, 5, 0}}) {
        std::vector<BYTE> read(static_cast<std::size_t>(bytes));
        DWORD count = 0;
        ASSERT_EQ(file->Read(offset, read.data(), static_cast<DWORD>(bytes), &count), S_OK);
        ASSERT_EQ(count, static_cast<DWORD>(there)) << offset;
        EXPECT_TRUE(std::equal(read.begin(), read.begin() + there, sound.begin() + offset)) << offset;
    }
    file.reset();
    EXPECT_TRUE(std::filesystem::is_empty(folder.Native()));
}
