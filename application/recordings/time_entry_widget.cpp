/*
 * Splits a duration in milliseconds into four spin boxes and adds them up again. A change by the
 * user runs through `onChanged`, which corrects a value outside the limits with `setMilliseconds`
 * before it emits `sigChanged`.
 */
#include "application/recordings/time_entry_widget.h"

#include <QHBoxLayout>
#include <QSignalBlocker>
#include <QSpinBox>

#include <algorithm>
#include <limits>

namespace Ostrel {

namespace {
constexpr std::uint64_t second = 1000;
constexpr std::uint64_t minute = 60 * second;
constexpr std::uint64_t hour = 60 * minute;
} // namespace

TimeEntryWidget::TimeEntryWidget(std::uint64_t maximum, std::uint64_t minimum, bool showMilliseconds)
    : m_maximum(maximum), m_minimum(minimum) {
    auto* layout = new QHBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setAlignment(Qt::AlignLeft);
    const auto add = [&](const QString& unit, int maxValue) {
        auto* box = new QSpinBox(this);
        box->setSuffix(unit);
        if (maxValue > 0)
            box->setRange(0, maxValue);
        connect(box, qOverload<int>(&QSpinBox::valueChanged), this, &TimeEntryWidget::onChanged);
        layout->addWidget(box);
        return box;
    };
    // With a maximum of 90 minutes the field allows 1 hour, so 1:59 can still be typed, and
    // `onChanged` corrects it. Below one hour the result is 0, which keeps the spin box's default
    // range up to 99.
    m_hours = add(" hr", int(maximum / hour));
    m_minutes = add(" min", 59);
    m_seconds = add(" sec", 59);
    m_milliseconds = add(" ms", 999);
    // The hidden field still counts: milliseconds that were set remain part of the value.
    m_milliseconds->setVisible(showMilliseconds);
    layout->addStretch();
}

void TimeEntryWidget::setMilliseconds(std::uint64_t milliseconds) {
    // Otherwise, each `setValue` could call `onChanged` with a mixture of old and new fields.
    const QSignalBlocker blockers[] = {QSignalBlocker(m_hours), QSignalBlocker(m_minutes),
                                       QSignalBlocker(m_seconds), QSignalBlocker(m_milliseconds)};
    const std::uint64_t maximum = m_maximum ? m_maximum : std::numeric_limits<std::uint64_t>::max();
    const std::uint64_t value = std::clamp(milliseconds, m_minimum, maximum);
    // For example, 3,725,250 is split into 1 hr, 2 min, 5 sec and 250 ms.
    m_hours->setValue(int(value / hour));
    m_minutes->setValue(int(value % hour / minute));
    m_seconds->setValue(int(value % minute / second));
    m_milliseconds->setValue(int(value % second));
}

std::uint64_t TimeEntryWidget::milliseconds() const {
    return std::uint64_t(m_hours->value()) * hour + std::uint64_t(m_minutes->value()) * minute +
           std::uint64_t(m_seconds->value()) * second + std::uint64_t(m_milliseconds->value());
}

void TimeEntryWidget::onChanged() {
    const std::uint64_t value = milliseconds();
    if (value < m_minimum || (m_maximum && value > m_maximum))
        setMilliseconds(value);
    emit sigChanged();
}

} // namespace Ostrel
