#include <gtest/gtest.h>

#include "app/conversion/script_document.h"
#include "tests/support/threads.h"

TEST(ScriptLock, ManyReadersAndAWriterGoOnAndNeverMeet) {
    ScriptLock lock;
    int version = 0;
    const auto read = [&] {
        for (int i = 0; i < 20'000; ++i) {
            lock.LockRead();
            const int seen = version;
            lock.LockRead();
            EXPECT_EQ(version, seen);
            lock.UnlockRead();
            lock.UnlockRead();
        }
    };
    const TestThread first(read), second(read), third(read), fourth(read);
    for (int i = 0; i < 20'000; ++i) {
        lock.LockWrite();
        ++version;
        lock.UnlockWrite();
    }
}
