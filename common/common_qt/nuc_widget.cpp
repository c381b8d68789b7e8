/*
 * Runs the calibration dialog: one row per kind of file, and a button that starts the work. Frames
 * come in through `onFrame`, which keeps only the latest, and `capture` picks them up with a timer
 * while a message box runs its own event loop. `calibrate` sets the order: check the format,
 * capture the lit and then the covered sensor, settle the paths, calculate, write the defects.
 * Cancelling a step before the calculation ends the run but leaves the dialog open. Errors travel
 * as exceptions to the button's handler, which shows them.
 */
#include "common/common_qt/nuc_widget.h"

#include "common/common_qt/qt_helper.h"
#include "common/data/video_data_type.h"
#include "common/system/raise.h"
#include "common/video_processor/nuc_conversion.h"

#include <QCheckBox>
#include <QCoreApplication>
#include <QFileDialog>
#include <QFileInfo>
#include <QFormLayout>
#include <QLineEdit>
#include <QMessageBox>
#include <QProgressBar>
#include <QPushButton>
#include <QStandardPaths>
#include <QTimer>

#include <chrono>
#include <future>

namespace CommonQt {

namespace {

using Common::Nuc::CalibrationFrames;

struct FileKind {
    const char* name;
    const char* content;
    const char* extension;
};
constexpr FileKind gainKind{"Gain", "Gain", "gdf"};
constexpr FileKind offsetKind{"Offset", "Offset", "shf"};
constexpr FileKind defectKind{"Defect", "Sensor Defect", "sdf"};

/// Maximum length of a path in the correction's settings, in bytes of UTF-8.
constexpr int maxPathSize = 255;

/// The dialog's row for one kind of file.
class FileRow {
public:
    // Adding the row to the form also gives its widgets their parent, because the form is already
    // installed in the dialog. So the row holds plain pointers and deletes nothing.
    FileRow(const FileKind& kind, const QString& path, QFormLayout& form)
        : m_kind(kind), m_isWanted(new QCheckBox(kind.name)), m_path(new QLineEdit(path)) {
        // For "Sensor Defect", `content` is "sensor defect" for the middle of a sentence, and
        // `atStart` is "Sensor defect".
        const QString content = QString(kind.content).toLower(), atStart = kind.content[0] + content.mid(1);
        m_isWanted->setToolTip(QString("Create/update the %1 calibration file").arg(content));
        m_isWanted->setChecked(!path.isEmpty());
        m_path->setToolTip(atStart + " calibration file");
        m_path->setPlaceholderText(atStart + " file");
        auto* select = new QPushButton("Select...");
        select->setAutoDefault(false); // pressing Enter starts the calibration
        select->setToolTip(QString("Browse the file system to select a %1 file").arg(content));
        // The lambda keeps the address of this row, so a row must not be copied or moved after its
        // construction.
        QObject::connect(select, &QPushButton::clicked, m_path, [this] { browse(); });
        auto* row = new QHBoxLayout;
        row->setContentsMargins(0, 0, 0, 0);
        row->addWidget(m_path);
        row->addWidget(select);
        form.addRow(m_isWanted, row);
    }

    QCheckBox* checkBox() const { return m_isWanted; }
    bool isWanted() const { return m_isWanted->isChecked(); }
    QString path() const { return m_path->text(); }
    // The text is UTF-8, the same encoding in which `chooseFiles` measures the length.
    std::string nativePath() const { return path().toStdString(); }

    /// Returns false if the user cancels.
    bool browse() {
        const QString folder = path().isEmpty() ? documents() : QFileInfo(path()).path();
        QFileDialog dialog(m_path->window(), QString("Select a %1 File").arg(m_kind.content), folder,
                           QString("%1 Files (*.%2)").arg(m_kind.name, m_kind.extension));
        // Selecting the file doesn't write it yet. The calibration does.
        dialog.setLabelText(QFileDialog::Accept, "Select");
        const QString path = chooseFileToWrite(dialog, m_kind.extension);
        if (path.isEmpty())
            return false;
        setPath(path);
        return true;
    }
    /// Puts a file without a folder into the user's documents folder. Otherwise it would be wherever the
    /// program was started.
    void completePath() {
        // Expects a path that isn't empty, or the result would be just the folder. `chooseFiles`
        // ensures this by browsing first. "a.gdf" becomes "a.gdf" in the documents folder.
        if (!path().contains('/'))
            setPath(documents() + '/' + path());
    }

private:
    static QString documents() { return QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation); }
    void setPath(const QString& path) {
        m_path->setText(path);
        m_path->setToolTip(plainToolTip(path));
        // `setText` leaves the cursor at the end, which would scroll a long path so that its
        // beginning is hidden.
        m_path->setCursorPosition(0);
    }

