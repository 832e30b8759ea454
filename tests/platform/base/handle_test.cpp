#include "platform/base/handle.h"

#include <gtest/gtest.h>

#include <set>

#include "platform/base/sync.h"

namespace {

struct Named : KernelObject {
    explicit Named(int value) : value(value) {}
    int value;
};
struct Other : KernelObject {};

TEST(Handles, ClosedValueNamesNothingEvenWhenItsPlaceIsUsedAgain) {
    std::set<HANDLE> seen;
    for (int i = 0; i < 1000; ++i) {
        const HANDLE handle = NewHandle(std::make_shared<Named>(i));
        EXPECT_TRUE(handle != nullptr && handle != INVALID_HANDLE_VALUE);
        EXPECT_TRUE(seen.insert(handle).second);
        EXPECT_EQ(ObjectFromHandle<Named>(handle)->value, i);
        EXPECT_TRUE(CloseHandle(handle));
        EXPECT_FALSE(CloseHandle(handle));
        EXPECT_EQ(ObjectFromHandle(handle), nullptr);
    }
}

TEST(Handles, ObjectLivesAsLongAsItsUsers) {
    const HANDLE handle = NewHandle(std::make_shared<Named>(7));
    EXPECT_EQ(ObjectFromHandle<Other>(handle), nullptr);
    const auto user = ObjectFromHandle<Named>(handle);
    CloseHandle(handle);
    EXPECT_EQ(user->value, 7);
    EXPECT_EQ(user.use_count(), 1);
}

}  // namespace
