#pragma once

#include <QHostAddress>
#include <QString>

/// Where a GigE Vision camera was heard, and how this computer reaches it.
struct GigeConnection {
    QHostAddress camera;

    // The network interface that heard it

    QHostAddress interfaceAddress;
    /// Of the system, such as "eth0".
    QString interfaceName;
    /// Such as "00:1B:21:0A:0B:0C".
    QString interfaceHardwareAddress;
    /// Another one whenever the adapter was plugged in: sockets of the one before reach nobody.
    int interfaceIndex = 0;

    bool operator==(const GigeConnection&) const = default;
};
