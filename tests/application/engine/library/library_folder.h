#pragma once

#include "application/engine/settings.h"
#include "tests/native_recording.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QDirIterator>
#include <QTemporaryDir>

#include <functional>

/// A new and empty folder "Library", which the user wants to have searched for recordings.
class LibraryFolder {
public:
    LibraryFolder() { QDir().mkpath(path("Library")); }

    QString path(const QString& name) const { return folder.filePath(name); }

    static void change(const std::function<void(Ostrel::Application::Settings&)>& change) {
        Ostrel::Application::Settings settings = Ostrel::theApplication->settings();
        change(settings);
        Ostrel::theApplication->setSettings(settings);
    }
    /// The application searches no other.
    void becomeReviewDirectory() const {
        change([this](Ostrel::Application::Settings& settings) {
            settings.Record.FileSinkSettings.clear();
            settings.Review.ExportDirEnable = false;
            settings.Review.UserReviewDirs = {{path("Library"), true}};
        });
    }

    /// Below the library; only its name matters.
    QString touch(const QString& name) const {
        const QString file = path("Library/" + name);
        QDir().mkpath(QFileInfo(file).path());
        EXPECT_TRUE(QFile(file).open(QFile::WriteOnly)) << file.toStdString();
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
};
