#include "app/conversion/list/media_cache.h"

#include <gtest/gtest.h>

namespace {

TEST(MediaCache, AFileStaysOpenForItsLastUserAndGoesWithHim) {
    const struct {
        int users;
        bool remove;
        LONG left;
        bool isThere, isClosed;
    } cases[] = {{2, true, 1, true, false}, {2, false, 1, true, false}, {1, false, 0, true, true}, {1, true, 0, false}};
    for (const auto& [users, remove, left, isThere, isClosed] : cases) {
        SCOPED_TRACE(testing::Message() << users << " users, remove " << remove);
        const std::string path = "C:\\films\\a film whose name is no short text.mpg";
        auto record = std::make_unique<MediaFileRecord>();
        record->path = path;
        record->flags = 0;
        MediaFileRecord* file = nullptr;
        ASSERT_EQ(MediaCache_AddFile(std::move(record), &file), S_OK);
        for (int user = 1; user <= users; ++user) EXPECT_EQ(MediaCache_AddRefRecord(*file), user);
        LONG count = -1;
        EXPECT_EQ(MediaCache_ReleaseRecord(*file, remove, &count), S_OK);
        EXPECT_EQ(count, left);
        ASSERT_EQ(MediaCache_GetUseCount(path), isThere ? left : -1);
        if (!isThere) continue;
        EXPECT_EQ(MediaCache_GetRecordUseCount(*file), left);
        EXPECT_EQ((file->flags & MEDIAFILE_CLOSED) != 0, isClosed);
        EXPECT_EQ(MediaCache_RemoveRecord(*file), S_OK);
        EXPECT_EQ(MediaCache_Find(path), nullptr);
    }
}

}  // namespace
