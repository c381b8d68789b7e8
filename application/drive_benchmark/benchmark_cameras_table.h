#pragma once

#include "application/drive_benchmark/benchmark_camera.h"

#include <QTableWidget>

namespace Ostrel {

/// An editable list of the cameras that the drive should be fast enough for.
class BenchmarkCamerasTable : public QTableWidget {
    Q_OBJECT

public:
    BenchmarkCamerasTable();

    void setCameras(const QVector<BenchmarkCamera>& cameras);
    QVector<BenchmarkCamera> cameras() const;
    /// Returns the total data rate of all cameras, as shown in the table.
    double dataRate() const;

signals:
    void sigChanged();

private:
    BenchmarkCamera camera(int row) const;
    void addRow(const BenchmarkCamera& camera);
    void showDataRate(int row);
};

} // namespace Ostrel
