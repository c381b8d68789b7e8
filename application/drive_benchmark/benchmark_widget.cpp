/*
 * Lets the user benchmark a drive and compare its speed with what a list of cameras needs.
 * `startRun` creates a new `BenchmarkDrive` for each run, and its signals update the fields, the
 * graph and finally the verdict. The widgets themselves hold the result: `result` reads it back
 * from them for the verdict and for saving, and loading a file fills the same widgets. Two flags,
 * `isRunning` and `isDriveCleared`, decide through `updateControls` what the user may click. Slow
 * work, such as searching for drives and opening the test file, is kept off the main thread.
 */
#include "application/drive_benchmark/benchmark_widget.h"

#include "application/drive_benchmark/benchmark_cameras_table.h"
#include "application/drive_benchmark/benchmark_drive.h"
#include "application/drive_benchmark/benchmark_result.h"
#include "application/drive_benchmark/drives.h"
#include "application/engine/blocking_work.h"
#include "application/engine/cameras/camera_manager.h"
#include "application/engine/hosting/decoding_step.h"
#include "application/engine/operation_manager.h"
#include "application/engine/questions.h"
#include "application/engine/recording/memory_use.h"
#include "application/engine/settings.h"
#include "common/common_qt/line_graph_widget.h"
#include "common/common_qt/qt_helper.h"
#include "common/common_qt/wheel_filter.h"
#include "common/data/pack_type.h"
#include "common/data/video_data_type.h"
#include "common/system/raise.h"

#include <QComboBox>
#include <QDir>
#include <QFileDialog>
#include <QFormLayout>
#include <QGroupBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QScrollArea>
#include <QScrollBar>
#include <QSpinBox>
#include <QTextEdit>

#include <algorithm>
#include <cmath>
#include <future>
#include <utility>

namespace Ostrel {

using CommonQt::LineGraphWidget;

namespace {

// Identifies the line in the graph, so that `showCamerasSpeed` removes the same one that it added.
const QString camerasLine = "Camera Speed";

// Only the first format's folder counts. Without any format, the home folder stands in, so the
// search for drives still has a folder to look for.
QString recordingsFolder() {
    const QVector<FileSink::Settings> formats = theApplication->recordSettings().FileSinkSettings;
    return formats.isEmpty() ? QDir::homePath() : formats.front().destination;
}

QVector<BenchmarkCamera> liveCameras() {
    QVector<BenchmarkCamera> cameras;
    for (const auto& [key, camera] : theApplication->cameraManager()->cameras(false)) {
        const Common::DataTypeHandle type = camera->dataType(false);
        // Without a data type the frame size is unknown, so the camera is left out.
        if (!type)
            continue;
        // The fraction is cut off, so 29.97 becomes 29, and a rate below 1 becomes 0, which is
        // handled like an unknown rate below.
        const int frameRate = int(camera->frameRate(true));
        // Frames compressed by the camera itself are recorded as they are. Use their measured data rate,
        // because their data type only defines the maximum size.
        const bool isCompressed = !SplitConversion(camera->conversion()).decoding.empty();
        if (const double bytes = camera->bytesPerSecond(); isCompressed && frameRate > 0 && bytes > 0) {
            // Describes the stream as square frames of one byte per pixel that have the same data
            // rate. 3000000 bytes per second at 30 frames are 100000 bytes per frame, so the side
            // is 317. Rounding up means that the need isn't underestimated.
            const int side = int(std::ceil(std::sqrt(bytes / frameRate)));
            cameras += BenchmarkCamera{camera->name(), side, side, 8, false, Common::VideoFormat::Monochrome,
                                       frameRate};
            continue;
        }
        // Uncompressed frames have the size that their type defines. A compressed camera also ends
        // up here while it has no measured rate yet. If the frame rate is unknown, 30 is assumed,
        // because 0 would make the camera seem to need nothing.
        cameras += BenchmarkCamera{camera->name(),
                                   int(Common::getWidth(type)),
                                   int(Common::getHeight(type)),
                                   int(Common::getBitDepth(type)),
                                   Common::getPackType(type) != Common::PackType::None,
                                   Common::getVideoFormat(type),
                                   frameRate > 0 ? frameRate : 30};
    }
    return cameras;
}

/// Returns the number of bytes for an item of the list. "Auto" stands for 1 MB.
std::uint64_t blockSize(const QString& text) {
    // "512 KB" gives 512 * 1024 = 524288, and "4 MB" gives 4194304. "Auto" has no space, so it
    // yields a single part.
    const QStringList parts = text.split(' ');
    if (parts.size() < 2)
        return 1 << 20;
    return parts[0].toULongLong() * (parts[1] == "KB" ? 1 << 10 : 1 << 20);
}

QLineEdit* addField(QHBoxLayout& row, const QString& name, const QString& toolTip) {
    auto* field = new QLineEdit;
    field->setReadOnly(true);
    // The Tab key skips the field, but its text can still be selected with the mouse and copied.
    field->setFocusPolicy(Qt::ClickFocus);
    field->setMaximumWidth(CommonQt::widthForFont(60));
    field->setToolTip(toolTip);
    row.addWidget(new QLabel(name));
    row.addWidget(field);
    return field;
}

} // namespace

// The widgets are created without a parent. Adding them to the layouts of the page makes them its
// children, so Qt deletes them with the page and nothing here may delete them.
struct BenchmarkWidget::Impl {
    explicit Impl(BenchmarkWidget& owner) : page(owner) {}

