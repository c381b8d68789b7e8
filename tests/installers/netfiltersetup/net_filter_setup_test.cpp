/*
 * Runs the filter driver's installer on a computer whose files lie below a temporary root folder,
 * then checks the exit code, the console text, the files below /etc and /usr and the kernel's
 * limit for receive buffers. SystemdComputer prepares what an installation needs and lets
 * `systemctl` change real links there. The folder keeps its state from one setUp to the next, so
 * the order of the calls within a test matters: reinstalling, updating and uninstalling work on
 * what the earlier calls left.
 */
#include "installers/netfiltersetup/net_filter_setup.h"

#include "installers/netfiltersetup/setup_lock.h"
#include "tests/installers/test_computer.h"

#include <gmock/gmock.h>

#include <QFileInfo>
#include <QProcess>

#include <sstream>

#include <sys/wait.h>
#include <unistd.h>

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

namespace {

// An ordinary file below the root folder takes the place of the kernel's setting. It keeps exactly
// the bytes that were written last, so a missing or remaining line break tells whether the
// installer has written it.
const QString receiveBuffer = "/proc/sys/net/core/rmem_max";

/// A computer that runs systemd. `systemctl enable` and `disable` change the links below its root folder.
class SystemdComputer : public TestComputer {
public:
    // A successful installation depends on these files: other tests take away /run/systemd or
    // /build/netfilter to make it fail.
    SystemdComputer() {
        write(receiveBuffer, "212992\n");
        write("/run/systemd/system/boot", "");
        write("/build/netfilter", "#!/bin/sh\n", true);
    }
    // The base class records the command first and throws if a failure is planned for it, so a
    // refused `enable` changes no links.
    void run(const QString& program, const QStringList& arguments) override {
        TestComputer::run(program, arguments);
        // Needs at least one argument. Only the first and the last are passed on: `enable --now x`
        // becomes `--root=... enable x`, which creates the links but starts nothing.
        if (arguments[0] == "enable" || arguments[0] == "disable")
            Computer::run(program, {"--root=" + root(), arguments[0], arguments.last()});
    }

    /// Runs the installer and returns its exit code.
    int setUp(const QStringList& arguments, const QString& user = {}) {
        // Without this, a test could find text from an earlier run.
        console.str({});
        return NetFilterSetup(*this, {path("/build/netfilter"), user, 100ms}, console).run(arguments);
    }
    // The names start with different folders, so merging loses no entry. The receive buffer's file
    // is below /proc and must be checked separately.
    Files installed() const {
        Files found = files("/etc");
        found.merge(files("/usr"));
        return found;
    }

