#pragma once

#include "supplementary/devicedrivers/genicam/gige/gige_connection.h"

#include <QByteArray>
#include <QHostAddress>
#include <QString>

#include <cstdint>
#include <functional>
#include <map>
#include <optional>

/// A camera, as it introduces itself.
struct gige_device_info_t {
    /// Its hardware address: no other camera has it.
    std::uint64_t key = 0;
    std::uint16_t versionMajor = 0;
    std::uint16_t versionMinor = 0;
    QHostAddress subnet;
    QHostAddress gateway;
    QString manufacturer;
    QString model;
    QString deviceVersion;
    /// Not every camera has one.
    QString serial;
    GigeConnection connection;
    /// Its address belongs to the subnet of the interface that heard it.
    bool isReachable = false;
};

namespace GigeDiscovery {

/// Asks on every network interface. Cameras may take a second to answer, so that not all do it at once: for
/// so long it listens, or until the wanted one has answered. In haste, until no further one has answered for
/// 100 ms.
std::map<std::uint64_t, gige_device_info_t>
findCameras(bool skipsSlowCameras, const std::function<bool(const gige_device_info_t&)>& isWanted);

/// Gives the camera another address until its power goes; an empty one: that of its own settings.
void forceAddress(const gige_device_info_t& camera, const QHostAddress& address, const QHostAddress& subnet);

} // namespace GigeDiscovery

/// Without the interface. None: the datagram is no answer to a search.
std::optional<gige_device_info_t> parseDiscoveryAck(const QByteArray& payload);
/// Such as "0:1b:21:a:b:c".
QString macAddressText(std::uint64_t key);
