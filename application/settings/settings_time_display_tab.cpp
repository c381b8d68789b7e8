/*
 * Lets the user choose the timestamp format and its number of digits, with a live example of each
 * format. The `formats` table drives the widget: each entry gives a radio button, whose id is the
 * stored setting, and an example label at the same index. Choosing a format stores it with that
 * format's default precision, and changing the precision stores the digits; both then refresh the
 * examples. A timer also refreshes them each second while the widget is visible.
 */
#include "application/settings/settings_controls.h"
#include "application/settings/settings_tabs.h"

#include <QButtonGroup>
#include <QGridLayout>
#include <QGroupBox>
#include <QLabel>
#include <QRadioButton>
#include <QSignalBlocker>
#include <QTimer>
#include <QVBoxLayout>

namespace Ostrel {

namespace {

using Settings = Application::Settings;
using Common::Timestamp;

/// Number of digits after the decimal point. They are fractions of a second or, for Julian dates, of a day.
struct Precision {
    // The largest precision the user can choose, and the one set when the format is selected.
    int maxDigits, defaultDigits;
};
// A day has 86400 seconds, so a Julian date needs more digits for a similar resolution: 6 digits
// are steps of 0.0864 seconds, and 10 digits are steps of 8.64 microseconds.
constexpr Precision precisionOf(unsigned format) {
    return format == Settings::JulianDate ? Precision{10, 6} : Precision{6, 3};
}

// The member pointer lets updateExamples call the matching conversion in a loop, without a switch
// over the formats.
struct Format {
    Settings::TimeFormat value;
    const char *name, *toolTip;
    Bastra::String (Timestamp::*toString)(unsigned precision) const;
};
constexpr Format formats[] = {
    {Settings::LocalTime, "Local", "Display timestamps in Local Timezone format", &Timestamp::toLocalString},
    {Settings::Utc, "UTC", "Display timestamps in Coordinated Universal Time format",
     &Timestamp::toUtcString},
    {Settings::UtcDayOfYear, "UTC (Day of Year)",
     "Display timestamps in UTC format with day of year instead of month / day",
     &Timestamp::toUtcDayOfYearString},
    {Settings::JulianDate, "Julian", "Display timestamps in Julian format", &Timestamp::toJulianDateString},
};

class TimeLabel : public QLabel {
public:
    explicit TimeLabel(int minimumWidth) {
        // The style sheet below selects the label by this name, so the two must stay the same.
        setObjectName("TimeLabel");
        setFont(QFont("Courier", 12));
        setAlignment(Qt::AlignCenter);
        setFrameShape(QFrame::Box);
        setFrameShadow(QFrame::Sunken);
        setMinimumWidth(minimumWidth);
        setStyleSheet("QLabel#TimeLabel { background: white }");
    }
};

/// Shows the current time in all formats while the widget is visible.
class TimeSettingsWidget : public QWidget {
public:
    explicit TimeSettingsWidget(SettingsControls& controls);

protected:
    // Fills the examples at once, since the timer first fires after a second and the labels would
    // be empty or outdated until then.
    void showEvent(QShowEvent*) override {
        updateExamples();
        m_timer.start(1000);
    }
    void hideEvent(QHideEvent*) override { m_timer.stop(); }

private:
    QWidget* makeFormats();
    void load(const Settings& settings);
    void onFormatClicked(unsigned format);
    void updateExamples();

