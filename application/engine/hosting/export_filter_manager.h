#pragma once

#include "application/engine/application.h"

#include <QMap>
#include <QString>
#include <QStringList>

namespace Ostrel {

/// Lists the available export formats: one for each module in a folder, with a label that is made from the
/// module's file name.
class ExportFilterManager {
public:
    explicit ExportFilterManager(const QString& folder = Application::directory(Application::FileFilters));

    void rescan();
    /// Returns the labels in the order in which users see them.
    QStringList labels() const { return m_formats.keys(); }
    /// Returns an empty string for an unknown label.
    QString modulePath(const QString& label) const { return m_formats.value(label); }

    static QString nativeFormatName();
    static bool isNativeFormat(const QString& label) { return label == nativeFormatName(); }

private:
    const QString m_folder;
    /// Maps labels to module files.
    QMap<QString, QString> m_formats;
};

} // namespace Ostrel
