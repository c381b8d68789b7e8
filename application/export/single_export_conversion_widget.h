#pragma once

#include "application/engine/cameras/camera.h"

#include <QWidget>

class QLabel;

namespace Ostrel {

class ConversionSequenceWidget;

/// Edits what happens to a recorded stream's frames before an export writes them, and shows what
/// they become.
class SingleExportConversionWidget : public QWidget {
    Q_OBJECT

public:
    explicit SingleExportConversionWidget(const CameraHandle& camera);

    /// Valid when it gives frames of a known format.
    Common::Conversion::Sequence sequence(bool* valid) const;

private:
    void onResetReview();
    void onSequenceChanged();

    const CameraHandle m_camera;
    QLabel* const m_format;
    ConversionSequenceWidget* const m_editor;
    bool m_isValid = false;
    /// Why the last sequence wasn't.
    std::string m_failure;
};

} // namespace Ostrel
