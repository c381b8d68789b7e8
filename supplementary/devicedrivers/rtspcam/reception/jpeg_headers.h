#pragma once

#include <QByteArray>

namespace Rtp {

/// Size of the luminance table and the chrominance table together, in bytes. Each has 64 entries in zigzag
/// order.
constexpr int quantTablesSize = 128;

/// Returns the tables for a quality from 1 to 99.
QByteArray makeQuantTables(int quality);

/// Returns the headers that the stream omits before the scan data. `type` is the type in the packets.
/// `restartInterval` is 0 if there are no restart markers.
QByteArray makeJpegHeaders(int type, int width, int height, const QByteArray& tables, int restartInterval);

} // namespace Rtp
