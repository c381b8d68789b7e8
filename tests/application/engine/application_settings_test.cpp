/*
 * Checks how the settings are loaded from the configuration file, saved to it, announced by
 * signals and read by several threads, and when a change of perspective is refused. The fixture
 * runs an application for each test and counts the signals for settings and perspectives. Tests
 * that need a certain file replace it with `write`. What was saved is examined by loading a new
 * Settings object or by reading single keys with `storedSetting`.
 */
#include "application/engine/library/recordings_manager.h"
#include "application/engine/recording/memory_file_sink.h"
#include "application/engine/settings.h"
#include "tests/application/engine/running_application.h"
#include "tests/application/engine/stored_setting.h"
#include "tests/application/engine/test_person.h"
#include "tests/print_qt.h"

#include <gmock/gmock.h>

#include <QDir>
#include <QFile>

#include <atomic>
#include <thread>

using namespace Ostrel;
using testing::ElementsAre;

namespace {

QString configuration() {
    return Application::configurationFilePath();
}

/// Counts the signals about changes.
class ApplicationSettings : public testing::Test {
protected:
    ApplicationSettings() {
        QObject::connect(theApplication.get(), &Application::sigSettingsChanged, [this] { ++changes; });
        QObject::connect(theApplication.get(), &Application::sigPerspectiveChanged,
                         [this] { ++perspectives; });
    }

    // Replaces the configuration file and has it read again. If the file can't be opened,
    // ASSERT_TRUE leaves only this function, and the test goes on.
    static void write(const QByteArray& text) {
        QFile file(configuration());
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(text);
        // Must come before the reload, because the text may still be in the buffer of `file`.
        file.close();
        ConfigurationFile::reload();
    }

