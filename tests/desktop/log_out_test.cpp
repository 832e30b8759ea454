#include <gtest/gtest.h>
#include <poll.h>

#include <cstdlib>
#include <filesystem>

#include "tests/desktop/desktop.h"
#include "tests/support/clips.h"
#include "tests/support/test_folder.h"

// Its macros have names that the others use.
#include <X11/SM/SMlib.h>

namespace {

/// What a desktop asks before it logs out. Knows one program.
class SessionManager {
public:
    SessionManager() {
        char error[256];
        const auto letIn = [](char*) -> Bool { return True; };
        SmsInitialize("tests", "1", Welcome, this, letIn, sizeof error, error);
        IceListenForConnections(&doorCount_, &doors_, sizeof error, error);
        for (int i = 0; i < doorCount_; ++i) IceSetHostBasedAuthProc(doors_[i], letIn);
        char* const address = IceComposeNetworkIdList(doorCount_, doors_);
        setenv("SESSION_MANAGER", address, 1);
        std::free(address);
    }
    ~SessionManager() {
        unsetenv("SESSION_MANAGER");
        if (program_) SmsCleanUp(program_);
        if (connection_) {
            IceSetShutdownNegotiation(connection_, False);
            IceCloseConnection(connection_);
        }
        IceFreeListenObjs(doorCount_, doors_);
    }

    bool AwaitProgram() {
        return Await([this] { return Serve(), hasAnswered_; });
    }
    void AskToLogOut() {
        hasAnswered_ = isRefused_ = false;
        SmsSaveYourself(program_, SmSaveBoth, True, SmInteractStyleAny, False);
    }
    /// Whether the program agrees.
    bool AwaitAnswer() {
        EXPECT_TRUE(Await([this] { return Serve(), hasAnswered_; }));
        if (isRefused_) SmsShutdownCancelled(program_);
        return !isRefused_;
    }
    void End() { SmsDie(program_); }

private:
    static SessionManager& Of(SmPointer data) { return *static_cast<SessionManager*>(data); }

    static Status Welcome(SmsConn program, SmPointer data, unsigned long* mask, SmsCallbacks* calls, char**) {
        Of(data).program_ = program;
        *mask = (SmsGetPropertiesProcMask << 1) - 1;
        calls->register_client = {[](SmsConn program, SmPointer, char*) -> Status {
                                      char id[] = "program";
                                      SmsRegisterClientReply(program, id);
                                      SmsSaveYourself(program, SmSaveLocal, False, SmInteractStyleNone, False);
                                      return True;
                                  },
                                  data};
        calls->interact_request = {[](SmsConn program, SmPointer, int) { SmsInteract(program); }, data};
        calls->interact_done = {[](SmsConn, SmPointer data, Bool refuses) { Of(data).isRefused_ = refuses; }, data};
        calls->save_yourself_done = {[](SmsConn, SmPointer data, Bool) { Of(data).hasAnswered_ = true; }, data};
        calls->save_yourself_request = {[](SmsConn, SmPointer, int, Bool, int, Bool, Bool) {}, data};
        calls->save_yourself_phase2_request = {[](SmsConn, SmPointer) {}, data};
        calls->close_connection = {[](SmsConn, SmPointer, int, char**) {}, data};
        calls->set_properties = {[](SmsConn, SmPointer, int count, SmProp** properties) {
                                     for (int i = 0; i < count; ++i) SmFreeProperty(properties[i]);
                                     std::free(properties);
                                 },
                                 data};
        calls->delete_properties = {[](SmsConn, SmPointer, int, char**) {}, data};
        calls->get_properties = {[](SmsConn, SmPointer) {}, data};
        return True;
    }

    void Serve() {
        const auto hasNews = [](int descriptor) {
            pollfd news{descriptor, POLLIN, 0};
            return poll(&news, 1, 0) > 0;
        };
        for (int i = 0; i < doorCount_ && !connection_; ++i) {
            IceAcceptStatus status{};
            if (hasNews(IceGetListenConnectionNumber(doors_[i]))) connection_ = IceAcceptConnection(doors_[i], &status);
        }
        while (connection_ && hasNews(IceConnectionNumber(connection_)))
            IceProcessMessages(connection_, nullptr, nullptr);
    }

    int doorCount_ = 0;
    IceListenObj* doors_ = nullptr;
    IceConn connection_ = nullptr;
    SmsConn program_ = nullptr;
    bool hasAnswered_ = false, isRefused_ = false;
};

}  // namespace

