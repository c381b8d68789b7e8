#pragma once

#include "supplementary/devicedrivers/dshowcam/capture_mode.h"

#include <QDialog>

class QComboBox;
class QLabel;

namespace DirectShow {

/// Lets the user select one of the sizes and rates that a device offers.
class CapturePinDialog : public QDialog {
public:
    CapturePinDialog(std::vector<CaptureMode> modes, const CaptureMode& current, const PixelType& type,
                     QWidget* parent);

    WantedMode chosenMode() const;

private:
    void showRates(std::int64_t chosen);
    void showPixels();

    const std::vector<CaptureMode> m_modes;
    const PixelType& m_type;
    QComboBox* m_size;
    QComboBox* m_rate;
    QLabel* m_pixels;
};

} // namespace DirectShow
