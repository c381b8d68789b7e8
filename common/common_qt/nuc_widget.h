#pragma once

#include "common/data/frame.h"

#include <QDialog>

#include <memory>

namespace CommonQt {

/// The dialog "Non-Uniformity Calibration": takes frames of an evenly lit and of a covered sensor,
/// and writes from them the files that the correction of a sensor works with. GUI thread only.
class NUCWidget : public QDialog {
    Q_OBJECT

public:
    /// The files in use so far; empty: none.
    NUCWidget(const QString& gainFile, const QString& offsetFile, const QString& defectFile, QWidget* parent);
    ~NUCWidget() override;

    QString gainFile() const;
    QString offsetFile() const;
    QString defectFile() const;

public slots:
    /// The camera's newest frame, uncorrected.
    void onFrame(Common::FrameHandle frame);

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace CommonQt
