/*
 * Lets the user choose and configure a camera's compression filter and, for a live camera, set the
 * frame skip. The camera holds these settings and the combo box only mirrors them, so showFilter()
 * reads the filter back after every attempt to change it. What can be operated depends on the kind
 * of camera and on whether it is recording. updateControls() works this out initially, after each
 * user action on the filter, and when an operation of this camera starts or stops.
 */
#include "application/cameras/camera_compression.h"

#include "application/engine/application.h"
#include "application/engine/operation_manager.h"
#include "application/widgets/connections.h"
#include "application/widgets/frame_skip_edit.h"
#include "application/widgets/help_filter.h"
#include "common/common_qt/wheel_filter.h"

#include <QComboBox>
#include <QFormLayout>
#include <QPushButton>

namespace Ostrel {

struct CameraCompression::Impl {
    explicit Impl(const CameraHandle& itsCamera) : camera(itsCamera) {}

    const CameraHandle camera;
    /// The names of the filters, with their modules as data. "No compression" has no module.
    QComboBox* const filters = new QComboBox;
    QPushButton* const configure = new QPushButton("Config...");
    Connections connections;

    void listFilters();
    /// Selects the camera's current filter.
    void showFilter();
    void chooseFilter();
    void configureFilter();
    void updateControls();
};

CameraCompression::CameraCompression(const CameraHandle& camera) : m_impl(new Impl(camera)) {
    HelpFilter::addHelp(this, "Control Panel Compression");
    setToolTip("Compression filter management");
    m_impl->listFilters();
    CommonQt::WheelFilter::install(m_impl->filters);
    m_impl->filters->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    // Qt emits `activated` only for choices by the user, so selecting an item in showFilter()
    // doesn't lead back into chooseFilter().
    connect(m_impl->filters, QOverload<int>::of(&QComboBox::activated), this,
            [this] { m_impl->chooseFilter(); });
    m_impl->configure->setToolTip("Manage compression filter settings");
    connect(m_impl->configure, &QPushButton::clicked, this, [this] { m_impl->configureFilter(); });

    auto* row = new QHBoxLayout;
    row->setContentsMargins(0, 4, 0, 0);
    row->addWidget(m_impl->filters);
    row->addWidget(m_impl->configure);
    auto* form = new QFormLayout(this);
    form->setContentsMargins(0, 0, 0, 0);
    form->addRow(row);
    if (camera->isReviewCamera()) {
        m_impl->filters->setToolTip("Compression filter in effect when the video was recording");
        m_impl->configure->hide();
    } else {
        m_impl->filters->setToolTip("Compression filter to use when recording video");
        auto* frameSkip = new FrameSkipEdit(camera->frameSkip());
        // The camera is the context object, so Qt drops the connection when the camera is
        // destroyed, and the raw pointer isn't used after that. Text that isn't a number, such as
        // an empty field, sets a frame skip of 0.
        connect(frameSkip, &QLineEdit::textEdited, camera.get(),
                [camera = camera.get()](const QString& text) { camera->setFrameSkip(text.toInt()); });
        form->addRow("Frame skip", frameSkip);
    }
    m_impl->updateControls();
}

CameraCompression::~CameraCompression() = default;

void CameraCompression::connectSignals() {
    Connections& connections = m_impl->connections;
    if (!connections.isEmpty())
        return;
    // The signals report the operations of all cameras, so those of others are filtered out.
    const auto onStartStopOperation = [this](Operation, CameraKey camera) {
        if (camera == m_impl->camera->key())
            m_impl->updateControls();
    };
    const OperationManager* operations = theApplication->operationManager();
    connections += connect(operations, &OperationManager::sigStartOperation, this, onStartStopOperation);
    connections += connect(operations, &OperationManager::sigStopOperation, this, onStartStopOperation);
}

void CameraCompression::disconnectSignals() {
    m_impl->connections.clear();
}

void CameraCompression::Impl::listFilters() {
    // Must stay the first item: updateControls() takes index 0 to mean that there is nothing to
    // configure. Its missing data becomes an empty module name in chooseFilter().
    filters->addItem("No compression");
    for (const auto& [module, label] : theApplication->modules(Application::CompressionFilter))
        filters->addItem(label, module);
    showFilter();
}

void CameraCompression::Impl::showFilter() {
    // The text has to match an item exactly, including case. For a camera without a filter, the
    // name must therefore equal the first item's text, or a further item would be added.
    const QString name = camera->compressionFilterName();
    // The filter that a recording used may not be installed here.
    if (filters->findText(name, Qt::MatchFixedString | Qt::MatchCaseSensitive) < 0)
        filters->addItem(name);
    filters->setCurrentText(name);
}

void CameraCompression::Impl::chooseFilter() {
    const QString module = filters->currentData().toString();
    // Choosing the current filter again must not interrupt the acquisition.
    if (module == camera->compressionFilterModule())
        return;
    {
        // Restart the camera: it may not start with the new filter, or may have failed to start with the old
        // one, because a filter doesn't support every format.
        const std::shared_ptr<void> suspension =
            theApplication->operationManager()->suspendAcquisition({camera->key()});
        // The filter is exchanged while `suspension` exists. It is released at the end of the
        // block, before the result is shown.
        if (module.isEmpty())
            camera->clearCompressionFilter();
        else
            camera->setCompressionFilter(module);
    }
    // Show the camera's current filter: if the new one couldn't be loaded, the camera has kept the old one.
    showFilter();
    updateControls();
}

void CameraCompression::Impl::configureFilter() {
    // Prevents a second click from opening the settings again while the call is still running.
    // updateControls() enables the button afterwards if the state allows it.
    configure->setEnabled(false);
    camera->configureCompressionFilter();
    updateControls();
}

void CameraCompression::Impl::updateControls() {
    const bool isRecording = theApplication->operationManager()->isRecording(camera->key());
    filters->setEnabled(!camera->isReviewCamera() && !isRecording);
    // Example: while the camera is idle, "No compression" at index 0 disables the button, and any
    // later item enables it. During a recording it is disabled for every item.
    configure->setEnabled(!isRecording && filters->currentIndex() != 0);
}

} // namespace Ostrel
