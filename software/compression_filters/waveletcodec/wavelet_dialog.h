#pragma once

#include "software/compression_filters/waveletcodec/wavelet_filter.h"

#include <QDialog>

class QComboBox;

/// The dialog with the user's settings for one camera's filter.
class WaveletDialog : public QDialog {
public:
    WaveletDialog(QWidget* parent, const WaveletConfig& config, WaveletFilter::Source source);

    WaveletConfig config() const;

private:
    const WaveletConfig m_initialConfig;
    const bool m_isTransformChosen;
    QComboBox* m_quality;
    QComboBox* m_split;
};
