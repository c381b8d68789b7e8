// Do live pictures continue while a camera's features are being read? How long does it take to open a tree of
// 1000 features?
// If there is no screen, the benchmark creates one with xvfb-run.

#include "application/cameras/camera_window.h"
#include "application/cameras/video_area.h"
#include "application/engine/cameras/camera_manager.h"
#include "application/engine/settings.h"
#include "application/shell/right_pane.h"
#include "application/shell/window_manager.h"
#include "application/widgets/process_events_for.h"
#include "benchmarks/program.h"
#include "common/common_qt/video_viewer.h"
#include "supplementary/devicedrivers/genicam/feature_pages.h"
#include "tests/supplementary/devicedrivers/genapi/described_camera.h"
#include "tests/supplementary/devicedrivers/genapi/many_features.h"
#include "tests/supplementary/devicedrivers/genicam/gige/test_services.h"
#include "tests/supplementary/devicedrivers/genicam/memory_camera.h"
#include "tests/supplementary/devicedrivers/genicam/stub_camera/stub_camera.h"
#include "tests/virtual_camera.h"

#include <boost/make_shared.hpp>

#include <QElapsedTimer>
#include <QPushButton>
#include <QTimer>
#include <QTreeWidget>
#include <QTreeWidgetItemIterator>

#include <algorithm>
#include <cstdio>

using namespace Ostrel;

namespace {

/// Measures how long each picture is shown before the next one is painted.
class Paintings : public QObject {
public:
    explicit Paintings(QWidget* viewer) {
        // One of these widgets shows the pictures. Which one depends on the display mode.
        for (QWidget* view : viewer->findChildren<QWidget*>())
            view->installEventFilter(this);
        // Starts the first interval now, so that a delay before the first painting counts as well.
        m_sinceLast.start();
    }
    bool eventFilter(QObject*, QEvent* event) override {
        if (event->type() == QEvent::Paint) {
            ++count;
            maxInterval = std::max(maxInterval, double(m_sinceLast.nsecsElapsed()) / 1e6);
            m_sinceLast.start();
        }
        // Lets the event through, because the widget must still paint.
        return false;
    }

