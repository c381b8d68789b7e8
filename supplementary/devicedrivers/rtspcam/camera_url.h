#pragma once

#include <QByteArray>

/// The address of a camera's stream as the user writes it: rtsp://user:password@host:port/path
struct CameraUrl {
    explicit CameraUrl(const QByteArray& url);

    /// Without user and password.
    QByteArray url;
    QByteArray user;
    QByteArray password;

    /// The host, with a colon and the port where there is one.
    QByteArray hostAndPort() const;
    QByteArray withoutPort() const;
    /// With the user's name, which isn't secret.
    QByteArray withoutPassword() const;
};
