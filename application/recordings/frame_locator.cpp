/*
 * Keeps the times of the time line consistent: the open recording, the visible range, the current
 * time and the selection. The setters check or clamp their input, store it, refresh labels, lines
 * and buttons, and then emit signals. `setRange` and `moveTo` call each other, because a new range
 * can displace the current time and a new time can lie outside the visible range. Opening a
 * recording sets the range first and then the time. The current time is also kept in the
 * configuration between runs.
 */
#include "application/recordings/frame_locator.h"

#include "application/engine/configuration_file.h"
#include "application/engine/library/recordings_manager.h"
#include "application/engine/operation_manager.h"
#include "application/engine/settings.h"
#include "application/recordings/recording_line.h"
#include "application/recordings/time_line.h"
#include "application/widgets/connections.h"
#include "application/widgets/status_bar_label.h"
#include "common/system/time_span.h"

namespace Ostrel {

FrameLocator::FrameLocator(QWidget* window) : m_impl(new Impl(*this)) {
    // A missing value reads as 0, which is also what `saveTime` writes when there is no current
    // time. Both leave `current` unset.
    if (const qlonglong time = ConfigurationFile("FrameLocator").value("Time").toLongLong())
        m_impl->current = Common::Timestamp(time);
    // The keys are connected to buttons and to the time line, so `build` has to create these
    // first.
    m_impl->build();
    m_impl->addWindowKeys(window);
}

FrameLocator::~FrameLocator() = default;

void FrameLocator::Impl::saveTime() const {
    ConfigurationFile("FrameLocator").setValue("Time", qlonglong(current ? current->ticks() : 0));
}

void FrameLocator::connectSignals() {
    Connections& connections = m_impl->connections;
    // Calling this again without `disconnectSignals` in between would otherwise run each handler
    // twice.
    if (!connections.isEmpty())
        return;
    const auto updateButtons = [this] { m_impl->updateButtons(); };
    const OperationManager* operations = theApplication->operationManager();
    connections +=
        connect(operations, &OperationManager::sigStartOperation, this, [this](Operation operation) {
            if (operation == Operation::Live)
                reset();
            // `reset` returns early if no range is set, so the buttons are updated here in any
            // case.
            m_impl->updateButtons();
        });
    connections += connect(operations, &OperationManager::sigStopOperation, this, updateButtons);
    const RecordingsManager* recordings = theApplication->recordingsManager();
    connections += connect(recordings, &RecordingsManager::sigActiveRecordingChanged, this,
                           [this](const RecordingKey& key) {
                               if (theApplication->isReviewPerspective())
                                   m_impl->openRecording(key);
                           });
    connections += connect(recordings, &RecordingsManager::sigNewEvent, this, updateButtons);
    connections += connect(theApplication.get(), &Application::sigSettingsChanged, this,
                           &FrameLocator::updateTimeLabels);
}

void FrameLocator::disconnectSignals() {
    m_impl->connections.clear();
    // Save the time now, because no destructors run if the program exits at the end of the desktop session.
    m_impl->saveTime();
}

// Displayed state

Common::OptTimestamp FrameLocator::rangeStart() const {
    return m_impl->range ? Common::OptTimestamp(m_impl->range->start) : boost::none;
}
Common::OptTimestamp FrameLocator::rangeStop() const {
    return m_impl->range ? Common::OptTimestamp(m_impl->range->stop) : boost::none;
}
Common::OptTimestamp FrameLocator::currentTime() const {
    return m_impl->current;
}
Common::OptTimestamp FrameLocator::selectionStart() const {
    return m_impl->selection ? Common::OptTimestamp(m_impl->selection->range().start) : boost::none;
}
Common::OptTimestamp FrameLocator::selectionStop() const {
    return m_impl->selection ? Common::OptTimestamp(m_impl->selection->range().stop) : boost::none;
}
bool FrameLocator::hasSelection() const {
    return m_impl->selection.has_value();
}

bool FrameLocator::Impl::isIdle() const {
    return theApplication->operationManager()->isIdle(0);
}

// Finds only an event at exactly this time. An event without a name gives an empty string, so
// callers must distinguish that from no value.
std::optional<QString> FrameLocator::Impl::eventAt(Common::Timestamp time) const {
    if (!recording)
        return {};
    const auto event = recording->events.find(time);
    return event == recording->events.end() ? std::nullopt : std::optional(event->second);
}

QString FrameLocator::Impl::timeText(Common::Timestamp time) const {
    const Application::Settings settings = theApplication->settings();
    // Relative times count from the start of the recording or, if none is open, from the start of
    // the visible range. Without either, the absolute time is shown.
    if (settings.UseRelativeTime && (recording || range))
        return durationText({recording ? recording->start : range->start, time});
    return Application::timestampToString(time, settings);
}

QString FrameLocator::Impl::durationText(const TimeRange& shown) const {
    const int digits = std::clamp(theApplication->settings().TimestampPrecision, 0, 6);
    return QString::fromUtf8(
        Common::TimeSpan(shown.start, shown.stop).toString(unsigned(digits), false).c_str());
}

void FrameLocator::updateTimeLabels() {
    m_impl->updateLabels();
}

void FrameLocator::Impl::updateLabels() {
    const auto text = [this](const Common::OptTimestamp& time, const char* none) {
        return time ? timeText(*time) : QString(none);
    };
    startLabel->setValue(text(locator.rangeStart(), "[No start time]"), Qt::ElideLeft);
    // Before a recording is opened, `current` is the time from the last run of the program.
    currentLabel->setValue(text(range ? current : boost::none, "[No current time]"), Qt::ElideLeft);
    stopLabel->setValue(text(locator.rangeStop(), "[No stop time]"), Qt::ElideLeft);
}

void FrameLocator::Impl::updateLines() {
    recordingLine->update();
    timeLine->update();
}

// Changes

bool FrameLocator::setRange(Common::Timestamp start, Common::Timestamp stop) {
    TimeRange range{start, stop};
    if (m_impl->recording) {
        // Times this close to one end of the recording mean the end itself.
        constexpr std::int64_t tolerance = 10;
        // With a recording that starts at tick 1000, a start of 1009 becomes 1000 but 1010 stays.
        // Starts before the recording also become 1000, and the stop is treated likewise at the
        // other end.
        const TimeRange whole = m_impl->recordingRange();
        if (range.start < whole.start + tolerance)
            range.start = whole.start;
        if (range.stop > whole.stop - tolerance)
            range.stop = whole.stop;
    }
    // Both orders are checked. A start of 1008 with a stop of 1005 would look valid after the
    // start has moved to 1000, and a stop of 900 is too early only compared with the adjusted
    // start.
    if (stop < start || range.stop < range.start)
        return false;
    // Store the range before calling `moveTo`, which tests and clamps against it.
    m_impl->range = range;
    if (theApplication->operationManager()->isAcquiring(0))
        m_impl->current = range.stop;
    else if (m_impl->current && !range.contains(*m_impl->current))
        m_impl->moveTo(range.start, false);
    if (auto& selection = m_impl->selection) {
        // Clamp the two marks separately, so that they keep the order in which they were set. A
        // selection entirely outside the new range is dropped, which can also happen when `moveTo`
        // pans.
        if (range.overlaps(selection->range()))
            selection = Impl::Marks{range.clamped(selection->first), range.clamped(selection->second)};
        else
            selection.reset();
    }
    m_impl->updateLabels();
    m_impl->updateButtons();
    m_impl->emitSelection();
    emit sigRangeChanged(range.start, range.stop);
    return true;
}

bool FrameLocator::setCurrentTime(Common::Timestamp time, bool updateEvents) {
    // A running review of the selection would stop outside of it.
    if (m_impl->isReviewing && m_impl->selection && !m_impl->selection->range().contains(time))
        return false;
    const bool isSet = m_impl->moveTo(time, true);
    // The event buttons depend on whether there is an event at the current time.
    if (isSet && updateEvents)
        m_impl->updateButtons();
    return isSet;
}

void FrameLocator::onReviewTimeChanged(Common::Timestamp time) {
    // Neither emits `sigCurrentTimeChanged`, which would make the review follow its own progress,
    // nor updates the buttons.
    m_impl->moveTo(time, false);
}

bool FrameLocator::Impl::moveTo(Common::Timestamp time, bool notify) {
    if (!range)
        return false;
    // An open recording allows times outside the visible range, which is then panned. Without a
    // recording, the range itself is the limit.
    time = recording ? recordingRange().clamped(time) : range->clamped(time);
    // Set `current` before panning. `setRange` would find the old time outside the new page and
    // move to the start of the page instead. The anchor, where a selection with Shift begins,
    // follows each ordinary move.
    current = anchor = time;
    if (recording && !range->contains(time)) {
        const TimeRange page = range->pannedTo(recordingRange(), time);
        locator.setRange(page.start, page.stop);
    }
    updateLabels();
    updateLines();
    if (!notify)
        return true;
    emit locator.sigCurrentTimeChanged(time);
    const std::optional<QString> event = eventAt(time);
    QString text;
    if (event)
        text = (event->isEmpty() ? QString("Event") : "Event \"" + *event + '"') + " at " + timeText(time);
    // An empty text is sent too, so that the description of the previous event disappears.
    emit locator.sigStatusMessage(text);
    return true;
}

void FrameLocator::Impl::show(const TimeRange& shown, Common::Timestamp time) {
    // `setRange` can adjust the ends, so the time is clamped to the stored range and not to
    // `shown`. It then lies in the visible range, and `moveTo` doesn't pan again.
    if (locator.setRange(shown.start, shown.stop))
        locator.setCurrentTime(range->clamped(time), true);
}

bool FrameLocator::setSelection(Common::Timestamp first, Common::Timestamp second) {
    const std::optional<TimeRange>& range = m_impl->range;
    // Unlike `select`, this rejects unsorted times and times outside the visible range instead of
    // adjusting them, and it doesn't move the current time.
    if (!range || second < first || !range->contains(first) || !range->contains(second))
        return false;
    m_impl->selection = Impl::Marks{first, second};
    m_impl->updateButtons();
    m_impl->emitSelection();
    return true;
}

void FrameLocator::Impl::select(const Marks& marks, bool notify) {
    if (!range || !isIdle())
        return;
    // The first mark is the fixed end and the second the moving one, so the second can be the
    // earlier time.
    selection = Marks{recordingRange().clamped(marks.first), recordingRange().clamped(marks.second)};
    const TimeRange selected = selection->range();
    // Extend the visible range to show the entire selection.
    if (!range->contains(selected.start) || !range->contains(selected.stop))
        locator.setRange(std::min(range->start, selected.start), std::max(range->stop, selected.stop));
    // `moveTo` sets the anchor to the moving end. Put it back on the fixed end afterwards, or the
    // next step with Shift would start a new selection there.
    moveTo(selection->second, notify);
    anchor = selection->first;
    if (!notify)
        return;
    updateButtons();
    emitSelection();
}

void FrameLocator::clearSelection() {
    m_impl->selection.reset();
    m_impl->updateButtons();
    m_impl->emitSelection();
}

void FrameLocator::Impl::emitSelection() {
    updateLines();
    if (selection)
        emit locator.sigSelectionChanged(selection->first, selection->second);
    else
        emit locator.sigSelectionChanged({}, {});
}

void FrameLocator::reset() {
    // Keep the saved time until a recording is opened.
    if (!m_impl->range)
        return;
    m_impl->forget();
    // `current` is empty now, so this stores 0 and the next run doesn't return to the old time.
    m_impl->saveTime();
}

void FrameLocator::Impl::forget() {
    recording.reset();
    range.reset();
    current.reset();
    updateLabels();
    // Comes last because it updates the buttons and emits a signal, and receivers should find all
    // times cleared.
    locator.clearSelection();
}

void FrameLocator::Impl::openRecording(const RecordingKey& key) {
    const Common::OptTimestamp last = current;
    const auto opened = theApplication->recordingsManager()->recordingInfo(key);
    // A recording whose start is the default timestamp is treated like one that wasn't found.
    if (!opened || opened->start == Common::Timestamp()) {
        forget();
        return;
    }
    // Assign the recording first, because `recordingRange` and the limits in `setRange` depend on
    // it. The previous time is kept if the new recording contains it.
    recording = opened;
    show(recordingRange(), last && recordingRange().contains(*last) ? *last : recording->start);
}

void FrameLocator::setReviewing(bool reviewing) {
    m_impl->isReviewing = reviewing;
    m_impl->updateButtons();
}

} // namespace Ostrel
