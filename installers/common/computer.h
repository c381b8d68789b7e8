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

    /// Where this file lies: "/etc/…" below the root folder.
    QString path(const QString& file) const { return m_root + file; }
    bool has(const QString& file) const;
    /// Empty: it isn't there.
    QByteArray read(const QString& file) const;
    /// Makes its folder, too. Everybody may read it, and run a `program`; root alone may change it.
    void write(const QString& file, const QByteArray& content, bool isProgram = false);
    /// Into one of the kernel's files.
    void set(const QString& file, const QByteArray& value);
    /// Does nothing when it isn't there.
    void remove(const QString& file);

    /// Waits for its end. Raises what it has said when it fails.
    virtual void run(const QString& program, const QStringList& arguments);

private:
    const QString m_root;
};