    BenchmarkWidget& page;
    // Stays set after the run has ended, until the next start or the end of the page. It is shared
    // because the task that opens the test file holds a reference of its own.
    std::shared_ptr<BenchmarkDrive> run;
    // True from the click on "Start" until the run has completed or failed to start. The test file
    // may still be taking up space after that.
    bool isRunning = false;
    /// False until the drive has freed the space of the last run's file. This would slow down another run and
    /// distort its result.
    bool isDriveCleared = true;
    /// The drive whose speeds are shown, even if another one has been selected since.
    QString measuredDrive;
    // The highest speed of the shown result, or 0 if there is none. `fitSpeedAxis` uses it
    // together with the cameras' speed.
    double maximumSpeed = 0;
    // The current upper end of the graph's speed axis. It must stay above 0, because
    // `fitSpeedAxis` divides by it.
    int speedAxis = 800;

    QScrollArea* scrollArea = new QScrollArea;
    QComboBox* drive = new QComboBox;
    BenchmarkCamerasTable* cameras = new BenchmarkCamerasTable;
    // The buttons are null until `buildRun` and `buildResults` have created them, so
    // `updateControls` must not be called before.
    QPushButton* start = nullptr;
    QPushButton* stop = nullptr;
    QPushButton* load = nullptr;
    QPushButton* save = nullptr;
    QComboBox* mode = new QComboBox;
    QComboBox* block = new QComboBox;
    QLineEdit* current = nullptr;
    QLineEdit* minimum = nullptr;
    QLineEdit* maximum = nullptr;
    QLineEdit* average = nullptr;
    QLineEdit* camerasSpeed = nullptr;
    QLineEdit* position = nullptr;
    LineGraphWidget* graph = new LineGraphWidget;
    QTextEdit* results = new QTextEdit;
    QSpinBox* memoryLimit = new QSpinBox;
    /// The running search for drives. Must be the last member, because its destructor waits until the search,
    /// which uses this object, has ended. This takes a second at most.
    std::future<QVector<Drive>> listing;

    // `page` is the context of the connection, so the handler, which usually captures this object,
    // is disconnected when the page is destroyed.
    template <typename Clicked>
    QPushButton* addButton(QHBoxLayout& row, const QString& text, const QString& toolTip, Clicked clicked) {
        auto* button = new QPushButton(text);
        button->setToolTip(toolTip);
        connect(button, &QPushButton::clicked, &page, clicked);
        row.addWidget(button);
        return button;
    }
    QHBoxLayout* buildDrive();
    QVBoxLayout* buildCameras();
    QHBoxLayout* buildRun();
    QHBoxLayout* buildSpeeds();
    void buildGraph();
    QGroupBox* buildResults();

