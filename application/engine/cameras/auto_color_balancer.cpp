/*
 * Computes color gains from one frame and puts them into the camera's conversion. A live camera
 * gets a `GetFrame` request for its next frame; otherwise, a zero timer reads the shown frame
 * again from the recording. Both ways lead to `balance` and get the same wrapped error callback.
 */
#include "application/engine/cameras/auto_color_balancer.h"

#include "application/engine/hosting/camera_conversion.h"
#include "common/data/video_data_type.h"
#include "common/system/raise.h"
#include "common/video_processor/color_balance.h"

namespace Ostrel {
namespace {

constexpr int frameTimeout = 5000;

// Only the last line changes the camera, so an exception while converting or measuring leaves the
// conversion as it was.
void balance(Camera& camera, Common::FrameHandle frame) {
    const Common::ColorBalance::CleanConversion clean(camera.conversion());
    CameraConversion(camera.key(), clean.stepsBefore()).process(frame);
    const Common::ColorBalance::ConversionSettings gains{Common::ColorBalance::GainSettings(frame)};
    camera.setConversion(Common::ColorBalance::BalancedConversion(clean, gains.settings()).conversion());
}

// Throws if there is no time or no frame at that time; the timer in the constructor catches this.
void balanceRecorded(Camera& camera, const std::optional<Common::Timestamp>& time) {
    const Common::FrameHandle frame = time ? camera.readFrameAtTime(*time, true) : Common::FrameHandle();
    if (!frame)
        Common::raise("Failed to get review frame");
    balance(camera, frame);
}

} // namespace

AutoColorBalancer::AutoColorBalancer(const CameraHandle& camera, std::optional<Common::Timestamp> shownFrame,
                                     GetFrame::ErrorCallback failed)
    : m_camera(camera) {
    failed = [failed = std::move(failed), name = camera->name()](const QString& text) {
        failed(QString("The colors of camera \"%1\" are not balanced. %2").arg(name, text));
    };
    if (!camera->isReviewCamera()) {
        m_request = std::make_unique<GetFrame>(
            camera, frameTimeout, [this](const Common::FrameHandle& frame) { balance(*m_camera, frame); },
            std::move(failed));
        return;
    }
    // This object is only the timer's context. Destroying it together with the balancer cancels
    // the call, which would otherwise use a dead `this`.
    m_request = std::make_unique<QObject>();
    QTimer::singleShot(0, m_request.get(), [this, shownFrame, failed = std::move(failed)] {
        try {
            balanceRecorded(*m_camera, shownFrame);
        } catch (...) {
            failed(QString::fromStdString(Common::currentExceptionText()));
        }
    });
}

bool AutoColorBalancer::isSupported(const Common::DataTypeHandle& type) {
    return type && Common::ColorBalance::isSupportedFormat(Common::getVideoFormat(type));
}

} // namespace Ostrel
