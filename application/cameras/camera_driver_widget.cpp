#include "application/cameras/camera_driver_widget.h"

#include "application/engine/application.h"
#include "application/engine/cameras/camera_manager.h"
#include "application/engine/name_check.h"
#include "application/engine/operation_manager.h"
#include "application/engine/status_messages.h"
#include "application/widgets/connections.h"
#include "application/widgets/help_filter.h"
#include "common/common_qt/qt_helper.h"
#include "common/common_qt/wheel_filter.h"

#include <QFormLayout>
#include <QGroupBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QSpinBox>

namespace Ostrel {

struct CameraDriverWidget::Impl {
    explicit Impl(const CameraHandle& itsCamera) : camera(itsCamera) {}

    const CameraHandle camera;
    QLineEdit* const name = new QLineEdit;
    QPushButton* const configure = new QPushButton("Config...");
    QPushButton* const notes = new QPushButton("Driver notes...");
    /// True while the driver's dialog is open.
    bool isConfiguring = false;
    Connections connections;

    void rename();
    void configureDriver();
    void updateButtons();
};

namespace {

QLabel* valueLabel(const QString& text, const QString& toolTip) {
    QLabel* label = CommonQt::plainLabel(text);
    label->setFrameShape(QFrame::Box);
    label->setFrameShadow(QFrame::Sunken);
    label->setMargin(4);
    label->setWordWrap(true);
    label->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    label->setToolTip(toolTip);
    return label;
}

QWidget* liveSettings(Camera* camera) {
    auto* rate = new QSpinBox;
    CommonQt::WheelFilter::install(rate);
    rate->setSuffix(" fps");
    rate->setFixedWidth(CommonQt::widthForFont(100));
    rate->setRange(0, 10000);
    rate->setValue(camera->maxDisplayFrameRate());
    rate->setToolTip("The maximum live display frame rate for this camera (set to 0 to have no limit)");
    QObject::connect(rate, QOverload<int>::of(&QSpinBox::valueChanged), camera,
                     &Camera::setMaxDisplayFrameRate);

    auto* box = new QGroupBox("Live Video Settings");
    box->setToolTip("Live Video Settings");
    auto* form = new QFormLayout(box);
    form->setFormAlignment(Qt::AlignTop);
    form->addRow("Max Display Frame Rate", rate);
    return box;
}

} // namespace

CameraDriverWidget::CameraDriverWidget(const CameraHandle& camera) : m_impl(new Impl(camera)) {
    HelpFilter::addHelp(this, "Control Panel Driver");
    setToolTip("Driver configuration");
    m_impl->name->setText(camera->name());
    m_impl->name->setToolTip("Name of the camera");
    connect(m_impl->name, &QLineEdit::editingFinished, this, [this] { m_impl->rename(); });
    m_impl->configure->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    connect(m_impl->configure, &QPushButton::clicked, this, [this] { m_impl->configureDriver(); });
    m_impl->notes->setToolTip("Show driver's release notes");
    m_impl->notes->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    connect(m_impl->notes, &QPushButton::clicked, this,
            [this] { Application::openDriverNotes(m_impl->camera->driverModule()); });

    auto* buttons = new QHBoxLayout;
    buttons->addWidget(m_impl->configure);
    buttons->addWidget(m_impl->notes);
    buttons->addStretch();
    auto* form = new QFormLayout(this);
    form->setContentsMargins(0, 4, 0, 0);
    form->addRow("Name", m_impl->name);
    form->addRow("Driver", valueLabel(camera->driverDescription(), "Camera driver name"));
    form->addRow("Model", valueLabel(camera->driverModel(), "Camera model"));
    form->addRow(buttons);
    form->addRow(liveSettings(camera.get()));
    m_impl->updateButtons();
}

CameraDriverWidget::~CameraDriverWidget() = default;

void CameraDriverWidget::connectSignals() {
    Connections& connections = m_impl->connections;
    if (!connections.isEmpty())
        return;
    const auto onStartStopOperation = [this](Operation, CameraKey camera) {
        if (camera == m_impl->camera->key())
            m_impl->updateButtons();
    };
    const OperationManager* operations = theApplication->operationManager();
    connections += connect(operations, &OperationManager::sigStartOperation, this, onStartStopOperation);
    connections += connect(operations, &OperationManager::sigStopOperation, this, onStartStopOperation);
}

void CameraDriverWidget::disconnectSignals() {
    m_impl->connections.clear();
}

void CameraDriverWidget::Impl::rename() {
    const QString accepted = camera->name();
    const QString wanted = name->text().trimmed();
    const std::string failure = "Failed to rename camera '" + accepted.toStdString() + "'. ";
    // After Enter, this function is called again when the field loses the focus. Keep the messages then,
    // because the name hasn't been edited again.
    if (wanted != accepted)
        dismissMessages(renameTopic);
    if (!isValidName(wanted))
        showMessage(Common::Log::Warning, failure + "Camera names cannot contain special characters.",
                    renameTopic);
    else if (!theApplication->cameraManager()->isCameraNameUnique(camera, wanted))
        showMessage(Common::Log::Warning, failure + "Ensure no other camera is using the same name.",
                    renameTopic);
    else if (wanted != accepted)
        camera->setName(wanted);
    name->setText(camera->name());
}

void CameraDriverWidget::Impl::configureDriver() {
    isConfiguring = true;
    updateButtons();
    camera->configureDriver();
    isConfiguring = false;
    updateButtons();
}

void CameraDriverWidget::Impl::updateButtons() {
    // A driver with its own settings page is configured there.
    const bool hasPage = camera->embedDialog(false);
    const bool isRecorded = theApplication->operationManager()->isRecording(camera->key());
    configure->setToolTip(hasPage      ? "This camera's settings are on the tab \"Control\""
                          : isRecorded ? "Stop the recording to configure this camera"
                                       : "Show camera configuration");
    configure->setEnabled(!isConfiguring && !hasPage && !isRecorded);
}

} // namespace Ostrel