    void listDrives();
    void showDrives(const QVector<Drive>& drives);
    void updateControls();
    void showCamerasSpeed();
    void showSpeeds(double nowSpeed, double minSpeed, double maxSpeed, double avgSpeed, double filled);
    void fitSpeedAxis();
    void beginSeries(const QString& name);
    void clearResults();
    void showVerdict();
    BenchmarkResult result() const;
    void startRun();
    void abandonRun();
    void onComplete(double average, double position);
    void askToSave();
    void askToLoad();
};

BenchmarkWidget::BenchmarkWidget() : m_impl(new Impl(*this)) {
    auto* contents = new QWidget;
    auto* layout = new QFormLayout(contents);
    layout->setSpacing(10);
    layout->addRow(m_impl->buildDrive());
    layout->addRow(m_impl->buildCameras());
    layout->addRow(m_impl->buildRun());
    layout->addRow(m_impl->buildSpeeds());
    m_impl->buildGraph();
    layout->addRow(m_impl->graph);
    layout->addRow(m_impl->buildResults());
    // The page is higher than the windows on small screens.
    QScrollArea* scrollArea = m_impl->scrollArea;
    scrollArea->setWidgetResizable(true);
    scrollArea->setFrameShape(QFrame::NoFrame);
    scrollArea->setWidget(contents);
    // By default, these controls change their value when the mouse wheel turns over them, which
    // gets in the way of scrolling the page.
    for (QWidget* control :
         std::initializer_list<QWidget*>{m_impl->drive, m_impl->mode, m_impl->block, m_impl->memoryLimit})
        CommonQt::WheelFilter::install(control);
    auto* page = new QVBoxLayout(this);
    page->setContentsMargins(0, 0, 0, 0);
    page->addWidget(scrollArea);

    // Both calls need the finished page: a change of the table leads to `showCamerasSpeed`, which
    // writes to a field from `buildSpeeds`, and `updateControls` uses the buttons.
    m_impl->cameras->setCameras(liveCameras());
    m_impl->updateControls();
    connect(theApplication->operationManager(), &OperationManager::sigStartOperation, this,
            [this](Operation operation) {
                // The operation needs the full speed of the drive.
                if (operation != Operation::Live && m_impl->run)
                    m_impl->run->stop();
            });
}

BenchmarkWidget::~BenchmarkWidget() {
    // Otherwise, destroying the run together with `m_impl` could block the main thread until the
    // current block is written and the file's space is free.
    m_impl->abandonRun();
}

void BenchmarkWidget::showEvent(QShowEvent*) {
    // Search again each time the page appears, so that drives connected in the meantime are listed
    // without a click on "Refresh".
    m_impl->listDrives();
}

void BenchmarkWidget::hideEvent(QHideEvent*) {
    // Leaving the page ends the run. Minimizing the window also sends a hide event, but then the
    // run goes on, because the user may just be waiting for it.
    if (m_impl->run && !window()->isMinimized())
        m_impl->run->stop();
}

QHBoxLayout* BenchmarkWidget::Impl::buildDrive() {
    auto* row = new QHBoxLayout;
    row->setAlignment(Qt::AlignLeft);
    row->addWidget(new QLabel("Drive"));
    drive->setMinimumWidth(80);
    drive->setSizeAdjustPolicy(QComboBox::AdjustToContents);
    drive->setToolTip("Select a drive to run the benchmark on");
    row->addWidget(drive);
    addButton(*row, "Refresh", "Rescan the list of available drives", [this] { listDrives(); });
    return row;
}

QVBoxLayout* BenchmarkWidget::Impl::buildCameras() {
    auto* row = new QHBoxLayout;
    row->addWidget(new QLabel("Cameras"));
    addButton(*row, "Use Existing Cameras",
              "Clear all cameras and add all detected cameras to the benchmark camera list",
              [this] { cameras->setCameras(liveCameras()); })
        ->setMinimumWidth(150);
    addButton(*row, "Add Benchmark Camera", "Add a new camera to the benchmark camera list", [this] {
        QVector<BenchmarkCamera> all = cameras->cameras();
        // The number follows from the length of the list: after two cameras comes "Benchmark Cam
        // 3". Its other properties keep their defaults.
        all += BenchmarkCamera{QString("Benchmark Cam %1").arg(all.size() + 1)};
        cameras->setCameras(all);
    })->setMinimumWidth(150);
    addButton(*row, "Clear Cameras", "Remove all cameras from the benchmark camera list", [this] {
        cameras->setCameras({});
    })->setMinimumWidth(150);
    row->addStretch();
    auto* column = new QVBoxLayout;
    column->addLayout(row);
    column->addWidget(cameras);
    connect(cameras, &BenchmarkCamerasTable::sigChanged, &page, [this] { showCamerasSpeed(); });
    return column;
}

QHBoxLayout* BenchmarkWidget::Impl::buildRun() {
    auto* row = new QHBoxLayout;
    start = addButton(*row, "Start", "Start the benchmark", [this] { startRun(); });
    stop = addButton(*row, "Stop", "End the benchmark", [this] {
        // `run` is set here, because the button is enabled only while `isRunning` is true.
        run->stop();
        // Writing the current block can take seconds. Disabling the button at once shows that the
        // click has worked. The other controls come back in `onComplete`.
        stop->setEnabled(false);
    });
    const auto addChoice = [&](const QString& name, const QString& toolTip, QComboBox* box,
                               const QStringList& items) {
        box->addItems(items);
        box->setMinimumWidth(80);
        box->setToolTip(toolTip);
        row->addWidget(new QLabel(name));
        row->addWidget(box);
    };
    addChoice("Mode", "Select the benchmark mode", mode, {"Write"});
    // Besides "Auto", the list has the powers of two from 1 to 512 KB and from 1 to 16 MB.
    // `blockSize` parses these texts, so they must keep the form of a number, one space and the
    // unit.
    QStringList sizes{"Auto"};
    for (const char* unit : {"KB", "MB"})
        for (int size = 1; size <= (unit[0] == 'K' ? 512 : 16); size *= 2)
            sizes += QString("%1 %2").arg(size).arg(unit);
    addChoice("Block Size", "Select the block size", block, sizes);
    row->addStretch();
    return row;
}

QHBoxLayout* BenchmarkWidget::Impl::buildSpeeds() {
    auto* row = new QHBoxLayout;
    current = addField(*row, "Current", "Current write speed in MB/s");
    minimum = addField(*row, "Min", "Minimum write speed in MB/s");
    maximum = addField(*row, "Max", "Maximum  write speed in MB/s");
    average = addField(*row, "Average", "Average write speed in MB/s");
    camerasSpeed = addField(*row, "Cameras", "Total camera write speed in MB/s");
    position =
        addField(*row, "Drive Position", "Current position of the drive being written to (in percent)");
    row->addStretch();
    return row;
}

void BenchmarkWidget::Impl::buildGraph() {
    graph->setToolTip("Benchmark results graph");
    graph->setAxisLabel(LineGraphWidget::X, "Drive Position (%)");
    graph->setAxisLabel(LineGraphWidget::Y1, "Write Speed (MB/s)");
    // The x values are percentages of the drive, so this axis keeps its range. The upper end of
    // the speed axis is adapted later by `fitSpeedAxis`.
    graph->setAxisMinimum(LineGraphWidget::X, false, 0);
    graph->setAxisMaximum(LineGraphWidget::X, false, 100);
    graph->setAxisMinimum(LineGraphWidget::Y1, false, 0);
    graph->setAxisMaximum(LineGraphWidget::Y1, false, speedAxis);
    graph->setLegendVisible(true);
    graph->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);
}

