#pragma once

#include "application/engine/hosting/export_filter_manager.h"
#include "application/engine/operations/file_sink.h"
#include "application/engine/operations/operation_manager.h"
#include "application/recordings/recordings_manager.h"
#include "common/data/video_data_type.h"
#include "tests/application/shell/running_program.h"
#include "tests/print_qt.h"

#include <gmock/gmock.h>

#include <QDir>
#include <QDirIterator>
#include <QElapsedTimer>
#include <QTemporaryDir>

/// The program with one review directory: the user's, which is new and empty.
class LibraryTest : public testing::Test {
protected:
    LibraryTest() {
        QDir().mkpath(path("Library"));
        change([this](Ostrel::Application::Settings& settings) {
            settings.Record.FileSinkSettings.clear();
            settings.Review.ExportDirEnable = false;
            settings.Review.UserReviewDirs = {{path("Library"), true}};
        });
        QObject::connect(Ostrel::theApplication.get(), &Ostrel::Application::sigMessageLogged,
                         [this](Ostrel::Application::Status, const QString& text) { messages += text; });
    }

    static void change(const std::function<void(Ostrel::Application::Settings&)>& change) {
        Ostrel::Application::Settings settings = Ostrel::theApplication->settings();
        change(settings);
        Ostrel::theApplication->setSettings(settings);
    }
    QString path(const QString& name) const { return folder.filePath(name); }

    /// Below the library; only its name matters.
    QString touch(const QString& name) const {
        const QString file = path("Library/" + name);
        QDir().mkpath(QFileInfo(file).path());
        EXPECT_TRUE(QFile(file).open(QFile::WriteOnly)) << file;
        return file;
    }
    static Common::Timestamp at(int milliseconds) {
        return Common::Timestamp(133590447125000000) +
               milliseconds * (Common::Timestamp::ticksPerSecond / 1000);
    }
    /// A real one, below the library: each camera has so many frames, 100 in a second.
    QString record(const QString& name, const std::vector<int>& frameCounts) const {
        static const auto type = Common::VideoDataType::create(8, 8, 8, 8, Common::VideoFormat::Monochrome);
        Ostrel::FileSink recorder(
            {Ostrel::ExportFilterManager::nativeFormatName(), path("Written"), 0, false, false},
            Ostrel::Operation::Record);
        Ostrel::CameraDescriptions cameras;
        for (std::size_t i = 0; i < frameCounts.size(); ++i) {
            cameras[i + 1].name = QString("Camera %1").arg(i + 1);
            cameras[i + 1].dataType = type;
        }
        const QDir written = recorder.start(cameras, at(0));
        for (int number = 0; number < *std::ranges::max_element(frameCounts); ++number) {
            const auto frame =
                Common::Frame::create(type, Common::Buffer::create(64), at(number * 10), number);
            for (std::size_t i = 0; i < frameCounts.size(); ++i)
                if (number < frameCounts[i])
                    recorder.writeFrame(boost::make_shared<Ostrel::CameraFrame>(
                        Ostrel::CameraFrame::Live, frame, Ostrel::CameraKey(i + 1)));
        }
        recorder.stop();
        const QString file = path("Library/" + name);
        QDir().mkpath(QFileInfo(file).path());
        EXPECT_TRUE(QFile::rename(written.entryInfoList(QDir::Files).value(0).filePath(), file));
        return file;
    }
    QStringList listed() const {
        QStringList keys;
        for (const auto& [key, recording] : recordings.recordingMap())
            keys += key;
        return keys;
    }
    /// All files and folders of the library.
    QStringList onDisk() const {
        QStringList entries;
        QDirIterator entry(path("Library"), QDir::AllEntries | QDir::NoDotAndDotDot,
                           QDirIterator::Subdirectories);
        while (entry.hasNext())
            entries += QDir(path("Library")).relativeFilePath(entry.next());
        entries.sort();
        return entries;
    }
    template <typename Condition>
    static bool waitFor(Condition condition) {
        QElapsedTimer elapsed;
        elapsed.start();
        while (!condition() && elapsed.elapsed() < 20'000)
            QCoreApplication::processEvents(QEventLoop::AllEvents, 5);
        return condition();
    }

    const QTemporaryDir folder;
    RunningProgram program;
    QStringList messages;
    Ostrel::RecordingsManager& recordings = *Ostrel::theApplication->recordingsManager();
    Ostrel::OperationManager& operations = *Ostrel::theApplication->operationManager();
};
