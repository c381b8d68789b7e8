#pragma once

#include <QByteArray>
#include <QString>
#include <QStringList>

/// The computer that is set up: its files and programs. Tests give a root folder of their own. Raises
/// `std::runtime_error` with a text for the person.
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
