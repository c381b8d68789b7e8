/*
 * Does the file and process work of the installers below a root folder, and turns each failure to
 * write, remove or run into an exception through `fail`. `read` doesn't throw: a file that can't
 * be read looks empty. New files come from `write`, which makes the missing folders first, while
 * `set` only changes a file that exists.
 */
#include "installers/common/computer.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QProcess>
#include <QSaveFile>

#include <stdexcept>

namespace {

constexpr QFile::Permissions forAll =
    QFile::ReadOwner | QFile::WriteOwner | QFile::ReadGroup | QFile::ReadOther;
constexpr QFile::Permissions executable = QFile::ExeOwner | QFile::ExeGroup | QFile::ExeOther;

[[noreturn]] void fail(const QString& text) {
    throw std::runtime_error(text.toStdString());
}

/// Creates `folder` and its missing parents. Other users can read them, whatever the caller's umask is.
void makeFolder(const QString& folder) {
    if (QFileInfo::exists(folder))
        return;
    // The parent comes first, because `mkdir` makes a single folder. The recursion ends at a
    // folder that exists.
    makeFolder(QFileInfo(folder).path());
    if (!QDir().mkdir(folder) || !QFile::setPermissions(folder, forAll | executable))
        fail("The folder " + folder + " can't be made.");
}

} // namespace

bool Computer::has(const QString& file) const {
    return QFileInfo::exists(path(file));
}

QByteArray Computer::read(const QString& file) const {
    QFile source(path(file));
    return source.open(QFile::ReadOnly) ? source.readAll() : QByteArray();
}

void Computer::write(const QString& file, const QByteArray& content, bool isProgram) {
    makeFolder(QFileInfo(path(file)).path());
    // `QSaveFile` writes to a temporary file that replaces the target only in `commit`, so a
    // failure keeps the old content, and the permissions are right from the start.
    QSaveFile target(path(file));
    if (!target.open(QFile::WriteOnly | QFile::Unbuffered) || target.write(content) != content.size() ||
        !target.setPermissions(isProgram ? forAll | executable : forAll) || !target.commit())
        fail(path(file) + " can't be written: " + target.errorString());
}

void Computer::set(const QString& file, const QByteArray& value) {
    QFile target(path(file));
    // Without a buffer, the kernel's refusal of a value is an error of `write` itself.
    if (!target.open(QFile::WriteOnly | QFile::ExistingOnly | QFile::Unbuffered) ||
        target.write(value) != value.size())
        fail(path(file) + " can't be set: " + target.errorString());
}

void Computer::remove(const QString& file) {
    QFile target(path(file));
    if (!target.remove() && target.exists())
        fail(path(file) + " can't be removed: " + target.errorString());
}

void Computer::run(const QString& program, const QStringList& arguments) {
    QProcess process;
    process.setProcessChannelMode(QProcess::MergedChannels);
    process.start(program, arguments);
    // -1 waits without a time limit. If the result is false, the exit code means nothing, and the
    // text comes from `errorString`.
    const bool hasRun = process.waitForFinished(-1);
    if (!hasRun || process.exitStatus() != QProcess::NormalExit || process.exitCode() != 0)
        fail(program + ' ' + arguments.join(' ') + ": " +
             (hasRun ? QString::fromLocal8Bit(process.readAll()).trimmed() : process.errorString()));
}
