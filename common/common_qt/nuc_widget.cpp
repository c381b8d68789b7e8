#include "common/common_qt/nuc_widget.h"

#include <QCheckBox>
#include <QFormLayout>
#include <QHBoxLayout>
#include <QLineEdit>
#include <QPushButton>

namespace CommonQt {

/// One kind of file, with its row in the dialog.
struct CalibrationFile {
    QCheckBox* isWanted;
    QLineEdit* path;
};

struct NUCWidget::Impl {
    CalibrationFile gain, offset, defect;
    Common::FrameHandle frame;
};

NUCWidget::NUCWidget(const QString& gainFile, const QString& offsetFile, const QString& defectFile,
                     QWidget* parent)
    : QDialog(parent, Qt::CustomizeWindowHint | Qt::WindowTitleHint | Qt::WindowCloseButtonHint),
      m_impl(new Impl) {
    setWindowTitle("Non-Uniformity Calibration");
    setMinimumWidth(500);
    auto* form = new QFormLayout(this);
    const auto addRow = [&](const QString& name, const QString& path) {
        CalibrationFile file{new QCheckBox(name), new QLineEdit(path)};
        file.isWanted->setChecked(!path.isEmpty());
        form->addRow(file.isWanted, file.path);
        return file;
    };
    m_impl->gain = addRow("Gain", gainFile);
    m_impl->offset = addRow("Offset", offsetFile);
    m_impl->defect = addRow("Defect", defectFile);
}

NUCWidget::~NUCWidget() = default;

QString NUCWidget::gainFile() const {
    return m_impl->gain.path->text();
}

QString NUCWidget::offsetFile() const {
    return m_impl->offset.path->text();
}

QString NUCWidget::defectFile() const {
    return m_impl->defect.path->text();
}

void NUCWidget::onFrame(Common::FrameHandle frame) {
    m_impl->frame = std::move(frame);
}

} // namespace CommonQt
