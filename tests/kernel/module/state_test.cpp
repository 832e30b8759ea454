#include <gtest/gtest.h>

#include <string>

#include "kernel/runtime/printf.h"
#include "platform/base/module.h"

namespace {

class Plugin {
public:
    explicit Plugin(const char* file) : module_(LoadLibrary(file)) {}
    ~Plugin() { FreeLibrary(module_); }
    Plugin(const Plugin&) = delete;
    Plugin& operator=(const Plugin&) = delete;

    HMODULE Module() const { return module_; }
    template <typename Function>
    Function* Call(const char* name) const {
        return reinterpret_cast<Function*>(GetProcAddress(module_, name));
    }
    void AddToken(const char* text) const { Call<void(LPCSTR, LPCSTR)>("PluginAddToken")("Whose", text); }
    std::string Token() const {
        char text[QVPRINTF_ROOM];
        Call<LONG(LPSTR, LPCSTR)>("PluginPrint")(text, "$(Whose)");
        return text;
    }
    HINSTANCE KernelModule() const { return Call<HINSTANCE()>("PluginKernelModule")(); }

private:
    HMODULE module_;
};

std::string TokenOfProgram() {
    char text[QVPRINTF_ROOM];
    QvPrintF(text, "$(Whose)");
    return text;
}

}  // namespace

class KernelStateTest : public testing::TestWithParam<std::pair<const char*, const char*>> {};

TEST_P(KernelStateTest, IsOneForEachModule) {
    QvPrintF_AddToken("Whose", "program");
    const auto [firstFile, secondFile] = GetParam();
    const Plugin second(secondFile);
    {
        const Plugin first(firstFile);
        ASSERT_TRUE(first.Module() && second.Module());
        first.AddToken("first");
        second.AddToken("second");
        EXPECT_EQ(first.Token(), "first");
        EXPECT_EQ(first.KernelModule(), first.Module());
    }
    EXPECT_EQ(second.Token(), "second");
    EXPECT_EQ(second.KernelModule(), second.Module());
    EXPECT_EQ(TokenOfProgram(), "program");
}

INSTANTIATE_TEST_SUITE_P(InAnyOrder, KernelStateTest,
                         testing::Values(std::pair("test_kernel_a.so", "test_kernel_b.so"),
                                         std::pair("test_kernel_b.so", "test_kernel_a.so")));
