#include <gtest/gtest.h>

#include "kernel/runtime/kernel.h"
#include "platform/base/module.h"
#include "platform/window/headless.h"

namespace {

/// The test program is a module that builds the kernel in, like a plug-in.
class Kernel : public testing::Environment {
    void SetUp() override {
        user::StartHeadless();
        ASSERT_TRUE(KernelMain(GetModuleHandle(nullptr), DLL_PROCESS_ATTACH, nullptr));
    }
    void TearDown() override { KernelMain(GetModuleHandle(nullptr), DLL_PROCESS_DETACH, nullptr); }
};

[[maybe_unused]] const testing::Environment* const kernel = testing::AddGlobalTestEnvironment(new Kernel);

}  // namespace
