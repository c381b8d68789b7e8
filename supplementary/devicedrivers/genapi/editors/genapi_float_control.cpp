/*
 * Edits a floating-point GenApi node with a spin box and shows its limits beside it. `readFeature`
 * fetches value and limits, `showFeature` displays them, and `writeFeature` sends the user's
 * number. Because the spin box rounds to its decimals, the exact value and the shown one are kept
 * apart.
 */
#include "common/common_qt/wheel_filter.h"
#include "supplementary/devicedrivers/genapi/editors/genapi_controls.h"
#include "supplementary/devicedrivers/genapi/editors/range_label.h"
#include "supplementary/devicedrivers/genapi/exceptions.h"

#include <QDoubleSpinBox>
#include <QHBoxLayout>

#include <algorithm>

GenApiFloatControl::GenApiFloatControl(const GenApi::CFloatPtr& node, const GenApiWidgetOptions& options,
                                       QWidget* parent)
    : GenApiWidget(node.node(), options, parent),
      m_float(node),
      m_box(new QDoubleSpinBox),
      m_range(new RangeLabel) {
    auto* editor = new QWidget;
    auto* row = new QHBoxLayout(editor);
    row->setContentsMargins(0, 0, 0, 0);
    row->addWidget(m_box);
    row->addWidget(m_range, 1);
    // Reports a typed number when it is complete, not after each digit.
    m_box->setKeyboardTracking(false);
    if (camera())
        CommonQt::WheelFilter::install(m_box);
    begin(editor);
    connect(m_box, qOverload<double>(&QDoubleSpinBox::valueChanged), this, &GenApiFloatControl::updateNode);
}

void GenApiFloatControl::readTexts() {
    m_box->setDecimals(int(std::clamp<std::int64_t>(m_float->GetDisplayPrecision(), 0, 15)));
    if (const std::string unit = m_float->GetUnit(); !unit.empty())
        m_box->setSuffix(" " + QString::fromStdString(unit));
}

// Everything is read and checked before the members change, so an exception leaves the old state
// intact. The members thus always satisfy minimum <= maximum, which `std::clamp` needs.
void GenApiFloatControl::readFeature() {
    const double minimum = m_float->GetMin(), maximum = m_float->GetMax();
    const bool isReadable = this->isReadable();
    const double value = isReadable ? m_float->GetValue() : m_value;
    if (minimum > maximum || (isReadable && !isValid() && (value < minimum || value > maximum)))
        throw GenICam_3_1::OutOfRangeException("The camera's own value lies outside its limits.");
    m_minimum = minimum;
    m_maximum = maximum;
    m_value = value;
}

void GenApiFloatControl::writeFeature() {
    // The spin box also rounds its limits. With 2 decimals, a maximum of 0.126 lets the user enter
    // 0.13, and 0.126 is written.
    m_float->SetValue(std::clamp(m_box->value(), m_minimum, m_maximum));
}

void GenApiFloatControl::showFeature() {
    // The range comes first, because the box would force the new value into the old range.
    m_box->setRange(m_minimum, m_maximum);
    m_box->setValue(m_value);
    m_shown = m_box->value();

    const int precision = m_box->decimals();
    const auto inWords = [this, precision](char format) {
        return std::pair(QString::number(m_minimum, format, precision),
                         QString::number(m_maximum, format, precision));
    };
    // With 2 decimals, up to 32 characters are allowed. The limits -1e11 and 1e11 need 16 + 15 + 4
    // = 35, so they are shown as -1e+11 and 1e+11.
    auto [minimum, maximum] = inWords('f');
    // The 4 additional characters are the brackets, the comma and the space.
    if (minimum.size() + maximum.size() + 4 > 2 * precision + 28)
        std::tie(minimum, maximum) = inWords('g');
    m_range->setRange(minimum, maximum);
}

// Compares with the rounded value. Otherwise 0.126, shown as 0.13, would look like a change by the
// user.
bool GenApiFloatControl::isEdited() const {
    return m_box->value() != m_shown;
}
