/*
 * Shows an editor for a camera's export conversion under a label with the resulting format. Each
 * change in the editor goes through `onSequenceChanged`, which works out the format and remembers
 * whether the steps are valid. `sequence` returns that remembered state together with the editor's
 * steps, and leaves it to the caller to store them.
 */
#include "application/export/single_export_conversion_widget.h"

#include "application/editors/conversion_sequence_widget.h"
#include "application/editors/converted_data_type.h"
#include "application/engine/status_messages.h"
#include "common/common_qt/qt_helper.h"

#include <QLabel>
#include <QPushButton>
#include <QScrollArea>
#include <QVBoxLayout>

namespace Ostrel {

SingleExportConversionWidget::SingleExportConversionWidget(const CameraHandle& camera)
    : m_camera(camera),
      m_format(new QLabel),
      m_editor(new ConversionSequenceWidget(camera->exportConversion())) {
    QFont font = m_format->font();
    font.setBold(true);
    m_format->setFont(font);
    m_format->setWordWrap(true);
    auto* reset = new QPushButton("Reset");
    reset->setToolTip("Reset to the review conversion settings");
    reset->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    reset->setAutoDefault(false);
    connect(reset, &QPushButton::clicked, this, [this] { onResetReview(); });
    auto* editors = new QWidget;
    auto* editorsLayout = new QVBoxLayout(editors);
    editorsLayout->setContentsMargins(0, 0, 0, 0);
    editorsLayout->setAlignment(Qt::AlignTop);
    editorsLayout->addWidget(m_editor);
    auto* scrollArea = new QScrollArea;
    scrollArea->setWidgetResizable(true);
    scrollArea->setWidget(editors);

    auto* header = new QHBoxLayout;
    header->addWidget(m_format, 1);
    header->addWidget(reset);
    auto* layout = new QVBoxLayout(this);
    layout->addLayout(header);
    layout->addWidget(scrollArea);
    // Called once by hand, since the editor got its steps before the signal was connected.
    // Otherwise the label would stay empty and `m_isValid` false until the first change.
    onSequenceChanged();
    connect(m_editor, &ConversionSequenceWidget::sigChanged, this, [this] { onSequenceChanged(); });
}

Common::Conversion::Sequence SingleExportConversionWidget::sequence(bool* valid) const {
    if (valid)
        *valid = m_isValid;
    return m_editor->sequence();
}

// Changes the camera at once, not just the editor, which is then loaded from the camera.
void SingleExportConversionWidget::onResetReview() {
    m_camera->setExportConversion(m_camera->conversion());
    m_editor->setSequence(m_camera->exportConversion());
}

void SingleExportConversionWidget::onSequenceChanged() {
    QString format = "Unknown";
    std::string failure;
    // Stays false if the conversion throws below. It is also false without a failure text if the
    // type is null, in which case the format is "Unknown" but no warning is logged.
    m_isValid = false;
    try {
        const Common::DataTypeHandle type = convertedDataType(*m_camera, m_editor->sequence(), &failure);
        m_isValid = type && failure.empty();
        if (m_isValid)
            format = QString::fromUtf8(type->toString().c_str());
    } catch (...) {
        failure = Common::currentExceptionText();
    }
    // An empty failure clears the tool tip of an earlier one. It also resets `m_failure`, so the
    // sequence "A", "A", valid, "A" shows two warnings: for the first and the last.
    m_format->setText("Output Format: " + format);
    m_format->setToolTip(CommonQt::plainToolTip(QString::fromStdString(failure)));
    // Report the same failure only once, because the steps change many times per second while the user drags
    // a slider.
    if (std::exchange(m_failure, failure) != failure && !failure.empty())
        showMessage(Common::Log::Warning, failure);
}

} // namespace Ostrel
