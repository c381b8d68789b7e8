#include "application/engine/hosting/export_filter_wrapper.h"

#include "application/engine/application.h"
#include "application/engine/questions.h"
#include "common/data/video_data_type.h"
#include "common/system/raise.h"
#include "tests/application/engine/stored_setting.h"
#include "tests/modules/fake_export_filter.h"
#include "tests/print_qt.h"
#include "tests/raised_text.h"

#include <boost/make_shared.hpp>
#include <gmock/gmock.h>

#include <QCoreApplication>
#include <QFile>
#include <QFileInfo>
#include <QTemporaryDir>
#include <QThread>

#include <future>
#include <thread>

using namespace Ostrel;
using testing::ElementsAre;
using testing::IsEmpty;
using Calls = std::vector<std::string>;

namespace {

/// Gives one answer after the other, and "No" if there are none left.
struct Person : Questions {
    std::vector<Overwrite> answers;
    QStringList asked;
    bool acceptsSettings = true;

    Overwrite overwrite(const QString& path) override {
        // Dialogs may be shown only on the main thread, whichever thread is writing.
        EXPECT_EQ(QThread::currentThread(), QCoreApplication::instance()->thread());
        asked << QFileInfo(path).fileName();
        if (answers.empty())
            return Overwrite::No;
        const Overwrite answer = answers.front();
        answers.erase(answers.begin());
        return answer;
    }
    bool editSettings(QWidget*, QWidget*, ExportFilterWrapper& filter) override {
        // Changes a setting even if the dialog is then rejected, so that there is something for
        // the wrapper to restore.
        filter.filter()->setSetting("Level", 7);
        return acceptsSettings;
    }
};
using Answer = Questions::Overwrite;

class ExportFilterWrapperTest : public testing::Test {
protected:
    void SetUp() override {
        theApplication = boost::make_shared<Application>();
        auto installed = std::make_unique<Person>();
        // Ownership moves to Questions below, so this pointer is good only while that object stays
        // installed.
        person = installed.get();
        Questions::install(std::move(installed));
        // The fake is shared by all tests, so calls, results and settings left by the previous
        // test have to go.
        fakeExportFilter.reset();
        removeConfiguration();
    }
    void TearDown() override {
        Questions::install(nullptr);
        theApplication.reset();
    }

    static ExportFilterWrapper::Handle open(Operation operation = Operation::None,
                                            const QString& label = "fake export filter") {
        const QString module =
            Application::modulePath(Application::FileFilter, "fake_export_filter.so", false);
        return boost::make_shared<ExportFilterWrapper>(label, module, theApplication.get(), operation);
    }
    // The pixels are left unset, because these tests look only at the type and the number of a
    // frame.
    static Common::FrameHandle frame(std::uint64_t number) {
        return Common::Frame::create(
            Common::VideoDataType::create(8, 4, 4, 2, Common::VideoFormat::Monochrome),
            Common::Buffer::create(8), Common::Timestamp::now(), number);
    }
    // Creates an empty file, so that writing to the returned path raises the overwrite question.
    QString existing(const QString& name) const {
        QFile file(folder.filePath(name));
        EXPECT_TRUE(file.open(QIODevice::WriteOnly));
        return file.fileName();
    }
    /// Runs `call` on another thread, while this thread processes events.
    template <typename Call>
    static auto onWorker(Call call) {
        auto result = std::async(std::launch::async, call);
        // Waiting without processing events would hang as soon as the worker asks something,
        // because the question is answered on this thread.
        while (result.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready)
            QCoreApplication::processEvents();
        return result.get();
    }

