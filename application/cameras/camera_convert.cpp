/*
 * Edits a camera's conversion sequence and offers the buttons that suit the resulting data type.
 * The camera holds the sequence: the editor sends changes to it, and the camera's signal brings
 * them back to showConversion(), which updates the editor without sending them again. A new
 * conversion or a new type of picture starts a timer, after which updateForType() determines the
 * data type and adapts the buttons. Operations of the camera trigger the same update directly,
 * because they change its state and possibly its window.
 */
#include "application/cameras/camera_convert.h"

#include "application/cameras/calibrate_sensor.h"
#include "application/cameras/camera_window.h"
#include "application/cameras/video_area.h"
#include "application/editors/conversion_sequence_widget.h"
#include "application/editors/converted_data_type.h"
#include "application/engine/application.h"
#include "application/engine/cameras/auto_color_balancer.h"
#include "application/engine/operation_manager.h"
#include "application/engine/questions.h"
#include "application/engine/status_messages.h"
#include "application/widgets/connections.h"
#include "application/widgets/help_filter.h"
#include "common/video_processor/nuc_conversion.h"

#include <QCoreApplication>
#include <QPushButton>
#include <QSignalBlocker>
#include <QTimer>
#include <QVBoxLayout>

namespace Ostrel {

struct CameraConvert::Impl {
    Impl(CameraConvert& owner, const CameraHandle& itsCamera, VideoArea* itsPictures)
        : widget(owner), camera(itsCamera), pictures(itsPictures) {}

    CameraConvert& widget;
    const CameraHandle camera;
    VideoArea* const pictures;
    // Must be declared after `camera`, whose conversion provides the initial sequence.
    ConversionSequenceWidget* const editor = new ConversionSequenceWidget(camera->conversion());
    QPushButton* const reset = new QPushButton("Reset");
    QPushButton* const colorBalance = new QPushButton("Color-Balance");
    QPushButton* const nonUniformity = new QPushButton("Non-Uniformity");
    // Null until the button is first used. The object has to be kept, because destroying it ends
    // the balancing.
    std::unique_ptr<AutoColorBalancer> balancer;
    Connections connections;
    /// Delays `updateForType`, because it opens all filters to determine the camera's data type, and dragging
    /// a slider changes the conversion many times per second.
    QTimer typeTimer;
    // The last error from determining the type, or empty after a success. Used to avoid repeating
    // a message.
    std::string typeFailure;
    // Kept apart from `connections`, because it is renewed during the connected time, while the
    // others stay.
    Connections pictureConnection;
    /// Data type of the last picture.
    QString pictureType;

    void showConversion(const Common::Conversion::Sequence& conversion);
    void updateControls();
    void connectPicture();
    void updateForType();
    void balanceColors();
};

CameraConvert::CameraConvert(const CameraHandle& camera, VideoArea* pictures)
    : m_impl(new Impl(*this, camera, pictures)) {
    HelpFilter::addHelp(this, "Control Panel Conversion");
    setToolTip("Transform the camera output");
    connect(m_impl->editor, &ConversionSequenceWidget::sigChanged, camera.get(), &Camera::setConversion);
    m_impl->reset->setToolTip("Reset the conversion sequence to the default conversion sequence");
    // The editor isn't changed here. It gets the default sequence through the camera's signal,
    // like any other change.
    connect(m_impl->reset, &QPushButton::clicked, camera.get(),
            [camera = camera.get()] { camera->setConversion(camera->defaultConversion()); });

    m_impl->colorBalance->setToolTip("Perform color balance");
    connect(m_impl->colorBalance, &QPushButton::clicked, this, [this] { m_impl->balanceColors(); });
    m_impl->nonUniformity->setToolTip("Perform non-uniformity correction");
    // The window is looked up at the click, because the constructor runs before the panel adds
    // this page to its layout. The call returns only when the dialog is closed.
    connect(m_impl->nonUniformity, &QPushButton::clicked, this,
            [this] { calibrateSensor(m_impl->camera, window()); });
    // Each start begins the interval anew, so the update waits for a pause. Example: changes at 0,
    // 50 and 90 ms lead to a single update at 190 ms.
    m_impl->typeTimer.setSingleShot(true);
    m_impl->typeTimer.setInterval(100);
    connect(&m_impl->typeTimer, &QTimer::timeout, this, [this] { m_impl->updateForType(); });

    auto* buttons = new QHBoxLayout;
    buttons->setContentsMargins(0, 0, 0, 0);
    buttons->setSpacing(2);
    buttons->addWidget(m_impl->reset);
    buttons->addWidget(m_impl->colorBalance);
    buttons->addWidget(m_impl->nonUniformity);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 4, 0, 0);
    layout->addWidget(m_impl->editor);
    layout->addLayout(buttons);
    m_impl->updateControls();
    // Called directly, so that the buttons are right from the start and not only after the timer.
    m_impl->updateForType();
}

CameraConvert::~CameraConvert() = default;