QGroupBox* BenchmarkWidget::Impl::buildResults() {
    auto* row = new QHBoxLayout;
    // Judges the shown speeds again with the current cameras and memory limit, without another
    // measurement.
    addButton(*row, "Recalculate", "Recalculate results with current settings", [this] {
        showVerdict();
    })->setMinimumWidth(100);
    load = addButton(*row, "Load", "Load previous benchmark settings", [this] { askToLoad(); });
    save = addButton(*row, "Save", "Save current benchmark settings", [this] { askToSave(); });
    row->addWidget(new QLabel("Memory Limit"));
    memoryLimit->setToolTip("Limit the percentage of memory to use during the benchmark");
    memoryLimit->setSuffix("%");
    memoryLimit->setRange(1, 100);
    memoryLimit->setFixedWidth(CommonQt::widthForFont(80));
    // Starts with the limit used for recording. A change here affects only the verdict and isn't
    // written back to the settings.
    memoryLimit->setValue(theApplication->recordSettings().MemoryLimit);
    row->addWidget(memoryLimit);
    row->addStretch();
    results->setToolTip("Benchmark results");
    results->setReadOnly(true);
    // Large enough for the longest result.
    results->setMinimumSize(100, 10 * results->fontMetrics().lineSpacing());
    auto* box = new QGroupBox("Results");
    auto* column = new QVBoxLayout(box);
    column->addLayout(row);
    column->addWidget(results);
    return box;
}

