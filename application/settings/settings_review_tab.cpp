/*
 * Creates the tab with the options for playing back recordings. Most controls are bound to a field
 * of ReviewSettings by member pointer. The step interval has its own edit, made by makeStepEdit,
 * because it is a fractional number whose displayed text is less exact than the stored value.
 * After the rows are added, one sigShown handler enables the controls that apply to the current
 * review mode and disables the others.
 */
#include "application/settings/review_directories_widget.h"
#include "application/settings/settings_controls.h"
#include "application/settings/settings_tabs.h"
#include "common/common_qt/qt_helper.h"

#include <QDoubleValidator>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>

namespace Ostrel {

namespace {

using Settings = Application::Settings;
using ReviewSettings = Application::ReviewSettings;

constexpr int controlWidth = 125;

// Creates the edit for StepInterval, in milliseconds. The validator limits what can be typed,
// sigLoad fills in the text, and editingFinished stores it if the user has changed it.
QLineEdit* makeStepEdit(SettingsControls& controls) {
    auto* step = new QLineEdit;
    step->setFixedWidth(CommonQt::widthForFont(controlWidth));
    step->setAlignment(Qt::AlignCenter);
    step->setToolTip("Use the arrow keys to seek by the specified amount of time.\nTo seek by one frame, set "
                     "this value to 1000/fps, where fps is the camera's frame rate.\nFor example, for a "
                     "camera of 30fps, you should set the value to 33.3333 ms.");
    // Accepts 0.001 ms up to 3600000 ms, which is one hour, so a step of zero can't be entered.
    // The 1000 is the number of decimals allowed, high enough not to restrict typing in practice.
    auto* limits = new QDoubleValidator(0.001, 3600000, 1000, step);
    // Only accept numbers that `toDouble` can read.
    QLocale locale = QLocale::c();
    locale.setNumberOptions(QLocale::RejectGroupSeparator);
    limits->setLocale(locale);
    step->setValidator(limits);

    QObject::connect(&controls, &SettingsControls::sigLoad, step, [=](const Settings& settings) {
        // A step of 1000/30 is shown as 33.3333, though the setting has more digits. setText also
        // clears the modified flag, so this text isn't stored again until the user edits it.
        step->setText(QString::number(settings.Review.StepInterval, 'f', 4));
    });
    QObject::connect(step, &QLineEdit::editingFinished, &controls, [=, &controls] {
        // The displayed number is rounded, so only use it if the user has typed it.
        if (step->isModified())
            controls.change(
                [&](Settings& settings) { settings.Review.StepInterval = step->text().toDouble(); });
    });
    return step;
}

} // namespace

QWidget* makeReviewSettings(SettingsControls& controls) {
    // The largest int, for numbers that have a lower bound but no practical upper one.
    constexpr int noLimit = std::numeric_limits<int>::max();
    auto* tab = new QWidget;
    auto* form = new QFormLayout(tab);
    form->setFieldGrowthPolicy(QFormLayout::ExpandingFieldsGrow);

    auto* mode = controls.addChoice({ReviewSettings::modeName(ReviewSettings::DisplayAllFrames),
                                     ReviewSettings::modeName(ReviewSettings::RealTime)},
                                    "Review mode", &ReviewSettings::Mode);
    mode->setMinimumWidth(controlWidth);
    form->addRow("Mode", mode);

    auto* frameRate = controls.addNumber(0, noLimit, " fps", "Maximum frame rate in frames/second",
                                         &ReviewSettings::FrameRateLimit);
    frameRate->setFixedWidth(CommonQt::widthForFont(controlWidth));
    form->addRow("Max Frame Rate", frameRate);

    auto* speed =
        controls.addNumber(1, noLimit, " %", "Real-time review speed factor", &ReviewSettings::SpeedFactor);
    speed->setSingleStep(10);
    speed->setFixedWidth(CommonQt::widthForFont(controlWidth));
    form->addRow("Speed", speed);

    auto* stepRow = new QHBoxLayout;
    stepRow->setSpacing(5);
    stepRow->addWidget(makeStepEdit(controls));
    auto* unit = new QLabel("ms");
    unit->setFixedWidth(CommonQt::widthForFont(30));
    stepRow->addWidget(unit);
    stepRow->addStretch();
    form->addRow("Step interval", stepRow);

    form->addRow(controls.addCheck(
        "Loop",
        "Restart review at the beginning of the recording when the last frame from all cameras has been "
        "displayed",
        &ReviewSettings::Continuous));
    form->addRow(controls.addCheck("Start from beginning",
                                   "Always start review at the beginning of the timeline selection",
                                   &ReviewSettings::StartFromBeginning));
    auto* limitDelay = controls.addCheck("Limit delay between consecutive frames",
                                         "Limit the delay between consecutive frames for cases where the "
                                         "time between some frames is very long",
                                         &ReviewSettings::LimitDelay);
    form->addRow(limitDelay);
    auto* delay = controls.addNumber(1, noLimit, " seconds",
                                     "The maximum number of seconds to wait before playing the next frame",
                                     &ReviewSettings::TimeToDelay);
    delay->setFixedWidth(CommonQt::widthForFont(controlWidth));
    form->addRow(delay);
    form->addRow(new ReviewDirectoriesWidget(controls));

    // Showing all frames uses the frame rate limit, and real-time review uses the speed and the
    // delay options, so the two groups are never enabled together.
    QObject::connect(&controls, &SettingsControls::sigShown, tab, [=](const Settings& settings) {
        const bool isRealTime = settings.Review.Mode == ReviewSettings::RealTime;
        frameRate->setEnabled(settings.Review.Mode == ReviewSettings::DisplayAllFrames);
        speed->setEnabled(isRealTime);
        limitDelay->setEnabled(isRealTime);
        // Needs both conditions, because a disabled checkbox keeps its check mark: in the other
        // mode, limitDelay may still be checked while the delay has no use. The state is read from
        // the checkbox, not from the settings passed in.
        delay->setEnabled(isRealTime && limitDelay->isChecked());
    });
    return tab;
}

} // namespace Ostrel
