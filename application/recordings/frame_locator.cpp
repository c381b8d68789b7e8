#include "application/recordings/frame_locator.h"

#include "application/engine/application.h"
#include "application/recordings/recordings_manager.h"
#include "application/shell/connections.h"

#include <algorithm>

namespace Ostrel {

struct FrameLocator::Impl {
    Common::OptTimestamp rangeStart;
    Common::OptTimestamp rangeStop;
    Common::OptTimestamp currentTime;
    Common::OptTimestamp firstMark;
    Common::OptTimestamp secondMark;
    Connections connections;
};

FrameLocator::FrameLocator(VideoWindow*) : m_impl(new Impl) {}
FrameLocator::~FrameLocator() = default;

void FrameLocator::connectSignals() {
    if (!m_impl->connections.isEmpty())
        return;
    RecordingsManager* recordings = theApplication->recordingsManager();
    m_impl->connections += connect(recordings, &RecordingsManager::sigActiveRecordingChanged, this,
                                   [this, recordings](const RecordingKey& key) {
                                       if (!theApplication->isReviewPerspective())
                                           return;
                                       reset();
                                       if (const auto recording = recordings->recordingInfo(key)) {
                                           setRange(recording->start, recording->stop);
                                           setCurrentTime(recording->start, true);
                                       }
                                   });
}

void FrameLocator::disconnectSignals() {
    m_impl->connections.clear();
}

Common::OptTimestamp FrameLocator::rangeStart() const {
    return m_impl->rangeStart;
}
Common::OptTimestamp FrameLocator::rangeStop() const {
    return m_impl->rangeStop;
}
Common::OptTimestamp FrameLocator::currentTime() const {
    return m_impl->currentTime;
}
Common::OptTimestamp FrameLocator::selectionStart() const {
    return hasSelection() ? std::min(m_impl->firstMark, m_impl->secondMark) : m_impl->firstMark;
}
Common::OptTimestamp FrameLocator::selectionStop() const {
    return hasSelection() ? std::max(m_impl->firstMark, m_impl->secondMark) : m_impl->secondMark;
}
bool FrameLocator::hasSelection() const {
    return m_impl->firstMark && m_impl->secondMark;
}

bool FrameLocator::setRange(Common::Timestamp start, Common::Timestamp stop) {
    if (stop < start)
        return false;
    m_impl->rangeStart = start;
    m_impl->rangeStop = stop;
    emit sigRangeChanged(start, stop);
    return true;
}

bool FrameLocator::setCurrentTime(Common::Timestamp time, bool) {
    if (!m_impl->rangeStart || !m_impl->rangeStop)
        return false;
    m_impl->currentTime = std::clamp(time, *m_impl->rangeStart, *m_impl->rangeStop);
    emit sigCurrentTimeChanged(*m_impl->currentTime);
    return true;
}

bool FrameLocator::setSelection(Common::Timestamp first, Common::Timestamp second) {
    if (!m_impl->rangeStart || second < first)
        return false;
    m_impl->firstMark = first;
    m_impl->secondMark = second;
    emit sigSelectionChanged(first, second);
    return true;
}

void FrameLocator::clearSelection() {
    m_impl->firstMark.reset();
    m_impl->secondMark.reset();
    emit sigSelectionChanged({}, {});
}

void FrameLocator::addEvent() {}

void FrameLocator::reset() {
    m_impl->rangeStart.reset();
    m_impl->rangeStop.reset();
    m_impl->currentTime.reset();
    clearSelection();
}

void FrameLocator::updateTimeLabels() {}
void FrameLocator::setReviewing(bool) {}

void FrameLocator::onReviewTimeChanged(Common::Timestamp time) {
    m_impl->currentTime = time;
}

} // namespace Ostrel
