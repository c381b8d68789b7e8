#pragma once

#include <QHostAddress>
#include <QString>

/// The address of a GigE Vision camera, and the network interface through which this computer reaches it.
struct GigeConnection {
    QHostAddress camera;

    // The network interface that received the camera's reply

    QHostAddress interfaceAddress;
    /// The system's name for the interface, such as "eth0".
    QString interfaceName;
    /// MAC address of the interface, such as "00:1B:21:0A:0B:0C".
    QString interfaceHardwareAddress;
    /// Changes whenever the adapter is plugged in. Sockets for the previous index no longer reach any device.
    int interfaceIndex = 0;

    bool operator==(const GigeConnection&) const = default;
};