    const QTemporaryDir folder;
    Person* person = nullptr;
};

// Each stage of loading has its own message: the file can't be loaded, it loads but is no export
// filter, or it is one but refuses to open. The label and the path given by the caller appear in
// the text.
TEST_F(ExportFilterWrapperTest, ReportsWhyAModuleCannotBeUsed) {
    const auto opening = [](const QString& path) {
        return raisedText(
            [&] { ExportFilterWrapper("my format", path, theApplication.get(), Operation::None); });
    };
    const QString module = Application::modulePath(Application::FileFilter, "fake_export_filter", false);
    QFile source(module);
    ASSERT_TRUE(source.open(QIODevice::ReadOnly));
    const QByteArray whole = source.readAll();
    for (const QByteArray& content : {QByteArray("no library"), whole.left(8192)}) {
        QFile file(folder.filePath("broken.so"));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(content);
        // Writes out buffered content before the module is loaded from the file.
        file.close();
        EXPECT_THAT(opening(file.fileName()),
                    testing::StartsWith("my format filter failed to load. " + file.fileName().toStdString()));
    }

    const QString driver = Application::modulePath(Application::DeviceDriver, "untyped_driver", false);
    EXPECT_EQ(opening(driver), "File \"" + driver.toStdString() + "\" is not a valid export filter.");
    fakeExportFilter.results["qvOpenExportFilter"] = 0;
    EXPECT_EQ(opening(module), "Export format \"my format\" failed to initialize.");
}

TEST_F(ExportFilterWrapperTest, StoresSettingsSeparatelyForEachOperation) {
    // The length is needed because the data contains zero bytes, at which a plain C string would
    // end.
    const QByteArray block("\0\0\0\f\0\1\0\0\0\5\0\0\0P\0\0\0\1", 18);
    fakeExportFilter.settings = block;
    open(Operation::Export, "my tiff")->saveSettings();
    // Settings are written to the file in the background, so reading it right away could miss
    // them.
    ConfigurationFile::waitUntilStored();
    QFile file(Application::configurationFilePath());
    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    EXPECT_EQ(file.readAll().toStdString(), "[Export%20-%20my%20tiff]\n"
                                            R"(Settings=@ByteArray(\0\0\0\f\0\x1\0\0\0\x5\0\0\0P\0\0\0\x1))"
                                            "\n");

    // The same format opened for another operation must not get the exported settings; it starts
    // with none.
    open(Operation::Record, "my tiff");
    EXPECT_EQ(fakeExportFilter.openedWith, QByteArray());
    open(Operation::Export, "my tiff");
    EXPECT_EQ(fakeExportFilter.openedWith, block);
}

TEST_F(ExportFilterWrapperTest, SavesChangedSettingsOnlyIfOpenedForAnOperation) {
    const auto stored = [] { return storedSetting("Record - fake export filter/Settings").toByteArray(); };
    auto filter = open(Operation::Record);
    fakeExportFilter.settings = "changed";
    // Changing a setting through the filter saves at once, without a call to saveSettings().
    filter->filter()->setSetting("Level", 3);
    EXPECT_EQ(stored(), "changed");

    fakeExportFilter.settings = "later";
    // Without an operation there is no place to store settings, so "later" is never saved. Neither
    // reading a file nor destroying the Record filter, whose settings were not shown, may save it.
    open(Operation::None)->filter()->setSetting("Level", 4);
    EXPECT_TRUE(filter->openForReading("a.fake"));
    filter.reset();
    EXPECT_EQ(stored(), "changed");
}

// Two wrappers for the same operation compete here. The second one stores "new" while the first is
// still open. When the first is destroyed, it overwrites this with "old" only if its settings
// widget was created, since only then could the user have changed something in it.
TEST_F(ExportFilterWrapperTest, SavesSettingsOnDestructionOnlyIfTheyWereShown) {
    for (const bool isShown : {false, true}) {
        auto previousFilter = open(Operation::Record);
        if (isShown)
            previousFilter->createSettingsWidget();
        fakeExportFilter.settings = "new";
        open(Operation::Record)->filter()->setSetting("Level", 3);
        fakeExportFilter.settings = "old";
        previousFilter.reset();
        EXPECT_EQ(storedSetting("Record - fake export filter/Settings").toByteArray(),
                  isShown ? "old" : "new");
    }
}

TEST_F(ExportFilterWrapperTest, ReportsSettingsThatCannotBeSaved) {
    const auto filter = open(Operation::Record);
    fakeExportFilter.onCall = [](const std::string& call) {
        if (call == "saveSettings()")
            Common::raise("No room.");
    };
    // The exception must not leave this call. It turns into a warning in the application status.
    filter->saveSettings();
    fakeExportFilter.onCall = nullptr;
    QString text;
    EXPECT_EQ(theApplication->status(&text), Application::Status::Warning);
    EXPECT_EQ(text, "Failed to save settings for fake export filter. No room.");
}

TEST_F(ExportFilterWrapperTest, LetsTheUserEditSettings) {
    const auto filter = open(Operation::Record);
    EXPECT_TRUE(filter->configure(nullptr));
    EXPECT_THAT(fakeExportFilter.takeCalls(), testing::Contains("setSetting(Level, 7)"));
    filter->filter()->setSetting("Level", 3);
    fakeExportFilter.takeCalls();
    person->acceptsSettings = false;
    EXPECT_FALSE(filter->configure(nullptr));
    std::vector<std::string> calls = fakeExportFilter.takeCalls();
    // How often settings are saved doesn't matter here, only that the rejected 7 is followed by
    // the earlier 3.
    std::erase(calls, "saveSettings()");
    EXPECT_THAT(calls, ElementsAre("setSetting(Level, 7)", "setSetting(Level, 3)"));

    // Without settings and without a dialog of its own, there is nothing to show, so the result is
    // false although the user would accept.
    fakeExportFilter.results["settingNames"] = 0;
    person->acceptsSettings = true;
    EXPECT_FALSE(filter->configure(nullptr));

    fakeExportFilter.results["hasSettingsDialog"] = 1;
    EXPECT_TRUE(filter->configure(nullptr));
    // From here every recorded call into the module throws, which configure() has to turn into
    // false and a status text.
    fakeExportFilter.onCall = [](const std::string&) { throw std::runtime_error("broken"); };
    EXPECT_FALSE(filter->configure(nullptr));
    fakeExportFilter.onCall = nullptr;
    QString text;
    theApplication->status(&text);
    EXPECT_EQ(text, "Failed to show settings dialog for fake export filter. broken");
}

// Registering an output doesn't touch the module. Registering number 0 again replaces "old.fake",
// and number 2, which never gets a frame, is closed without a call. A failed opening is tried
// again with the next frame, so the opening of "a.fake" is listed twice. After closing, writing to
// number 0 fails without reaching the module.
TEST_F(ExportFilterWrapperTest, DoesNotOpenAnOutputBeforeItsFirstFrame) {
    const auto filter = open();
    EXPECT_FALSE(filter->writeFrame("", frame(1), 0));
    EXPECT_TRUE(filter->addInstance("old.fake", false, 0));
    EXPECT_TRUE(filter->addInstance("a.fake", false, 0));
    EXPECT_TRUE(filter->addInstance("b.fake", true, 1));
    EXPECT_TRUE(filter->addInstance("never.fake", true, 2));
    EXPECT_THAT(fakeExportFilter.takeCalls(), IsEmpty());

    fakeExportFilter.results["openInstance"] = 0;
    EXPECT_FALSE(filter->writeFrame("", frame(1), 0));
    fakeExportFilter.results.clear();
    EXPECT_TRUE(filter->writeFrame("", frame(1), 0));
    EXPECT_TRUE(filter->writeFrame("", frame(2), 0));
    // The path given with the frame is used for writing, while the output is still opened under
    // its registered name. An empty path stands for the registered one.
    EXPECT_TRUE(filter->writeFrame("b_1.fake", frame(1), 1));
    EXPECT_TRUE(filter->closeInstance(0));
    EXPECT_TRUE(filter->closeInstance(2));
    fakeExportFilter.results["closeInstance"] = 0;
    EXPECT_FALSE(filter->closeInstance(1));
    EXPECT_FALSE(filter->writeFrame("", frame(3), 0));
    EXPECT_THAT(fakeExportFilter.takeCalls(),
                ElementsAre("openInstance(a.fake, 0, Monochrome 8-bit 4x2, 0)",
                            "openInstance(a.fake, 0, Monochrome 8-bit 4x2, 0)", "writeFrame(a.fake, 1, 0)",
                            "writeFrame(a.fake, 2, 0)", "openInstance(b.fake, 1, Monochrome 8-bit 4x2, 1)",
                            "writeFrame(b_1.fake, 1, 1)", "closeInstance(0)", "closeInstance(1)"));
}

// A timestamp can be the first thing written. The output is then opened without a data type, which
// is recorded as "none".
TEST_F(ExportFilterWrapperTest, WritesTimestampsWithoutFrames) {
    const auto filter = open();
    filter->addInstance("a.fake", false, 3);
    EXPECT_TRUE(filter->writeTimestamp("", 42, 3));
    EXPECT_THAT(fakeExportFilter.takeCalls(),
                ElementsAre("openInstance(a.fake, 0, none, 3)", "writeTimestamp(a.fake, 42, 3)"));
}

TEST_F(ExportFilterWrapperTest, ReadsOnlyWhileARecordingIsOpen) {
    const auto filter = open();
    fakeExportFilter.frames[0] = {frame(5)};
    EXPECT_FALSE(filter->readFrame(0, 5));
    // Closing when nothing is open succeeds, but isn't passed on to the module.
    EXPECT_TRUE(filter->closeReading());
    EXPECT_THAT(fakeExportFilter.takeCalls(), IsEmpty());
    EXPECT_TRUE(filter->openForReading("a.fake"));
    EXPECT_TRUE(filter->readFrame(0, 5));
    EXPECT_TRUE(filter->closeReading());
    EXPECT_FALSE(filter->readFrame(0, 5));
    EXPECT_THAT(fakeExportFilter.takeCalls(),
                ElementsAre("openForReading(a.fake)", "readFrame(0, 5)", "closeReading()"));
}

// An output with a single file asks when it is added, and a refusal means that it isn't
// registered. With one file per frame, a refusal merely skips that frame, and writing still
// returns true so that the recording goes on.
TEST_F(ExportFilterWrapperTest, AsksBeforeOverwritingAFile) {
    const QString a = existing("a.fake"), b = existing("b.fake"), c = existing("c.fake");
    const auto filter = open();
    int canceled = 0;
    QObject::connect(filter.get(), &ExportFilterWrapper::sigCancel, [&] { ++canceled; });

    person->answers = {Answer::No, Answer::Yes};
    EXPECT_FALSE(filter->addInstance(a, false, 0));
    EXPECT_FALSE(filter->writeFrame("", frame(1), 0));
    EXPECT_TRUE(filter->addInstance(a, false, 0));
    EXPECT_TRUE(filter->writeFrame("", frame(1), 0));
    EXPECT_EQ(person->asked, QStringList({"a.fake", "a.fake"}));
    fakeExportFilter.takeCalls();

    // If each frame has its own file, the user is asked when the frame is written.
    EXPECT_TRUE(filter->addInstance(a, true, 1));
    person->asked.clear();
    person->answers = {Answer::No, Answer::YesToAll};
    for (const QString& path : {a, b, c})
        EXPECT_TRUE(filter->writeFrame(path, frame(1), 1));
    EXPECT_EQ(person->asked, QStringList({"a.fake", "b.fake"}));
    // The frame for "a.fake" is skipped before the output is even opened. What remains is one
    // opening and the frames for "b.fake" and "c.fake", the latter covered by YesToAll.
    EXPECT_EQ(fakeExportFilter.takeCalls().size(), 3u);

    filter->resetOverwriteAnswers();
    person->asked.clear();
    person->answers = {Answer::NoToAll};
    EXPECT_TRUE(filter->writeFrame(a, frame(1), 1));
    EXPECT_TRUE(filter->writeFrame(b, frame(1), 1));
    EXPECT_FALSE(filter->addInstance(c, false, 2));
    // NoToAll applies only to files that exist, so this new file is written. It is the single
    // call, because the output is already open.
    EXPECT_TRUE(filter->writeFrame(folder.filePath("new.fake"), frame(1), 1));
    EXPECT_EQ(person->asked, QStringList({"a.fake"}));
    EXPECT_EQ(fakeExportFilter.takeCalls().size(), 1u);

    filter->resetOverwriteAnswers();
    person->answers = {Answer::Cancel};
    EXPECT_TRUE(filter->writeFrame(a, frame(1), 1));
    // After Cancel even a new file isn't written, although the result stays true. The signal is
    // sent once, not for each skipped frame.
    EXPECT_TRUE(filter->writeFrame(folder.filePath("new.fake"), frame(1), 1));
    EXPECT_THAT(fakeExportFilter.takeCalls(), IsEmpty());
    EXPECT_EQ(canceled, 1);
}

// All 4 * 20 = 80 files exist. The first ten questions allow one file each and the eleventh allows
// the rest. A worker that was waiting for its turn has to look at the remembered answer again
// before asking, or there would be a twelfth question, answered with No.
TEST_F(ExportFilterWrapperTest, ShowsQuestionsOfWorkersOnTheMainThread) {
    constexpr int workers = 4, files = 20;
    const auto filter = open();
    QStringList paths;
    for (int i = 0; i < workers * files; ++i)
        paths << existing(QString::number(i));
    for (int i = 0; i < workers; ++i)
        filter->addInstance("x", true, i);

    person->answers.assign(10, Answer::Yes);
    person->answers.push_back(Answer::YesToAll);
    onWorker([&] {
        // Futures from std::async wait for their threads when destroyed, so this lambda doesn't
        // end before all the workers have finished.
        std::vector<std::future<void>> threads;
        for (int i = 0; i < workers; ++i)
            threads.push_back(std::async(std::launch::async, [&, i] {
                for (int n = 0; n < files; ++n)
                    EXPECT_TRUE(filter->writeFrame(paths[i * files + n], frame(std::uint64_t(n)), i));
            }));
    });
    EXPECT_EQ(person->asked.size(), 11);
    for (int i = 0; i < workers; ++i)
        EXPECT_EQ(fakeExportFilter.frames[i].size(), std::size_t(files));
}

TEST_F(ExportFilterWrapperTest, CanAskOnTheMainThreadWhileAWorkerIsWaiting) {
    const QString a = existing("a"), b = existing("b");
    const auto filter = open();
    filter->addInstance("x", true, 0);
    filter->addInstance("y", true, 1);
    person->answers = {Answer::Yes, Answer::Yes};
    auto worker = std::async(std::launch::async, [&] { return filter->writeFrame(a, frame(1), 0); });
    // Gives the worker time to reach its question, which stays pending because no events are
    // processed yet.
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    // The main thread has to ask directly here. If it waited for the worker's question first,
    // neither could continue, as that one needs this thread's event loop. This is why "b" is asked
    // before "a".
    EXPECT_TRUE(filter->writeFrame(b, frame(1), 1));
    while (worker.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready)
        QCoreApplication::processEvents();
    EXPECT_TRUE(worker.get());
    EXPECT_EQ(person->asked, QStringList({"b", "a"}));
}

TEST_F(ExportFilterWrapperTest, CancelsAWorkersQuestionBeforeItIsShown) {
    const QString a = existing("a");
    auto filter = open();
    filter->addInstance("x", true, 0);
    auto worker = std::async(std::launch::async, [&] { return filter->writeFrame(a, frame(1), 0); });
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    filter->cancelWriting();
    // No events are processed before this, so it returns only because canceling wakes the worker.
    // The frame counts as handled, but nothing was written.
    EXPECT_TRUE(worker.get());
    EXPECT_TRUE(fakeExportFilter.frames.empty());
    // The question is never shown, not even during the next operation, because no thread is waiting for the
    // answer any more.
    filter->resetOverwriteAnswers();
    QCoreApplication::processEvents();
    EXPECT_EQ(person->asked, QStringList());
}

} // namespace
