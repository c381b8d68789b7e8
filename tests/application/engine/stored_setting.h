#pragma once

#include "application/engine/application.h"
#include "application/engine/configuration_file.h"

#include <QFile>
#include <QSettings>
#include <QTemporaryDir>

/// Removes the configuration file for a new test. Before that, waits until the previous test's changes are
/// stored.
inline void removeConfiguration() {
    Ostrel::ConfigurationFile::waitUntilStored();
    QFile::remove(Ostrel::Application::configurationFilePath());
}

/// Returns a value from the configuration file. Before that, waits until all changes are on the drive.
inline QVariant storedSetting(const QString& key) {
    Ostrel::ConfigurationFile::waitUntilStored();
    // Read a copy of the file, because Qt doesn't notice if a file changes twice within a few milliseconds.
    const QTemporaryDir folder;
    const QString copy = folder.filePath("copy.ini");
    QFile::copy(Ostrel::Application::configurationFilePath(), copy);
    return QSettings(copy, QSettings::IniFormat).value(key);
}
