/*
 * Plays the part of an X session manager towards the real program, so that it can be told to save
 * its data and quit as in a logout. The fixture starts a private X server, writes a configuration
 * with two windows and launches the program with the address of the session's listeners. Nothing
 * is handled in the background: libSM calls the callbacks from within `processMessages`, so a wait
 * for the program has to call it again and again. The callbacks leave the replies in `Session`,
 * where the tests read them. At the end, the stored configuration must still have both windows.
 */
#include "tests/application/shell/started_program.h"
#include "tests/wait_for.h"

#include <QSettings>
#include <QTemporaryDir>

#include <cstdlib>
#include <memory>
#include <optional>

#include <poll.h>

#include <X11/SM/SMlib.h>

namespace {

/// A desktop session with one program in it.
class Session {
public:
    Session() {
        char error[256];
        // Otherwise, the test would exit when the program does.
        IceSetIOErrorHandler([](IceConn) {});
        const auto trust = [](char*) -> Bool { return True; };
        // `onNewClient` gets `this` back as its second argument, so the object must stay at its
        // address while programs connect.
        EXPECT_TRUE(SmsInitialize("Test", "1", &onNewClient, this, trust, sizeof error, error)) << error;
        EXPECT_TRUE(IceListenForConnections(&m_listenerCount, &m_listeners, sizeof error, error)) << error;
        // Without authentication data for the listeners, this procedure decides whether a client
        // may connect.
        for (int i = 0; i < m_listenerCount; ++i)
            IceSetHostBasedAuthProc(m_listeners[i], trust);
    }
    ~Session() { IceFreeListenObjs(m_listenerCount, m_listeners); }

    QString address() const {
        // The list is allocated by libICE with malloc and belongs to the caller. It names all
        // listeners, in the form that SESSION_MANAGER needs.
        const std::unique_ptr<char, decltype(&std::free)> list(
            IceComposeNetworkIdList(m_listenerCount, m_listeners), &std::free);
        return list.get();
    }
    /// Processes the messages that the program has sent. Returns true, so that it can be part of a condition
    /// for `waitFor`.
    bool processMessages() {
        IceAcceptStatus status;
        // Accepting and reading would block without data, so both are done only after `hasData`. A
        // new connection takes the place of the one before.
        for (int i = 0; i < m_listenerCount; ++i)
            if (hasData(IceGetListenConnectionNumber(m_listeners[i])))
                m_connection = IceAcceptConnection(m_listeners[i], &status);
        while (m_connection && hasData(IceConnectionNumber(m_connection)))
            if (IceProcessMessages(m_connection, nullptr, nullptr) != IceProcessMessagesSuccess) {
                // The program has gone. There is nobody left to negotiate the shutdown with, so
                // that is turned off before closing. `m_program` must not be used after this, and
                // the null connection ends the loop.
                SmsCleanUp(m_program);
                IceSetShutdownNegotiation(m_connection, False);
                IceCloseConnection(std::exchange(m_connection, nullptr));
            }
        return true;
    }
    /// Returns true if the program agrees to end the session.
    bool requestEnd() {
        // Without the reset, the reply to an earlier request would end the wait at once.
        isReady.reset();
        // The `True` announces a shutdown, and the program may ask the user anything before it
        // replies.
        SmsSaveYourself(m_program, SmSaveBoth, True, SmInteractStyleAny, False);
        return waitFor([this] { return processMessages() && isReady; }) && *isReady && !isCanceled;
    }
    void end() { SmsDie(m_program); }

    /// Set when the program has saved its data: true on success.
    std::optional<bool> isReady;
    bool isCanceled = false;

private:
    static bool hasData(int socket) {
        // A timeout of 0 makes this a mere check. poll also reports a hang-up, although only
        // POLLIN is requested, so `processMessages` notices a closed connection.
        pollfd data{socket, POLLIN, 0};
        return ::poll(&data, 1, 0) > 0;
    }
    static Status onNewClient(SmsConn program, SmPointer session, unsigned long* mask,
                              SmsCallbacks* callbacks, char**) {
        // Later requests go to this connection. The mask below is 1023, ten bits for the ten
        // callbacks, so the two have to be changed together.
        static_cast<Session*>(session)->m_program = program;
        *mask = (1 << 10) - 1;
        callbacks->register_client = {[](SmsConn program, SmPointer, char*) -> Status {
                                          char name[] = "program";
                                          SmsRegisterClientReply(program, name);
                                          // XSMP demands this first local save for a new client.
                                          // The reply to it sets `isReady`, for which `SetUp`
                                          // waits.
                                          SmsSaveYourself(program, SmSaveLocal, False, SmInteractStyleNone,
                                                          False);
                                          return True;
                                      },
                                      session};
        // There is no other client that could be talking to the user, so permission is given at
        // once.
        callbacks->interact_request = {[](SmsConn program, SmPointer, int) { SmsInteract(program); },
                                       session};
        callbacks->interact_done = {[](SmsConn, SmPointer session, Bool isCanceled) {
                                        static_cast<Session*>(session)->isCanceled = isCanceled;
                                    },
                                    session};
        callbacks->save_yourself_request = {[](SmsConn, SmPointer, int, Bool, int, Bool, Bool) {}, session};
        callbacks->save_yourself_phase2_request = {
            [](SmsConn program, SmPointer) { SmsSaveYourselfPhase2(program); }, session};
        callbacks->save_yourself_done = {[](SmsConn, SmPointer session, Bool isReady) {
                                             static_cast<Session*>(session)->isReady = isReady;
                                         },
                                         session};
        // libSM hands over the reasons, as it does the properties and names below, so the
        // callbacks have to free them.
        callbacks->close_connection = {
            [](SmsConn, SmPointer, int count, char** reasons) { SmFreeReasons(count, reasons); }, session};
        callbacks->set_properties = {[](SmsConn, SmPointer, int count, SmProp** properties) {
                                         for (int i = 0; i < count; ++i)
                                             SmFreeProperty(properties[i]);
                                         std::free(properties);
                                     },
                                     session};
        callbacks->delete_properties = {
            [](SmsConn, SmPointer, int count, char** names) { SmFreeReasons(count, names); }, session};
        callbacks->get_properties = {
            [](SmsConn program, SmPointer) { SmsReturnProperties(program, 0, nullptr); }, session};
        return True;
    }

