#pragma once

#include "application/engine/cameras/camera.h"

#include <QWidget>

class QLabel;

namespace Ostrel {

class ConversionSequenceWidget;

/// Edits how the frames of a recorded stream are converted for an export, and shows the resulting format.
class SingleExportConversionWidget : public QWidget {
    Q_OBJECT

public:
    explicit SingleExportConversionWidget(const CameraHandle& camera);

    /// Returns the steps. Unless `valid` is null, sets it to true if they result in frames of a known format,
    /// and to false otherwise.
    Common::Conversion::Sequence sequence(bool* valid) const;

private:
    void onResetReview();
    void onSequenceChanged();

    const CameraHandle m_camera;
    QLabel* const m_format;
    ConversionSequenceWidget* const m_editor;
    bool m_isValid = false;
    /// Why the last sequence was invalid. Empty if it was valid, or if the camera's data type is unknown.
    std::string m_failure;
};

} // namespace Ostrel