    RunningApplication application;
    int changes = 0;
    int perspectives = 0;
};

FileSink::Settings format(const QString& label) {
    FileSink::Settings settings;
    settings.format = label;
    settings.destination = "/data";
    return settings;
}

TEST_F(ApplicationSettings, UseDefaultsWithoutAConfigurationFile) {
    Application::Settings expected;
    // Set explicitly, so the comparison doesn't depend on what a new Settings object holds here.
    expected.Export.ShowFormatConfig = true;
    EXPECT_EQ(application->settings(), expected);
    EXPECT_FALSE(QFile::exists(configuration())) << "reading writes nothing";
}

TEST_F(ApplicationSettings, CanBeReadFromFilesOfEarlierVersions) {
    write(R"([Application]
TimestampPrecision=6
UseNamedEvents=yes

[Record]
FileSinkSettings\1\FileSinkSettings=@Variant(\0\0\0\x7f\0\0\0\x1bOstrel::FileSink::Settings\0\0\0\0\x6\0T\0I\0\x46\0\0\0\n\0/\0\x64\0\x61\0t\0\x61\0\0\0\a\x1\0)
FileSinkSettings\2\FileSinkSettings=@Variant(\0\0\0\x7f\0\0\0\x5Lost\0)
FileSinkSettings\size=2

[Review]
SpeedFactor=150.7
UserReviewDirs\1\UserReviewDirs=/b
UserReviewDirs\2\UserReviewDirs=/a
UserReviewDirs\size=2
UserReviewDirsEnable\1\UserReviewDirsEnable=false
UserReviewDirsEnable\size=1
)");
    const Application::Settings settings = application->settings();
    EXPECT_EQ(settings.TimestampPrecision, 6);
    EXPECT_TRUE(settings.UseNamedEvents);
    FileSink::Settings tiff = format("TIF");
    tiff.sizeLimit = 7;
    tiff.applyConversion = true;
    // The second entry, stored with the type name `Lost`, isn't dropped but becomes default
    // settings.
    EXPECT_THAT(settings.Record.FileSinkSettings, ElementsAre(tiff, FileSink::Settings()));
    // The stored 150.7 loses its fraction and isn't rounded to 151.
    EXPECT_EQ(settings.Review.SpeedFactor, 150);
    // Folders and flags are two arrays joined by index. The first flag belongs to `/b`; `/a` has
    // no flag, because that array has only one entry, and counts as enabled.
    EXPECT_EQ(settings.Review.UserReviewDirs, (QMap<QString, bool>{{"/a", true}, {"/b", false}}));
}

TEST_F(ApplicationSettings, AreSavedAndLoadedWithoutChangingOtherKeys) {
    write("[Application]\nYieldCurrentThreadTimeMs=5\n[Windows]\nsize=3\n");
    Application::Settings settings;
    settings.ZoomAdjust = 1.25;
    // The umlaut, the comma and the quotes must survive the text format of the file.
    settings.WizLastModel = "Grün, \"5\"";
    // 2 to the power of 40 doesn't fit into 32 bits, so a narrower type on the way would show.
    settings.Record.MemoryLimitMB = 1ull << 40;
    settings.Record.FileSinkSettings = {format("A"), format("B")};
    settings.Review.RecordDirs = {{Application::userProductFolder() + "/Recordings", false}, {"/x, y", true}};
    settings.Export.AddTimestamp = 3;
    application->setSettings(settings);

    // A new object has to get its values from the configuration, so this tests more than the copy
    // kept by the application.
    Application::Settings loaded;
    loaded.load();
    EXPECT_EQ(loaded, settings);

    // Default settings in the list aren't stored. Of these two entries only C is left, so it moves
    // to index 1 and the size is 1. Entry 2 of the previous save must disappear as well.
    settings.Record.FileSinkSettings = {FileSink::Settings(), format("C")};
    application->setRecordSettings(settings.Record);
    // One signal came from `setSettings` and one from `setRecordSettings`.
    EXPECT_EQ(changes, 2);
    EXPECT_EQ(storedSetting("Record/FileSinkSettings/size"), 1);
    EXPECT_EQ(storedSetting("Record/FileSinkSettings/1/FileSinkSettings").value<FileSink::Settings>(),
              format("C"));
    EXPECT_FALSE(storedSetting("Record/FileSinkSettings/2/FileSinkSettings").isValid());
    EXPECT_EQ(storedSetting("Application/YieldCurrentThreadTimeMs"), 5) << "a key of somebody else";
    EXPECT_EQ(storedSetting("Windows/size"), 3) << "a group of somebody else";
}

TEST_F(ApplicationSettings, EmitASignalOnlyWhenTheyChange) {
    Application::Settings settings = application->settings();
    // A difference in UseOpenGl alone doesn't count as a change.
    settings.UseOpenGl.value = !settings.UseOpenGl.value;
    application->setSettings(settings);
    EXPECT_EQ(changes, 0);

    // The second call finds the format already set, so it emits nothing.
    application->setDefaultRecordFormat();
    application->setDefaultRecordFormat();
    EXPECT_EQ(changes, 1);
    EXPECT_THAT(application->recordSettings().FileSinkSettings,
                ElementsAre(testing::Field(&FileSink::Settings::format, QString("Ostrel Video Library"))));
}

TEST_F(ApplicationSettings, ReportOnlyOnceThatTheyCannotBeSaved) {
    ASSERT_TRUE(QDir().mkpath(configuration())); // a folder with the name of the file
    // Two different limits, so that each round is a real change that has to be saved.
    for (const int limit : {10, 20}) {
        Application::RecordSettings record;
        record.MemoryLimit = limit;
        application->setRecordSettings(record);
        // Waits in each round, so that the second change meets the failure anew and could cause a
        // second message.
        ConfigurationFile::waitUntilStored();
    }
    EXPECT_EQ(application.messages().size(), 1);
    EXPECT_EQ(application->recordSettings().MemoryLimit, 20) << "they hold for this run all the same";
    QDir().rmdir(configuration());
}

TEST_F(ApplicationSettings, CanBeReadByOtherThreadsWhileTheyChange) {
    std::atomic<bool> changing = true;
    std::thread recording([&] {
        // The list has at most one entry before, between and after the changes. Reading it during
        // a change must not show anything else.
        while (changing)
            EXPECT_LE(application->recordSettings().FileSinkSettings.size(), 1);
    });
    for (const char* label : {"A", "None", "B"}) {
        Application::RecordSettings record;
        record.FileSinkSettings = {format(label)};
        application->setRecordSettings(record);
    }
    // Must precede `join`, since the other thread reads until this flag is cleared.
    changing = false;
    recording.join();
}

TEST_F(ApplicationSettings, KeepThePerspectiveIfTheUserKeepsTheMemoryRecording) {
    // Ownership passes to Questions. The raw pointer remains to change the answer during the test.
    auto* person = new TestPerson;
    Questions::install(std::unique_ptr<Questions>(person));
    application->createManagers();
    // This recording is what the user is asked about when the review perspective is to be left.
    application->recordingsManager()->addMemoryRecording(boost::make_shared<MemoryFileSink>(nullptr),
                                                         Common::Timestamp::now(), false);
    person->agrees = false;
    application->setPerspective(Application::ReviewPerspective, false);
    // The perspective is already active, so the repeated call adds no signal.
    application->setPerspective(Application::ReviewPerspective, false);
    EXPECT_EQ(perspectives, 1);

    // The user refuses, so neither this call nor restoring the defaults may leave the review
    // perspective or emit a signal.
    application->setPerspective(Application::RecordPerspective, false);
    application->restoreDefaultSettings();
    EXPECT_EQ(application->recordSettings().FileSinkSettings.size(), 1);
    EXPECT_TRUE(application->isReviewPerspective());
    EXPECT_EQ(perspectives, 1);

    person->agrees = true;
    application->setPerspective(Application::RecordPerspective, false);
    EXPECT_TRUE(application->isRecordPerspective());
    EXPECT_EQ(perspectives, 2);
    // Closed while the person is still installed, so a question asked on closing would find an
    // answer.
    application->close();
    Questions::install(nullptr);
}

} // namespace