void BenchmarkWidget::Impl::listDrives() {
    // The future is valid from the start of a search until `showDrives` takes its result, so there
    // is one search at a time. Assigning a new future during a search would block this thread
    // until the old search ends.
    if (listing.valid())
        return;
    // The folder is determined here, before the new thread starts, so the search doesn't read the
    // application's settings from another thread.
    listing = std::async(std::launch::async, [this, recordings = recordingsFolder()] {
        const QVector<Drive> found = drives(recordings);
        // Widgets may be used only on the main thread, so the result is shown there. The queued
        // call can't run before `listing` is assigned, since this function occupies that thread.
        // `get` may have to wait a moment for the search thread to return.
        QMetaObject::invokeMethod(
            &page, [this] { showDrives(listing.get()); }, Qt::QueuedConnection);
        return found;
    });
}

/// Keeps the selected drive. At first, selects the one with the recordings.
void BenchmarkWidget::Impl::showDrives(const QVector<Drive>& drives) {
    // Remember the text, not the index, because clearing the list loses the selection and the new
    // list may have another order.
    const QString chosen = drive->currentText();
    int ofRecordings = 0;
    drive->clear();
    for (const Drive& found : drives) {
        if (found.hasRecordings)
            ofRecordings = drive->count();
        // The path is what the user sees. The folder goes along as the item's data, and `startRun`
        // writes the test file there.
        drive->addItem(found.path, found.folder);
    }
    // The index is -1 if the drive has gone or nothing was selected before. Then the drive with
    // the recordings is used, or the first one if none has them.
    const int index = drive->findText(chosen);
    drive->setCurrentIndex(index < 0 ? ofRecordings : index);
    updateControls();
}

void BenchmarkWidget::Impl::updateControls() {
    // Enable "Stop" first, so that it gets the focus when "Start" is disabled. Otherwise the focus would move
    // to another control, and the page would scroll there.
    stop->setEnabled(isRunning);
    // Loading a result during a run would replace the series and the speeds that the run is still
    // updating.
    for (QWidget* control : std::initializer_list<QWidget*>{drive, load, save, mode, block})
        control->setEnabled(!isRunning);
    // After a run, "Start" can come back later than the other controls, because it also waits
    // until the drive is cleared. With an empty list there is no folder to write to.
    start->setEnabled(!isRunning && isDriveCleared && drive->count() > 0);
}

void BenchmarkWidget::Impl::showCamerasSpeed() {
    const double speed = cameras->dataRate();
    camerasSpeed->setText(QString::number(speed, 'f', 1));
    if (speed > 0)
        graph->addHorizontalLine(camerasLine, speed, Qt::green);
    else
        graph->removeSeries(camerasLine);
}

void BenchmarkWidget::Impl::showSpeeds(double nowSpeed, double minSpeed, double maxSpeed, double avgSpeed,
                                       double filled) {
    // Each speed is compared on its own, so a green average next to a red minimum means that the
    // drive keeps up overall but not at its slowest. If the cameras need 0, all are green.
    const double needed = cameras->dataRate();
    const std::pair<QLineEdit*, double> speeds[] = {
        {current, nowSpeed}, {minimum, minSpeed}, {maximum, maxSpeed}, {average, avgSpeed}};
    for (const auto& [field, speed] : speeds) {
        field->setText(QString::number(speed, 'f', 1));
        field->setStyleSheet(speed >= needed ? "QLineEdit { color: green }" : "QLineEdit { color: red }");
    }
    position->setText(QString::number(filled, 'f', 2));
    maximumSpeed = maxSpeed;
    fitSpeedAxis();
}