TEST(Desktop, ALogOutAsksBeforeItEndsAConversion) {
    const TestFolder folder;
    const std::string part = folder.Native("part.mpg"), film = folder.Native("long.mpg");
    MakeClip(part,
             "-f lavfi -i testsrc2=size=720x576:rate=25:duration=10 -c:v mpeg2video -q:v 31 -maxrate 8M "
             "-bufsize 1M -f vob");
    MakeClip(film, "-stream_loop 99 -i '" + part + "' -c copy -f vob");

    const Desktop desktop;
    SessionManager session;
    Running program("./tarvex '" + film + "'");
    ASSERT_TRUE(session.AwaitProgram());
    ASSERT_TRUE(Desktop::AwaitFilms(1));
    Desktop::Keys("ctrl+space");
    const std::string unfinished = std::string(getenv("TARVEX_HOME")) + "/documents/.1.TMP";
    ASSERT_TRUE(Await([&] { return std::filesystem::exists(unfinished); }));
    for (const bool agrees : {false, true}) {
        session.AskToLogOut();
        ASSERT_TRUE(Desktop::AwaitWindow(BoxTitle));
        Desktop::Keys(agrees ? "y" : "n");
        EXPECT_EQ(session.AwaitAnswer(), agrees);
        EXPECT_EQ(std::filesystem::exists(unfinished), !agrees);
    }
    session.End();
    EXPECT_TRUE(program.AwaitEnd());
}

TEST(Desktop, ALogOutAsksAboutTheScriptAtOnceAndAwaitsTheFilmsWithoutAnAnswer) {
    const TestFolder folder;
    const std::string film = folder.Native("film.mpg");
    MakeClip(film, "-f lavfi -i testsrc2=size=720x576:rate=25:duration=60 -c:v mpeg2video -q:v 31 -f vob");
    const Desktop desktop;
    SessionManager session;
    Running program("./tarvex '" + film + "'");
    ASSERT_TRUE(session.AwaitProgram());
    ASSERT_TRUE(Desktop::AwaitFilms(1));
    Desktop::Keys("alt+1");
    Desktop::Click(36, 577);  // changes the script
    Desktop::Keys("ctrl+space");
    const std::string results = std::string(getenv("TARVEX_HOME")) + "/documents/";
    ASSERT_TRUE(Await([&] { return std::filesystem::exists(results + ".1.TMP"); }));
    session.AskToLogOut();
    ASSERT_TRUE(Desktop::AwaitWindow(BoxTitle));
    Desktop::Keys("n");  // the changes aren't saved; to the question about the film it would be a refusal
    EXPECT_TRUE(session.AwaitAnswer());
    EXPECT_TRUE(std::filesystem::exists(results + "film.mpg"));
    session.End();
    EXPECT_TRUE(program.AwaitEnd());
}

TEST(Desktop, TheChosenFormatOutlivesALogOut) {
    const Desktop desktop;
    // QuickTime films have a title and no year, and those of the usual format both.
    const auto hasTitle = [] { return Desktop::HasDarkPixels(Desktop::Pixels(434, 456, 60, 12)); };
    const auto hasYear = [] { return Desktop::HasDarkPixels(Desktop::Pixels(434, 546, 60, 12)); };
    {
        Running program("./tarvex -nologo");
        ASSERT_TRUE(Desktop::AwaitWindow(ProgramTitle));
        Desktop::Keys("alt+1");
        ASSERT_TRUE(Await(hasYear));
        Desktop::Click(200, 669);
        Desktop::Keys("Down Return");
        ASSERT_TRUE(Await([&] { return !hasYear(); }));
        for (const int signal : {SIGHUP, SIGTERM, SIGHUP}) program.Signal(signal);  // its terminal is closed, too
        ASSERT_TRUE(Desktop::AwaitWindow(BoxTitle));
        Desktop::Keys("n");
        ASSERT_TRUE(program.AwaitEnd());
    }
    Running program("./tarvex -nologo");
    ASSERT_TRUE(Desktop::AwaitWindow(ProgramTitle));
    Desktop::Keys("alt+1");
    EXPECT_TRUE(Await(hasTitle));
    EXPECT_FALSE(hasYear());
    program.Signal(SIGINT);  // Ctrl+C in its terminal
    EXPECT_TRUE(program.AwaitEnd());
    EXPECT_EQ(program.ExitCode(), 0);
}
