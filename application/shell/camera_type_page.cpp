/*
 * Lists the models of the installed drivers, and opens the driver of the chosen model when the
 * user continues. Each entry carries its driver's module as data, so the selection alone tells
 * validatePage() what to open. openDriver() leaves the result in m_device, where the caller can
 * take it through device(), and remembers the model for the next time. If the driver can't be
 * opened, the wizard stays on this page.
 */
#include "application/shell/camera_type_page.h"

#include "application/engine/cameras/camera_manager.h"
#include "application/engine/hosting/streaming_device.h"
#include "application/engine/questions.h"
#include "application/engine/settings.h"
#include "common/system/raise.h"

#include <QComboBox>
#include <QCoreApplication>
#include <QFormLayout>
#include <QPushButton>
#include <QWizard>

namespace Ostrel {

CameraTypePage::CameraTypePage(std::function<QString()> cameraName)
    : m_cameraName(std::move(cameraName)), m_models(new QComboBox) {
    setTitle("Camera Identification");
    m_models->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    m_models->setToolTip("Select your camera type from the list provided");
    auto* notes = new QPushButton("Driver notes...");
    notes->setToolTip("Show driver's release notes");
    notes->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    connect(notes, &QPushButton::clicked, this, [this, notes] {
        // The button can't be clicked again while openDriverNotes() runs. Disabling it moves the
        // focus away, so the focus is set again afterwards.
        notes->setEnabled(false);
        Application::openDriverNotes(m_models->currentData().toString());
        notes->setEnabled(true);
        notes->setFocus();
    });

    // The list is still empty, and no signal has reported this, so the initial state is set here.
    notes->setEnabled(false);
    connect(m_models, QOverload<int>::of(&QComboBox::currentIndexChanged), notes,
            [notes](int index) { notes->setEnabled(index >= 0); });

    auto* form = new QFormLayout(this);
    form->addRow("Camera Type", m_models);
    form->addRow("", notes);
}

CameraTypePage::~CameraTypePage() = default;

void CameraTypePage::initializePage() {
    QString model = theApplication->settings().WizLastModel;
    // If no model has been stored yet, keep the selection from an earlier visit. It must be read
    // before clear() removes it.
    if (model.isEmpty())
        model = m_models->currentText();
    m_models->clear();
    for (const auto& [module, label] : theApplication->modules(Application::DeviceDriver))
        addModels(module);
    // A model that is no longer in the list gives -1, which becomes the first entry. If the list
    // is empty, nothing is selected.
    m_models->setCurrentIndex(
        std::max(0, m_models->findText(model, Qt::MatchExactly | Qt::MatchCaseSensitive)));
    setSubTitle(m_models->count() > 0
                    ? "Please choose the camera type which best represents your camera"
                    : "There is no camera type to choose from: no camera driver is installed");
    // Makes the wizard call isComplete() again, because the new list can change the answer.
    emit completeChanged();
}

/// Adds the driver's models in alphabetical order. If the list already contains a model with the same name,
/// the new one comes after it.
void CameraTypePage::addModels(const QString& module) {
    for (const QString& model : Application::driverModels(module)) {
        int index = 0;
        // With "A10" and "C30" in the list, "B20" stops at "C30" and gets index 1. The comparison
        // goes by character codes, so "a1" comes after "Z9".
        while (index < m_models->count() && m_models->itemText(index) <= model)
            ++index;
        m_models->insertItem(index, model, module);
    }
}

bool CameraTypePage::isComplete() const {
    return !m_models->currentText().isEmpty();
}

bool CameraTypePage::validatePage() {
    const QString module = m_models->currentData().toString();
    const QString model = m_models->currentText();
    // The driver may show windows of its own while it opens. Meanwhile, the wizard takes no input.
    wizard()->setEnabled(false);
    bool isOpened = false;
    QString problem;
    try {
        openDriver(module, model);
        isOpened = true;
    } catch (const DeviceNotCreated&) {
        // The user has canceled, or the driver has already shown the reason.
    } catch (...) {
        // The text is read here, because the current exception exists only inside the handler. It
        // is shown once the wizard is enabled again.
        problem = QString::fromStdString(Common::currentExceptionText());
    }
    wizard()->setEnabled(true);
    if (isOpened)
        return true;
    // While the wizard was disabled, the focus moved to "Back".
    m_models->setFocus();
    if (!problem.isEmpty())
        Questions::instance().complain(QCoreApplication::applicationName(),
                                       QString("Driver %1 failed to load!\n\n%2").arg(module, problem));
    return false;
}

void CameraTypePage::openDriver(const QString& module, const QString& model) {
    const WaitCursor wait;
    // Close the driver from an earlier visit to this page first, because it has the same index.
    m_device.reset();
    // If the constructor throws, m_device stays null, and the model isn't stored in the settings.
    m_device = std::make_unique<StreamingDevice>(m_cameraName(), module, nullptr,
                                                 theApplication->cameraManager()->freeDeviceIndex(), model,
                                                 nullptr, true, nullptr, 0);
    Application::Settings settings = theApplication->settings();
    settings.WizLastModel = model;
    theApplication->setSettings(settings);
}

} // namespace Ostrel
