#pragma once

#include "application/engine/settings.h"
#include "tests/native_recording.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QDirIterator>
#include <QTemporaryDir>

#include <functional>

/// A new, empty folder "Library" that can be searched for recordings.
class LibraryFolder {
public:
    LibraryFolder() { QDir().mkpath(path("Library")); }

    QString path(const QString& name) const { return folder.filePath(name); }

    static void change(const std::function<void(Ostrel::Application::Settings&)>& change) {
        Ostrel::Application::Settings settings = Ostrel::theApplication->settings();
        change(settings);
        Ostrel::theApplication->setSettings(settings);
    }
    /// Makes the library the only review directory.
    void becomeReviewDirectory() const {
        change([this](Ostrel::Application::Settings& settings) {
            settings.Record.FileSinkSettings.clear();
            settings.Review.ExportDirEnable = false;
            settings.Review.UserReviewDirs = {{path("Library"), true}};
        });
    }

    /// Creates an empty file in the library, for tests that only need its name.
    QString touch(const QString& name) const {
        const QString file = path("Library/" + name);
        QDir().mkpath(QFileInfo(file).path());
        EXPECT_TRUE(QFile(file).open(QFile::WriteOnly)) << file.toStdString();
        return file;
    }
    static Common::Timestamp at(int milliseconds) {
        return NativeRecording::start + milliseconds * (Common::Timestamp::ticksPerSecond / 1000);
    }
    /// Creates a real recording in the library, with this number of frames for each camera and 100 frames per
    /// second.
    QString record(const QString& name, const std::vector<int>& frameCounts) const {
        const QString file = path("Library/" + name);
        QDir().mkpath(QFileInfo(file).path());
        EXPECT_TRUE(QFile::rename(NativeRecording{.frameCounts = frameCounts}.write(path("Written")), file));
        return file;
    }
    /// Returns all files and folders in the library.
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
};
