/*
 * Checks which folders and paths Application gives out, how it finds a module by name, what it
 * reads from a driver's .inf file and how it shows a driver's notes. The fixture installs a Person
 * that answers in place of the user and writes each request into the fixture's list `asked`. Tests
 * steer the answers through `person` and then compare the whole list, so an unexpected question
 * fails them too. Files written beside the program are removed after each test, while
 * ProgramFolderLock is still held.
 */
#include "application/engine/application.h"
#include "application/engine/questions.h"
#include "common/system/system.h"
#include "tests/print_qt.h"
#include "tests/program_folder_lock.h"

#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QDir>
#include <QFile>

using namespace Ostrel;

namespace {

/// Simulates a user who searches for a module and reads a driver's notes.
struct Person : Questions {
    QString foundModule;
    bool hasViewer = true;
    // Belongs to the fixture, so the notes stay readable whatever becomes of this object.
    QStringList* asked;

    explicit Person(QStringList* asked) : asked(asked) {}
    QString findModule(const QString& module) override {
        *asked << "find " + module;
        return foundModule;
    }
    bool openDocument(const QString& path) override {
        *asked << "open " + path;
        return hasViewer;
    }
    void warn(const QString& title, const QString& text) override { *asked << title + ": " + text; }
};

class ApplicationFilesTest : public testing::Test {
protected:
    void SetUp() override {
        // The raw pointer is taken before ownership moves on, because `installed` is null
        // afterwards.
        auto installed = std::make_unique<Person>(&asked);
        person = installed.get();
        Questions::install(std::move(installed));
    }
    void TearDown() override {
        // The installed object writes to `asked`, which dies with the fixture, so it is
        // uninstalled first.
        Questions::install(nullptr);
        for (const QString& file : files)
            QFile::remove(file);
    }
    QString write(const QString& name, const QByteArray& content) {
        // Noted before the file is opened, so TearDown also covers a file whose writing fails.
        files << drivers + name;
        QFile file(files.back());
        EXPECT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(content);
        return files.back();
    }

    // Declared first, so it is constructed before the other members and destroyed after them.
    const ProgramFolderLock lock;
    const QString program = QCoreApplication::applicationDirPath();
    const QString drivers = program + "/DeviceDrivers/";
    QStringList asked, files;
    Person* person = nullptr;
};

TEST_F(ApplicationFilesTest, CreatesOnlyTheUsersFolders) {
    const QString user = QString(Common::System::userFolder().c_str()) + "/Ventrock/Ostrel";
    // Each row holds a directory number, the expected path and whether the folder must exist once
    // it was asked for. The number 9 has no folder and gives an empty path.
    const std::tuple<int, QString, bool> cases[] = {
        {0, user + "/Config", true},
        {1, program + "/FileFilters", false},
        {2, program + "/DeviceDrivers", true},
        {3, program + "/ConversionFilters", false},
        {5, program + "/Docs", false},
        {6, user + "/Export", true},
        {7, user + "/Log", true},
        {9, "", false},
    };
    for (const auto& [kind, path, exists] : cases) {
        EXPECT_EQ(Application::directory(Application::Directory(kind)), path);
        // A row with false passes whether or not its folder exists. Only Docs is checked to be
        // absent, after the loop.
        EXPECT_TRUE(!exists || QDir(path).exists()) << path;
    }
    EXPECT_FALSE(QDir(program + "/Docs").exists());
    EXPECT_EQ(Application::moduleFolder(Application::ModuleType(4)), "");
    EXPECT_EQ(Application::configurationFilePath(), user + "/Config/configuration.ini");
    EXPECT_EQ(Application::logFilePath(), user + "/Log/ostrel_log.txt");
}

TEST_F(ApplicationFilesTest, AsksTheUserForAMissingModule) {
    const auto path = [](const char* name, bool ask) {
        return Application::modulePath(Application::DeviceDriver, name, ask);
    };
    // Capital letters and the .dll ending don't matter: the result is the lower-case .so file.
    EXPECT_EQ(path("Untyped_Driver.dll", true), drivers + "untyped_driver.so");
    // Without leave to ask, a missing module still gets a path in the driver folder, under the
    // name as given.
    EXPECT_EQ(path("gone.dll", false), drivers + "gone.dll");
    // A name that leads out of the folder gives an empty path, and the user isn't asked even if
    // `ask` is true.
    EXPECT_EQ(path("../gone.dll", false), "");
    EXPECT_EQ(path("../gone.dll", true), "");
    EXPECT_EQ(asked, QStringList());

    // `foundModule` is still empty here, like a search without success. That result isn't
    // remembered, so the next call asks again.
    EXPECT_EQ(path("gone.dll", true), "");
    person->foundModule = "/elsewhere/gone.so";
    EXPECT_EQ(path("gone.dll", true), "/elsewhere/gone.so");
    EXPECT_EQ(asked, QStringList({"find gone.dll", "find gone.dll"}));
}

TEST_F(ApplicationFilesTest, ReadsADriversNameAndModels) {
    // The first usable Name line wins. `name` fails because of its small letter and `A=B` because
    // of the second equals sign, so ` Name = Camera X ` is taken, without the blanks and the
    // carriage return, and `Second` comes too late. Model lines are all collected.
    write("described.inf", "[Driver]\nname=Lower case\nName=A=B\n Name = Camera X \r\nModel=One\n"
                           "Name=Second\nModel = Two 2\nOther=3\n");
    EXPECT_EQ(Application::driverName("described.dll"), "Camera X");
    EXPECT_EQ(Application::driverModels("described.dll"), QStringList({"One", "Two 2"}));
    EXPECT_EQ(Application::driverName("missing.dll"), "");
    EXPECT_EQ(Application::driverModels("missing.dll"), QStringList());
}

TEST_F(ApplicationFilesTest, OpensADriversNotesOrShowsAWarning) {
    const QString warning = "Warning: Could not open driver notes. ";
    // The notes are looked up by the part before the first dot: `noted.second.dll` leads to
    // `noted.txt`.
    EXPECT_FALSE(Application::openDriverNotes("noted.second.dll"));
    const QString pdf = write("noted.pdf", "%PDF");
    EXPECT_TRUE(Application::openDriverNotes("noted.second.dll"));
    // The PDF is still there, so this shows that the text file is preferred.
    const QString text = write("noted.txt", "Notes");
    EXPECT_TRUE(Application::openDriverNotes("noted.second.dll"));
    person->hasViewer = false;
    EXPECT_FALSE(Application::openDriverNotes("noted.second.dll"));
    EXPECT_EQ(asked,
              QStringList({warning + "This driver has none: noted.txt", "open " + pdf, "open " + text,
                           "open " + text, warning + "Your desktop has no program that shows " + text}));
}

} // namespace