void BenchmarkWidget::Impl::fitSpeedAxis() {
    const double shown = std::max(maximumSpeed, cameras->dataRate());
    const double share = shown / speedAxis;
    // Speeds below 1 leave the axis alone. Otherwise 1.2 * 0.5 would be cut to an axis end of 0,
    // by which the next call would divide.
    if (shown < 1 || (share >= 0.2 && share <= 0.25))
        return;
    // Leaves a margin above the highest value: 500 gives an axis up to 600. The limit keeps the
    // conversion within the range of `int`, because a loaded file can contain any finite speed.
    speedAxis = int(std::min(1.2 * shown, 1e9));
    graph->setAxisMaximum(LineGraphWidget::Y1, false, speedAxis);
}

void BenchmarkWidget::Impl::beginSeries(const QString& name) {
    // The series has the same name as `measuredDrive`, because new points are added and `result`
    // looks them up under that name.
    measuredDrive = name;
    graph->clearSeries();
    // Clearing the graph also concerns the cameras' line, so it is added again.
    showCamerasSpeed();
    graph->addSeries(name, Qt::black);
    graph->setMinimumLine(name, true, true, Qt::red);
    graph->setMaximumLine(name, true, true, Qt::blue);
}

void BenchmarkWidget::Impl::clearResults() {
    results->clear();
    maximumSpeed = 0;
    // `onComplete` takes an empty average field as the sign that no progress was reported, so the
    // fields must be emptied before each run.
    for (QLineEdit* field : {current, minimum, maximum, average, position})
        field->clear();
}

/// Stops the run without waiting for it, because an unresponsive drive may never finish writing the current
/// block.
void BenchmarkWidget::Impl::abandonRun() {
    if (!run)
        return;
    run->stop();
    // Gives up the page's reference. If the task that opens the test file is still using the run,
    // its own reference keeps the object alive.
    destroyInBackground(std::move(run));
}

void BenchmarkWidget::Impl::startRun() {
    clearResults();
    beginSeries(drive->currentText());
    // The object of the last run still exists and can't be used again. Simply assigning a new one
    // could destroy it on this thread, and its destructor waits.
    abandonRun();
    run = std::make_shared<BenchmarkDrive>(blockSize(block->currentText()));
    // The signals come from the writing thread. With `page` as the context, Qt queues the handlers
    // to the main thread, where they may use the widgets.
    connect(run.get(), &BenchmarkDrive::sigBenchmarkProgress, &page,
            [this](double nowSpeed, double minSpeed, double maxSpeed, double avgSpeed, double filled) {
                showSpeeds(nowSpeed, minSpeed, maxSpeed, avgSpeed, filled);
                graph->addPoint(measuredDrive, {filled, nowSpeed});
            });
    // The minimum and maximum are ignored, because the fields already show those of the last
    // report. `onComplete` covers a run without any report.
    connect(run.get(), &BenchmarkDrive::sigBenchmarkComplete, &page,
            [this](double, double, double avgSpeed, double filled) { onComplete(avgSpeed, filled); });
    connect(run.get(), &BenchmarkDrive::sigDriveCleared, &page, [this] {
        isDriveCleared = true;
        updateControls();
    });
    // Only tells the user. The controls are released by `sigBenchmarkComplete`, which a started
    // run also emits after an error.
    connect(run.get(), &BenchmarkDrive::sigBenchmarkError, &page, [](double filled, const QString& text) {
        Questions::instance().warn("Benchmark failed at drive position: " + QString::number(filled, 'f', 1),
                                   text);
    });
    // Set these first, because a short run may end while `runWithProgress` is still processing events.
    isRunning = true;
    isDriveCleared = false;
    bool isStarted = false;
    try {
        // The task has its own reference to the run and its own copy of the folder, so it needs
        // neither the combo box nor the members of this object while it works.
        isStarted = runWithProgress("Opening the benchmark's file",
                                    [run = run, folder = drive->currentData().toString()] {
                                        run->start(folder, std::chrono::seconds(2));
                                    });
        if (!isStarted)
            abandonRun();
    } catch (...) {
        Questions::instance().warn("Unable to start benchmark",
                                   QString::fromStdString(Common::currentExceptionText()));
    }
    // A run that hasn't started can't be relied on to report its completion, so the flags are
    // reset here. Otherwise "Start" would stay disabled.
    if (!isStarted) {
        isRunning = false;
        isDriveCleared = true;
    }
    updateControls();
}

