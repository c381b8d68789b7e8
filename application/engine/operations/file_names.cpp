/*
 * Turns names into single path components without separators, and a list of them into components
 * that differ even when case is ignored.
 */
#include "application/engine/operations/file_names.h"

namespace Ostrel {

QString fileNameComponent(const QString& name) {
    // These would name no file, the folder itself or its parent.
    if (name.isEmpty() || name == "." || name == "..")
        return "_";
    QString component = name;
    return component.replace('/', '_').replace('\\', '_').replace(QChar::Null, '_');
}

QStringList fileNameComponents(const QStringList& names) {
    QStringList taken;
    for (const QString& name : names) {
        const QString component = fileNameComponent(name);
        // "Cam", "cam", "Cam" become "Cam", "cam_2", "Cam_3": the third finds "Cam_2" taken
        // because case doesn't count.
        QString free = component;
        for (int number = 2; taken.contains(free, Qt::CaseInsensitive); ++number)
            free = component + '_' + QString::number(number);
        taken += free;
    }
    return taken;
}

} // namespace Ostrel
