/*
 * Lets the user select a frame size and rate from the modes of a device, and shows whether the
 * device would compress the pictures. Changes flow in one direction: a new size rebuilds the list
 * of rates, and a new rate updates the text about the pixels. The lists keep sizes and intervals
 * as item data, from which `chosenMode` reads the selection.
 */
#include "supplementary/devicedrivers/dshowcam/capture_pin_dialog.h"

#include <QComboBox>
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QLabel>
#include <QPushButton>

#include <set>

namespace DirectShow {

CapturePinDialog::CapturePinDialog(std::vector<CaptureMode> modes, const CaptureMode& current,
                                   const PixelType& type, QWidget* parent)
    : QDialog(parent), m_modes(std::move(modes)), m_type(type) {
    setWindowTitle("Configure Capture Pin");
    m_size = new QComboBox;
    m_size->setObjectName("size");
    m_rate = new QComboBox;
    m_rate->setObjectName("rate");
    m_pixels = new QLabel;
    m_pixels->setObjectName("pixels");

    std::set<std::pair<std::uint32_t, std::uint32_t>> sizes;
    for (const CaptureMode& mode : m_modes)
        sizes.insert({mode.width, mode.height});
    for (const auto& [width, height] : sizes)
        m_size->addItem(QString("%1 x %2").arg(width).arg(height), QSize(int(width), int(height)));
    // If the current size isn't listed, the index is -1 and nothing is selected. The list of rates
    // then stays empty.
    m_size->setCurrentIndex(m_size->findData(QSize(int(current.width), int(current.height))));
    showRates(current.interval);
    // `m_rate` still has the old selection when this runs, so the new size gets the rate closest
    // to the previous one.
    connect(m_size, qOverload<int>(&QComboBox::currentIndexChanged), this,
            [this] { showRates(chosenMode().interval); });
    connect(m_rate, qOverload<int>(&QComboBox::currentIndexChanged), this, &CapturePinDialog::showPixels);

    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    buttons->button(QDialogButtonBox::Ok)->setEnabled(m_size->count() > 0);
    connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
    // The layout belongs to the dialog and makes it the parent of all controls in its rows, so
    // they are deleted with it.
    auto* form = new QFormLayout(this);
    form->addRow("Frame size:", m_size);
    form->addRow("Frames per second:", m_rate);
    form->addRow(m_pixels);
    form->addRow(buttons);
}

/// Lists the rates for the selected size, and selects the one closest to the interval `chosen`.
void CapturePinDialog::showRates(std::int64_t chosen) {
    const QSize size = m_size->currentData().toSize();
    std::set<std::int64_t> intervals;
    for (const CaptureMode& mode : m_modes) {
        if (int(mode.width) == size.width() && int(mode.height) == size.height())
            intervals.insert(mode.interval);
    }
    // Clearing and filling the list changes its current index, which would call `showPixels` for a
    // half-built list. It is called once at the end instead.
    const QSignalBlocker blocker(m_rate);
    m_rate->clear();
    int nearest = 0;
    for (const std::int64_t interval : intervals) {
        // Four digits keep broken rates apart: 333,667 is shown as 29.97, and 333,333 as 30.
        m_rate->addItem(interval ? QString::number(1e7 / double(interval), 'g', 4) : "as the device decides",
                        qlonglong(interval));
        // The first item is compared with itself and stays at index 0. If 333,333 is chosen from
        // 166,666, 333,333 and 400,000, the second item wins with a distance of 0. With equal
        // distances, the shorter interval stays.
        if (std::abs(interval - chosen) < std::abs(m_rate->itemData(nearest).toLongLong() - chosen))
            nearest = m_rate->count() - 1;
    }
    m_rate->setCurrentIndex(nearest);
    m_rate->setEnabled(m_rate->count() > 1);
    showPixels();
}

void CapturePinDialog::showPixels() {
    // Asks `bestMode`, because the same size and rate can exist both compressed and uncompressed.
    const CaptureMode* const mode = bestMode(m_modes, chosenMode(), m_type);
    m_pixels->setText(
        !mode ? "The device has no pictures of this size in the pixel format chosen for the camera."
        : mode->source->isCompressed() ? "The device compresses these pictures: Motion-JPEG."
                                       : "The device sends these pictures uncompressed.");
}

WantedMode CapturePinDialog::chosenMode() const {
    const QSize size = m_size->currentData().toSize();
    // Without a selected rate, the interval is 0, which `bestMode` replaces with its default.
    return {std::uint32_t(size.width()), std::uint32_t(size.height()), m_rate->currentData().toLongLong()};
}

} // namespace DirectShow
