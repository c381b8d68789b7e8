/*
 * Shows each camera as a table row with an item for the name, input controls for the numbers and
 * the format, and a computed data rate. The controls and items are the only storage: cameras()
 * reads them back. An edit in a control updates the rate of its row and then emits sigChanged(),
 * so a listener can ask for the new total at once.
 */
#include "application/drive_benchmark/benchmark_cameras_table.h"

#include "application/widgets/tree_widget_control.h"
#include "common/common_qt/qt_helper.h"
#include "common/common_qt/wheel_filter.h"

#include <QCheckBox>
#include <QComboBox>
#include <QHeaderView>
#include <QSpinBox>

#include <algorithm>

namespace Ostrel {

namespace {

// The order must match the header labels in the constructor. ColumnCount has to stay last, because
// its value is the number of columns.
enum Column : int { Name, Width, Height, BitDepth, Packed, Format, FrameRate, DataRate, ColumnCount };

// The position of a name equals the value of its format. addRow() and camera() rely on this to
// convert between the two.
QStringList formatNames() {
    QStringList names;
    for (std::uint32_t format = 0; format < Common::videoFormatCount; ++format)
        names += Common::videoFormatToString(Common::VideoFormat(format)).c_str();
    return names;
}

// The casts aren't checked: the cell must already have its control, and `Control` must be the type
// that addRow() put into that column.
template <typename Control>
const Control& control(const QTableWidget& table, int row, Column column) {
    const auto* cell = static_cast<const TreeWidgetControl*>(table.cellWidget(row, column));
    return *static_cast<const Control*>(cell->control());
}

} // namespace

BenchmarkCamerasTable::BenchmarkCamerasTable() : QTableWidget(0, ColumnCount) {
    setHorizontalHeaderLabels(
        {"Name", "Width", "Height", "Bit Depth", "Packed?", "Format", "Frame Rate", "MB/s"});
    verticalHeader()->hide();
    // Leaves the Tab key to the focus, which would otherwise move from cell to cell.
    setTabKeyNavigation(false);
    setFixedHeight(200);
}

void BenchmarkCamerasTable::setCameras(const QVector<BenchmarkCamera>& cameras) {
    // Removes the old rows together with their controls, so that addRow() counts from zero again.
    setRowCount(0);
    for (const BenchmarkCamera& camera : cameras)
        addRow(camera);
    resizeColumnsToContents();
    // Limit the width of the names, so that the numbers remain visible.
    setColumnWidth(Name, std::min(columnWidth(Name), CommonQt::widthForFont(250)));
    resizeRowsToContents();
    // Emitted once for the whole list, when all rows and rates are complete.
    emit sigChanged();
}

void BenchmarkCamerasTable::addRow(const BenchmarkCamera& camera) {
    const int row = rowCount();
    setRowCount(row + 1);
    auto* name = new QTableWidgetItem(camera.name);
    name->setToolTip(CommonQt::plainToolTip(camera.name));
    setItem(row, Name, name);
    const auto add = [&](Column column, TreeWidgetControl* control, const QString& toolTip) {
        // Each control is created with its row number and reports it with a change, so one handler
        // serves all columns.
        control->setToolTip(toolTip);
        CommonQt::WheelFilter::install(control->control());
        connect(control, &TreeWidgetControl::sigValueChanged, this, [this](int changed) {
            // The signal is queued, so the row may no longer exist.
            if (changed >= rowCount())
                return;
            showDataRate(changed);
            emit sigChanged();
        });
        setCellWidget(row, column, control);
    };
    add(Width, new TreeWidgetSpin(row, camera.width, 0, 200000, 1), "Set the image width");
    add(Height, new TreeWidgetSpin(row, camera.height, 0, 200000, 1), "Set the image height");
    add(BitDepth, new TreeWidgetSpin(row, camera.bitDepth, 8, 96, 1), "Set the image bit depth");
    add(Packed, new TreeWidgetCheck(row, "", camera.isPacked), "Set if the image is packed");
    static const QStringList formats = formatNames();
    add(Format, new TreeWidgetCombo(row, formats, formats[int(camera.format)]), "Set camera image format");
    add(FrameRate, new TreeWidgetSpin(row, camera.frameRate, 0, 9000000, 1), "Set camera frame rate");
    auto* rate = new QTableWidgetItem;
    // Without the flag for editing, the user can't overwrite the computed value.
    rate->setFlags(Qt::ItemIsEnabled);
    rate->setToolTip("Total camera data rate");
    setItem(row, DataRate, rate);
    // Must come last, because it reads all controls of the row and writes to the rate's item.
    showDataRate(row);
}

BenchmarkCamera BenchmarkCamerasTable::camera(int row) const {
    const auto number = [&](Column column) { return control<QSpinBox>(*this, row, column).value(); };
    return {item(row, Name)->text(),
            number(Width),
            number(Height),
            number(BitDepth),
            control<QCheckBox>(*this, row, Packed).isChecked(),
            Common::VideoFormat(control<QComboBox>(*this, row, Format).currentIndex()),
            number(FrameRate)};
}

QVector<BenchmarkCamera> BenchmarkCamerasTable::cameras() const {
    QVector<BenchmarkCamera> cameras;
    for (int row = 0; row < rowCount(); ++row)
        cameras += camera(row);
    return cameras;
}

void BenchmarkCamerasTable::showDataRate(int row) {
    // Formats without regard to the user's language, so that dataRate() can convert the text back.
    item(row, DataRate)->setText(QString::number(camera(row).dataRate(), 'f', 1));
    resizeColumnToContents(DataRate);
}

double BenchmarkCamerasTable::dataRate() const {
    double sum = 0;
    // Adds the rounded values, so that the total agrees with the visible column: two cameras of
    // 59.326 MB/s give 59.3 + 59.3 = 118.6, not 118.7.
    for (int row = 0; row < rowCount(); ++row)
        sum += item(row, DataRate)->text().toDouble();
    return sum;
}

} // namespace Ostrel
