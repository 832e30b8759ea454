#include "app/background.h"

#include "app/conversion/add_files.h"
#include "app/shell/frame.h"
#include "tests/platform/window/window_test.h"

namespace {

/// A window that hands the worker's messages on, as the frame does.
struct Background : WindowTest {
    void SetUp() override {
        WindowTest::SetUp();
        answer = [](HWND, UINT message, WPARAM, LPARAM lParam) -> std::optional<LRESULT> {
            auto* const operation = reinterpret_cast<BgOp*>(lParam);
            if (message == FRM_BGOPDONE) BgOp_OnDone(operation);
            if (message == FRM_BGOPSTEP) BgOp_OnStep(operation);
            if (message == FRM_BGOPCOUNTED) BgOp_OnCounted(operation);
            return std::nullopt;
        };
        program = {};
        program.frame = CreateTop(100, 100);
        ASSERT_TRUE(BgOp_Init());
    }
    void TearDown() override {
        EXPECT_TRUE(BgOp_Shutdown());
        program = {};
        WindowTest::TearDown();
    }
};

struct Operation final : BgOp {
    explicit Operation(std::function<void(int phase)> work) : work(std::move(work)) { flags = BGOP_COUNTED; }
    HRESULT Run(int phase) override {
        work(phase);
        return result;
    }
    std::function<void(int phase)> work;
};

}  // namespace

TEST_F(Background, CancellingEndsWhatWaitsAndNothingThatComesLater) {
    bool hasRun = false;
    const auto note = [&](int phase) { hasRun |= phase == 0; };
    BgOp_Enqueue(new Operation([](int phase) {
        if (phase == 1) BgOp_CancelAll();
    }));
    AddFilesInBackground({"C:\\none.mpg"});
    BgOp_Enqueue(new Operation(note));
    BgOp_WaitAll();
    EXPECT_FALSE(hasRun);
    EXPECT_EQ(BgOp_ExitCode(), 1);

    BgOp_CancelAll();
    BgOp_Enqueue(new Operation(note));
    BgOp_WaitAll();
    EXPECT_TRUE(hasRun);
    EXPECT_EQ(BgOp_ExitCode(), 0);
}