void CameraConvert::connectSignals() {
    Connections& connections = m_impl->connections;
    if (!connections.isEmpty())
        return;
    const auto onStartStopOperation = [this](Operation, CameraKey camera) {
        if (camera != m_impl->camera->key())
            return;
        m_impl->updateControls();
        m_impl->updateForType();
        m_impl->connectPicture();
    };
    const OperationManager* operations = theApplication->operationManager();
    connections += connect(operations, &OperationManager::sigStartOperation, this, onStartStopOperation);
    connections += connect(operations, &OperationManager::sigStopOperation, this, onStartStopOperation);
    connections += connect(theApplication.get(), &Application::sigPerspectiveChanged, this,
                           [this] { m_impl->updateControls(); });
    connections += connect(m_impl->camera.get(), &Camera::sigConversionChanged, this,
                           [this](const auto& conversion) { m_impl->showConversion(conversion); });
    // Catches up with changes made while no signals were connected, such as those between
    // construction and this call.
    m_impl->showConversion(m_impl->camera->conversion());
    m_impl->connectPicture();
}

void CameraConvert::disconnectSignals() {
    // The timer's connection isn't among these, so an update that is already pending still takes
    // place.
    m_impl->connections.clear();
    m_impl->pictureConnection.clear();
}

void CameraConvert::Impl::showConversion(const Common::Conversion::Sequence& conversion) {
    // The change comes from the camera, so don't send it back.
    const QSignalBlocker blocker(editor);
    editor->setSequence(conversion);
    // The data type is that of the converted frames, so a new sequence can change it.
    typeTimer.start();
}

void CameraConvert::Impl::updateControls() {
    // The conversion can't be edited while the camera is recording. The camera of a recording is
    // exempt from this.
    widget.setEnabled(camera->isReviewCamera() ||
                      !theApplication->operationManager()->isRecording(camera->key()));
    reset->setEnabled(!theApplication->isReviewPerspective());
}

/// Updates the buttons when the data type of the picture changes, because the camera's type may not be known
/// until it delivers frames. Must be called again after a review, because the camera then has a new window.
void CameraConvert::Impl::connectPicture() {
    // Drops the connection to an earlier window, and keeps repeated calls from connecting the same
    // window twice. Without a window, nothing is connected until the next call.
    pictureConnection.clear();
    CameraWindow* const picture = pictures->cameraWindow(camera->key());
    if (!picture)
        return;
    const auto onFrame = [this](CameraKey, const Common::FrameHandle& frame) {
        const QString type = QString::fromUtf8(frame->getDataType()->toString().c_str());
        // Stores the new type and compares the old one with it. If frames of types X, X and Y
        // follow an empty `pictureType`, only the first and the third start the timer.
        if (std::exchange(pictureType, type) != type)
            typeTimer.start();
    };
    pictureConnection += connect(picture, &CameraWindow::sigFrameReceived, &widget, onFrame);
}

// Determining the type can throw. The type then remains null, which disables "Non-Uniformity" and,
// for a live camera, "Color-Balance".
void CameraConvert::Impl::updateForType() {
    Common::DataTypeHandle type;
    std::string failure;
    try {
        type = convertedDataType(*camera, camera->conversion());
    } catch (...) {
        failure = Common::text("Unable to get camera datatype: ", Common::currentExceptionText());
    }
    // Reports a failure only when it differs from the previous result. Example: the same failure
    // twice, then a success, then that failure again gives two messages, for the first and the
    // last.
    if (std::exchange(typeFailure, failure) != failure && !failure.empty())
        showMessage(Common::Log::Warning, failure);
    const auto show = [](QPushButton* button, bool isEnabled, const QString& toolTip) {
        button->setEnabled(isEnabled);
        button->setToolTip(toolTip);
    };

    // For the camera of a recording, the button "Color-Balance" is always enabled.
    if (!camera->isReviewCamera()) {
        // The null check must come first, because the type is unknown after a failure.
        const bool isSupported = type && AutoColorBalancer::isSupported(type);
        show(colorBalance, isSupported,
             !type          ? "Auto color-balance not supported for this camera"
             : !isSupported ? "Camera data type does not support auto color-balance"
                            : "Automatically balance color of live frames");
    }

    const CameraState state = camera->state();
    // The first check that fails provides the tool tip, and the later ones rely on the type being
    // known. The last one depends on the camera's state, which is why starting or stopping an
    // operation has to call this method.
    if (!type)
        show(nonUniformity, false, "Non-uniformity correction not supported");
    else if (!Common::Nuc::isSupportedDataType(type))
        show(nonUniformity, false,
             "Non-uniformity correction not supported for video format\n" +
                 QString::fromUtf8(type->toString().c_str()));
    else if (!state.isLive() && !state.isRecording())
        show(nonUniformity, false, "Non-uniformity correction only enabled when live or recording");
    else
        show(nonUniformity, true, "Perform non-uniformity correction");
}

void CameraConvert::Impl::balanceColors() {
    // Null if the camera has no window. The balancer then gets no timestamp.
    const CameraWindow* const picture = pictures->cameraWindow(camera->key());
    // End the previous balancing first, so that only one is running at a time.
    balancer.reset();
    // Assigning alone would construct the new balancer before destroying the old one. The callback
    // captures nothing, so it doesn't depend on this widget.
    balancer = std::make_unique<AutoColorBalancer>(
        camera, picture ? picture->displayedTimestamp() : std::nullopt, [](const QString& failure) {
            Questions::instance().warn(QCoreApplication::applicationName(), failure);
        });
}

} // namespace Ostrel
