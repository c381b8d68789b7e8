#include "benchmarks/recording/engine_recording.h"

#include "application/engine/displays.h"
#include "application/engine/hosting/export_filter_manager.h"
#include "application/engine/hosting/export_filter_wrapper.h"
#include "application/engine/operations/camera_manager.h"
#include "application/engine/operations/camera_settings.h"
#include "application/engine/operations/operation_manager.h"
#include "application/engine/review/recordings_manager.h"
#include "application/engine/settings.h"
#include "benchmarks/recording/module_recording.h"
#include "benchmarks/recording/tireless_cameras.h"
#include "common/data/video_data_type.h"
#include "common/system/raise.h"
#include "common/system/stopwatch.h"

#include <boost/make_shared.hpp>

#include <QCoreApplication>

#include <fcntl.h>
#include <unistd.h>

using namespace Ostrel;

namespace {

struct AllSelected : Displays {
    std::set<CameraKey> selectedCameras() override { return selected; }
    std::set<CameraKey> selected;
};

void flush(const QString& path) {
    const int file = open(path.toLocal8Bit(), O_RDWR);
    fdatasync(file);
    close(file);
}

} // namespace

struct EngineRecording::Impl {
    AllSelected* displays = new AllSelected;
};

EngineRecording::EngineRecording(const std::string& folder) : m_impl(new Impl) {
    Displays::install(std::unique_ptr<Displays>(m_impl->displays));
    theApplication = boost::make_shared<Application>();
    const QString format = ExportFilterManager::nativeFormatName();
    const auto filter =
        boost::make_shared<ExportFilterWrapper>(format, REELFILE, theApplication.get(), Operation::Record);
    filter->filter()->setSetting(cacheSizeName, cacheSize);
    filter->saveSettings();

    Application::RecordSettings settings;
    settings.FileSinkSettings = {{format, QString::fromStdString(folder), 0, false, false}};
    settings.MemoryLimit = 100;
    theApplication->setRecordSettings(settings);
    theApplication->createManagers();
    theApplication->operationManager()->connectSignals();
    theApplication->cameraManager()->connectSignals();
}

EngineRecording::~EngineRecording() {
    theApplication->close();
    theApplication.reset();
    Displays::install(nullptr);
}

double EngineRecording::record(const RandomData& data, std::uint32_t width, std::uint32_t height,
                               std::uint64_t frames, int cameras) {
    tirelessCameras.dataType =
        Common::VideoDataType::create(8, width, width, height, Common::VideoFormat::Monochrome);
    const std::uint64_t frameSize = tirelessCameras.dataType->getSize(true);
    tirelessCameras.images.clear();
    for (std::uint64_t i = 0; i < data.size() / frameSize; ++i)
        tirelessCameras.images.push_back(data.frame(i, frameSize));
    tirelessCameras.frames = frames;
    tirelessCameras.finished = 0;

    CameraManager& manager = *theApplication->cameraManager();
    std::set<CameraKey>& keys = m_impl->displays->selected;
    for (int i = 0; i < cameras; ++i) {
        Camera::Settings settings;
        settings.Name = QStringLiteral("Camera %1").arg(i + 1);
        settings.DriverModule = "tireless_camera.dll";
        keys.insert(manager.addCamera(settings));
    }

    OperationManager& operations = *theApplication->operationManager();
    Common::Stopwatch stopwatch(true);
    operations.startRecording();
    while (tirelessCameras.finished < cameras)
        QCoreApplication::processEvents(QEventLoop::AllEvents | QEventLoop::WaitForMoreEvents);
    operations.stop(false);
    while (operations.isRecording(0))
        QCoreApplication::processEvents(QEventLoop::AllEvents | QEventLoop::WaitForMoreEvents);
    RecordingsManager& recordings = *theApplication->recordingsManager();
    const auto recording = recordings.activeRecordingInfo();
    if (!recording)
        Common::raise("There is no recording.");
    flush(recording->path);
    const double seconds = stopwatch.elapsedSeconds();

    manager.deleteCameras(keys);
    keys.clear();
    recordings.deleteRecordings({recordings.activeRecordingKey()});
    for (const auto& stream : *recording->cameraData)
        if (stream->frameCount != frames)
            Common::raise("Frames are missing.");
    return seconds;
}