    std::ostringstream console;
};

// The switches are written in varying case, and an empty argument list installs, too.
TEST(NetFilterSetup, ReinstallsWithoutChangesAndUninstallsCompletely) {
    SystemdComputer computer;
    EXPECT_EQ(computer.setUp({"/Install", "/hide"}), 0) << computer.console.str();
    const TestComputer::Files once = computer.installed();
    // These are the program, the socket unit, the service unit, the link that enables the socket,
    // and the sysctl file.
    EXPECT_EQ(once.size(), 5u);
    EXPECT_EQ(once.count("/etc/systemd/system/sockets.target.wants/ostrel-netfilter.socket"), 1u);
    EXPECT_THAT(once.at("/etc/sysctl.d/30-ostrel-cameras.conf").toStdString(),
                HasSubstr("\nnet.core.rmem_max = 33554432\n"));
    // 32 MiB, without the line break of the initial content.
    EXPECT_EQ(computer.read(receiveBuffer), "33554432");
    EXPECT_TRUE(QFileInfo(computer.path("/usr/local/lib/ostrel/netfilter")).isExecutable());

    EXPECT_EQ(computer.setUp({}), 0);
    EXPECT_THAT(computer.console.str(), HasSubstr("Successfully installed network service"));
    // Compares names, contents and link targets, so a second installation may neither add nor
    // change anything.
    EXPECT_EQ(computer.installed(), once);

    EXPECT_EQ(computer.setUp({"/UNINSTALL"}), 0);
    EXPECT_THAT(computer.installed(), IsEmpty());
    // The initial value is back, but without its line break: it was written again, not just left
    // alone.
    EXPECT_EQ(computer.read(receiveBuffer), "212992");
    EXPECT_THAT(computer.commands, testing::Contains(QString("systemctl stop ostrel-netfilter.service")));

    // With nothing left to remove, uninstalling still succeeds and only prints a message.
    EXPECT_EQ(computer.setUp({"/Uninstall"}), 0);
    EXPECT_THAT(computer.console.str(), HasSubstr("Couldn't get an interface pointer to QV_netfilter"));
}

TEST(NetFilterSetup, InstallsValidSystemdUnits) {
    // Either a running systemd or root's rights are enough for the check.
    if (!QFileInfo::exists("/run/systemd") && getuid() != 0)
        GTEST_SKIP() << "systemd doesn't run here, and its check wants to make its folders.";
    SystemdComputer computer;
    ASSERT_EQ(computer.setUp({"/Install"}), 0);
    const QString folder = "/etc/systemd/system/ostrel-netfilter.";
    // The check needs the service's program, which is below the root folder, too.
    const QByteArray service = computer.read(folder + "service");
    computer.write(folder + "service",
                   QByteArray(service).replace("ExecStart=", "ExecStart=" + computer.root().toUtf8()));
    // Warnings go to the error channel. Merging it into the output makes the test fail even if the
    // check only warns and exits with 0.
    QProcess check;
    check.setProcessChannelMode(QProcess::MergedChannels);
    check.start("systemd-analyze", {"verify", "--man=no", computer.path(folder + "socket")});
    ASSERT_TRUE(check.waitForFinished());
    EXPECT_EQ(check.readAll().toStdString(), "");
    EXPECT_EQ(check.exitCode(), 0);
}

TEST(NetFilterSetup, KeepsALargerReceiveBuffer) {
    SystemdComputer computer;
    // 64 MiB, twice as much as the installer asks for.
    computer.write(receiveBuffer, "67108864\n");
    EXPECT_EQ(computer.setUp({"/Install"}), 0);
    // The line break is still there, so the installer hasn't touched the file.
    EXPECT_EQ(computer.read(receiveBuffer), "67108864\n");
    // The file has to contain the larger value as well, because sysctl applies it at the next
    // start and would otherwise lower the limit.
    EXPECT_THAT(computer.read("/etc/sysctl.d/30-ostrel-cameras.conf").toStdString(),
                HasSubstr("= 67108864\n"));

    // Uninstalling must not overwrite a value that has been changed since.
    computer.write(receiveBuffer, "1000000\n");
    EXPECT_EQ(computer.setUp({"/Uninstall"}), 0);
    EXPECT_EQ(computer.read(receiveBuffer), "1000000\n");
}

TEST(NetFilterSetup, IncreasesTheReceiveBufferEvenWithoutTheService) {
    const struct {
        const char* reason;
        // Makes the installation fail for the given reason. In the last case, the text comes from
        // the exception that TestComputer::run throws.
        std::function<void(SystemdComputer&)> harm;
    } cases[] = {
        {"doesn't run here", [](auto& computer) { QDir(computer.path("/run/systemd")).removeRecursively(); }},
        {"netfilter can't be read", [](auto& computer) { computer.remove("/build/netfilter"); }},
        {"enable --now was refused", [](auto& computer) { computer.failure = "enable --now"; }},
    };
    for (const auto& [reason, harm] : cases) {
        SCOPED_TRACE(reason);
        SystemdComputer computer;
        harm(computer);
        EXPECT_EQ(computer.setUp({"/Install"}), 1);
        EXPECT_THAT(computer.console.str(), HasSubstr("The filter driver could not be installed!"));
        EXPECT_THAT(computer.console.str(), HasSubstr(reason));
        // One file remains of the five that a complete installation has.
        EXPECT_EQ(computer.installed().size(), 1u);
        EXPECT_EQ(computer.read(receiveBuffer), "33554432");

        // If an update fails, the working installation must stay.
        SystemdComputer other;
        ASSERT_EQ(other.setUp({"/Install"}), 0);
        const TestComputer::Files before = other.installed();
        // The harm is done after a successful installation, so the next setUp is a failing update.
        harm(other);
        EXPECT_EQ(other.setUp({"/Install"}), 1);
        EXPECT_EQ(other.installed(), before);
        EXPECT_FALSE(other.commands.join('\n').contains("disable"));
    }
}

TEST(NetFilterSetup, ExplainsHowToGrantTheUserAccess) {
    SystemdComputer computer;
    // "nobody" is an existing user who normally isn't in the group video. Without a user name,
    // there is nobody to give the advice to.
    EXPECT_EQ(computer.setUp({"/Install"}, "nobody"), 0);
    EXPECT_THAT(computer.console.str(), HasSubstr("sudo adduser nobody video"));
    EXPECT_EQ(computer.setUp({"/Install"}), 0);
    EXPECT_THAT(computer.console.str(), Not(HasSubstr("adduser")));
}

// A child process holds the lock. Through the pipe `ready` it reports that it has the lock, and
// closing the pipe `end` tells it to finish.
TEST(NetFilterSetup, TimesOutIfAnotherSetupHoldsTheLock) {
    SystemdComputer computer;
    int ready[2], end[2];
    ASSERT_EQ(pipe(ready), 0);
    ASSERT_EQ(pipe(end), 0);
    const pid_t other = fork();
    if (other == 0) {
        char byte = 0;
        const SetupLock lock(computer, 1s);
        [[maybe_unused]] auto done = write(ready[1], &byte, 1);
        // The child has inherited this end, too. If it stayed open here, the read below would wait
        // forever, even after the parent has closed its own.
        close(end[1]);
        done = read(end[0], &byte, 1);
        // Skips the destructors, which would otherwise delete the temporary folder that the parent
        // still uses.
        _exit(0);
    }
    char byte;
    // Waits until the child has the lock, so setUp can't get it first.
    ASSERT_EQ(read(ready[0], &byte, 1), 1);
    // Linux keeps 15 characters of a process name, exactly the length of the name expected below.
    EXPECT_EQ(computer.setUp({"/Install"}), 1);
    // The system shortens the name of the program that holds the lock.
    EXPECT_THAT(computer.console.str(), HasSubstr("test_netfilters currently holds the lock, try later."));
    EXPECT_THAT(computer.installed(), IsEmpty());
    close(end[1]);
    // The lock is certainly gone once the child has ended, so the next setUp must succeed.
    waitpid(other, nullptr, 0);
    EXPECT_EQ(computer.setUp({"/Install"}), 0);
}

} // namespace
