#include <gtest/gtest.h>

#include <future>

#include "tests/desktop/desktop.h"
#include "tests/desktop/session_bus.h"

namespace {

/// Makes a syllable of each "a" and keeps the last one until another key comes, which it then gives back, as Korean
/// input methods do.
class Korean {
public:
    GVariant* Answer(GDBusConnection* program, const std::string& call, GVariant* arguments) {
        constexpr guint32 Released = 1 << 30;
        guint32 symbol = 0, code = 0, state = 0;
        if (call == "CreateInputContext") return g_variant_new("(o)", "/context");
        if (call == "FocusOut") Commit(program);
        if (call != "ProcessKeyEvent") return g_variant_new("()");
        g_variant_get(arguments, "(uuu)", &symbol, &code, &state);
        if (state & Released) return g_variant_new("(b)", FALSE);
        Commit(program);
        isComposing_ = symbol == 'a';
        if (!isComposing_) Tell(program, "ForwardKeyEvent", g_variant_new("(uuu)", symbol, code, state));
        return g_variant_new("(b)", TRUE);
    }

private:
    static void Tell(GDBusConnection* program, const char* signal, GVariant* arguments) {
        g_dbus_connection_emit_signal(program, nullptr, "/context", "org.freedesktop.IBus.InputContext", signal,
                                      arguments, nullptr);
    }
    void Commit(GDBusConnection* program) {
        if (!std::exchange(isComposing_, false)) return;
        GVariant* const looks = g_variant_new("(sa{sv}av)", "IBusAttrList", nullptr, nullptr);
        GVariant* const text = g_variant_new("(sa{sv}sv)", "IBusText", nullptr, "\uAC00", looks);
        Tell(program, "CommitText", g_variant_new("(v)", text));
    }

    bool isComposing_ = false;
};

}  // namespace

TEST(Desktop, KeysThatAnInputMethodGivesBackAndTheLastSyllableArrive) {
    const Desktop desktop;
    Korean korean;
    const SessionBus bus([&](auto... call) { return korean.Answer(call...); });
    setenv("XMODIFIERS", "@im=ibus", 1);
    const Running program("env -C \"$TARVEX_HOME\" \"$PWD/tarvex\"");
    unsetenv("XMODIFIERS");
    ASSERT_TRUE(Desktop::AwaitWindow(ProgramTitle));
    Desktop::Click(37, 512);  // something to save
    Desktop::Keys("ctrl+s");
    ASSERT_TRUE(Desktop::AwaitWindow("^Save As$"));
    Desktop::Keys("a space a");
    Desktop::Click(200, 150);  // into the list of files
    Desktop::Keys("Return");
    const std::filesystem::path script = std::string(getenv("TARVEX_HOME")) + "/\uAC00 \uAC00.tvs";
    EXPECT_TRUE(Await([&] { return std::filesystem::exists(script); }));
}

TEST(Desktop, AnInputMethodThatHangsHoldsUpOnlyTheFirstKeys) {
    const Desktop desktop;
    std::promise<void> end;
    const SessionBus bus([hanging = end.get_future().share()](auto*, const std::string& call, GVariant*) {
        if (call == "CreateInputContext") return g_variant_new("(o)", "/context");
        if (call == "ProcessKeyEvent") hanging.wait();
        return g_variant_new("()");
    });
    setenv("XMODIFIERS", "@im=ibus", 1);
    Running program("./tarvex");
    unsetenv("XMODIFIERS");
    EXPECT_TRUE(Desktop::AwaitWindow(ProgramTitle));
    Desktop::Keys("Down Down Down Down Down Down Down Down alt+F4");
    EXPECT_TRUE(Await([&] { return program.ExitCode() != -1; }, std::chrono::seconds(20)));
    end.set_value();
}
