#include <gtest/gtest.h>

#include "app/conversion/script/script_document.h"
#include "tests/app/conversion/fake_plugin.h"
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

TEST(Script, BeginsWithMpegWhereItsOwnFormatIsMissing) {
    constexpr CLSID Mpeg{0x50851144, 0x8453, 0x41E1, {0xAF, 0x3D, 0x7D, 0x43, 0x87, 0x50, 0x76, 0x57}};
    const auto manager = ComPtr<FakeManager>::Adopt(new FakeManager);
    manager->format.writer = Mpeg;
    program.fileIO = manager.Get();
    const auto script = ComPtr<ScriptDocument>::Adopt(Script_CreateUsual());
    program.fileIO = nullptr;
    EXPECT_EQ(script->output.format, Mpeg);
}
