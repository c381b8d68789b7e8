/*
 * Keeps a text field and an optional slider in step with one value. Typing, moving the slider and
 * the reset button all go through `change`, which updates both controls and emits the signal only
 * if the value differs from `m_value`.
 */
#include "application/editors/floating_point_widget.h"

#include "application/editors/floating_point_value_map.h"
#include "common/common_qt/qt_helper.h"

#include <QLineEdit>
#include <QSignalBlocker>
#include <QSlider>

#include <cmath>

namespace Ostrel {

FloatingPointWidget::FloatingPointWidget(const Common::Setting::FloatingPointType::MetaData& description,
                                         double value)
    : m_value(value), m_field(add(new QLineEdit)) {
    m_field->setAlignment(Qt::AlignCenter);
    m_field->setMaximumWidth(CommonQt::widthForFont(75));
    connect(m_field, &QLineEdit::editingFinished, this, [this] { onTyped(); });
    if (description.minimum && description.maximum) {
        m_map = std::make_unique<ValueMap>(description);
        m_slider = add(new QSlider(Qt::Horizontal));
        m_slider->setRange(0, ValueMap::lastPosition);
        connect(m_slider, &QSlider::valueChanged, this,
                [this](int position) { change(m_map->valueAt(position)); });
    }
    addReset([this, defaultValue = description.defaultValue] { change(defaultValue); });
    show(value);
}

// Defined here because `std::unique_ptr` needs the complete `ValueMap` to delete it.
FloatingPointWidget::~FloatingPointWidget() = default;

void FloatingPointWidget::onTyped() {
    // Only moving the focus through the field doesn't change the value.
    if (!m_field->isModified())
        return;
    bool isNumber = false;
    const double typed = m_field->text().replace(',', '.').toDouble(&isNumber);
    if (isNumber && std::isfinite(typed))
        change(typed);
    else
        show(m_value);
}

void FloatingPointWidget::change(double value) {
    show(value);
    if (std::exchange(m_value, value) != value)
        emit valueChanged(value);
}

void FloatingPointWidget::show(double value) {
    // This also clears the field's modified flag, so `onTyped` ignores the field until the user
    // edits it again.
    m_field->setText(QString::number(value, 'g', 6));
    if (!m_slider)
        return;
    // The slider can only show the next position at or above the value. With limits 0 and 199 in
    // equal steps, a typed 2.5 moves it to 3, and its signal would then replace 2.5 with 3.
    const QSignalBlocker blocker(m_slider);
    m_slider->setValue(m_map->positionOf(value));
}

} // namespace Ostrel
