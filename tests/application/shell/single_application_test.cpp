/*
 * Starts several real processes of the program and checks which of them give way, wait or go on
 * running. A home folder stands for a user, since `Program` by default also uses it as
 * XDG_RUNTIME_DIR, where the lock file appears. `Program` kills its process when it is destroyed,
 * so the end of a scope is also the end of an instance.
 */
#include "tests/application/shell/started_program.h"
#include "tests/wait_for.h"

#include <gmock/gmock.h>

#include <QDir>
#include <QTemporaryDir>
#include <QThread>

#include <algorithm>
#include <memory>
#include <vector>

#include <sys/stat.h>
#include <unistd.h>

namespace {

/// Waits until the program has become the primary process.
void waitForStart(const QString& home) {
    // A lock file left by a killed instance ends the wait at once, so this is only useful for the
    // first start in a home folder.
    while (QDir(home).entryList({"ostrel-*.lock"}, QDir::Files).isEmpty())
        QThread::msleep(10);
}

} // namespace

/// The files of a program that was killed still exist.
TEST(SingleApplication, KeepsOneInstanceAfterSimultaneousStarts) {
    const QTemporaryDir home;
    prepareHome(home.path());
    {
        Program dead(home.path());
        // Without this wait, the program could be killed before it has any files to leave behind.
        waitForStart(home.path());
    }
    std::vector<std::unique_ptr<Program>> programs;
    for (int i = 0; i < 4; ++i)
        programs.push_back(std::make_unique<Program>(home.path()));
    // Each call gives every process up to 20 ms, in which QProcess can notice its end without an
    // event loop.
    const auto running = [&] {
        return std::ranges::count_if(programs, [](const auto& program) {
            program->waitForFinished(20);
            return program->state() == QProcess::Running;
        });
    };
    while (running() > 1)
        ;
    // The last instance might also be about to give way, which would make the count 0.
    QThread::msleep(500);
    EXPECT_EQ(running(), 1);
}

TEST(SingleApplication, EndsASecondInstanceButLetsARestartWait) {
    const QTemporaryDir home;
    const QTemporaryDir otherHome;
    prepareHome(home.path());
    prepareHome(otherHome.path());
    Program first(home.path());
    waitForStart(home.path());

    Program second(home.path());
    ASSERT_TRUE(second.waitForFinished());
    EXPECT_EQ(second.exitCode(), 0);
    EXPECT_EQ(first.state(), QProcess::Running);

    // The program of another user is independent.
    Program other(otherHome.path());
    EXPECT_FALSE(other.waitForFinished(500));

    Program restarted(home.path(), {"-restart"});
    EXPECT_FALSE(restarted.waitForFinished(500));
    first.kill();
    first.waitForFinished();
    EXPECT_FALSE(restarted.waitForFinished(500));
    // This instance gives way to the restarted one, which shows that the latter has taken over
    // from the first.
    Program last(home.path());
    ASSERT_TRUE(last.waitForFinished());
    EXPECT_EQ(restarted.state(), QProcess::Running);
}

/// This is the case after "su -" and for services.
TEST(SingleApplication, FindsTheRunningInstanceWithoutXdgRuntimeDir) {
    const QString usual = "/run/user/" + QString::number(::getuid());
    // Only a folder that was made here may be removed at the end.
    const bool isMade = ::mkdir(usual.toLocal8Bit(), 0700) == 0;
    if (!QFileInfo(usual).isWritable())
        GTEST_SKIP() << "Nobody is logged in.";
    const QTemporaryDir home;
    prepareHome(home.path());
    // `QDir::System` is needed to list sockets.
    const auto files = [&] { return QDir(usual).entryList({"ostrel-*"}, QDir::Files | QDir::System); };
    const QStringList before = files();
    {
        Program first(home.path(), {}, {{"XDG_RUNTIME_DIR", usual}});
        ASSERT_TRUE(waitFor([&] { return files().size() >= before.size() + 2; }));
        // The empty value replaces the home folder that `Program` would set.
        Program second(home.path(), {}, {{"XDG_RUNTIME_DIR", ""}});
        EXPECT_TRUE(second.waitForFinished());
        EXPECT_EQ(first.state(), QProcess::Running);
    }
    // The folder may belong to a real login, so files that were there before are kept.
    for (const QString& file : files())
        if (!before.contains(file))
            QFile::remove(usual + '/' + file);
    if (isMade)
        QDir().rmdir(usual);
}

/// This allows the program to finish its recording.
TEST(SingleApplication, ExitsNormallyOnSigterm) {
    const QTemporaryDir home;
    prepareHome(home.path());
    Program program(home.path());
    ASSERT_TRUE(waitFor([&] { return hasStarted(home.path()); }));
    program.terminate();
    ASSERT_TRUE(program.waitForFinished());
    EXPECT_EQ(program.exitStatus(), QProcess::NormalExit);
}
