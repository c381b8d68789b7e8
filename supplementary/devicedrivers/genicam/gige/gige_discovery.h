#pragma once

#include "supplementary/devicedrivers/genicam/gige/gige_connection.h"

#include <QByteArray>
#include <QHostAddress>
#include <QString>

#include <cstdint>
#include <functional>
#include <map>
#include <optional>

/// Information that a camera sends in reply to a search.
struct gige_device_info_t {
    /// The MAC address, which is unique.
    std::uint64_t key = 0;
    std::uint16_t versionMajor = 0;
    std::uint16_t versionMinor = 0;
    QHostAddress subnet;
    QHostAddress gateway;
    QString manufacturer;
    QString model;
    QString deviceVersion;
    /// Empty if the camera doesn't have a serial number.
    QString serial;
    GigeConnection connection;
    /// True if the camera's IP address is in the subnet of the interface that received its reply.
    bool isReachable = false;
};

namespace GigeDiscovery {

/// Searches for cameras on all network interfaces. Cameras may wait up to a second before they reply, so that
/// they don't all reply at the same time. The search takes a little longer than that, but ends as soon as
/// `isWanted` returns true for a reachable camera. If `skipsSlowCameras` is true, the search ends when no
/// other camera has replied for 100 ms.
std::map<std::uint64_t, gige_device_info_t>
findCameras(bool skipsSlowCameras, const std::function<bool(const gige_device_info_t&)>& isWanted);

/// Gives the camera a new IP address until it loses power. If `address` is null, the camera uses the address
/// from its own settings again.
void forceAddress(const gige_device_info_t& camera, const QHostAddress& address, const QHostAddress& subnet);

} // namespace GigeDiscovery

/// Reads a discovery acknowledge, which is a camera's reply to a search. Doesn't set the fields about the
/// network interface. Returns nothing if `payload` is too short.
std::optional<gige_device_info_t> parseDiscoveryAck(const QByteArray& payload);
/// Returns a MAC address as text, such as "0:1b:21:a:b:c".
QString macAddressText(std::uint64_t key);
