/*
 * Shows one tab for each camera, in which the user edits the conversion steps for its export. OK
 * only checks the sequences and accepts the dialog. They reach the cameras when `apply` is called,
 * which looks each camera up again by its key.
 */
#include "application/export/export_conversion_widget.h"

#include "application/engine/application.h"
#include "application/engine/cameras/camera_manager.h"
#include "application/engine/questions.h"
#include "application/export/single_export_conversion_widget.h"
#include "common/system/general_exception.h"

#include <QPushButton>
#include <QTabWidget>
#include <QVBoxLayout>

namespace Ostrel {

ExportConversionWidget::ExportConversionWidget(QWidget* parent, const std::set<CameraKey>& cameras)
    : QDialog(parent) {
    setWindowModality(Qt::WindowModal);
    setWindowTitle("Change Format");
    setMinimumSize(500, 300);
    resize(500, 500);
    auto* tabs = new QTabWidget;
    for (const CameraKey key : cameras) {
        try {
            // This lookup comes before the entry in `m_tabs` is made, so a camera that is gone
            // leaves no null tab for the loops below.
            const CameraHandle camera = theApplication->cameraManager()->reviewCamera(key);
            m_tabs[key] = new SingleExportConversionWidget(camera);
            tabs->addTab(m_tabs[key], camera->name());
        } catch (const Common::GeneralException&) {
            // The camera no longer exists.
        }
    }
    auto* buttons = new QHBoxLayout;
    buttons->setContentsMargins(0, 0, 0, 0);
    buttons->addStretch();
    const auto addButton = [&](const QString& text, const auto& slot) {
        auto* button = new QPushButton(text);
        // Otherwise, pressing Enter in a field would click the button.
        button->setAutoDefault(false);
        connect(button, &QPushButton::clicked, this, slot);
        buttons->addWidget(button);
    };
    addButton("OK", [this] { onOkClicked(); });
    addButton("Cancel", [this] { reject(); });
    // Installing the layout on the dialog makes the tabs and buttons its children, so Qt deletes
    // them with it.
    auto* layout = new QVBoxLayout(this);
    layout->addWidget(tabs);
    layout->addLayout(buttons);
}

void ExportConversionWidget::apply() const {
    for (const auto& [key, tab] : m_tabs) {
        // The try block is inside the loop, so a missing camera doesn't keep the others from
        // getting their conversions.
        try {
            theApplication->cameraManager()->reviewCamera(key)->setExportConversion(tab->sequence(nullptr));
        } catch (const Common::GeneralException&) {
            // The camera no longer exists.
        }
    }
}

void ExportConversionWidget::onOkClicked() {
    // Stops at the first invalid tab, so the user gets one warning at a time and the dialog stays
    // open.
    for (const auto& [key, tab] : m_tabs) {
        bool isValid = false;
        tab->sequence(&isValid);
        if (isValid)
            continue;
        Questions::instance().warn("Invalid conversion",
                                   "A camera has an invalid conversion sequence. Please fix the conversion "
                                   "steps before proceeding.");
        return;
    }
    accept();
}

} // namespace Ostrel
