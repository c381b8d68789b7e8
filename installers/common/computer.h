#pragma once

#include <QByteArray>
#include <QString>
#include <QStringList>

/// The computer that is being set up. Installers access its files and run its programs through this class, so
/// that tests can use another root folder (`TestComputer`). Throws `std::runtime_error` with a text for the
/// user.
class Computer {
public:
    explicit Computer(QString root = {}) : m_root(std::move(root)) {}
    virtual ~Computer() = default;

    /// Returns the path of `file`, such as "/etc/hosts", below the root folder.
    QString path(const QString& file) const { return m_root + file; }
    bool has(const QString& file) const;
    /// Returns the content of `file`, or an empty array if it can't be read.
    QByteArray read(const QString& file) const;
    /// Writes `file`, and creates its folder if necessary. All users can read the file, and run it if
    /// `isProgram`, but only its owner, root, can change it.
    void write(const QString& file, const QByteArray& content, bool isProgram = false);
    /// Writes `value` to `file`, one of the kernel's existing files, such as those in /proc/sys.
    void set(const QString& file, const QByteArray& value);
    /// Removes `file` if it exists.
    void remove(const QString& file);

    /// Runs `program` and waits until it exits. If it fails, throws an exception with its output.
    virtual void run(const QString& program, const QStringList& arguments);

private:
    const QString m_root;
};
