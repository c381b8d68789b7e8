/*
 * Lets the user choose which part of a recording is exported. The selected type decides where
 * start() and stop() get their times: the timeline types ask the locator on each call, a custom
 * range uses the times stored in its two ends, and the entire recording gives no times at all.
 * Changes to the stored times are followed by completeCustomRange(), which keeps them within the
 * recording, and then by updateControls(). sigChanged is emitted when the user changes the range,
 * or when the locator changes one that depends on it.
 */
#include "application/export/export_time_range.h"

#include "application/engine/library/recordings_manager.h"
#include "application/engine/settings.h"
#include "application/recordings/frame_locator.h"
#include "application/widgets/connections.h"
#include "common/system/time_span.h"

#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QPushButton>
#include <QSignalBlocker>
#include <QVBoxLayout>

namespace Ostrel {

ExportTimeRange::ExportTimeRange(FrameLocator* locator)
    : QGroupBox("Time Range Type"), m_locator(locator), m_types(new QComboBox) {
    setToolTip("Set the export time range");
    m_types->setToolTip("Choose a time range");
    m_types->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    connect(m_types, qOverload<int>(&QComboBox::activated), this, [this] {
        setType(Type(m_types->currentData().toInt()));
        emit sigChanged();
    });

    auto* layout = new QVBoxLayout(this);
    layout->addWidget(m_types);
    layout->addWidget(makeEnd(m_start, "Start", "beginning", &FrameLocator::rangeStart));
    layout->addWidget(makeEnd(m_stop, "Stop", "end", &FrameLocator::rangeStop));
    // Gives both check boxes the same minimum width, so that the labels after them line up.
    m_stop.atTimeline->setMinimumWidth(m_start.atTimeline->sizeHint().width());
    // Make the group wide enough for a custom range, which is hidden at first.
    setMinimumWidth(minimumSizeHint().width());
    fillTypes();
    updateControls();
}

// Builds the controls for one end of the custom range. Their handlers keep a reference to the
// given end, so it must live as long as they do.
QGroupBox* ExportTimeRange::makeEnd(End& end, const QString& name, const QString& side,
                                    TimeOfLocator timelineEnd) {
    // The time is completed before the controls are updated, so that the label shows the corrected
    // time and receivers of the signal read it.
    const auto setTo = [this, &end](const Common::OptTimestamp& time) {
        end.time = time;
        completeCustomRange();
        updateControls();
        emit sigChanged();
    };
    const QString time = name.toLower() + " time";

    end.atTimeline = new QCheckBox("Timeline " + name);
    end.atTimeline->setToolTip(
        QString("Check to set the export %1 to the %2 of the timeline").arg(time, side));
    // Checking the box copies the timeline's end once; the time doesn't follow the timeline
    // afterwards. Unchecking keeps the time and makes the "Set" button available again.
    connect(end.atTimeline, &QCheckBox::clicked, this, [this, &end, setTo, timelineEnd](bool isChecked) {
        setTo(isChecked ? (m_locator->*timelineEnd)() : end.time);
    });

    end.label = new QLabel("Not Specified");
    end.label->setFrameStyle(int(QFrame::Box) | int(QFrame::Sunken));
    end.label->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
    end.label->setMinimumWidth(150);
    end.label->setMargin(2);
    end.label->setToolTip("Export " + time);

    end.set = new QPushButton("Set");
    end.set->setFixedWidth(qMax(30, end.set->fontMetrics().horizontalAdvance("Set") + 12));
    end.set->setToolTip(QString("Set the export %1 to the current timeline time").arg(time));
    connect(end.set, &QPushButton::clicked, this, [this, setTo] { setTo(m_locator->currentTime()); });

    end.group = new QGroupBox(name + " Time");
    auto* layout = new QHBoxLayout(end.group);
    layout->addWidget(end.atTimeline);
    layout->addWidget(end.label);
    layout->addWidget(end.set);
    layout->addStretch();
    return end.group;
}

void ExportTimeRange::connectSignals(Connections& connections) {
    // Only the entire timeline depends on the visible range. A custom range keeps its stored
    // times.
    connections += connect(m_locator, &FrameLocator::sigRangeChanged, this, [this] {
        if (m_type == EntireTimeline)
            emit sigChanged();
    });
    connections += connect(m_locator, &FrameLocator::sigSelectionChanged, this, [this] {
        // Read before fillTypes(), which changes the type to the entire recording if the selection
        // has gone. The exported range has changed in that case too, so the signal is still
        // emitted.
        const bool wasSelection = m_type == Selection;
        fillTypes();
        if (wasSelection)
            emit sigChanged();
    });
}

void ExportTimeRange::fillTypes() {
    const QSignalBlocker blocker(m_types);
    m_types->clear();
    m_types->addItem("Entire Recording", EntireRecording);
    m_types->addItem("Entire Timeline", EntireTimeline);
    if (m_locator->hasSelection())
        m_types->addItem("Timeline Selection", Selection);
    m_types->addItem("Timeline Current Time (One Frame)", CurrentTime);
    m_types->addItem("Custom Range", CustomRange);
    // The selection is only listed while there is one, so the current type may be missing. The
    // index then falls back to 0, which has to remain the entire recording to match the type set
    // below.
    const int index = m_types->findData(m_type);
    m_types->setCurrentIndex(qMax(0, index));
    if (index < 0)
        setType(EntireRecording);
}

void ExportTimeRange::setType(Type type) {
    // start() and stop() depend on m_type, so they must be read before it changes. Coming from the
    // current time, both ends get that time. Coming from the entire recording, both are empty and
    // completeCustomRange() fills in the recording's ends.
    if (type == CustomRange && m_type != CustomRange) {
        // Start with the range that was selected before.
        const Common::OptTimestamp start = this->start(), stop = this->stop();
        m_start.time = start;
        m_stop.time = stop;
    }
    m_type = type;
    // Unchecking by code doesn't emit clicked(), so the stored times stay and no change is
    // reported.
    m_start.atTimeline->setChecked(false);
    m_stop.atTimeline->setChecked(false);
    completeCustomRange();
    updateControls();
}

void ExportTimeRange::onRecordingChanged() {
    fillTypes();
    // Setting the same type again keeps the custom times that fit the new recording and replaces
    // the others. No signal is emitted for this.
    setType(m_type);
}

// Without a recording, both times are cleared. Otherwise a missing or outside time is replaced by
// its own end of the recording: if that runs from 100 to 200, a time of 250 becomes 100 as the
// start but 200 as the stop.
void ExportTimeRange::completeCustomRange() {
    const auto recording = theApplication->recordingsManager()->activeRecordingInfo();
    const auto complete = [&](End& end, Common::Timestamp RecordingInfo::*otherwise) {
        if (!recording)
            end.time.reset();
        else if (!end.time || *end.time < recording->start || *end.time > recording->stop)
            end.time = (*recording).*otherwise;
    };
    complete(m_start, &RecordingInfo::start);
    complete(m_stop, &RecordingInfo::stop);
}

Common::OptTimestamp ExportTimeRange::timeOf(const End& end, TimeOfLocator timelineEnd,
                                             TimeOfLocator selectionEnd) const {
    switch (m_type) {
    case CurrentTime:
        // Both ends get the same time, which makes the range a single frame.
        return m_locator->currentTime();
    case EntireRecording:
        break;
    case EntireTimeline:
        return (m_locator->*timelineEnd)();
    case CustomRange:
        return end.time;
    case Selection:
        return (m_locator->*selectionEnd)();
    }
    return {};
}

Common::OptTimestamp ExportTimeRange::start() const {
    return timeOf(m_start, &FrameLocator::rangeStart, &FrameLocator::selectionStart);
}

Common::OptTimestamp ExportTimeRange::stop() const {
    return timeOf(m_stop, &FrameLocator::rangeStop, &FrameLocator::selectionStop);
}

void ExportTimeRange::updateLabels() {
    const Application::Settings settings = theApplication->settings();
    const auto recording = theApplication->recordingsManager()->activeRecordingInfo();
    // With relative times, the label shows the time since the start of the recording: an end 90
    // seconds after it is shown as a span of 90 seconds.
    for (const End* end : {&m_start, &m_stop}) {
        if (!end->time || !recording)
            end->label->setText("Not Specified");
        else if (settings.UseRelativeTime)
            end->label->setText(QString::fromUtf8(Common::TimeSpan(recording->start, *end->time)
                                                      .toString(unsigned(settings.TimestampPrecision), false)
                                                      .c_str()));
        else
            end->label->setText(Application::timestampToString(*end->time, settings));
    }
}

void ExportTimeRange::setIdle(bool idle) {
    m_isIdle = idle;
    updateControls();
}

void ExportTimeRange::updateControls() {
    m_types->setEnabled(m_isIdle);
    for (const End* end : {&m_start, &m_stop}) {
        // While an end is taken from the timeline, its time can't be set by hand. Its label is
        // disabled as well, but unlike the buttons it doesn't depend on whether the program is
        // idle.
        const bool isFree = !end->atTimeline->isChecked();
        end->group->setVisible(m_type == CustomRange);
        end->atTimeline->setEnabled(m_isIdle);
        end->set->setEnabled(m_isIdle && isFree);
        end->label->setEnabled(isFree);
    }
    updateLabels();
}

} // namespace Ostrel
