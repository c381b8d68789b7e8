#pragma once

#include <QWidget>

class QSpinBox;

namespace Ostrel {

/// Lets the user enter a duration in hours, minutes and seconds.
class TimeEntryWidget : public QWidget {
    Q_OBJECT

public:
    /// Both limits are in milliseconds. If `maximum` is 0, the only upper limit is that of the field for the
    /// hours, which is 99.
    TimeEntryWidget(std::uint64_t maximum, std::uint64_t minimum, bool showMilliseconds);

    /// Values outside the limits are adjusted. Doesn't emit `sigChanged`.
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
