#pragma once

#include "common/data/frame.h"

#include <QDialog>

#include <memory>

namespace CommonQt {

/// The dialog "Non-Uniformity Calibration". Captures frames while the sensor is evenly lit and while it is
/// covered, and writes the files for correcting it. GUI thread only.
class NUCWidget : public QDialog {
    Q_OBJECT

public:
    /// The parameters are the files that are currently used. They are empty if there are none.
    NUCWidget(const QString& gainFile, const QString& offsetFile, const QString& defectFile, QWidget* parent);
    ~NUCWidget() override;

    QString gainFile() const;
    QString offsetFile() const;
    QString defectFile() const;

public slots:
    /// Receives the camera's latest frame, without correction.
    void onFrame(Common::FrameHandle frame);

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace CommonQt
