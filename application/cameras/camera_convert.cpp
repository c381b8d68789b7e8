#include "application/cameras/camera_convert.h"

#include "application/editors/conversion_sequence_widget.h"
#include "application/engine/application.h"
#include "application/engine/operations/operation_manager.h"
#include "application/widgets/connections.h"
#include "application/widgets/help_filter.h"

#include <QPushButton>
#include <QSignalBlocker>
#include <QVBoxLayout>

namespace Ostrel {

struct CameraConvert::Impl {
    Impl(CameraConvert& owner, const CameraHandle& itsCamera, VideoArea* itsPictures)
        : widget(owner), camera(itsCamera), pictures(itsPictures) {}

    CameraConvert& widget;
    const CameraHandle camera;
    VideoArea* const pictures;
    ConversionSequenceWidget* const editor = new ConversionSequenceWidget(
        [] { return theApplication->conversionFilters(); },
        [](const Bastra::String& filter) { return theApplication->conversionFilterSettingsInfo(filter); },
        camera->conversion());
    QPushButton* const reset = new QPushButton("Reset");
    Connections connections;

    void showConversion(const Common::Conversion::Sequence& conversion);
    void updateControls();
};

CameraConvert::CameraConvert(const CameraHandle& camera, VideoArea* pictures)
    : m_impl(new Impl(*this, camera, pictures)) {
    HelpFilter::addHelp(this, "Control Panel Conversion");
    setToolTip("Transform the camera output");
    connect(m_impl->editor, &ConversionSequenceWidget::sigChanged, camera.get(), &Camera::setConversion);
    m_impl->reset->setToolTip("Reset the conversion sequence to the default conversion sequence");
    connect(m_impl->reset, &QPushButton::clicked, camera.get(),
            [camera = camera.get()] { camera->setConversion(camera->defaultConversion()); });

    auto* buttons = new QHBoxLayout;
    buttons->setContentsMargins(0, 0, 0, 0);
    buttons->addWidget(m_impl->reset);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 4, 0, 0);
    layout->addWidget(m_impl->editor);
    layout->addLayout(buttons);
    m_impl->updateControls();
}

CameraConvert::~CameraConvert() = default;

void CameraConvert::connectSignals() {
    Connections& connections = m_impl->connections;
    if (!connections.isEmpty())
        return;
    const auto onStartStopOperation = [this](Operation, CameraKey camera) {
        if (camera == m_impl->camera->key())
            m_impl->updateControls();
    };
    const OperationManager* operations = theApplication->operationManager();
    connections += connect(operations, &OperationManager::sigStartOperation, this, onStartStopOperation);
    connections += connect(operations, &OperationManager::sigStopOperation, this, onStartStopOperation);
    connections += connect(theApplication.get(), &Application::sigPerspectiveChanged, this,
                           [this] { m_impl->updateControls(); });
    connections += connect(m_impl->camera.get(), &Camera::sigConversionChanged, this,
                           [this](const auto& conversion) { m_impl->showConversion(conversion); });
    m_impl->showConversion(m_impl->camera->conversion());
}

void CameraConvert::disconnectSignals() {
    m_impl->connections.clear();
}

void CameraConvert::Impl::showConversion(const Common::Conversion::Sequence& conversion) {
    // It comes from the camera.
    const QSignalBlocker blocker(editor);
    editor->setSequence(conversion);
}

void CameraConvert::Impl::updateControls() {
    widget.setEnabled(camera->isReviewCamera() ||
                      !theApplication->operationManager()->isRecording(camera->key()));
    reset->setEnabled(!theApplication->isReviewPerspective());
}

} // namespace Ostrel
