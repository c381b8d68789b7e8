#include "application/engine/file_names.h"

namespace Ostrel {

QString toFileName(const QString& name) {
    if (name.isEmpty() || name == "." || name == "..")
        return "_";
    QString component = name;
    return component.replace('/', '_').replace('\\', '_').replace(QChar::Null, '_');
}

QStringList uniqueFileNames(const QStringList& names) {
    // In bytes. File systems allow 255 bytes, but the complete file name contains more than the camera's
    // name.
    constexpr int maxLength = 120;
    QStringList taken;
    for (const QString& name : names) {
        QString component = toFileName(name);
        while (component.toUtf8().size() > maxLength)
            component.chop(component.at(component.size() - 1).isLowSurrogate() ? 2 : 1);
        QString free = component;
        for (int number = 2; taken.contains(free, Qt::CaseInsensitive); ++number)
            free = component + '_' + QString::number(number);
        taken += free;
    }
    return taken;
}

} // namespace Ostrel