    int count = 0;
    /// Milliseconds
    double maxInterval = 0;

private:
    QElapsedTimer m_sinceLast;
};

/// Returns a camera with all features that the page "Basic" can show.
DescribedCamera usualCamera() {
    const QString limits = "<Min>1</Min><Max>4096</Max>";
    DescribedCamera camera;
    for (const char* name : {"Width", "Height", "BinningHorizontal", "BinningVertical", "ExposureTimeRaw",
                             "GainRaw", "DeviceLinkThroughputLimit"})
        camera.integer(name, 1, limits);
    for (const char* name : {"TestPattern", "ExposureAuto", "ExposureMode", "AcquisitionMode", "GainSelector",
                             "UserSetDefault", "UserSetSelector", "DeviceLinkThroughputLimitMode"})
        camera.choice(name, {"One", "Two", "Three"});
    camera.command("UserSetLoad").command("UserSetSave");
    return camera;
}

// Runs the event loop for ten seconds and returns the longest interval in milliseconds. Timers
// that the caller has started keep firing meanwhile, which is how the clicks in `measurePictures`
// get in. The event filter ends with `paintings`, so the two measurements don't mix.
double measureMaxInterval(QWidget* viewer, int& pictures) {
    const Paintings paintings(viewer);
    processEventsFor(10'000);
    pictures = paintings.count;
    return paintings.maxInterval;
}

// Measures the live pictures of a virtual camera twice, first alone and then while the features of
// a second, simulated camera are read again and again. The first result is the yardstick for the
// second.
void measurePictures(GenicamCameraManager& manager) {
    Camera::Settings settings = virtualCameraSettings("Camera");
    settings.MaxDisplayFrameRate = 60;
    VirtualCamera::CameraConfig config;
    // The driver settings hold the configuration as raw bytes, so it is copied out, changed and
    // copied back.
    std::memcpy(&config, settings.DriverSettings.data(), sizeof config);
    config.useFileRate = false;
    config.frameRate = 60;
    std::memcpy(settings.DriverSettings.data(), &config, sizeof config);
    // The device info has its own copy of the configuration, which must match the one above.
    std::memcpy(settings.DeviceInfo.hostConfigCopy, &config, sizeof config);
    theApplication->cameraManager()->addCamera(settings);
    // Gives the camera time to start and its viewer time to appear, because the search below looks
    // only once.
    processEventsFor(2000);
    VideoWindow& window = *theApplication->windowManager()->controlWindow();
    auto* viewer = window.rightPane()->videoArea()->findChild<CommonQt::VideoViewer*>();
    if (!viewer) {
        std::puts("There is no picture.");
        return;
    }
    int alone = 0, beside = 0;
    const double yardstick = measureMaxInterval(viewer, alone);

    const DescribedCamera camera = usualCamera();
    // Makes each read take 1 ms, as with a slow connection.
    camera.port->delay = std::chrono::milliseconds(1);
    FeaturePages pages(manager, std::make_shared<MemoryCamera>(camera.connect()), false, false);
    // Carries out the refresh that the pages request, so that the clicks below lead to new reads.
    QObject::connect(&pages, &FeaturePages::refreshRequested, &pages, &FeaturePages::refresh);
    pages.basicPage()->show();
    QPushButton* refresh = nullptr;
    // Finds the button by its text, so this must follow any change of the label.
    for (QPushButton* button : pages.basicPage()->findChildren<QPushButton*>())
        if (button->text() == "Refresh")
            refresh = button;
    // Click again as soon as nothing more is being read.
    QTimer clicks;
    int reads = 0, clicked = 0;
    QObject::connect(&clicks, &QTimer::timeout, [&] {
        // An unchanged counter since the last tick means that nothing is being read. If three
        // ticks see 40, 60 and 60 reads, only the third one clicks. The interval of 20 ms is much
        // longer than one read, so a refresh in progress normally moves the counter.
        if (reads == camera.port->reads) {
            refresh->click();
            ++clicked;
        }
        reads = camera.port->reads;
    });
    clicks.start(20);
    const double gap = measureMaxInterval(viewer, beside);
    std::printf("Longest gap between two painted pictures, 60 a second, in 10 s\n"
                "  the camera's window alone   %6.1f ms (%d pictures)\n"
                "  while \"Basic\" is refreshed  %6.1f ms (%d pictures, %d times, %d reads of 1 ms)\n"
                "  ratio                       %6.2f    (at most 2)\n",
                yardstick, alone, gap, beside, clicked, int(camera.port->reads), gap / yardstick);
}

template <typename Work>
double milliseconds(Work work) {
    QElapsedTimer time;
    time.start();
    work();
    return double(time.nsecsElapsed()) / 1e6;
}

// Opens the page and a plain Qt tree with the same texts in turn. The plain tree shows how much of
// the time Qt itself needs for so many rows.
void measureTree(GenicamCameraManager& manager) {
    // Each feature uses one or two registers.
    const QByteArray description = manyFeatures(3000);
    const auto port = std::make_shared<MemoryPort>(1 << 16);
    std::vector<double> ours, theirs;
    int features = 0, reads = 0;
    for (int i = 0; i < 15; ++i) {
        // A new map and new pages in each round, so that no values or rows from the previous round
        // shorten the time.
        auto map = std::make_unique<GenApi::NodeMap>(description);
        map->connectPort(port);
        FeaturePages pages(manager, std::make_shared<MemoryCamera>(std::move(map)), false, false);
        QWidget* const page = pages.advancedPage();
        page->resize(400, 800);
        // Shown before the clock starts, so that creating the window doesn't count.
        page->show();
        // Holds the counter's start value until the page is open, then the difference. The port is
        // shared by all rounds, so its counter keeps growing. The number printed is that of the
        // last round.
        reads = port->reads;
        ours.push_back(milliseconds([&] {
            pages.onPageShown(page);
            // Includes the pending layout and painting in the time. The plain tree does the same.
            QCoreApplication::processEvents();
        }));
        reads = port->reads - reads;

        QVector<QStringList> texts;
        // The iterator visits a parent before its children, so `texts[0]` is the top item. Each
        // entry holds the two columns and then the tool tip.
        for (QTreeWidgetItemIterator item(page->findChild<QTreeWidget*>()); *item; ++item)
            texts.append({(*item)->text(0), (*item)->text(1), (*item)->toolTip(0)});
        features = texts.size();
        QTreeWidget bare;
        bare.resize(400, 800);
        bare.show();
        theirs.push_back(milliseconds([&] {
            bare.setColumnCount(2);
            // `mid(0, 2)` leaves out the tool tip, which isn't a column. All other rows go
            // directly under this root, even if the page nests them deeper.
            auto* root = new QTreeWidgetItem(&bare, texts[0].mid(0, 2));
            root->setExpanded(true);
            for (int row = 1; row < texts.size(); ++row) {
                auto* item = new QTreeWidgetItem(root, texts[row].mid(0, 2));
                item->setToolTip(0, texts[row][2]);
                item->setToolTip(1, texts[row][2]);
            }
            bare.resizeColumnToContents(0);
            QCoreApplication::processEvents();
        }));
    }
    std::ranges::sort(ours);
    std::ranges::sort(theirs);
    // With 15 sorted times, index 7 is the median. Both lists have the same length.
    const std::size_t middle = ours.size() / 2;
    std::printf("Opening \"Advanced\" with %d features\n"
                "  a bare tree of the texts    %6.1f ms\n"
                "  the page                    %6.1f ms (%d reads from the camera)\n"
                "  ratio                       %6.2f    (at most 3)\n",
                features, theirs[middle], ours[middle], reads, ours[middle] / theirs[middle]);
}

} // namespace

int main(int argc, char** argv) {
    return measureProgram(argc, argv, [](const QString&) {
        theApplication->windowManager()->controlWindow()->resize(1600, 900);
        // Declared before `manager`, which uses it, so that it is destroyed after it.
        TestServices services;
        StubManager manager(services);
        // Comes first, because `measurePictures` adds a camera whose live pictures would disturb
        // these times.
        measureTree(manager);
        measurePictures(manager);
    });
}
