#pragma once

#include <QByteArray>

/// The address of a camera's stream, as entered by the user: rtsp://user:password@host:port/path
struct CameraUrl {
    explicit CameraUrl(const QByteArray& url);

    /// The URL without the user name and the password.
    QByteArray url;
    QByteArray user;
    QByteArray password;

    /// Returns the host, followed by a colon and the port if the URL contains one.
    QByteArray hostAndPort() const;
    QByteArray withoutPort() const;
    /// Returns the URL with the user name, which isn't secret.
    QByteArray withoutPassword() const;
};
