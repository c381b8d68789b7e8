#pragma once

#include <QByteArray>

#include <memory>

/// Stores the passwords of cameras, so that they don't have to be in the settings. Passwords are kept in the
/// desktop's keyring or, if that isn't possible, in a file that only its owner can read. The desktop may have
/// to ask the user first, so don't use this class on the main thread.
class PasswordStore {
public:
    PasswordStore();
    ~PasswordStore();

    /// Empty when there is none.
    QByteArray password(const QByteArray& user, const QByteArray& host) const;
    /// Raises when it can't be kept.
    void setPassword(const QByteArray& user, const QByteArray& host, const QByteArray& password) const;

    /// From any thread: ends the waits of the others, now and from now on.
    void cancel();

private:
    struct Impl;
    const std::unique_ptr<Impl> m_impl;
};
