/*
 * Tests the network camera driver's settings: the dialog that creates or changes a device, the
 * frame size it declares, and the storage of passwords. A dialog test first queues a Typist and
 * then opens the modal dialog in the same thread, so the typist's timer runs inside the dialog's
 * event loop and the test continues once the dialog has closed. The keyring test starts this
 * program a second time inside a desktop session and judges it by its exit code.
 */
#include "application/engine/hosting/streaming_device.h"
#include "supplementary/devicedrivers/rtspcam/camera_config.h"
#include "supplementary/devicedrivers/rtspcam/password_store.h"
#include "tests/print_qt.h"

#include <gmock/gmock.h>

#include <QAbstractButton>
#include <QApplication>
#include <QDir>
#include <QDirIterator>
#include <QLineEdit>
#include <QMessageBox>
#include <QProcess>
#include <QTimer>

#include <cstring>

#include <sys/stat.h>

using namespace testing;

namespace {

// Only the presence of this environment variable counts. The keyring test sets it for the process
// it starts, and both PasswordStore tests branch on it.
constexpr char insideDesktop[] = "OSTREL_TEST_DESKTOP";
// Used both to start the keyring and to restart it. The password piped in must be the same both
// times, or the second daemon could not unlock what the first one stored.
constexpr char unlockKeyring[] = "echo secret | gnome-keyring-daemon --unlock --components=secrets";

/// Fills in the next dialog and clicks "OK". If a message appears, stores its text in `message` and cancels
/// the dialog.
class Typist {
public:
    // The zero timer fires once an event loop runs, which is that of the dialog opened after this
    // constructor. Create a Typist right before that dialog: it needs an active modal widget to
    // fill in.
    Typist(const char* url, const char* password) {
        QTimer::singleShot(0, &m_timer, [=, this] {
            QWidget* const dialog = QApplication::activeModalWidget();
            dialog->findChild<QLineEdit*>("url")->setText(url);
            dialog->findChild<QLineEdit*>("password")->setText(password);
            // With `dialog` as context, the connection ends when the dialog is destroyed. The
            // timer has to start before the click, because a message box run from within click()
            // would hold it up until closeMessage() closes the box.
            QObject::connect(&m_timer, &QTimer::timeout, dialog, [=, this] { closeMessage(dialog); });
            m_timer.start(1);
            dialog->findChild<QAbstractButton*>("ok")->click();
        });
    }
    std::string message;

private:
    // Runs every millisecond while the dialog exists and does nothing unless a message box is on
    // top, so a valid entry leaves `message` empty. Rejecting the dialog as well ends its event
    // loop; otherwise the test would wait for another entry.
    void closeMessage(QWidget* dialog) {
        auto* const box = qobject_cast<QMessageBox*>(QApplication::activeModalWidget());
        if (!box)
            return;
        message = box->text().toStdString();
        box->accept();
        qobject_cast<QDialog*>(dialog)->reject();
    }
    QTimer m_timer;
};

// Without a stored configuration, the constructor itself shows the dialog. Cancelling it makes the
// constructor throw DeviceNotCreated.
std::unique_ptr<StreamingDevice> openNew() {
    return std::make_unique<StreamingDevice>("New", "rtspcam.dll", nullptr, 0, "", nullptr, true, nullptr, 0);
}

TEST(NetworkCameraDialog, CreatesACameraWithTheEnteredSettings) {
    // Both entries must give the same result: the second has its password inside the URL, from
    // where it moves to the PasswordStore, so `config.url` keeps only the user name.
    for (const auto& [url, password] : {std::pair{"rtsp://viewer@127.0.0.1:8554/h264", "pw 1"},
                                        std::pair{"rtsp://viewer:pw 1@127.0.0.1:8554/h264", ""}}) {
        const Typist typist(url, password);
        const auto device = openNew();
        EXPECT_EQ(typist.message, "");
        IpCameraConfig config;
        std::memcpy(&config, device->config()->getData(), sizeof config);
        EXPECT_STREQ(config.address, "127.0.0.1:8554");
        EXPECT_STREQ(config.url, "rtsp://viewer@127.0.0.1:8554/h264");
        // Comparing raw bytes at a fixed offset also pins the layout and byte order of the
        // configuration, which a comparison of members would not notice.
        const std::uint8_t numbers[] = {0xD0, 7, 0, 0, 0, 0, 4, 0, 0xA0, 0xF0, 0x19, 0};
        EXPECT_EQ(std::memcmp(device->config()->getData() + 36, numbers, sizeof numbers), 0);
        EXPECT_EQ(device->info().frameSize, 5'101'248u);
        EXPECT_EQ(device->compressionFilterName(), "ccdata.dll");
        EXPECT_EQ(PasswordStore().password("viewer", "127.0.0.1:8554"), "pw 1");
    }
}

TEST(NetworkCameraDialog, ExplainsWhyAnEntryIsInvalid) {
    // Makes the last URL 17 + 1010 = 1027 characters long.
    const std::string longPath(1010, 'x');
    const struct {
        std::string url;
        const char *password, *reason;
    } cases[] = {
        {"", "", "begins with"},
        {"http://127.0.0.1/cam", "", "begins with"},
        {"rtsp://camera.local/cam", "", "\"camera.local\" is no numeric address"},
        {"rtsp://[fe80::1]:554/cam", "", "\"[fe80::1]:554\" is an IPv6 address"},
        {"rtsp://fe80::1/cam", "", "\"fe80::1\" is an IPv6 address"},
        {"rtsp://127.0.0.1 /cam", "", "is no numeric address"},
        {"rtsp://127.0.0.1:rtsp/cam", "", "\"rtsp\" is no port"},
        {"rtsp://127.0.0.1:70000", "", "\"70000\" is no port"},
        {"rtsp://127.0.0.1/cam", "secret", "needs a user name"},
        {"rtsp://127.0.0.1/" + longPath, "", "too long"},
    };
    for (const auto& c : cases) {
        const Typist typist(c.url.c_str(), c.password);
        // An accepted entry would create a device and throw nothing, so this shows that the dialog
        // refused the entry, and the next check shows that it said why.
        EXPECT_THROW(openNew(), DeviceNotCreated);
        EXPECT_THAT(typist.message, HasSubstr(c.reason));
    }
}

TEST(NetworkCameraDialog, KeepsThePasswordWhenTheAddressChanges) {
    const PasswordStore store;
    store.setPassword("viewer", "10.0.1.1", "old");
    store.setPassword("viewer", "10.0.1.3", "other");
    const struct {
        const char *previousUrl, *url, *password;
    } cases[] = {
        {"rtsp://viewer@10.0.1.1/cam", "rtsp://viewer@10.0.1.2/cam", "old"},
        {"rtsp://viewer@10.0.1.1/cam", "rtsp://viewer@10.0.1.3/cam", "other"},
        {"rtsp://viewer@10.0.1.1/cam", "rtsp://admin@10.0.1.2/cam", ""},
        // Older versions stored the password in the URL.
        {"rtsp://viewer:pw 1@10.0.1.4/cam", "rtsp://viewer@10.0.1.4/cam", "pw 1"},
    };
    // In the first case, the new address has no password yet and takes over "old". In the second,
    // it already has "other", which wins. In the third, the user changes too, so nothing is
    // carried over.
    for (const auto& c : cases) {
        IpCameraConfig config;
        std::strcpy(config.url, c.previousUrl);
        StreamingDeviceInfo info{};
        std::memcpy(info.hostConfigCopy, &config, sizeof config);
        StreamingDevice device("Gate", "rtspcam.dll", nullptr, 0, "", nullptr, false, &info, 0);
        const Typist typist(c.url, "");
        EXPECT_TRUE(device.showDialog());
        EXPECT_EQ(typist.message, "");
        const CameraUrl url(c.url);
        EXPECT_EQ(store.password(url.user, url.hostAndPort()), c.password) << c.url;
    }
}

TEST(DeclaredFrameSize, IsDerivedFromTheImageBufferSize) {
    const struct {
        int size, width, height;
        std::uint32_t expectedWidth, expectedHeight;
    } cases[] = {{307'200, 0, 0, 555, 555},
                 {0, 0, 0, 256, 256},
                 {-1, 0, 0, 256, 256},
                 {100, 1, 0, 1, 256},
                 {2'147'483'647, 0, 0, 32767, 32767}};
    // The square root of 307,200 is about 554.3, so the side becomes 555. Zero and negative sizes
    // give 256, and the largest int, with a root of about 46,341, is capped at 32,767. A given
    // width of 1 is kept while the missing height is filled in.
    for (const auto& c : cases) {
        IpCameraConfig config;
        config.imageBufferSize = c.size;
        config.width = c.width;
        config.height = c.height;
        const DeclaredFrameSize size(config);
        EXPECT_EQ(size.width, c.expectedWidth);
        EXPECT_EQ(size.height, c.expectedHeight);
    }
}

/// Returns the files in the home folder that contain `text`.
std::vector<std::string> filesWith(const QByteArray& text) {
    std::vector<std::string> found;
    // Hidden files count too, as settings are often kept in them. Files that cannot be opened are
    // skipped.
    for (QDirIterator files(QDir::homePath(), QDir::Files | QDir::Hidden, QDirIterator::Subdirectories);
         files.hasNext();) {
        QFile file(files.next());
        if (file.open(QIODevice::ReadOnly) && file.readAll().contains(text))
            found.push_back(file.fileName().toStdString());
    }
    return found;
}

// Changing one user's password must not affect another user of the same host. Both callers search
// the home folder for "changed" afterwards, so it has to remain the last password set for "anna".
void checkPasswordStore() {
    const PasswordStore store;
    store.setPassword("anna", "10.0.0.9", "open sesame");
    store.setPassword("berta", "10.0.0.9", "\"quoted\" \xC3\xA4");
    store.setPassword("anna", "10.0.0.9", "changed");
    EXPECT_EQ(store.password("anna", "10.0.0.9"), "changed");
    EXPECT_EQ(store.password("berta", "10.0.0.9"), "\"quoted\" \xC3\xA4");
    EXPECT_EQ(store.password("anna", "10.0.0.8"), "");
}

TEST(PasswordStore, UsesAPrivateFileWithoutAKeyring) {
    if (qEnvironmentVariableIsSet(insideDesktop))
        GTEST_SKIP() << "There is a place for secrets.";
    checkPasswordStore();
    // The password is found as plain text, so the file's permissions have to protect it: 0600 lets
    // only the owner read and write.
    const std::vector<std::string> files = filesWith("changed");
    ASSERT_EQ(files.size(), 1u);
    struct stat status;
    ASSERT_EQ(stat(files[0].c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0600u);
}

TEST(PasswordStore, UsesTheDesktopKeyringIfAvailable) {
    if (qEnvironmentVariableIsSet(insideDesktop)) {
        checkPasswordStore();
        EXPECT_THAT(filesWith("changed"), IsEmpty());

        // Restart the keyring's service, with the same home folder as before.
        EXPECT_EQ(QProcess::execute(
                      "sh", {"-c", "export HOME=$XDG_RUNTIME_DIR; " + QString(unlockKeyring) + " --replace"}),
                  0);
        // Succeeds only if the first daemon wrote the entry to disk, since its memory is gone.
        EXPECT_EQ(PasswordStore().password("anna", "10.0.0.9"), "changed");

        // A password that is entered while the keyring is unavailable is newer than the one in the keyring.
        PasswordStore unavailableStore;
        unavailableStore.cancel();
        unavailableStore.setPassword("anna", "10.0.0.9", "newer");
        EXPECT_EQ(PasswordStore().password("anna", "10.0.0.9"), "newer");
        // The opposite direction: a password set while the keyring is available must replace the
        // "newer" one that was set without it.
        PasswordStore().setPassword("anna", "10.0.0.9", "newest");
        EXPECT_EQ(PasswordStore().password("anna", "10.0.0.9"), "newest");
        // Without this return, the inner process would start yet another session, and so on.
        return;
    }
    // Run this test again in a desktop session.
    QProcess desktop;
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert(insideDesktop, "1");
    // The restart command takes its HOME from this variable, so both daemons use the same folder.
    environment.insert("XDG_RUNTIME_DIR", QDir::homePath());
    desktop.setProcessEnvironment(environment);
    desktop.setProcessChannelMode(QProcess::MergedChannels);
    // The last argument becomes the shell's `$0`, so the program's path needs no escaping. `exec`
    // replaces the shell with the test, whose exit code dbus-run-session passes on.
    desktop.start(
        "dbus-run-session",
        {"--", "sh", "-c",
         unlockKeyring + QString(" && exec \"$0\" --gtest_filter=PasswordStore.UsesTheDesktopKeyring*"),
         QCoreApplication::applicationFilePath()});
    EXPECT_TRUE(desktop.waitForFinished());
    EXPECT_EQ(desktop.exitCode(), 0) << desktop.readAll().toStdString();
}

} // namespace
