#include "app/conversion/list/notify.h"

#include "app/conversion/job/engine.h"
#include "app/conversion/list/pool_items.h"
#include "app/program_texts.h"
#include "platform/base/module.h"
#include "tests/platform/window/window_test.h"

namespace {

struct EngineNotify : WindowTest {
    void SetUp() override {
        WindowTest::SetUp();
        program = {};
        ASSERT_EQ(QvLang_Open(&program.language, GetModuleHandle(nullptr), 0x409, 0), S_OK);
        QvLang_AddStringTable(program.language, ProgramTexts(), PROGRAMTEXT_COUNT, FIRST_PROGRAMTEXT);
        ASSERT_EQ(Engine_Create(&program.engine, nullptr, 0, CreateTop(), WM_USER), S_OK);
        MediaPool_Items().push_back(std::make_unique<ConversionItem>());
        MediaPool_Items().front()->cookie = Cookie;
    }
    void TearDown() override {
        Engine_Release(program.engine);
        QvLang_DestroyStringTables(program.language);
        QvLang_Close(program.language);
        program = {};
        MediaPool_Items().clear();
        WindowTest::TearDown();
    }

    static constexpr DWORD Cookie = 7;
};

TEST_F(EngineNotify, OnlyAJobThatStillWaitsIsPending) {
    const ConversionItem& item = *MediaPool_Items().front();
    const auto tellQueued = [] { MediaPool_OnEngineNotify(MAKEWPARAM(ENGINE_QUEUED, 1), Cookie); };
    MediaPool_OnEngineNotify(ENGINE_COMPLETE, Cookie);
    tellQueued();
    EXPECT_EQ(item.status, ItemStatus::Complete);

    std::lock_guard guard(Engine_JobLock(program.engine));
    Engine_QueueJob(program.engine, {.cookie = Cookie});
    tellQueued();
    EXPECT_EQ(item.status, ItemStatus::Pending);
    Engine_RemoveJob(program.engine, Cookie);
}

TEST_F(EngineNotify, TheFreeSpaceFollowsAFilmThatIsBeingWritten) {
    changeWordA = 0;
    MediaPool_OnEngineNotify(MAKEWPARAM(ENGINE_PROGRESS, 1), Cookie);
    EXPECT_TRUE(changeWordA & CHANGE_DISK);
}

}  // namespace
