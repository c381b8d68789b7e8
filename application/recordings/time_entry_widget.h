#pragma once

#include <QWidget>

class QSpinBox;

namespace Ostrel {

/// Enters a duration in hours, minutes and seconds.
class TimeEntryWidget : public QWidget {
    Q_OBJECT

public:
    /// In milliseconds; maximum 0: none.
    TimeEntryWidget(std::uint64_t maximum, std::uint64_t minimum, bool showMilliseconds);

    /// Brings it into the bounds; nobody is told.
    void setMilliseconds(std::uint64_t milliseconds);
    std::uint64_t milliseconds() const;

signals:
    void sigChanged();

private:
    void onChanged();

    const std::uint64_t m_maximum;
    const std::uint64_t m_minimum;
    QSpinBox* m_hours;
    QSpinBox* m_minutes;
    QSpinBox* m_seconds;
    QSpinBox* m_milliseconds;
};

} // namespace Ostrel
