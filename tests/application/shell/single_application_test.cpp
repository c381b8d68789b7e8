#include "tests/wait_for.h"

#include <gmock/gmock.h>

#include <QDir>
#include <QProcess>
#include <QTemporaryDir>
#include <QThread>

#include <algorithm>
#include <memory>
#include <vector>

namespace {

/// The real program, in a home of its own.
class Program : public QProcess {
public:
    explicit Program(const QString& home, const QStringList& arguments = {}) {
        QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
        environment.insert("HOME", home);
        environment.insert("XDG_RUNTIME_DIR", home);
        environment.insert("QT_QPA_PLATFORM", "offscreen");
        setProcessEnvironment(environment);
        setProcessChannelMode(ForwardedErrorChannel);
        start(OSTREL_PROGRAM, arguments);
        waitForStarted();
    }
    ~Program() override {
        kill();
        waitForFinished();
    }
};

QString configuration(const QString& home) {
    return home + "/Documents/Ventrock/Ostrel/Config/configuration.ini";
}

/// Where no wizard waits for a click.
void prepareHome(const QString& home) {
    QFile file(configuration(home));
    QDir().mkpath(QFileInfo(file).path());
    ASSERT_TRUE(file.open(QFile::WriteOnly));
    file.write("[Application]\nUseCameraWizard=false\n");
}

/// Until it has made itself the running one.
void awaitStart(const QString& home) {
    while (QDir(home).entryList({"ostrel-*.lock"}, QDir::Files).isEmpty())
        QThread::msleep(10);
}

} // namespace

/// Beside the files of one that died.
TEST(SingleApplication, OneRunsOfThoseThatStartAtOnce) {
    const QTemporaryDir home;
    prepareHome(home.path());
    {
        Program dead(home.path());
        awaitStart(home.path());
    }
    std::vector<std::unique_ptr<Program>> programs;
    for (int i = 0; i < 4; ++i)
        programs.push_back(std::make_unique<Program>(home.path()));
    const auto running = [&] {
        return std::ranges::count_if(programs, [](const auto& program) {
            program->waitForFinished(20);
            return program->state() == QProcess::Running;
        });
    };
    while (running() > 1)
        ;
    QThread::msleep(500);
    EXPECT_EQ(running(), 1);
}

TEST(SingleApplication, SecondStartHandsOverAndARestartWaits) {
    const QTemporaryDir home;
    const QTemporaryDir otherHome;
    prepareHome(home.path());
    prepareHome(otherHome.path());
    Program first(home.path());
    awaitStart(home.path());

    Program second(home.path());
    ASSERT_TRUE(second.waitForFinished());
    EXPECT_EQ(second.exitCode(), 0);
    EXPECT_EQ(first.state(), QProcess::Running);

    // Another user's program is none of its business.
    Program other(otherHome.path());
    EXPECT_FALSE(other.waitForFinished(500));

    Program restarted(home.path(), {"-restart"});
    EXPECT_FALSE(restarted.waitForFinished(500));
    first.kill();
    first.waitForFinished();
    EXPECT_FALSE(restarted.waitForFinished(500));
    Program last(home.path());
    ASSERT_TRUE(last.waitForFinished());
    EXPECT_EQ(restarted.state(), QProcess::Running);
}

/// So that what is being recorded gets its end.
TEST(SingleApplication, ExitsWhenTheSystemWantsItToEnd) {
    const QTemporaryDir home;
    prepareHome(home.path());
    Program program(home.path());
    // The last step of a new user's start
    const auto hasRecordingFormat = [&] {
        QFile file(configuration(home.path()));
        return file.open(QFile::ReadOnly) && file.readAll().contains("FileSinkSettings\\1\\");
    };
    ASSERT_TRUE(waitFor(hasRecordingFormat));
    program.terminate();
    ASSERT_TRUE(program.waitForFinished());
    EXPECT_EQ(program.exitStatus(), QProcess::NormalExit);
}
