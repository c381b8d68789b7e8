/*
 * Provides the test base that runs the engine against simulated windows, cameras, user answers and
 * a fake recording format. SetUp installs the fakes, changes the settings, creates the managers
 * and connects the signals, in this order; TearDown closes the engine before it removes the fakes.
 * Tests add cameras, choose what is selected or shown, start operations and wait for the results.
 * These arrive through signals in operationChanges and recordedFolders, and through the global
 * fake filter, which keeps the written frames.
 */
#pragma once

#include "application/engine/cameras/camera_manager.h"
#include "application/engine/displays.h"
#include "application/engine/library/recordings_manager.h"
#include "application/engine/operation_manager.h"
#include "application/engine/settings.h"
#include "tests/application/engine/cameras/live_camera.h"
#include "tests/application/engine/running_application.h"
#include "tests/application/engine/test_person.h"
#include "tests/modules/fake_export_filter.h"
#include "tests/print_qt.h"
#include "tests/wait_for.h"

#include <gmock/gmock.h>

#include <QFileInfo>
#include <QTemporaryDir>

#include <chrono>

/// Simulates windows. The test sets which cameras they show and select. Each visible camera has one display.
struct TestDisplays : Ostrel::Displays {
    struct Display : FrameNotes, Ostrel::CameraDisplay {
        // Settles which of the two bases handles a frame: FrameNotes does.
        bool notifyFrame(Ostrel::CameraFrame::Handle frame) override {
            return FrameNotes::notifyFrame(frame);
        }
        bool isShown() const override { return true; }
        void blockFrames() override {}
        // The engine reports a running total, so the latest value replaces the earlier one.
        void onRecordStatus(Ostrel::CameraKey, std::uint64_t frames) override { recordedFrames = frames; }

        std::uint64_t recordedFrames = 0;
    };

    std::set<Ostrel::CameraKey> selectedCameras() override { return selected; }
    std::set<Ostrel::CameraKey> visibleCameras() override { return visible; }
    // An entry is created on first use and stays after its camera is hidden. Map elements don't
    // move, so the pointers remain valid while other displays are added.
    std::vector<Ostrel::CameraDisplay*> displaysOf(Ostrel::CameraKey camera) override {
        return visible.count(camera) ? std::vector<Ostrel::CameraDisplay*>{&displays[camera]}
                                     : std::vector<Ostrel::CameraDisplay*>{};
    }
    // Changes the set before the signal, so that listeners who ask for the visible cameras get the
    // new ones. Assigning visible directly changes it without a signal.
    void show(const std::set<Ostrel::CameraKey>& cameras) {
        visible = cameras;
        emit sigVisibleCamerasChanged();
    }

    std::set<Ostrel::CameraKey> selected, visible;
    std::map<Ostrel::CameraKey, Display> displays;
};

