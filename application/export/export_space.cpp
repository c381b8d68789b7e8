/*
 * Shows the estimated size of an export next to the free space in its folder, with an icon that
 * compares them. estimate() starts two independent jobs: a background query of the free space,
 * polled by a timer, and a SpaceRequiredUpdater, which reports through signals. While m_updater is
 * set, an estimate is running and the icon belongs to its animation; afterwards showStatus() sets
 * the icon from both results. Slow drives must not block the user interface, so an abandoned
 * estimate is destroyed in the background.
 */
#include "application/export/export_space.h"

#include "application/engine/application.h"
#include "application/engine/blocking_work.h"
#include "application/engine/cameras/camera_manager.h"
#include "application/engine/hosting/decoding_step.h"
#include "application/engine/hosting/export_filter_manager.h"
#include "application/engine/library/recordings_manager.h"
#include "application/export/space_required_updater.h"
#include "application/widgets/load_icon.h"
#include "common/common_qt/qt_helper.h"
#include "common/system/raise.h"
#include "common/system/run_in_background.h"

#include <QFile>
#include <QHBoxLayout>
#include <QIcon>
#include <QLabel>
#include <QLineEdit>

#include <algorithm>
#include <tuple>

namespace Ostrel {

namespace {

const QString requiredToolTip = "Estimated space required for the export";

// The name is kept as the object name, from which the constructor makes the label beside the
// field. The width has room for a long value such as "1023.9 MB".
QLineEdit* valueField(const QString& name) {
    auto* field = new QLineEdit;
    field->setObjectName(name);
    field->setReadOnly(true);
    field->setFixedWidth(qMax(75, field->fontMetrics().horizontalAdvance("1023.9 MB") + 12));
    field->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
    return field;
}

// Shows "N/A" if there is no value. The tool tip then gives the general failure, followed by the
// specific error on a second line if there is one.
void showBytes(QLineEdit* field, const std::optional<double>& bytes, const QString& toolTip,
               const QString& failure, const QString& error) {
    field->setText(bytes ? CommonQt::byteSizeText(qint64(*bytes), 1) : "N/A");
    field->setToolTip(CommonQt::plainToolTip(bytes             ? toolTip
                                             : error.isEmpty() ? failure
                                                               : failure + '\n' + error));
}

} // namespace

ExportSpace::ExportSpace()
    : QGroupBox("Space Analysis"),
      m_required(valueField("Required")),
      m_free(valueField("Available")),
      m_status(new QLabel) {
    setToolTip("Estimated space required to complete the export operation\n"
               "(Note: Not available for all formats and not accurate for compressed formats)");
    auto* layout = new QHBoxLayout(this);
    layout->addWidget(new QLabel(m_required->objectName()));
    layout->addWidget(m_required);
    layout->addWidget(new QLabel(m_free->objectName()));
    layout->addWidget(m_free);
    layout->addWidget(m_status);
    layout->addStretch();

    m_busy.setInterval(50);
    // The first tick comes 50 ms after the start and clears the old value, so an estimate that
    // finishes sooner replaces it directly. The picture number then runs 0, 1, 2, 3, 4, 1 and so
    // on, where 0 only means that no tick has happened yet.
    connect(&m_busy, &QTimer::timeout, this, [this] {
        if (m_busyPicture == 0)
            m_required->clear();
        m_busyPicture = m_busyPicture % 4 + 1;
        showIcon(QString("restore_status_%1.ico").arg(m_busyPicture));
    });
    m_freeSpacePollTimer.setInterval(500);
    connect(&m_freeSpacePollTimer, &QTimer::timeout, this, [this] { showFree({}); });
}

ExportSpace::~ExportSpace() {
    abandonUpdater();
}

void ExportSpace::estimate(const ExportSettingsHandle& request) {
    // Comes first so that, if start() fails below, the status is already based on the new folder.
    // If an estimate is still running at this point, showFree() leaves its icon alone.
    queryFreeSpace(request->folder);
    abandonUpdater();
    // start() raises an exception for each request that can't be estimated. Its text ends up in
    // the tool tip of the "N/A" value.
    try {
        start(*request);
    } catch (...) {
        showRequired({}, QString::fromStdString(Common::currentExceptionText()));
    }
}

void ExportSpace::start(const ExportSettings& request) {
    if (request.cameras.empty())
        Common::raiseUnlogged("No cameras are selected");
    if (!request.filter)
        Common::raiseUnlogged("No format is selected");
    if (!request.filter->canCalculateRequiredSpace())
        Common::raiseUnlogged("The selected format cannot calculate required space");
    const auto recording = theApplication->recordingsManager()->activeRecordingInfo();
    if (!recording)
        Common::raiseUnlogged("Invalid recording information");

    // The native format stores frames as they were recorded. Some formats, such as a list of times, don't
    // store any images.
    const bool isNative = ExportFilterManager::isNativeFormat(request.format);
    const bool isConverted = !isNative && request.filter->needsImageData();
    std::vector<SpaceRequiredUpdater::Stream> streams;
    for (const CameraKey key : request.cameras) {
        const CameraHandle camera = theApplication->cameraManager()->reviewCamera(key);
        // The size of frames compressed by a filter or by the camera itself doesn't follow from their data
        // type. The native format keeps them compressed, so their size has to be measured.
        const bool isCompressed = !camera->compressionFilterModule().isEmpty() ||
                                  !SplitConversion(camera->exportConversionWithDecoding()).decoding.empty();
        const bool isMeasured = isNative && isCompressed;
        // A size of 0 stands for a stream whose frames have to be measured. For example, a
        // compressed camera gets 0 in the native format, but in another format it gets the size
        // that the filter calculates from the data type.
        streams.push_back(
            {camera, isMeasured ? 0 : request.filter->bytesPerFrame(camera->recordedDataType(isConverted))});
    }
    // Replaces a time outside the recording by the recording's own start or stop. In a recording
    // from 100 to 200, a start of 50 becomes 100, while a stop of 150 stays.
    const auto withinRecording = [&](Common::Timestamp time, Common::Timestamp otherwise) {
        return time >= recording->start && time <= recording->stop ? time : otherwise;
    };
    m_updater =
        std::make_unique<SpaceRequiredUpdater>(streams, withinRecording(request.startTime, recording->start),
                                               withinRecording(request.stopTime, recording->stop));
    // Shows no percentage before the first tick of the animation, so that a quick estimate doesn't
    // flash one.
    connect(m_updater.get(), &SpaceRequiredUpdater::sigProgress, this, [this](double percent) {
        if (m_busyPicture > 0)
            m_required->setText(QString("%1%").arg(percent, 0, 'f', 0));
    });
    connect(m_updater.get(), &SpaceRequiredUpdater::sigFinished, this, &ExportSpace::onFinished);
    // Started only after both signals are connected, so that none is missed.
    m_updater->start();
    m_required->setToolTip("Calculating estimated space required for the export");
    m_busyPicture = 0;
    m_busy.start();
}

// Does nothing if no estimate is running, so a finished result stays visible.
void ExportSpace::stop() {
    if (!m_updater)
        return;
    abandonUpdater();
    showRequired({}, "Calculation aborted");
}

/// Stops the estimate without waiting for it, because it may be waiting for the recording's drive.
void ExportSpace::abandonUpdater() {
    m_busy.stop();
    if (!m_updater)
        return;
    m_updater->stop();
    // Moving the pointer out also makes isEstimating() return false from here on, and lets
    // onFinished() ignore a late signal.
    destroyInBackground(std::move(m_updater));
}

// If a new estimate has replaced the abandoned one, hasFinished() is asked of the new one, which
// normally is still running. Its own signal comes later.
void ExportSpace::onFinished() {
    // The signal may come from an abandoned estimate that finished just before.
    if (!m_updater || !m_updater->hasFinished())
        return;
    m_busy.stop();
    // Taken out of the member before the result is shown, so that receivers of sigFinished find
    // isEstimating() false and can start another estimate.
    const std::unique_ptr<SpaceRequiredUpdater> updater = std::move(m_updater);
    showRequired(updater->result().bytes, updater->result().error);
    emit sigFinished();
}

void ExportSpace::queryFreeSpace(const QString& folder) {
    // The task gets its own copy of the path and uses nothing of this widget, so it can outlast a
    // change of folder.
    m_freeSpaceQuery = Common::runInBackground([path = QFile::encodeName(folder).toStdString()] {
        std::error_code error;
        const std::filesystem::space_info space = std::filesystem::space(path, error);
        // Some network drives don't report their space.
        if (!error && space.capacity == 0)
            error = std::make_error_code(std::errc::not_supported);
        return std::pair(space, error);
    });
    // Started before the first look at the result, because showFree() stops the timer if the drive
    // has already responded. In the reverse order the timer would go on to poll a result that was
    // already taken.
    m_freeSpacePollTimer.start();
    // Waits briefly, so that a drive that responds at once doesn't first show an error.
    showFree(std::chrono::milliseconds(200));
}

void ExportSpace::showFree(std::chrono::milliseconds timeout) {
    // Show this error until the drive responds. A sleeping drive responds later, and the timer then updates
    // the display.
    std::error_code error = std::make_error_code(std::errc::timed_out);
    std::filesystem::space_info space{};
    if (m_freeSpaceQuery.wait_for(timeout) == std::future_status::ready) {
        // A future gives its result only once, so the polling has to end here.
        std::tie(space, error) = m_freeSpaceQuery.get();
        m_freeSpacePollTimer.stop();
    }
    m_freeBytes = error ? std::nullopt : std::optional(double(space.available));
    showBytes(m_free, m_freeBytes, "Free space available for export",
              "Can't determine free space available for export", QString::fromStdString(error.message()));
    // During an estimate the icon shows the animation. showRequired() updates the status when the
    // estimate ends.
    if (!m_updater)
        showStatus();
}

void ExportSpace::showRequired(const std::optional<double>& bytes, const QString& error) {
    m_requiredBytes = bytes;
    showBytes(m_required, bytes, requiredToolTip, "Cannot calculate required space!", error);
    showStatus();
}

void ExportSpace::showStatus() {
    m_status->setVisible(theApplication->recordingsManager()->activeRecordingInfo() != nullptr);
    // If either value is unknown, the icon is a warning. Exactly as much free space as required
    // counts as enough.
    const bool isEnough = m_freeBytes && m_requiredBytes && *m_freeBytes >= *m_requiredBytes;
    showIcon(isEnough ? "status_good.ico" : "status_warning.ico");
    m_status->setToolTip(
        !m_freeBytes       ? "The free space available for the export could not be determined"
        : !m_requiredBytes ? "The space required for the export could not be determined"
        : isEnough         ? "There appears to be sufficient free space in the destination folder to "
                             "complete the export"
                           : "There may be insuffucient free space in the destination folder to complete "
                             "the export\nFree up some space in this folder or try a different (compressed) "
                             "export format");
}

void ExportSpace::showIcon(const QString& name) {
    m_status->setPixmap(loadIcon(name).pixmap(20, 20));
}

} // namespace Ostrel