    IceListenObj* m_listeners = nullptr;
    int m_listenerCount = 0;
    IceConn m_connection = nullptr;
    SmsConn m_program = nullptr;
};

/// Runs the program with two windows, in a desktop session on an X server of its own.
class SessionEndTest : public testing::Test {
protected:
    void SetUp() override {
        // Xvfb chooses a free display itself and writes its number to standard output when it is
        // ready, for example "99", which becomes ":99" below.
        screen.start("Xvfb", {"-displayfd", "1"});
        ASSERT_TRUE(screen.waitForReadyRead());
        const QString display = ':' + screen.readLine().trimmed();
        // The first setting still belongs to the section [Application], which `prepareHome` has
        // begun.
        prepareHome(home.path(), "ShowOverviewWizard=false\n[Windows]\nsize=2\n"
                                 "1\\Control=true\n1\\Name=Control\n2\\Control=false\n2\\Name=Second\n");
        // These variables are applied after the defaults of `Program`, so "xcb" replaces
        // "offscreen". Qt's session management on X11 needs that platform.
        program.emplace(home.path(), QStringList(),
                        QMap<QString, QString>{{"DISPLAY", display},
                                               {"QT_QPA_PLATFORM", "xcb"},
                                               {"SESSION_MANAGER", session.address()}});
        // The program sends its first reply while it is starting.
        ASSERT_TRUE(waitFor([this] { return session.processMessages() && session.isReady; }));
    }
    void TearDown() override {
        // The program has to end before its X server is taken away.
        program.reset();
        screen.kill();
        screen.waitForFinished();
    }
    void expectEndWithAllWindowsStored() {
        session.end();
        EXPECT_TRUE(waitFor(
            [this] { return session.processMessages() && program->state() == QProcess::NotRunning; }));
        // The file is read only after the process has ended, so nothing can be written to it any
        // more.
        const QSettings settings(configuration(home.path()), QSettings::IniFormat);
        EXPECT_EQ(settings.value("Windows/size"), 2);
        EXPECT_EQ(settings.value("Windows/2/Name"), "Second");
    }

    QProcess screen;
    const QTemporaryDir home;
    Session session;
    std::optional<Program> program;
};

} // namespace

TEST_F(SessionEndTest, KeepsAllWindowsAfterACanceledLogout) {
    ASSERT_TRUE(waitFor([this] { return session.processMessages() && hasStarted(home.path()); }));
    EXPECT_TRUE(session.requestEnd());
    // Being ready isn't a reason to quit: without `end`, the program must go on and be able to
    // agree a second time.
    EXPECT_FALSE(program->waitForFinished(500));
    EXPECT_TRUE(session.requestEnd());
    expectEndWithAllWindowsStored();
}

TEST_F(SessionEndTest, EndsTheProgramWhileItIsStarting) {
    // `SetUp` returns after the first reply, which comes before the start is complete.
    EXPECT_TRUE(session.requestEnd());
    expectEndWithAllWindowsStored();
}

TEST_F(SessionEndTest, EndsTheProgramWhileTheSplashScreenIsShown) {
    // The position of the first window is stored a moment after the window has appeared.
    ASSERT_TRUE(waitFor([this] {
        // A new object in each round picks up what the program has written in the meantime.
        const QSettings settings(configuration(home.path()), QSettings::IniFormat);
        return session.processMessages() && settings.contains("Windows/1/Last_Known_Geometry");
    }));
    EXPECT_TRUE(session.requestEnd());
    expectEndWithAllWindowsStored();
}
