/*
 * Leads from an introduction through the pages for name, device and recording to a
 * Camera::Settings value, from which the camera manager creates the camera. Later pages get what
 * they need from earlier ones through callbacks, so they read the current value at the time of the
 * call. The device chosen on the type page stays open until exec() has built the settings from it.
 */
#include "application/shell/new_camera_wizard.h"

#include "application/engine/cameras/camera_manager.h"
#include "application/engine/cameras/new_camera.h"
#include "application/engine/hosting/compression_filter.h"
#include "application/engine/hosting/streaming_device.h"
#include "application/engine/questions.h"
#include "application/engine/settings.h"
#include "application/shell/camera_record_page.h"
#include "application/shell/camera_type_page.h"
#include "application/shell/first_steps.h"
#include "application/shell/name_page.h"
#include "application/shell/wizard_window.h"

#include <QCheckBox>
#include <QLabel>
#include <QVBoxLayout>

namespace Ostrel {

namespace {

QWizardPage* makeIntroduction(bool startedAtStartup) {
    auto* page = new QWizardPage;
    page->setTitle("New Camera Wizard");
    auto* text = new QLabel("This wizard will help you create a new camera object.\n\n"
                            "Please make sure that your camera is powered on before proceeding.");
    text->setWordWrap(true);
    auto* layout = new QVBoxLayout(page);
    layout->addWidget(text);
    layout->addStretch();
    // Only a wizard that opened by itself at startup offers to stop doing so.
    if (!startedAtStartup)
        return page;
    auto* never = new QCheckBox("Don't show the camera wizard at startup");
    // Each toggle is stored at once, so the choice holds even if the user then cancels the wizard.
    // The settings are copied, changed and set as a whole, which keeps the other values.
    QObject::connect(never, &QCheckBox::toggled, page, [](bool isChecked) {
        Application::Settings settings = theApplication->settings();
        settings.UseCameraWizard = !isChecked;
        theApplication->setSettings(settings);
    });
    layout->addWidget(never, 0, Qt::AlignRight);
    return page;
}

} // namespace

class NewCameraWizard::Wizard : public WizardWindow {
public:
    explicit Wizard(bool startedAtStartup);

    Camera::Settings cameraSettings() const;
    // Gives up the device that cameraSettings() dereferences, so cameraSettings() must not be
    // called after this.
    void closeDriver() { m_type->device().reset(); }

private:
    NamePage* m_name;
    CameraTypePage* m_type;
    CameraRecordPage* m_record;
};

NewCameraWizard::Wizard::Wizard(bool startedAtStartup) : WizardWindow("New Camera Wizard") {
    // The last page is the record page, so the user can't go back from it and change the device
    // whose compression filter it was given.
    setOption(DisabledBackButtonOnLastPage);

    const CameraManager* cameras = theApplication->cameraManager();
    // findCamera() returns 0 for an unknown name, so any other key means that the name is taken.
    m_name = new NamePage(
        {.title = "Camera Name",
         .subtitle = "Please enter a name for your camera",
         .toolTip = "Camera name",
         .isTaken = "A camera with this name already exists! Please enter a different name"},
        [cameras] { return cameras->uniqueCameraName("Camera"); },
        [cameras](const QString& name) { return cameras->findCamera(name) != 0; });
    m_type = new CameraTypePage([this] { return m_name->name(); });
    // Dereferences the device, so the record page may call this only once a device has been
    // chosen.
    m_record = new CameraRecordPage([this] { return m_type->device()->compressionFilterName(); });
    addPage(makeIntroduction(startedAtStartup));
    addPage(m_name);
    addPage(m_type);
    addPage(m_record);
}

Camera::Settings NewCameraWizard::Wizard::cameraSettings() const {
    // Starts with the settings derived from the name and the open device, then puts the choices of
    // the record page on top. Without a filter, the compression fields keep what
    // newCameraSettings() gave them.
    Camera::Settings settings = newCameraSettings(m_name->name(), *m_type->device());
    settings.FrameSkip = m_record->frameSkip();
    if (const ::CompressionFilter* filter = m_record->filter()) {
        settings.CompressionFilterModule = filter->moduleName();
        settings.CompressionFilterSettings = settingsBlock(filter->config());
    }
    return settings;
}

NewCameraWizard::NewCameraWizard(bool startedAtStartup) : m_wizard(new Wizard(startedAtStartup)) {}

NewCameraWizard::~NewCameraWizard() = default;

CameraKey NewCameraWizard::exec() {
    const bool isAccepted = m_wizard->exec() == QDialog::Accepted;
    // This comes before the early return, so that it also runs when the user cancels.
    setNewCameraWizardShown();
    if (!isAccepted)
        return 0;
    const WaitCursor wait;
    const Camera::Settings settings = m_wizard->cameraSettings();
    // Close the driver first, because the new camera opens it again, and some cameras can be opened only
    // once.
    m_wizard->closeDriver();
    return theApplication->cameraManager()->addCamera(settings);
}

} // namespace Ostrel
