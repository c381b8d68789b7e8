/*
 * Checks whether a folder exists while progress is shown, then opens it or reports the reason why
 * not.
 */
#include "application/widgets/show_folder.h"

#include "application/engine/blocking_work.h"
#include "application/engine/questions.h"

#include <QCoreApplication>
#include <QDir>

namespace Ostrel {

void showFolder(const QString& path) {
    Questions& questions = Questions::instance();
    const QString title = QCoreApplication::applicationName();
    const QString folder = "Folder \"" + QDir::toNativeSeparators(path) + "\" ";
    const std::optional<bool> isThere =
        runWithProgress("Looking for the folder", [path] { return QDir(path).exists(); });
    // Without a result, nothing is known about the folder, so there is no message. Only a result
    // of false means that it's missing.
    if (!isThere)
        return;
    if (!*isThere)
        questions.complain(title, folder + "does not exist!");
    else if (!questions.openDocument(path))
        questions.complain(title, folder + "can't be opened: no file browser was found.");
}

} // namespace Ostrel
