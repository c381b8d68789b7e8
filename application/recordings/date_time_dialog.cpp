#include "application/recordings/date_time_dialog.h"

namespace Ostrel {

struct DateTimeDialog::Impl {
    Common::Timestamp time;
};

DateTimeDialog::DateTimeDialog(QWidget* parent, const QString& title, Common::OptTimestamp initial, bool,
                               Common::Timestamp lower, Common::Timestamp, bool)
    : QDialog(parent), m_impl(new Impl) {
    setWindowTitle(title);
    setTime(initial.value_or(lower));
}
DateTimeDialog::~DateTimeDialog() = default;

void DateTimeDialog::setTime(Common::Timestamp time) {
    m_impl->time = time;
}
Common::Timestamp DateTimeDialog::time() const {
    return m_impl->time;
}

} // namespace Ostrel