    const FileKind& m_kind;
    QCheckBox* const m_isWanted;
    QLineEdit* const m_path;
};

void showMessageBox(QMessageBox::Icon icon, const QString& text, QWidget* parent) {
    QMessageBox box(icon, QCoreApplication::applicationName(), text, QMessageBox::Ok, parent);
    box.setTextFormat(Qt::PlainText); // file names can look like HTML
    box.exec();
}

/// A message box for work in progress. The user can't click its button: the program does so when the work is
/// done.
class WorkBox : public QMessageBox {
public:
    WorkBox(const QString& text, QWidget* parent)
        : QMessageBox(NoIcon, QCoreApplication::applicationName(), text, NoButton, parent),
          m_button(addButton("IN PROGRESS", AcceptRole)) {
        m_button->setEnabled(false);
    }

    void finish() {
        m_button->setText("DONE");
        // Must come before `animateClick`, which does nothing on a disabled button. The click then
        // ends the box's `exec`.
        m_button->setEnabled(true);
        m_button->animateClick(100);
    }

private:
    QPushButton* const m_button;
};

} // namespace

struct NUCWidget::Impl {
    Impl(NUCWidget& owner, const QString& gainFile, const QString& offsetFile, const QString& defectFile)
        : dialog(owner),
          form(new QFormLayout(&owner)),
          gain(gainKind, gainFile, *form),
          offset(offsetKind, offsetFile, *form),
          defect(defectKind, defectFile, *form),
          start(new QPushButton("Calibrate...")) {
        start->setToolTip("Click to update the selected calibration files");
        form->addRow(start);
    }

    // The defect file alone isn't enough to start, because `calculate` always runs and needs the
    // gain or the offset as its purpose. The test of `frame` also protects `calibrate` and
    // `capture`, which use the frame without checking it.
    void updateStart() { start->setEnabled(frame && (gain.isWanted() || offset.isWanted())); }
    void calibrate();
    /// This function and the next two return false if the user cancels.
    bool askToCapture(const QString& text);
    bool capture(CalibrationFrames& set);
    bool chooseFiles();
    void calculate(const CalibrationFrames& dark, const CalibrationFrames& light);
    void writeDefects(const CalibrationFrames& dark, const CalibrationFrames& light);

    NUCWidget& dialog;
    // The order of these members matters: each row adds itself to `form` when it is constructed,
    // so `form` must come first, and the rows appear in the order of their declaration.
    QFormLayout* const form;
    FileRow gain, offset, defect;
    QPushButton* const start;
    // Replaced by `onFrame` even while a message box is open, because the box's event loop still
    // delivers signals.
    Common::FrameHandle frame;
};

NUCWidget::NUCWidget(const QString& gainFile, const QString& offsetFile, const QString& defectFile,
                     QWidget* parent)
    : QDialog(parent, Qt::CustomizeWindowHint | Qt::WindowTitleHint | Qt::WindowCloseButtonHint),
      m_impl(new Impl(*this, gainFile, offsetFile, defectFile)) {
    setWindowTitle("Non-Uniformity Calibration");
    setMinimumWidth(500);
    // The defect row isn't connected, because its check box has no influence on the start button.
    for (const FileRow* row : {&m_impl->gain, &m_impl->offset})
        connect(row->checkBox(), &QCheckBox::stateChanged, this, [this] { m_impl->updateStart(); });
    // Exceptions must be caught here, because Qt doesn't support throwing them through its event
    // loop.
    connect(m_impl->start, &QPushButton::clicked, this, [this] {
        try {
            m_impl->calibrate();
        } catch (...) {
            showMessageBox(QMessageBox::Critical,
                           "Calibration failed!\n\n" + QString::fromStdString(Common::currentExceptionText()),
                           this);
        }
    });
    m_impl->updateStart();
}

NUCWidget::~NUCWidget() = default;

// Like the next two functions, returns the row's current text even if its box isn't checked.
QString NUCWidget::gainFile() const {
    return m_impl->gain.path();
}

QString NUCWidget::offsetFile() const {
    return m_impl->offset.path();
}

QString NUCWidget::defectFile() const {
    return m_impl->defect.path();
}

void NUCWidget::onFrame(Common::FrameHandle frame) {
    m_impl->frame = std::move(frame);
    m_impl->updateStart();
}

void NUCWidget::Impl::calibrate() {
    const Common::DataTypeHandle type = frame->getDataType();
    if (!Common::Nuc::isSupportedDataType(type))
        Common::raise(Common::text("Video format \"", type->toString(), "\" not supported."));

    // `light` stays empty if only the offset is wanted, because the first capture is skipped then.
    // `writeDefects` needs a lit frame, so the defect row requires that capture too.
    CalibrationFrames light, dark;
    if ((gain.isWanted() || defect.isWanted()) &&
        !(askToCapture(
              "Focus the camera on a uniformly lit single color surface (an 18% gray card is "
              "recommended) or a warm black body for a thermal camera. Do not saturate the sensor!") &&
          capture(light)))
        return;
    // The conditions run from left to right, and the first one that fails skips the rest. So the
    // user is asked for missing paths only after both captures.
    if (!askToCapture("Cover the camera sensor.") || !capture(dark) || !chooseFiles())
        return;
    calculate(dark, light);
    if (defect.isWanted())
        writeDefects(dark, light);
    // Also reached after the warning about too many defects, since the other files have been
    // written by then.
    dialog.accept();
}