    SettingsControls& m_controls;
    QButtonGroup* m_format = new QButtonGroup(this);
    QSpinBox* m_precision;
    // Filled by makeFormats in the order of `formats`; updateExamples relies on the equal indexes.
    TimeLabel* m_examples[std::size(formats)] = {};
    QTimer m_timer;
};

// The precision box isn't bound to a setting by addNumber, because its maximum depends on the
// format. It is loaded by `load` and stored by the valueChanged handler below. It must exist
// before makeFormats, which puts it in the grid.
TimeSettingsWidget::TimeSettingsWidget(SettingsControls& controls)
    : m_controls(controls),
      m_precision(controls.addNumber(
          0, precisionOf(Settings::LocalTime).maxDigits, "",
          "Number of digits to display in the fractional (sub-second) part of a timestamp")) {
    auto* layout = new QVBoxLayout(this);
    layout->setAlignment(Qt::AlignTop);
    layout->addWidget(makeFormats());
    layout->addWidget(controls.addCheck(
        "Use Relative Times for Recording",
        "During recording show timestamps as duration relative to the start time of the recording",
        &Settings::UseRelativeTime));

    connect(&controls, &SettingsControls::sigLoad, this, &TimeSettingsWidget::load);
    connect(m_format, &QButtonGroup::idClicked, this,
            [this](int format) { onFormatClicked(unsigned(format)); });
    connect(m_precision, qOverload<int>(&QSpinBox::valueChanged), this, [this](int digits) {
        m_controls.change([&](Settings& settings) { settings.TimestampPrecision = digits; });
        updateExamples();
    });
    connect(&m_timer, &QTimer::timeout, this, &TimeSettingsWidget::updateExamples);
}

QWidget* TimeSettingsWidget::makeFormats() {
    constexpr int nameWidth = 125;
    constexpr int exampleWidth = 300;
    auto* group = new QGroupBox;
    group->setToolTip("Select the format to use when displaying timestamps");
    auto* grid = new QGridLayout(group);
    grid->setColumnMinimumWidth(0, nameWidth);
    grid->setColumnStretch(2, 1);

    auto* heading = new QLabel("Example Using Current Time");
    heading->setAlignment(Qt::AlignCenter);
    grid->addWidget(new QLabel("Format"), 0, 0);
    grid->addWidget(heading, 0, 1);
    int row = 0;
    for (const Format& format : formats) {
        auto* button = new QRadioButton(format.name);
        button->setToolTip(format.toolTip);
        m_format->addButton(button, format.value);
        // The index is used before it is increased, so example 0 goes to grid row 1, below the
        // headings. After four formats `row` is 4, and the precision goes to row 5.
        auto* example = m_examples[row++] = new TimeLabel(exampleWidth);
        grid->addWidget(button, row, 0);
        grid->addWidget(example, row, 1);
    }
    ++row;
    grid->addWidget(new QLabel("Precision"), row, 0);
    grid->addWidget(m_precision, row, 1, Qt::AlignLeft);
    return group;
}

void TimeSettingsWidget::load(const Settings& settings) {
    // The group returns null for a stored value that has no button, and UTC is then checked
    // instead. setChecked doesn't emit idClicked, so loading doesn't reset the precision as a
    // click would.
    QAbstractButton* button = m_format->button(int(settings.TimeStringFormat));
    (button ? button : m_format->button(Settings::Utc))->setChecked(true);
    // The maximum has to come first, because a spin box cuts values to its range: 8 digits of a
    // Julian date would become 6 under the old maximum.
    m_precision->setMaximum(precisionOf(settings.TimeStringFormat).maxDigits);
    m_precision->setValue(settings.TimestampPrecision);
}

void TimeSettingsWidget::onFormatClicked(unsigned format) {
    const Precision precision = precisionOf(format);
    m_controls.change([&](Settings& settings) {
        settings.TimeStringFormat = format;
        settings.TimestampPrecision = precision.defaultDigits;
    });
    // Both values are already stored. Unblocked, going from 10 Julian digits to UTC would emit
    // valueChanged for the cut to 6 and again for 3, storing each. As the handler is skipped, the
    // examples are refreshed by hand below.
    const QSignalBlocker blocker(m_precision);
    m_precision->setMaximum(precision.maxDigits);
    m_precision->setValue(precision.defaultDigits);
    updateExamples();
}

void TimeSettingsWidget::updateExamples() {
    // Taken once, so that all the examples show the same moment.
    const Timestamp now = Timestamp::now();
    for (std::size_t i = 0; i < std::size(formats); ++i) {
        // The box may allow more digits than another format has: with 8 digits chosen for Julian
        // dates, the other examples use 6.
        const int digits = std::min(m_precision->value(), precisionOf(formats[i].value).maxDigits);
        m_examples[i]->setText((now.*formats[i].toString)(unsigned(digits)).c_str());
    }
}

} // namespace

QWidget* makeTimeDisplaySettings(SettingsControls& controls) {
    return new TimeSettingsWidget(controls);
}

} // namespace Ostrel
