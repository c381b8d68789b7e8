#pragma once

#include "application/drive_benchmark/benchmark_camera.h"

#include <QTableWidget>

namespace Ostrel {

/// The cameras whose recordings the drive is to keep up with, to be edited.
class BenchmarkCamerasTable : public QTableWidget {
    Q_OBJECT

public:
    BenchmarkCamerasTable();

    void setCameras(const QVector<BenchmarkCamera>& cameras);
    QVector<BenchmarkCamera> cameras() const;
    /// Of all of them together, as their rates are shown.
    double dataRate() const;

signals:
    void sigChanged();

private:
    BenchmarkCamera camera(int row) const;
    void addRow(const BenchmarkCamera& camera);
    void showDataRate(int row);
};

} // namespace Ostrel