// With custom buttons the result of `exec` has no documented meaning, so the clicked button is
// compared instead. Closing the box counts as "Cancel", which has the reject role.
bool NUCWidget::Impl::askToCapture(const QString& text) {
    QMessageBox box(QMessageBox::NoIcon, QCoreApplication::applicationName(), text, QMessageBox::NoButton,
                    &dialog);
    const QPushButton* const capture = box.addButton("Capture", QMessageBox::AcceptRole);
    box.addButton("Cancel", QMessageBox::RejectRole);
    box.exec();
    return box.clickedButton() == capture;
}

// Expects an empty `set` and fills it up to `frameCount`. The timer compares frame numbers, so a
// frame that stays for several ticks is added once. Frames that come and go between two ticks are
// left out, so the numbers in the set can have gaps.
bool NUCWidget::Impl::capture(CalibrationFrames& set) {
    WorkBox box("Please wait while the frames are being captured", &dialog);
    box.addButton("Cancel", QMessageBox::RejectRole);
    auto* progress = new QProgressBar;
    auto* layout = static_cast<QGridLayout*>(box.layout());
    layout->addWidget(progress, 1, 0, 1, layout->columnCount()); // above the buttons

    // The current frame may be older than the change of the light or the cover, so wait for the next one.
    std::uint64_t lastNumber = frame->getFrameNumber();
    // Carries an exception out of the timer's handler, past the event loop, to be thrown again
    // after `exec`.
    std::exception_ptr failure;
    QTimer timer;
    connect(&timer, &QTimer::timeout, &box, [&] {
        if (lastNumber == frame->getFrameNumber())
            return;
        lastNumber = frame->getFrameNumber();
        try {
            set.add(frame);
        } catch (...) {
            failure = std::current_exception();
            timer.stop();
            box.reject();
            return;
        }
        // The bar's default range is 0 to 100, so a quarter of the frames shows as 25.
        progress->setValue(int(100 * set.count() / Common::Nuc::frameCount));
        if (set.count() == Common::Nuc::frameCount) {
            // Without this, the timer would add more frames while the button's click is still
            // being animated.
            timer.stop();
            box.finish();
        }
    });
    timer.start(10);
    box.exec();
    if (failure)
        std::rethrow_exception(failure);
    // The count decides, not the button. A box that was cancelled early leaves the set short.
    return set.count() == Common::Nuc::frameCount;
}

bool NUCWidget::Impl::chooseFiles() {
    for (FileRow* file : {&gain, &offset, &defect}) {
        if (!file->isWanted())
            continue;
        if (file->path().isEmpty() && !file->browse())
            return false;
        // Must come before the check of the length, because the added folder counts too. The limit
        // is in bytes: a path of 255 passes, and a letter such as "ä" takes two.
        file->completePath();
        if (file->path().toUtf8().size() > maxPathSize)
            Common::raise(Common::text("The path \"", file->nativePath(), "\" is too long."));
    }
    return true;
}

void NUCWidget::Impl::calculate(const CalibrationFrames& dark, const CalibrationFrames& light) {
    WorkBox box("Please wait while the NUC is being calculated", &dialog);
    // The calculation runs in its own thread so that the box keeps responding. The check boxes and
    // paths are read here, in the GUI thread, and passed as copies, because widgets must not be
    // used in other threads. The frames are passed by reference and belong to `calibrate`, which
    // outlives the task.
    std::future<void> result = std::async(
        std::launch::async, [&dark, &light, hasGain = gain.isWanted(), hasOffset = offset.isWanted(),
                             gainPath = gain.nativePath(), offsetPath = offset.nativePath()] {
            Common::Nuc::calibrate(dark, light, hasGain, hasOffset, gainPath, offsetPath);
        });
    QTimer timer;
    connect(&timer, &QTimer::timeout, &box, [&] {
        // A wait of zero only asks for the state and doesn't block the GUI.
        if (result.wait_for(std::chrono::seconds(0)) != std::future_status::ready)
            return;
        timer.stop();
        box.finish();
    });
    timer.start(100);
    box.exec();
    // Also waits for the task if the box was closed before it was done.
    result.get(); // throws if the calculation failed
}

void NUCWidget::Impl::writeDefects(const CalibrationFrames& dark, const CalibrationFrames& light) {
    constexpr int maxDefects = 500;
    // Asks for one defect more than allowed, to tell a full list from one that is too long: 500
    // are written, 501 lead to the warning.
    const auto defects = Common::Nuc::findSensorDefects(dark.first(), light.first(), maxDefects + 1);
    if (defects->defects.size() <= maxDefects)
        Common::Nuc::writeSensorDefectFile(defect.nativePath(), defects);
    else
        showMessageBox(
            QMessageBox::Warning,
            QString("Sensor defect file not written!\n\nThere are too many sensor defects %1. The maximum "
                    "allowed is %2")
                .arg(defects->defects.size())
                .arg(maxDefects),
            &dialog);
}

} // namespace CommonQt
