/*
 * Creates the tab with the recording formats, the global recording options and the options for
 * recording to memory. Controls fall into two kinds: simple ones are bound to a field of
 * RecordSettings by member pointer, while the duration and the memory size convert between text or
 * milliseconds and the stored number in their own handlers. Handlers of sigLoad put settings into
 * the controls, edits go back through controls.change, and handlers of sigShown update what
 * depends on other settings: which controls are enabled and the estimated time.
 */
#include "application/engine/cameras/camera_manager.h"
#include "application/engine/displays.h"
#include "application/engine/recording/memory_use.h"
#include "application/recordings/time_entry_widget.h"
#include "application/settings/record_formats_widget.h"
#include "application/settings/settings_controls.h"
#include "application/settings/settings_tabs.h"
#include "common/common_qt/number_up_to.h"
#include "common/common_qt/qt_helper.h"
#include "common/system/time_span.h"

#include <QFormLayout>
#include <QGroupBox>
#include <QLabel>
#include <QLineEdit>

namespace Ostrel {

namespace {

using Settings = Application::Settings;
using RecordSettings = Application::RecordSettings;

// A double, so that dividing byte counts by it keeps the fraction.
constexpr double mebibyte = 1 << 20;

/// Returns how long the selected cameras can record to memory, or an empty string if recording to memory is
/// turned off or the cameras' data rates aren't known.
QString estimatedMemoryTime(const RecordSettings& settings) {
    if (!settings.UseMemoryRecording)
        return {};
    double rate = 0;
    // A selected key may have no camera, so the handle is tested and such a key adds nothing to
    // the sum. The rates are added because all the cameras share the same memory.
    for (const CameraKey key : Displays::instance().selectedCameras())
        if (const CameraHandle camera = theApplication->cameraManager()->camera(key))
            rate += camera->bytesPerSecond() / mebibyte;
    // Also keeps the division at the end from dividing by zero.
    if (rate <= 0)
        return {};
    const PhysicalMemory memory = physicalMemory();
    const double inUse = double(memory.total - memory.available);
    // The percentage applies to all physical memory, and what is already in use counts against it.
    // With 16384 MiB in total, a limit of 75 and 4096 MiB in use, 12288 - 4096 leaves 8192 MiB. If
    // more than the limit is already in use, the result is 0 instead of a negative number, which
    // couldn't be converted to unsigned below.
    double usable = std::max(0., settings.MemoryLimit / 100. * double(memory.total) - inUse) / mebibyte;
    // The fixed size can only lower the result, and 0 means that there is no fixed size. With 8192
    // MiB usable, a size of 2000 gives 2000, while 10000 leaves 8192.
    if (settings.MemoryLimitMB > 0)
        usable = std::min(usable, double(settings.MemoryLimitMB));
    // The conversion drops the fraction of a second: 8192 MiB at 100 MiB per second is 81.92,
    // shown as 81 seconds.
    return Common::TimeSpan::fromSeconds(std::uint64_t(usable / rate)).toString(0, false).c_str();
}

QWidget* makeGlobalGroup(SettingsControls& controls) {
    auto* group = new QGroupBox("Global Settings");
    group->setToolTip("Global settings");
    auto* form = new QFormLayout(group);
    form->setFormAlignment(Qt::AlignTop);
    form->setFieldGrowthPolicy(QFormLayout::ExpandingFieldsGrow);

    auto* limit = controls.addNumber(1, 90, "%", "Limit the percentage of memory to use during recording",
                                     &RecordSettings::MemoryLimit);
    limit->setFixedWidth(CommonQt::widthForFont(60));
    form->addRow("Memory Limit", limit);

    // The widget works in milliseconds but the setting holds whole seconds, so both handlers below
    // convert: 90 is loaded as 90000, and 90999 would be stored as 90.
    auto* duration = new TimeEntryWidget(0, 0, false);
    duration->setToolTip("Specify the amount of time to record for (Enter 0 to record until the stop button "
                         "is pressed or the disk becomes full).");
    // The spin boxes are children of the entry widget, so they are looked up to be prepared one by
    // one. The tool tip must be set before this loop, which passes it on to them.
    for (QSpinBox* box : duration->findChildren<QSpinBox*>()) {
        controls.prepare(box, duration->toolTip());
        // Reports a typed value only when the entry is finished. Otherwise typing 120 would first
        // apply 1 and then 12.
        box->setKeyboardTracking(false);
    }
    QObject::connect(&controls, &SettingsControls::sigLoad, duration, [=](const Settings& settings) {
        duration->setMilliseconds(settings.Record.RecordDurationSeconds * 1000);
    });
    QObject::connect(duration, &TimeEntryWidget::sigChanged, &controls, [=, &controls] {
        controls.change([&](Settings& settings) {
            settings.Record.RecordDurationSeconds = duration->milliseconds() / 1000;
        });
    });
    form->addRow("Stop Recording After", duration);

    auto* restart = controls.addCheck(
        "Auto Restart Recording",
        "Check to automatically restart recording after the 'Stop Recording After' time has expired. Press "
        "the 'Stop' button to stop the automatic restart of the next recording.",
        &RecordSettings::AutoRestartRecording);
    // Automatic restart and recording to memory exclude each other. This handler disables the
    // restart while memory recording is on, and the one in makeMemoryGroup does the reverse, so
    // change both together.
    QObject::connect(&controls, &SettingsControls::sigShown, restart, [=](const Settings& settings) {
        restart->setEnabled(!settings.Record.UseMemoryRecording);
    });
    form->addRow(restart);

    form->addRow("Use timestamps to detect frame drops",
                 controls.addChoice({"Off", "On", "Detailed"},
                                    "Analyze each timestamp and determine if a possible frame drop has "
                                    "occurred. Note that the first few seconds are not analyzed to determine "
                                    "the frame rate.",
                                    &RecordSettings::FrameDropLog));
    form->addRow(controls.addCheck("Open for review on record stop",
                                   "When recording is stopped, the new recording will be opened for review.",
                                   &RecordSettings::OpenForReview));
    return group;
}

// Creates the edit for MemoryLimitMB. Its text is stored when editing finishes, not at each key
// press, and is then replaced by the number that the settings hold.
QLineEdit* makeMemorySizeEdit(SettingsControls& controls) {
    auto* size = new QLineEdit;
    size->setFixedWidth(CommonQt::widthForFont(100));
    size->setValidator(new CommonQt::NumberUpTo(1'000'000'000, size));
    size->setToolTip("Limit the amount of memory to use when recording in memory mode (in MB). Set to 0 to "
                     "use all available memory up to the memory limit");
    const auto show = [size](const Settings& settings) {
        size->setText(QString::number(settings.Record.MemoryLimitMB));
    };
    QObject::connect(&controls, &SettingsControls::sigLoad, size, show);
    QObject::connect(size, &QLineEdit::editingFinished, &controls, [=, &controls] {
        // Leaving the field also emits editingFinished. The modified flag is set by the user's
        // typing and cleared by setText, so merely passing through the field stores nothing.
        if (!size->isModified())
            return;
        controls.change(
            [&](Settings& settings) { settings.Record.MemoryLimitMB = size->text().toULongLong(); });
        // Reads the value back from the application, so the field shows what was stored. Its
        // setText also clears the modified flag, so the next loss of focus isn't taken for another
        // edit.
        show(theApplication->settings());
    });
    return size;
}

QWidget* makeMemoryGroup(SettingsControls& controls) {
    auto* group = new QGroupBox("Memory Recording");
    group->setToolTip("Settings for recording to memory");
    auto* form = new QFormLayout(group);
    form->setFormAlignment(Qt::AlignTop);
    form->setFieldGrowthPolicy(QFormLayout::ExpandingFieldsGrow);

    auto* enable = controls.addCheck(
        "Enable", "Record to memory, throwing out the oldest frames when the memory limit is reached.",
        &RecordSettings::UseMemoryRecording);
    enable->setFixedWidth(CommonQt::widthForFont(110));
    form->addRow(enable);

    QLineEdit* size = makeMemorySizeEdit(controls);
    auto* time = new QLineEdit;
    time->setReadOnly(true);
    // The field can be clicked to select and copy its text, but the Tab key skips it.
    time->setFocusPolicy(Qt::ClickFocus);
    time->setFixedWidth(CommonQt::widthForFont(75));
    time->setToolTip("The estimated amount of time available for a memory recording based on the detected "
                     "frame rate of selected cameras and the current record memory settings");
    auto* row = new QHBoxLayout;
    row->setAlignment(Qt::AlignLeft | Qt::AlignVCenter);
    row->setSpacing(4);
    row->addSpacing(10);
    row->addWidget(new QLabel("File Size Limit"));
    row->addWidget(size);
    row->addWidget(new QLabel("MB"));
    row->addSpacing(10);
    row->addWidget(new QLabel("Estimated Time "));
    row->addWidget(time);
    row->addStretch();
    form->addRow(row);

    auto* onStop = controls.addChoice({"Write to disk", "Open for review"},
                                      "Choose what should happen when a memory recording is stopped",
                                      &RecordSettings::MemoryOnRecordStop);
    onStop->setMinimumWidth(120);
    form->addRow("On Record Stop", onStop);

    // The size and the action on stop matter only while memory recording is on. The estimate is
    // computed again here because it depends on several settings, the selected cameras and the
    // memory in use, and no single control's change covers them all.
    QObject::connect(&controls, &SettingsControls::sigShown, group, [=](const Settings& settings) {
        enable->setEnabled(!settings.Record.AutoRestartRecording);
        size->setEnabled(settings.Record.UseMemoryRecording);
        onStop->setEnabled(settings.Record.UseMemoryRecording);
        time->setText(estimatedMemoryTime(settings.Record));
    });
    return group;
}

} // namespace

QWidget* makeRecordSettings(SettingsControls& controls) {
    auto* tab = new QWidget;
    auto* layout = new QVBoxLayout(tab);
    auto* heading = new QLabel("Select the recording formats");
    heading->setFont(QFont("TimesNewRoman", 14));
    layout->addWidget(heading);
    layout->addWidget(new RecordFormatsWidget(controls));
    layout->addWidget(makeGlobalGroup(controls));
    layout->addWidget(makeMemoryGroup(controls));
    layout->addStretch();
    return tab;
}

} // namespace Ostrel
