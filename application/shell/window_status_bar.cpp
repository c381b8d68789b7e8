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

/// Without the date and the fraction of a second, where the user's clock has a time of day.
QString timeOfDay() {
    const QString text = Application::timestampToString(Common::Timestamp::now());
    const unsigned clock = theApplication->settings().TimeStringFormat;
    const bool hasTimeOfDay =
        clock == Application::Settings::Utc || clock == Application::Settings::LocalTime;
    return hasTimeOfDay ? text.section(' ', 1, 1).section('.', 0, 0) : text;
}

/// The one of which the message tells why it doesn't start, or 0.
CameraKey refusedCamera(const QString& message) {
    for (const auto& [key, camera] : theApplication->cameraManager()->cameras(false))
        if (!camera->refusal().isEmpty() && message == camera->name() + ": " + camera->refusal())
            return key;
    return 0;
}

} // namespace

WindowStatusBar::WindowStatusBar()
    : m_problem(new StatusBarLabel("Latest problem", 0, true)), m_formats(new QLabel), m_clock(new QLabel) {
    QFont large = font();
    large.setPointSize(14);
    setFont(large);
    m_problem->setFont(large);
    m_problem->setAlignment(Qt::AlignLeft | Qt::AlignVCenter);
    m_problem->setIndent(8);
    addWidget(m_problem, 1);
    m_formats->setToolTip("Recording formats");
    m_clock->setToolTip("Current time");
    for (QLabel* label : {m_formats, m_clock}) {
        label->setMargin(3);
        label->setIndent(8);
        addPermanentWidget(label);
    }

    auto* everySecond = new QTimer(this);
    connect(everySecond, &QTimer::timeout, this, [this] {
        showTime();
        showHeldBack();
    });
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
    m_connections +=
        connect(theApplication.get(), &Application::sigSettingsChanged, this, [this] { showFormats(); });
    const OperationManager* operations = theApplication->operationManager();
    m_connections += connect(operations, &OperationManager::sigNewEvent, this, showEvent);
    m_connections += connect(operations, &OperationManager::sigRecordingSaved, this, [this](QString path) {
        // Whoever reads "Recorded" takes it for a success, and doesn't see what has just been said.
        if (m_hasFailed || (!m_problem->value().isEmpty() && !m_problemStays.hasExpired()))
            return;
        constexpr int duration = 15000;
        const QFileInfo folder(path);
        // There is not much room.
        const bool isAtHome = folder.path().startsWith(QDir::homePath() + '/');
        const QString place = isAtHome ? '~' + folder.path().mid(QDir::homePath().size()) : folder.path();
        showMessage("Recorded \"" + folder.fileName() + "\" in " + place, duration);
    });
    m_connections +=
        connect(operations, &OperationManager::sigStartOperation, this, [this](Operation operation) {
            // What went wrong before is over.
            if (operation == Operation::Record)
                onMessageLogged(Application::Status::Information, {});
        });
    const RecordingsManager* recordings = theApplication->recordingsManager();
    m_connections += connect(recordings, &RecordingsManager::sigNewEvent, this, showEvent);
    m_connections +=
        connect(recordings, &RecordingsManager::sigOpeningFailed, this, [this] { m_isFailedOpening = true; });
    m_connections += connect(recordings, &RecordingsManager::sigActiveRecordingChanged, this,
                             [this](const RecordingKey& key) {
                                 // That another one could not be opened is over.
                                 if (!key.isEmpty() && m_isFailedOpening)
                                     onMessageLogged(Application::Status::Information, {});
                             });
}

void WindowStatusBar::onMessageLogged(Application::Status status, const QString& text) {
    const bool isCleared = text.isEmpty();
    // What comes right after a graver one mostly follows from it. Later it is news.
    const bool isHeldBack = status < m_problemStatus && !m_problemStays.hasExpired();
    if (!isCleared && status == Application::Status::Information)
        return;
    if (!isCleared && isHeldBack) {
        m_heldBack = text;
        m_heldBackStatus = status;
        return;
    }
    // It hides all else, and may speak of an earlier recording.
    clearMessage();
    constexpr int shownAlone = 3000;
    m_problemStays.setRemainingTime(shownAlone);
    m_problemStatus = status;
    m_isFailedOpening = false;
    m_heldBack.clear();
    m_refusedCamera = refusedCamera(text);
    m_hasFailed = !isCleared && (m_hasFailed || status == Application::Status::Error);
    // The reason comes last.
    m_problem->setValue(isCleared ? QString() : timeOfDay() + "  " + text.simplified(), Qt::ElideMiddle);
}

void WindowStatusBar::showHeldBack() {
    if (m_heldBack.isEmpty() || m_refusedCamera == 0)
        return;
    const CameraHandle camera = theApplication->cameraManager()->camera(m_refusedCamera);
    if (camera && !camera->refusal().isEmpty())
        return;
    m_problemStays.setRemainingTime(0);
    onMessageLogged(m_heldBackStatus, QString(m_heldBack));
}

void WindowStatusBar::showFormats() {
    QStringList formats;
    for (const FileSink::Settings& sink : theApplication->recordSettings().FileSinkSettings)
        formats += sink.format;
    m_formats->setText(formats.join(" / "));
}

void WindowStatusBar::showTime() {
    m_clock->setText(timeOfDay());
}

} // namespace Ostrel
