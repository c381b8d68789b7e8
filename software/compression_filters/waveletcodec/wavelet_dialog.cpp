/*
 * Shows the settings as a form and turns the chosen list positions back into a configuration. The
 * second list serves two settings: the source given to the constructor decides whether it edits
 * the transform or the Bayer type, and `config` writes to that same setting. List positions are
 * the stored numbers, so the order of the items must not change.
 */
#include "software/compression_filters/waveletcodec/wavelet_dialog.h"

#include <QComboBox>
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QVBoxLayout>

WaveletDialog::WaveletDialog(QWidget* parent, const WaveletConfig& config, WaveletFilter::Source source)
    : QDialog(parent),
      m_initialConfig(config),
      m_isTransformChosen(source == WaveletFilter::Source::Other),
      m_quality(new QComboBox),
      m_split(new QComboBox) {
    setWindowTitle("Wavelet Compression Settings");
    m_quality->addItems({"0 - Best quality", "1", "2", "3", "4 - Default", "5", "6", "7 - Lowest quality"});
    // A quality of 9 has no item, so 4 is shown, which is also what the codec uses for it.
    m_quality->setCurrentIndex(config.quality < 8 ? int(config.quality) : 4);
    m_quality->setToolTip("0 keeps every value, except in RGB pictures. Of values with more than 10 bits "
                          "it keeps the 10 highest bits.");

    // `Unknown` gets the Bayer list too.
    if (m_isTransformChosen) {
        m_split->addItems({"None", "Bayer Quadrant Split"});
        m_split->setCurrentIndex(config.transform < WaveletConfig::transformCount ? int(config.transform)
                                                                                  : 0);
    } else {
        m_split->addItems({"Auto-detect", "GBRG or GRBG", "BGGR or RGGB"});
        m_split->setCurrentIndex(config.bayerType < WaveletConfig::bayerTypeCount ? int(config.bayerType)
                                                                                  : 0);
    }

    auto* column = new QVBoxLayout(this);
    auto* form = new QFormLayout;
    form->addRow("Compression Quality", m_quality);
    form->addRow(m_isTransformChosen ? "Pre-Compression Transform:" : "Bayer type:", m_split);
    // This gives the lists a parent, the dialog, which then deletes them.
    column->addLayout(form);
    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
    column->addWidget(buttons);
}

WaveletConfig WaveletDialog::config() const {
    // Starting from the initial configuration keeps the setting that isn't shown.
    WaveletConfig config = m_initialConfig;
    config.quality = std::uint32_t(m_quality->currentIndex());
    (m_isTransformChosen ? config.transform : config.bayerType) = std::uint32_t(m_split->currentIndex());
    return config;
}