void BenchmarkWidget::Impl::onComplete(double avgSpeed, double filled) {
    // The run was too short for a progress report, so only the average speed is known.
    if (average->text().isEmpty() && avgSpeed > 0)
        showSpeeds(avgSpeed, avgSpeed, avgSpeed, avgSpeed, filled);
    isRunning = false;
    updateControls();
    // Must come after `showSpeeds`, because the verdict reads the speeds from the fields.
    showVerdict();
    // Show the result, which is at the end of the page.
    scrollArea->verticalScrollBar()->setValue(scrollArea->verticalScrollBar()->maximum());
}

void BenchmarkWidget::Impl::showVerdict() {
    const PhysicalMemory memory = physicalMemory();
    // The limit applies to the whole memory, so what is already in use counts towards it. With 16
    // GB in total, a limit of 75% and 6 GB in use, 12 - 6 = 6 GB remain. The difference is
    // negative if more is in use than the limit allows, and is then taken as 0.
    const double available =
        memoryLimit->value() / 100. * double(memory.total) - double(memory.total - memory.available);
    results->setPlainText(
        result().verdict(cameras->dataRate(), std::int64_t(std::max(0., available))).join('\n'));
}

BenchmarkResult BenchmarkWidget::Impl::result() const {
    // The speeds are as precise as they are shown, with one decimal: 299.96 becomes 300. An empty
    // field gives 0, which `verdict` takes as not measured. The drive selected now is used only if
    // no result has been shown yet.
    return {current->text().toDouble(),
            minimum->text().toDouble(),
            maximum->text().toDouble(),
            average->text().toDouble(),
            measuredDrive.isEmpty() ? drive->currentText() : measuredDrive,
            cameras->cameras(),
            graph->seriesPoints(measuredDrive)};
}

void BenchmarkWidget::Impl::askToSave() {
    QFileDialog dialog(&page, "Select benchmark file to save", Application::directory(Application::Config),
                       "*.bnc");
    const QString path = CommonQt::chooseFileToWrite(dialog, "bnc");
    if (!path.isEmpty())
        page.saveResult(path);
}

void BenchmarkWidget::Impl::askToLoad() {
    const QString path = QFileDialog::getOpenFileName(&page, "Select benchmark file to load",
                                                      Application::directory(Application::Config), "*.bnc");
    // The path is empty if the user cancels the dialog. Then the shown result stays.
    if (!path.isEmpty())
        page.loadResult(path);
}

void BenchmarkWidget::saveResult(const QString& path) {
    try {
        m_impl->result().save(path);
    } catch (...) {
        // Both this and `loadResult` are called from click handlers, and Qt doesn't support
        // exceptions that leave a handler. So errors end here as a message.
        Questions::instance().warn("Unable to save benchmark",
                                   QString::fromStdString(Common::currentExceptionText()));
    }
}

void BenchmarkWidget::loadResult(const QString& path) {
    BenchmarkResult result;
    try {
        // Read into a local object first, so that a file that can't be loaded leaves the page as
        // it was.
        result = BenchmarkResult::load(path);
    } catch (...) {
        Questions::instance().warn("Unable to load benchmark",
                                   QString::fromStdString(Common::currentExceptionText()));
        return;
    }
    m_impl->clearResults();
    // The cameras come before the speeds, because `showSpeeds` colors the fields and fits the axis
    // by the cameras' data rate.
    m_impl->cameras->setCameras(result.cameras);
    // Creates the series under the name of the file's drive, which the points are then added to.
    // That drive needn't be in the list of drives, whose selection stays unchanged.
    m_impl->beginSeries(result.drive);
    m_impl->graph->addPoints(result.drive, result.points);
    // The position isn't stored in the file, so it is shown as 0.
    m_impl->showSpeeds(result.current, result.minimum, result.maximum, result.average, 0);
    m_impl->showVerdict();
}

} // namespace Ostrel
