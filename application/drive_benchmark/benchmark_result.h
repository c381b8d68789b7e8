#pragma once

#include "application/drive_benchmark/benchmark_camera.h"

#include <QPointF>
#include <QStringList>
#include <QVector>

#include <cstdint>

namespace Ostrel {

/// What a run has measured, and for which cameras: the content of a ".bnc" file. Speeds are in
/// MB/s of 2^20 bytes.
struct BenchmarkResult {
    double current = 0;
    double minimum = 0;
    double maximum = 0;
    /// 0: nothing was measured.
    double average = 0;
    QString drive;
    QVector<BenchmarkCamera> cameras;
    /// Speed over the drive's position in percent.
    QVector<QPointF> points;

    /// Both raise what the user is to read.
    void save(const QString& path) const;
    static BenchmarkResult load(const QString& path);

    /// Whether the drive is fast enough for cameras of that speed, and how long that much memory
    /// helps out where it isn't; a paragraph each.
    QStringList verdict(double camerasSpeed, std::int64_t availableMemory) const;
};

} // namespace Ostrel
