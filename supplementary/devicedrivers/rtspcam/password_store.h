#pragma once

#include <QByteArray>

#include <memory>

/// Where the passwords of cameras are kept: in the desktop's secret store, or without one in a file
/// that only its owner can read. The desktop may ask the person first: not for the main thread.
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
