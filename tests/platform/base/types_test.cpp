#include "platform/base/types.h"

#include <gtest/gtest.h>

TEST(LastError, SuccessLeavesItAlone) {
    SetLastError(ERROR_DISK_FULL);
    EXPECT_EQ(GetLastError(), ERROR_DISK_FULL);
}
