#pragma once

#include "application/engine/operations/operation_manager.h"
#include "application/engine/review/recordings_manager.h"
#include "tests/application/shell/running_program.h"
#include "tests/native_recording.h"
#include "tests/print_qt.h"
#include "tests/wait_for.h"

#include <gmock/gmock.h>

#include <QDir>
#include <QDirIterator>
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
        return NativeRecording::start + milliseconds * (Common::Timestamp::ticksPerSecond / 1000);
    }
    /// A real one, below the library: each camera has so many frames, 100 in a second.
    QString record(const QString& name, const std::vector<int>& frameCounts) const {
        const QString file = path("Library/" + name);
        QDir().mkpath(QFileInfo(file).path());
        EXPECT_TRUE(QFile::rename(NativeRecording{.frameCounts = frameCounts}.write(path("Written")), file));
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

    const QTemporaryDir folder;
    RunningProgram program;
    QStringList messages;
    Ostrel::RecordingsManager& recordings = *Ostrel::theApplication->recordingsManager();
    Ostrel::OperationManager& operations = *Ostrel::theApplication->operationManager();
};
