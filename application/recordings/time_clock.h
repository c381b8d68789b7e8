#pragma once

#include "common/system/timestamp.h"

#include <QWidget>

#include <variant>

namespace Ostrel {

/// Shows a time of day or a duration in the largest font that fits, or "-" if neither is set.
class TimeClock : public QWidget {
public:
    TimeClock(const QString& label, const QString& toolTip, QWidget* parent);

    void setTime(Common::Timestamp time);
    void setSeconds(std::uint64_t seconds);
    void clear();

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    QString text() const;

    const QString m_label;
    std::variant<std::monostate, Common::Timestamp, std::uint64_t> m_value;
};

} // namespace Ostrel
