#include "platform/base/file.h"

#include <gtest/gtest.h>

#include "tests/support/threads.h"

TEST(LastError, BelongsToItsThreadAndSuccessLeavesItAlone) {
    SetLastError(ERROR_DISK_FULL);
    TestThread([] {
        EXPECT_EQ(GetLastError(), ERROR_SUCCESS);
        SetLastError(ERROR_ACCESS_DENIED);
    });
    EXPECT_NE(GetFileAttributes("C:\\"), INVALID_FILE_ATTRIBUTES);
    EXPECT_EQ(GetLastError(), ERROR_DISK_FULL);
}
