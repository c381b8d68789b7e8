#pragma once

#include "application/drive_benchmark/benchmark_camera.h"

#include <QPointF>
#include <QStringList>
#include <QVector>

#include <cstdint>

namespace Ostrel {

/// The result of a benchmark, and the cameras that it was made for. Can be saved to a ".bnc" file. Speeds are
/// in MB/s of 2^20 bytes.
struct BenchmarkResult {
    double current = 0;
    double minimum = 0;
    double maximum = 0;
    /// 0 if nothing was measured.
    double average = 0;
    QString drive;
    QVector<BenchmarkCamera> cameras;
    /// The measured speeds: x is the position on the drive in percent, y the speed.
    QVector<QPointF> points;

    /// Both throw with a message for the user.
    void save(const QString& path) const;
    static BenchmarkResult load(const QString& path);

    /// Describes whether the drive is fast enough for cameras with a total data rate of `camerasSpeed`, and
    /// if not, how long `availableMemory`, in bytes, can hold the frames that the drive is too slow for.
    /// Returns one string per paragraph.
    QStringList verdict(double camerasSpeed, std::int64_t availableMemory) const;
};

} // namespace Ostrel
