/*
 * Runs the recording engine without a window and times it. The constructor of `Engine` sets up the
 * application and its target folder, `record` adds cameras, records and removes them again, and
 * the destructor shuts the application down. The frames come from a driver that shares the global
 * `tirelessCameras` with this code: `record` fills it in before it adds cameras, and the driver
 * counts in `finished` how many cameras have delivered everything. Only the part from the start of
 * the recording to the flush is timed.
 */
#include "benchmarks/recording/engine_recording.h"

#include "application/engine/cameras/camera_manager.h"
#include "application/engine/cameras/camera_settings.h"
#include "application/engine/displays.h"
#include "application/engine/hosting/export_filter_manager.h"
#include "application/engine/hosting/export_filter_wrapper.h"
#include "application/engine/library/recordings_manager.h"
#include "application/engine/operation_manager.h"
#include "application/engine/settings.h"
#include "benchmarks/recording/clip_frames.h"
#include "benchmarks/recording/module_recording.h"
#include "benchmarks/tireless_cameras.h"
#include "common/data/video_data_type.h"
#include "common/system/raise.h"
#include "common/system/stopwatch.h"

#include <boost/make_shared.hpp>

#include <QCoreApplication>

#include <fcntl.h>
#include <unistd.h>

using namespace Ostrel;

namespace {

// Takes the place of a window: the selected cameras are those that `Engine::record` has put into
// `selected`.
struct AllSelected : Displays {
    std::set<CameraKey> selectedCameras() override { return selected; }
    std::set<CameraKey> selected;
};

// `fdatasync` works on the whole file and not on the writes of one descriptor, so a new descriptor
// also flushes what the engine wrote.
void flush(const QString& path) {
    const int file = open(path.toLocal8Bit(), O_RDWR);
    fdatasync(file);
    close(file);
}

/// The engine, recording into a folder.
class Engine {
public:
    explicit Engine(const std::string& folder);
    ~Engine();
    double record(std::vector<Common::BufferHandle> images, const Video& video, const QString& codec = {});

private:
    // Owned by `Displays` once the constructor has installed it. This pointer only gives `record`
    // access to the selection.
    AllSelected* const m_displays = new AllSelected;
};

Engine::Engine(const std::string& folder) {
    Displays::install(std::unique_ptr<Displays>(m_displays));
    theApplication = boost::make_shared<Application>();
    const QString format = ExportFilterManager::nativeFormatName();
    const auto filter =
        boost::make_shared<ExportFilterWrapper>(format, REELFILE, theApplication.get(), Operation::Record);
    // The same cache size as in `recordThroughModule`, so that the two can be compared.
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

// Undoes the constructor in reverse order, so that the displays outlast the application.
Engine::~Engine() {
    theApplication->close();
    theApplication.reset();
    Displays::install(nullptr);
}

double Engine::record(std::vector<Common::BufferHandle> images, const Video& video, const QString& codec) {
    // The cameras share the frames: 2000 frames from 8 cameras are 250 each. A remainder would not
    // be recorded, so the number should be divisible.
    const std::uint64_t frames = video.frames / video.cameras;
    tirelessCameras.dataType = Common::VideoDataType::create(8, video.width, video.width, video.height,
                                                             Common::VideoFormat::Monochrome);
    tirelessCameras.images = std::move(images);
    tirelessCameras.frames = frames;
    // The count of an earlier run would end the wait below at once.
    tirelessCameras.finished = 0;

    CameraManager& manager = *theApplication->cameraManager();
    std::set<CameraKey>& keys = m_displays->selected;
    for (int i = 0; i < video.cameras; ++i) {
        Camera::Settings settings;
        settings.Name = QStringLiteral("Camera %1").arg(i + 1);
        settings.DriverModule = "tireless_camera.dll";
        settings.CompressionFilterModule = codec;
        keys.insert(manager.addCamera(settings));
    }

    OperationManager& operations = *theApplication->operationManager();
    Common::Stopwatch stopwatch(true);
    operations.startRecording();
    // A camera counts as finished when it is asked for another frame after its last one. Stopping
    // earlier could cut off frames.
    while (tirelessCameras.finished < video.cameras)
        QCoreApplication::processEvents(QEventLoop::AllEvents | QEventLoop::WaitForMoreEvents);
    operations.stop(false);
    // The recording can go on for a while after `stop`, and has to end before its file is flushed.
    while (operations.isRecording(0))
        QCoreApplication::processEvents(QEventLoop::AllEvents | QEventLoop::WaitForMoreEvents);
    RecordingsManager& recordings = *theApplication->recordingsManager();
    const auto recording = recordings.activeRecordingInfo();
    if (!recording)
        Common::raise("There is no recording.");
    flush(recording->path);
    const double seconds = stopwatch.elapsedSeconds();

    // From here on nothing is timed. Cleaning up comes before the check, so that a run with
    // missing frames leaves no cameras or recording behind either.
    manager.deleteCameras(keys);
    keys.clear();
    recordings.deleteRecordings({recordings.activeRecordingKey()});
    for (const auto& stream : *recording->cameraData)
        if (stream->frameCount != frames)
            Common::raise("Frames are missing.");
    return seconds;
}

} // namespace

double recordThroughEngine(const RandomData& data, const std::string& folder, const Video& video) {
    const std::uint64_t frameSize = std::uint64_t{video.width} * video.height;
    std::vector<Common::BufferHandle> images;
    // With 4 GiB of data and 1920 x 1080, these are 2071 different images. The driver starts again
    // with the first if a camera needs more.
    for (std::uint64_t i = 0; i < data.size() / frameSize; ++i)
        images.push_back(data.frame(i, frameSize));
    return Engine(folder).record(std::move(images), video);
}

// The pictures are ready before `record` starts its clock, so only their compression and recording
// count.
double recordCompressed(const RandomData&, const std::string& folder, const Video& video) {
    return Engine(folder).record(clipFrames(video), video, "waveletcodec.dll");
}
