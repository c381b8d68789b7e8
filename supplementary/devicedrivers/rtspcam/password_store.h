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

    /// Returns an empty array if there is no password.
    QByteArray password(const QByteArray& user, const QByteArray& host) const;
    /// Throws an exception if the password can't be stored.
    void setPassword(const QByteArray& user, const QByteArray& host, const QByteArray& password) const;

    /// Ends this object's waits for the keyring, including future ones. Thread-safe.
    void cancel();

private:
    struct Impl;
    const std::unique_ptr<Impl> m_impl;
};