/// Runs the complete engine with fake cameras, which deliver a frame every millisecond and are recorded in
/// the fake format.
class OperationsTest : public testing::Test {
protected:
    void SetUp() override {
        // Keeps local times independent of the machine's time zone.
        qputenv("TZ", "UTC");
        // The filter is global and could still hold calls and results of an earlier test.
        fakeExportFilter.reset();
        Ostrel::Displays::install(std::unique_ptr<Ostrel::Displays>(displays = new TestDisplays));
        Ostrel::Questions::install(std::unique_ptr<Ostrel::Questions>(person = new TestPerson));
        // formatName is read here, so a derived test must change it before this runs.
        changeSettings([this](Ostrel::Application::Settings& settings) {
            settings.Record.FileSinkSettings = {format(formatName)};
            settings.Record.MemoryLimit = 100; // other programs need memory, too
        });
        application->createManagers();
        application->setInitialized();
        operations = application->operationManager();
        // Without a context object the lambda runs at once in the emitting thread, which keeps the
        // changes in the order of their signals.
        QObject::connect(operations, &Ostrel::OperationManager::sigStartOperation,
                         [this](Ostrel::Operation operation, Ostrel::CameraKey camera) {
                             operationChanges.push_back({operation, camera, true});
                         });
        QObject::connect(operations, &Ostrel::OperationManager::sigStopOperation,
                         [this](Ostrel::Operation operation, Ostrel::CameraKey camera) {
                             operationChanges.push_back({operation, camera, false});
                         });
        recordings = application->recordingsManager();
        QObject::connect(recordings, &Ostrel::RecordingsManager::sigRecordingAdded,
                         [this](const Ostrel::RecordingKey& key) {
                             // The folder that contains the recording: for /data/A/b.fake it is
                             // /data/A. Several recordings in one folder add it once, and the one
                             // in memory adds none.
                             const QString path = QFileInfo(recordings->recordingInfo(key)->path).path();
                             if (key != Ostrel::MEMORY_RECORDING_KEY && !recordedFolders.contains(path))
                                 recordedFolders += path;
                         });
        operations->connectSignals();
        application->cameraManager()->connectSignals();
        recordings->connectSignals();
    }
    void TearDown() override {
        // Must come first, since the engine may still use the displays or ask questions while it
        // closes.
        application->close();
        Ostrel::Questions::install(nullptr);
        Ostrel::Displays::install(nullptr);
    }

    Ostrel::FileSink::Settings format(const QString& name, bool oneFramePerFile = false) const {
        return {name, folder.path(), 0, false, oneFramePerFile};
    }
    void changeSettings(const std::function<void(Ostrel::Application::Settings&)>& change) {
        Ostrel::Application::Settings settings = application->settings();
        change(settings);
        application->setSettings(settings);
    }
    static FakeCamera& driver(Ostrel::CameraKey key) { return fakeCamera("Cam " + std::to_string(key)); }
    /// Adds a camera with the name "Cam " and its key. Its fake driver has the same name.
    void addCamera(Ostrel::CameraKey key, bool isSelected = true) {
        // Sets the driver up before the engine learns of the camera, and clears what an earlier
        // test with the same name may have left.
        driver(key).period = std::chrono::milliseconds(1);
        driver(key).nextValue = 0;
        driver(key).arms = true;
        driver(key).flags = 0;
        driver(key).calls.clear();
        application->cameraManager()->insertCamera(fakeCameraSettings(QStringLiteral("Cam %1").arg(key)),
                                                   key);
        if (isSelected)
            displays->selected.insert(key);
    }
    /// Returns the first word of each recorded image of a camera.
    static std::vector<std::uint32_t> recorded(int instance) {
        // Recording may still be adding frames in another thread.
        const std::lock_guard lock(fakeExportFilter.mutex);
        std::vector<std::uint32_t> words;
        // Each image must have at least four bytes.
        for (const Common::FrameHandle& frame : fakeExportFilter.frames[instance])
            words.push_back(*reinterpret_cast<const std::uint32_t*>(frame->getBuffer()->getData()));
        return words;
    }

    struct OperationChange {
        Ostrel::Operation operation;
        Ostrel::CameraKey camera;
        bool isStart;
        bool operator==(const OperationChange&) const = default;
        friend std::ostream& operator<<(std::ostream& stream, const OperationChange& a) {
            return stream << (a.isStart ? "start " : "stop ") << int(a.operation) << " of " << a.camera;
        }
    };

    /// The recording format.
    QString formatName = "fake export filter";
    // Declared before the application and so destroyed after it: the folder exists as long as the
    // engine does.
    const QTemporaryDir folder;
    RunningApplication application;
    TestDisplays* displays = nullptr;
    Ostrel::RecordingsManager* recordings = nullptr;
    TestPerson* person = nullptr;
    Ostrel::OperationManager* operations = nullptr;
    std::vector<OperationChange> operationChanges;
    /// The folder with the files of each recording that was listed.
    QStringList recordedFolders;
};
