#pragma once

#include <QByteArray>

namespace Rtp {

/// The luminance and the chrominance table, of 64 bytes each, as zig-zag runs.
constexpr int quantTablesSize = 128;

/// Those of a quality from 1 to 99.
QByteArray makeQuantTables(int quality);

/// What the stream leaves out in front of the scan data. `type` is the packets', without restart
/// markers the interval is 0.
QByteArray makeJpegHeaders(int type, int width, int height, const QByteArray& tables, int restartInterval);

} // namespace Rtp
