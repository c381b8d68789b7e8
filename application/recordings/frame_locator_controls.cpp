/*
 * Builds the frame locator's widgets and turns clicks, dialogs and keys into calls that change the
 * range, the time or the selection. The handlers use the recording, the range and the current time
 * mostly without checking them, so they rely on `updateButtons` to enable a button only when these
 * exist. Many keys go through the buttons and are subject to the same conditions; the others check
 * `isMovable` first. Dialogs keep the program running while they are open, so the state is checked
 * again after them.
 */
#include "application/engine/library/recordings_manager.h"
#include "application/engine/operation_manager.h"
#include "application/engine/questions.h"
#include "application/engine/settings.h"
#include "application/recordings/date_time_dialog.h"
#include "application/recordings/recording_line.h"
#include "application/recordings/time_line.h"
#include "application/widgets/load_icon.h"
#include "application/widgets/status_bar_label.h"
#include "application/widgets/window_keys.h"

#include <QCoreApplication>
#include <QGridLayout>
#include <QGuiApplication>
#include <QKeyEvent>
#include <QPushButton>

// The part of the frame locator that handles user actions: its buttons, dialogs and keys.

namespace Ostrel {

void FrameLocator::Impl::build() {
    locator.setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    const auto button = [this](const QString& icon, const QString& toolTip, auto clicked) {
        auto* created = new QPushButton(loadIcon(icon), {});
        created->setToolTip(toolTip);
        created->setAccessibleName(toolTip);
        // A click leaves the keyboard focus where it was.
        created->setFocusPolicy(Qt::NoFocus);
        // Stays disabled until `updateButtons` finds that the action is possible. Handlers such as
        // the one for zooming dereference `range` and `current` without a check.
        created->setEnabled(false);
        connect(created, &QPushButton::clicked, &locator, clicked);
        return created;
    };
    const auto panButton = [&](const QString& icon, const QString& toolTip, auto clicked) {
        QPushButton* created = button(icon, toolTip, clicked);
        created->setFixedSize(15, 15);
        created->setFlat(true);
        // Holding the button down keeps panning, because each repetition emits `clicked` again.
        created->setAutoRepeat(true);
        created->setStyleSheet("QPushButton:flat { border: none; }");
        return created;
    };
    panBack = panButton("backward.ico", "Pan back in time", [this] {
        const TimeRange shown = range->pannedBack(recordingRange());
        // The current time moves to the start of the new page, since the old time may no longer be
        // visible.
        show(shown, shown.start);
    });
    panForward = panButton("forward.ico", "Pan forward in time", [this] {
        const TimeRange shown = range->pannedForward(recordingRange());
        show(shown, shown.start);
    });

    auto* grid = new QGridLayout;
    grid->setSpacing(2);
    int cell = 0;
    const auto gridButton = [&](const QString& icon, const QString& toolTip, auto clicked) {
        QPushButton* created = button(icon, toolTip, clicked);
        created->setFixedSize(24, 19);
        // The order of creation determines the position, with three buttons per row. The fifth
        // button has `cell` 4 and is placed in row 1, column 1, counted from 0.
        grid->addWidget(created, cell / 3, cell % 3);
        ++cell;
        return created;
    };
    // Reads the keyboard at the time of the click, so it works for mouse clicks as well as for
    // keys that click the button.
    const auto isShiftHeld = [] { return QGuiApplication::keyboardModifiers().testFlag(Qt::ShiftModifier); };
    zoomIn = gridButton("zoom_in.ico", "Zoom in",
                        [this] { show(range->zoomedIn(recordingRange(), *current), *current); });
    zoomOut = gridButton("zoom_out.ico", "Zoom out",
                         [this] { show(range->zoomedOut(recordingRange(), *current), *current); });
    zoomNone = gridButton("zoom_none.ico", "No zoom", [this] { show(recordingRange(), *current); });
    setTime = gridButton("set_time.ico", "Set the time", [this] {
        enterTime("Enter time", *current,
                  [this](Common::Timestamp time) { locator.setCurrentTime(time, true); });
    });
    setStartTime = gridButton("set_start_time.ico", "Set the start time", [this] {
        enterTime("Enter start time", range->start, [this](Common::Timestamp time) {
            // `time` is the latest time that is displayed as entered. If an event has the same displayed
            // time, start at the event to include it.
            const std::int64_t unit = theApplication->settings().TimestampPrecision > 3 ? 10 : 10'000;
            // Example with milliseconds and absolute times: 20'000 ticks can arrive as 24'999. The
            // search after 14'999 finds an event at 17'000, which is displayed as the same
            // millisecond, and the range starts there. The unit has to match the precision that
            // `enterTime` requests from the dialog.
            const auto event = recording->events.upper_bound(time - unit);
            const bool isMeant = event != recording->events.end() && event->first < time;
            showEntered({isMeant ? event->first : time, range->stop});
        });
    });
    setStopTime = gridButton("set_stop_time.ico", "Set the stop time", [this] {
        enterTime("Enter stop time", recording->stop, [this](Common::Timestamp time) {
            showEntered({range->start, time});
        });
    });
    addEvent = gridButton("add_event.ico", "Add event marker (Ctrl+E)", [this] {
        // During a review the button is enabled even if there is an event at the current time, so
        // check this here to avoid a second one.
        if (!eventAt(*current))
            theApplication->recordingsManager()->addEvent(*current, false, "");
        updateButtons();
    });
    removeEvent = gridButton("remove_event.ico", "Remove event marker", [this] { removeCurrentEvent(); });
    editEvent = gridButton("edit_event.ico", "Edit event marker", [this] { editCurrentEvent(); });
    previousEvent = gridButton("last_event.ico", "Previous event",
                               [this, isShiftHeld] { stepToEvent(false, isShiftHeld()); });
    nextEvent =
        gridButton("next_event.ico", "Next event", [this, isShiftHeld] { stepToEvent(true, isShiftHeld()); });
    clearSelection = gridButton("clear_selection.ico", "Clear the selected recording", [this] {
        locator.clearSelection();
        // After a selection, the anchor is still at its fixed end. Without this line, the next
        // arrow key with Shift would select from there again.
        anchor = *current;
    });

    auto* upper = new QHBoxLayout;
    upper->setSpacing(1);
    upper->addWidget(panBack);
    upper->addWidget(recordingLine = new RecordingLine(*this));
    upper->addWidget(panForward);
    auto* labels = new QHBoxLayout;
    labels->setSpacing(10);
    const auto label = [&](const QString& name, Qt::Alignment alignment) {
        auto* created = new StatusBarLabel(name, 0, true);
        created->setFont(QFont("TimesNewRoman", 8));
        created->setAlignment(alignment | Qt::AlignVCenter);
        // The height comes from the font, so the font has to be set before.
        created->setFixedHeight(created->fontMetrics().height());
        labels->addWidget(created);
        return created;
    };
    startLabel = label("Start time", Qt::AlignLeft);
    currentLabel = label("Current time", Qt::AlignHCenter);
    stopLabel = label("Stop time", Qt::AlignRight);

    auto* lines = new QVBoxLayout;
    lines->setSpacing(2);
    lines->addLayout(upper);
    lines->addWidget(timeLine = new TimeLine(*this));
    lines->addLayout(labels);
    auto* layout = new QHBoxLayout(&locator);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(2);
    layout->addLayout(lines);
    layout->addLayout(grid);
    updateLabels();
}

/// Enables the buttons whose actions are possible.
void FrameLocator::Impl::updateButtons() {
    const OperationManager& operations = *theApplication->operationManager();
    // The conditions below dereference these values only after `isOpen` has been found true.
    const bool isOpen = recording && range && current;
    const bool isFree = isOpen && isIdle();
    const bool isEvent = isOpen && eventAt(*current);
    for (QPushButton* button : {panBack, panForward, zoomNone})
        button->setEnabled(isFree && *range != recordingRange());
    for (QPushButton* button : {zoomIn, zoomOut, setTime, setStartTime, setStopTime})
        button->setEnabled(isFree);
    // `onReviewTimeChanged` doesn't update the buttons, so during a review `isEvent` can be out of
    // date. The button therefore stays enabled, and its handler looks for an event itself.
    addEvent->setEnabled(isOpen && (!isEvent || isReviewing));
    for (QPushButton* button : {removeEvent, editEvent})
        button->setEnabled(isEvent && !isReviewing);
    for (QPushButton* button : {previousEvent, nextEvent})
        button->setEnabled(isOpen && !recording->events.empty());
    clearSelection->setEnabled(isFree && selection);
    // `isMovable` reads the state of the time line, so disabling it during a recording also blocks
    // the arrow keys and the keys for moving.
    recordingLine->setEnabled(isOpen && !operations.isRecording(0));
    timeLine->setEnabled(isOpen && !operations.isRecording(0));
    updateLines();
}

// Events

void FrameLocator::addEvent() {
    m_impl->addEvent->click();
}

void FrameLocator::Impl::stepToEvent(bool forward, bool select) {
    if (!recording || recording->events.empty())
        return;
    const auto& events = recording->events;
    // With events at 10, 20 and 30 and the current time 20, `upper_bound` gives 30. `lower_bound`
    // gives 20 itself, and the event before it, 10, is the previous one.
    const auto next = forward ? events.upper_bound(*current) : events.lower_bound(*current);
    const bool isLast = next == (forward ? events.end() : events.begin());
    if (isLast) {
        // Continue at the other end of the recording.
        if (select && isIdle())
            locator.clearSelection();
        locator.setCurrentTime(forward ? events.begin()->first : events.rbegin()->first, true);
        return;
    }
    const Common::Timestamp time = forward ? next->first : std::prev(next)->first;
    // Unless the program is idle, Shift is ignored and only the time moves.
    if (!select || !isIdle()) {
        locator.setCurrentTime(time, true);
        return;
    }
    const TimeRange selected = selection ? selection->range() : TimeRange{*current, *current};
    // Keeps the far end of the selection. With 10 to 20 selected and the current time 20, a step
    // forward to 30 selects 10 to 30. `this->` is needed because the parameter has the same name
    // as the method.
    this->select({forward ? std::min(selected.start, *current) : std::max(selected.stop, *current), time},
                 true);
}

void FrameLocator::Impl::editCurrentEvent() {
    // Keep the time, because `current` can change while the question is open. The event is looked
    // up again afterwards, since it may be gone by then.
    const Common::Timestamp time = *current;
    const auto name = Questions::instance().enterText("Edit Event", "Please enter a name for this event",
                                                      eventAt(time).value_or(""));
    if (!name || !eventAt(time))
        return;
    RecordingsManager& recordings = *theApplication->recordingsManager();
    // Renaming replaces the event: the old one is removed and one with the new name is added at
    // the same time.
    recordings.removeEvent(time);
    recordings.addEvent(time, true, *name);
    updateButtons();
}

void FrameLocator::Impl::removeCurrentEvent() {
    const Common::Timestamp time = *current;
    const QString name = eventAt(time).value_or("");
    // An event without a name is identified by its time in the question.
    const QString event = name.isEmpty() ? "\n  Time: " + timeText(time) : "\n  Name: " + name;
    if (!Questions::instance().ask(QCoreApplication::applicationName(),
                                   "Are you sure you want to delete the following event:\n" + event, false))
        return;
    theApplication->recordingsManager()->removeEvent(time);
    updateButtons();
}

// Dialogs

void FrameLocator::Impl::enterTime(const QString& title, Common::Timestamp initial,
                                   const std::function<void(Common::Timestamp)>& use) {
    const Application::Settings settings = theApplication->settings();
    // The limits are the ends of the recording and not of the visible range, so a time outside the
    // visible range can be entered.
    DateTimeDialog dialog(&locator, title, initial, settings.TimestampPrecision > 3, recording->start,
                          recording->stop, settings.UseRelativeTime);
    // The recording can be closed while the dialog is open, and the `use` functions dereference it
    // and the range.
    if (dialog.exec() == QDialog::Accepted && recording && range)
        use(dialog.time());
}

void FrameLocator::Impl::showEntered(const TimeRange& entered) {
    // Equal times are accepted. The current time is kept if it lies in the new range, and
    // otherwise moves to the nearer end.
    if (entered.stop < entered.start)
        Questions::instance().warn("Warning",
                                   "Invalid time specified: Start time is greater than stop time.");
    else
        show(entered, *current);
}

// Keys

bool FrameLocator::Impl::isMovable() const {
    return range && current && timeLine->isEnabled();
}

void FrameLocator::Impl::addWindowKeys(QWidget* window) {
    const std::pair<const char*, QPushButton*> buttons[] = {
        {"Ctrl+Alt+Left", panBack},  {"Ctrl+Alt+Right", panForward}, {"Ctrl+Alt+Plus", zoomIn},
        {"Ctrl+Alt+Minus", zoomOut}, {"Ctrl+Alt+N", zoomNone},       {"Ctrl+D", removeEvent},
        {"Ctrl+H", clearSelection},
    };
    for (const auto& [keys, button] : buttons)
        addKeys(keys, window, button);
    addKeys("Ctrl+Left", window, previousEvent, ", Hold Shift to Select");
    addKeys("Ctrl+Right", window, nextEvent, ", Hold Shift to Select");
    // The handlers of these buttons find Shift held down and extend the selection, so the keys
    // need no function of their own.
    onKeys("Ctrl+Shift+Left", window, &locator, [this] { previousEvent->click(); });
    onKeys("Ctrl+Shift+Right", window, &locator, [this] { nextEvent->click(); });

    const auto add = [&](const char* keys, auto action) {
        onKeys(keys, window, &locator, [this, action] {
            // Checked at each key press, because the state changes after the keys have been
            // registered.
            if (isMovable())
                action();
        });
    };
    add("Ctrl+Home", [this] { locator.setCurrentTime(range->start, true); });
    add("Ctrl+End", [this] { locator.setCurrentTime(range->stop, true); });
    const auto stepBy = [this](int part) {
        // A step is a twentieth of the visible range and never leaves it. With 0 to 2000 visible,
        // the step is 100, so going forward from 1950 stops at 2000.
        locator.setCurrentTime(range->clamped(*current + range->length() / part), true);
    };
    add("Ctrl+PgUp", [stepBy] { stepBy(20); });
    add("Ctrl+PgDown", [stepBy] { stepBy(-20); });
    const auto panTo = [this](Common::Timestamp time) {
        // `isMovable` is also true during a review, but the visible range may be panned by keys
        // only when nothing is running, as with the buttons.
        if (!isIdle())
            return;
        const TimeRange shown = range->pannedTo(recordingRange(), time);
        show(shown, shown.start);
    };
    add("Ctrl+Alt+Home", [this, panTo] { panTo(recordingRange().start); });
    add("Ctrl+Alt+End", [this, panTo] { panTo(recordingRange().stop); });
}

void FrameLocator::onArrowKey(const QKeyEvent& event) {
    // Qt can report arrow keys with the keypad modifier, which must not count as a modifier held
    // by the user.
    const Qt::KeyboardModifiers modifiers = event.modifiers() & ~Qt::KeypadModifier;
    const bool selects = modifiers == Qt::ShiftModifier;
    if (!m_impl->isMovable() || (modifiers != Qt::NoModifier && !selects))
        return;
    // The interval is in milliseconds. For example, 40 gives 400'000 ticks.
    const auto step = std::int64_t(theApplication->reviewSettings().StepInterval *
                                   Common::Timestamp::ticksPerSecond / 1000);
    // Any key other than the right arrow counts as a step back, so callers should pass only the
    // two arrow keys.
    const Common::Timestamp time = *m_impl->current + (event.key() == Qt::Key_Right ? step : -step);
    if (selects && m_impl->isIdle())
        m_impl->select({m_impl->anchor, time}, true);
    else
        setCurrentTime(time, true);
}

} // namespace Ostrel
