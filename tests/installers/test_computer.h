#pragma once

#include "installers/common/computer.h"

#include <QDir>
#include <QDirIterator>
#include <QTemporaryDir>

#include <map>

struct RootFolder {
    QTemporaryDir folder;
};

/// A computer for tests, with an empty root folder. Programs that would change the real computer aren't run,
/// but only recorded in `commands`.
class TestComputer : private RootFolder, public Computer {
public:
    using Files = std::map<QString, QByteArray>;

    TestComputer() : Computer(folder.path()) {}

    QString root() const { return folder.path(); }

    /// Returns all files below a folder, each with its content, or with its target if it is a link.
    Files files(const QString& below) const {
        Files found;
        for (QDirIterator entry(path(below), QDir::Files | QDir::System | QDir::Hidden,
                                QDirIterator::Subdirectories);
             entry.hasNext();) {
            const QFileInfo file(entry.next());
            const QString name = file.filePath().mid(root().size());
            found[name] = file.isSymLink() ? QFile::encodeName(file.symLinkTarget()) : read(name);
        }
        return found;
    }

    void run(const QString& program, const QStringList& arguments) override {
        commands.append(program + ' ' + arguments.join(' '));
        if (!failure.isEmpty() && commands.last().contains(failure))
            throw std::runtime_error(failure.toStdString() + " was refused");
    }

    QStringList commands;
    /// Commands that contain this text fail.
    QString failure;
};
