#include "application/shell/window_status_bar.h"

#include "application/engine/cameras/camera_manager.h"
#include "application/engine/library/recordings_manager.h"
#include "application/engine/operation_manager.h"
#include "application/engine/settings.h"
#include "application/widgets/status_bar_label.h"

#include <QDir>
#include <QFileInfo>
#include <QLabel>
#include <QTimer>

namespace Ostrel {

namespace {

/// Returns the current time in the user's time format. For local time and UTC, the date and the fraction of a
/// second are left out.
QString timeOfDay() {
    const QString text = Application::timestampToString(Common::Timestamp::now());
    const unsigned clock = theApplication->settings().TimeStringFormat;
    const bool hasTimeOfDay =
        clock == Application::Settings::Utc || clock == Application::Settings::LocalTime;
    return hasTimeOfDay ? text.section(' ', 1, 1).section('.', 0, 0) : text;
}

} // namespace

WindowStatusBar::WindowStatusBar()
    : m_label(new StatusBarLabel("Latest problem", 0, true)), m_formats(new QLabel), m_clock(new QLabel) {
    QFont large = font();
    large.setPointSize(14);
    setFont(large);
    m_label->setFont(large);
    m_label->setAlignment(Qt::AlignLeft | Qt::AlignVCenter);
    m_label->setIndent(8);
    addWidget(m_label, 1);
    m_formats->setToolTip("Recording formats");
    m_clock->setToolTip("Current time");
    for (QLabel* label : {m_formats, m_clock}) {
        label->setMargin(3);
        label->setIndent(8);
        addPermanentWidget(label);
    }

    auto* everySecond = new QTimer(this);
    connect(everySecond, &QTimer::timeout, this, [this] { showTime(); });
    everySecond->start(1000);
    showTime();
    showFormats();
}

void WindowStatusBar::connectSignals() {
    if (!m_connections.isEmpty())
        return;
    const auto showEvent = [this](const QString& name, Common::Timestamp time) {
        constexpr int duration = 5000;
        showMessage((name.isEmpty() ? QString("Event") : "Event \"" + name + '"') + " added at " +
                        Application::timestampToString(time),
                    duration);
    };
    m_connections += connect(theApplication.get(), &Application::sigMessageLogged, this,
                             &WindowStatusBar::onMessageLogged);
    m_connections += connect(theApplication.get(), &Application::sigMessagesDismissed, this,
                             &WindowStatusBar::onMessagesDismissed);
    m_connections +=
        connect(theApplication.get(), &Application::sigSettingsChanged, this, [this] { showFormats(); });
    const OperationManager* operations = theApplication->operationManager();
    m_connections += connect(operations, &OperationManager::sigNewEvent, this, showEvent);
    m_connections += connect(operations, &OperationManager::sigRecordingSaved, this, [this](QString path) {
        // "Recorded" sounds like a success, and would hide the latest problem. So don't show this message if
        // there was an error, or if a problem has only just been shown.
        if (m_hasFailed || (!m_problem.text.isEmpty() && !m_problemStays.hasExpired()))
            return;
        constexpr int duration = 15000;
        const QFileInfo folder(path);
        // Shorten the path, because there isn't much space.
        const bool isAtHome = folder.path().startsWith(QDir::homePath() + '/');
        const QString location = isAtHome ? '~' + folder.path().mid(QDir::homePath().size()) : folder.path();
        const QString text = "Recorded \"" + folder.fileName() + "\" in " + location;
        constexpr int margins = 16;
        showMessage(fontMetrics().elidedText(text, Qt::ElideRight, m_formats->x() - margins), duration);
    });
    m_connections +=
        connect(operations, &OperationManager::sigStartOperation, this, [this](Operation operation) {
            // Earlier problems no longer matter.
            if (operation == Operation::Record)
                clearProblem();
        });
    const RecordingsManager* recordings = theApplication->recordingsManager();
    m_connections += connect(recordings, &RecordingsManager::sigNewEvent, this, showEvent);
}

void WindowStatusBar::onMessageLogged(Application::Status status, const QString& text, quint64 topic) {
    const Problem problem{status, text, topic};
    if (text.isEmpty()) {
        clearProblem();
    } else if (status != Application::Status::Information) {
        // A less severe problem right after a more severe one is usually caused by it, so hold it back. If it
        // comes later, show it.
        if (status < m_problem.status && !m_problemStays.hasExpired())
            m_heldBack = problem;
        else
            show(problem);
    }
}

void WindowStatusBar::clearProblem() {
    m_hasFailed = false;
    show({});
}

void WindowStatusBar::onMessagesDismissed(quint64 topic) {
    if (m_heldBack.topic == topic)
        m_heldBack = {};
    if (m_problem.topic == topic)
        show(Problem(m_heldBack));
}

void WindowStatusBar::show(const Problem& problem) {
    // A temporary message would hide the problem, and may be about an earlier recording.
    clearMessage();
    constexpr int minDisplayTime = 3000;
    m_problemStays.setRemainingTime(minDisplayTime);
    m_problem = problem;
    m_heldBack = {};
    m_hasFailed |= problem.status == Application::Status::Error;
    // Shorten the text in the middle, because the reason is at the end.
    m_label->setValue(problem.text.isEmpty() ? QString() : timeOfDay() + "  " + problem.text.simplified(),
                      Qt::ElideMiddle);
}

void WindowStatusBar::showFormats() {
    const Application::RecordSettings settings = theApplication->recordSettings();
    QStringList formats;
    for (const FileSink::Settings& sink : settings.FileSinkSettings)
        formats += sink.format;
    m_formats->setText((settings.UseMemoryRecording ? "Memory: " : "") + formats.join(" / "));
}

void WindowStatusBar::showTime() {
    m_clock->setText(timeOfDay());
}

} // namespace Ostrel
