#include <gmock/gmock.h>

#include <QDir>
#include <QProcess>
#include <QTemporaryDir>
#include <QThread>

namespace {

/// The real program, in a home of its own.
class Program : public QProcess {
public:
    explicit Program(const QString& home, const QStringList& arguments = {}) {
        QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
        environment.insert("HOME", home);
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

/// Where no wizard waits for a click.
void prepareHome(const QString& home) {
    const QString folder = home + "/Documents/Ventrock/Ostrel/Config";
    QDir().mkpath(folder);
    QFile file(folder + "/configuration.ini");
    ASSERT_TRUE(file.open(QFile::WriteOnly));
    file.write("[Application]\nUseCameraWizard=false\n");
}

/// Until it has made itself the running one.
void awaitStart(const QString& home) {
    while (!QFile::exists(home + "/Documents/Ventrock/Ostrel/Config/ostrel.lock"))
        QThread::msleep(10);
}

} // namespace

/// The drive was full when its computer lost power, or the folder has moved to this one.
TEST(SingleApplication, AForeignLockKeepsNobodyOut) {
    const QTemporaryDir home;
    prepareHome(home.path());
    const QString path = home.path() + "/Documents/Ventrock/Ostrel/Config/ostrel.lock";
    QFile lock(path);
    ASSERT_TRUE(lock.open(QFile::WriteOnly));
    lock.write("1\nostrel\nanother-computer\n");
    lock.close();
    Program program(home.path());
    const auto owner = [&] {
        QFile file(path);
        return file.open(QFile::ReadOnly) ? file.readLine().trimmed().toLongLong() : 0;
    };
    while (program.state() == QProcess::Running && owner() != program.processId())
        program.waitForFinished(20);
    EXPECT_EQ(program.state(), QProcess::Running);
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
