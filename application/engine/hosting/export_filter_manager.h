#pragma once

#include "application/engine/application.h"

#include <QMap>
#include <QString>
#include <QStringList>

namespace Ostrel {

/// The export formats that the program offers: one for each module in a folder, under a
/// label made of the module's file name.
class ExportFilterManager {
public:
    explicit ExportFilterManager(const QString& folder = Application::directory(Application::FileFilters));

    void rescan();
    /// In the order in which users see them.
    QStringList labels() const { return m_formats.keys(); }
    /// Empty for an unknown label.
    QString modulePath(const QString& label) const { return m_formats.value(label); }

    static QString nativeFormatName();
    static bool isNativeFormat(const QString& label) { return label == nativeFormatName(); }

private:
    const QString m_folder;
    /// From label to module.
    QMap<QString, QString> m_formats;
};

} // namespace Ostrel
