/*
 * Raises a kernel limit and can undo that, with the configuration file as the memory in between:
 * its first line keeps the old value as a comment, its second sets the new one.
 */
#include "installers/common/kernel_limit.h"

#include <stdexcept>

namespace {

const QByteArray remembered = "# Before Ostrel's cameras: ";

} // namespace

void KernelLimit::raise(Computer& computer) const {
    bool isKnown = false;
    const QByteArray before = computer.read(value).trimmed();
    const qint64 current = before.toLongLong(&isKnown);
    if (!isKnown)
        throw std::runtime_error((computer.path(value) + " can't be read.").toStdString());
    const bool isEnough = current == 0 || current >= wanted;
    const QByteArray now = isEnough ? before : QByteArray::number(wanted);
    // An existing file is kept, because the limit read now may already be the raised one, and the
    // original value would be lost.
    if (!isRaised(computer))
        computer.write(file, remembered + before + '\n' + setting.arg(QString(now)).toUtf8() + '\n');
    if (!isEnough)
        computer.set(value, now);
}

void KernelLimit::restore(Computer& computer) const {
    const QByteArray content = computer.read(file);
    computer.remove(file);
    const QByteArray current = computer.read(value).trimmed();
    // If the limit differs from the one in the file's last line, it has been changed since, and it
    // stays.
    if (!content.startsWith(remembered) || !content.endsWith(setting.arg(QString(current)).toUtf8() + '\n'))
        return;
    const QByteArray before = content.mid(remembered.size(), content.indexOf('\n') - remembered.size());
    if (before != current)
        computer.set(value, before);
}
