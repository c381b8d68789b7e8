#pragma once

#include "application/engine/application.h"
#include "application/engine/configuration_file.h"

#include <QFile>
#include <QSettings>
#include <QTemporaryDir>

/// For a test that starts anew, after all that the last one still stores.
inline void removeConfiguration() {
    Ostrel::ConfigurationFile::waitUntilStored();
    QFile::remove(Ostrel::Application::configurationFilePath());
}

/// What the configuration file holds under a key, once all changes so far are on the drive.
inline QVariant storedSetting(const QString& key) {
    Ostrel::ConfigurationFile::waitUntilStored();
    // Qt takes a file that changes twice within a few milliseconds for the same: read a copy.
    const QTemporaryDir folder;
    const QString copy = folder.filePath("copy.ini");
    QFile::copy(Ostrel::Application::configurationFilePath(), copy);
    return QSettings(copy, QSettings::IniFormat).value(key);
}
