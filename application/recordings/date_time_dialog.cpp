#include "application/recordings/date_time_dialog.h"

#include "application/engine/questions.h"
#include "application/engine/settings.h"
#include "common/common_qt/qt_helper.h"
#include "common/system/time_span.h"

#include <QDateTimeEdit>
#include <QFocusEvent>
#include <QFormLayout>
#include <QPushButton>
#include <QSpinBox>

namespace Ostrel {

namespace {

constexpr std::int64_t ticksPerMillisecond = Common::Timestamp::ticksPerSecond / 1000;

/// When the dialog opens, selects the current section. Qt would select the first one.
class TimeEdit : public QDateTimeEdit {
protected:
    void focusInEvent(QFocusEvent* event) override {
        const Section section = currentSection();
        QDateTimeEdit::focusInEvent(event);
        if (event->reason() == Qt::ActiveWindowFocusReason)
            setSelectedSection(section);
    }
};

} // namespace

struct DateTimeDialog::Impl {
    /// A time as the fields show it.
    struct Entry {
        /// Precise to the millisecond. The date doesn't matter if times are relative to the start.
        QDateTime time;
        int microseconds = 0;

        bool operator==(const Entry&) const = default;
    };

    const Common::Timestamp lower;
    const Common::Timestamp upper;
    /// True if times are relative to `lower`.
    const bool isRelative;
    const bool isLocal = theApplication->settings().TimeStringFormat == Application::Settings::LocalTime;
    const CommonQt::OverrideCursor arrow{Qt::ArrowCursor};
    QDateTimeEdit* edit = nullptr;
    /// Null if the dialog doesn't show microseconds.
    QSpinBox* microseconds = nullptr;
    Common::Timestamp shown{};
    Common::Timestamp result{};

    Entry entryOf(Common::Timestamp time) const;
    Common::Timestamp timeOf(const Entry& entry) const;
    Common::Timestamp enteredTime() const;
};

DateTimeDialog::DateTimeDialog(QWidget* parent, const QString& title, Common::OptTimestamp initial,
                               bool showMicroseconds, Common::Timestamp lower, Common::Timestamp upper,
                               bool relative)
    : QDialog(parent, Qt::WindowTitleHint | Qt::WindowSystemMenuHint),
      // Relative times are shown without days, so a recording of a day or longer needs the date.
      m_impl(
          new Impl{lower, upper, relative && upper - lower < 24 * 3600 * Common::Timestamp::ticksPerSecond}) {
    setWindowModality(Qt::WindowModal);
    setWindowTitle(title);
    auto* layout = new QVBoxLayout(this);
    auto* form = new QFormLayout;
    m_impl->edit = new TimeEdit;
    m_impl->edit->setTimeSpec(Qt::UTC);
    m_impl->edit->setDisplayFormat(m_impl->isRelative ? "hh:mm:ss.zzz" : "yyyy-MMM-d hh:mm:ss.zzz");
    m_impl->edit->setCurrentSection(QDateTimeEdit::SecondSection);
    form->addRow(m_impl->isRelative ? "Time" : "Date/Time", m_impl->edit);
    if (showMicroseconds) {
        m_impl->microseconds = new QSpinBox;
        m_impl->microseconds->setRange(0, 999);
        form->addRow("Microseconds", m_impl->microseconds);
    }
    layout->addLayout(form);

    auto* buttons = new QHBoxLayout;
    buttons->addStretch();
    const auto addButton = [&](const QString& text, auto clicked) {
        auto* button = new QPushButton(text);
        connect(button, &QPushButton::clicked, this, clicked);
        buttons->addWidget(button);
        return button;
    };
    addButton("OK", &DateTimeDialog::onClick_Ok)->setDefault(true);
    addButton("Cancel", &DateTimeDialog::reject);
    buttons->addStretch();
    layout->addLayout(buttons);
    setTime(initial.value_or(Common::Timestamp::now()));
}

DateTimeDialog::~DateTimeDialog() = default;

void DateTimeDialog::setTime(Common::Timestamp time) {
    m_impl->shown = m_impl->result = time;
    const Impl::Entry entry = m_impl->entryOf(time);
    m_impl->edit->setDateTime(entry.time);
    if (m_impl->microseconds)
        m_impl->microseconds->setValue(entry.microseconds);
}

Common::Timestamp DateTimeDialog::time() const {
    return m_impl->result;
}

void DateTimeDialog::onClick_Ok() {
    const Common::Timestamp time = m_impl->enteredTime();
    if (time < m_impl->lower || time > m_impl->upper) {
        Questions::instance().warn("Warning", "Invalid time specified");
        return;
    }
    m_impl->result = time;
    accept();
}

DateTimeDialog::Impl::Entry DateTimeDialog::Impl::entryOf(Common::Timestamp time) const {
    // Convert relative times in the same way as the time line's labels.
    if (isRelative) {
        const Common::TimeSpan elapsed(lower, std::max(time, lower));
        const QTime clock(int(elapsed.hours), int(elapsed.minutes), int(elapsed.seconds),
                          int(elapsed.milliseconds));
        return {QDateTime(QDate(2000, 1, 1), clock, Qt::UTC),
                microseconds ? int(elapsed.microseconds % 1000) : 0};
    }
    time = Common::Timestamp(time.roundedTicks(microseconds ? 6 : 3));
    const Common::DateTime fields = isLocal ? time.toLocalDateTime() : time.toUtcDateTime();
    return {QDateTime(QDate(fields.yearsSince1900 + 1900, fields.month + 1, fields.day),
                      QTime(fields.hour, fields.minute, fields.second, fields.milliseconds), Qt::UTC),
            fields.microseconds};
}

Common::Timestamp DateTimeDialog::Impl::timeOf(const Entry& entry) const {
    const QTime time = entry.time.time();
    if (isRelative)
        return lower + time.msecsSinceStartOfDay() * ticksPerMillisecond + entry.microseconds * 10;
    const QDate date = entry.time.date();
    Common::DateTime fields;
    fields.yearsSince1900 = date.year() - 1900;
    fields.month = date.month() - 1;
    fields.day = date.day();
    fields.hour = time.hour();
    fields.minute = time.minute();
    fields.second = time.second();
    fields.milliseconds = time.msec();
    fields.microseconds = entry.microseconds;
    return isLocal ? Common::Timestamp::fromLocalDateTime(fields)
                   : Common::Timestamp::fromUtcDateTime(fields);
}

Common::Timestamp DateTimeDialog::Impl::enteredTime() const {
    const Entry entry{edit->dateTime(), microseconds ? microseconds->value() : 0};
    // The fields are less precise than these times. If they show the same as for one of these times, return
    // exactly that time.
    for (const Common::Timestamp exact : {shown, lower, upper})
        if (entryOf(exact) == entry)
            return exact;
    // A frame's time can be slightly later than the time that its label shows. So return the latest time for
    // which the fields would show the same.
    const std::int64_t unit = microseconds ? 10 : ticksPerMillisecond;
    return timeOf(entry) + (isRelative ? unit - 6 : microseconds ? unit - 1 : unit / 2 - 1);
}

} // namespace Ostrel
