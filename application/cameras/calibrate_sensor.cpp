#include "application/cameras/calibrate_sensor.h"

#include "application/cameras/display_conversion.h"
#include "application/widgets/connections.h"
#include "common/common_qt/nuc_widget.h"

#include <QTimer>

#include <mutex>

namespace Ostrel {

namespace {

using Common::Conversion::Sequence;
using Common::Conversion::Step;

QString fileOf(const Step& step, const char* setting) {
    const auto value = step.settings.find(setting);
    const auto* path = value == step.settings.end() ? nullptr : boost::get<Bastra::String>(&value->second);
    return path ? QString::fromUtf8(path->c_str()) : QString();
}

/// Gives the camera its conversion back, unless it gets another one.
class ConversionGuard {
public:
    explicit ConversionGuard(const CameraHandle& camera)
        : conversion(camera->conversion()), m_camera(camera) {}
    ~ConversionGuard() { m_camera->setConversion(conversion); }
    ConversionGuard(const ConversionGuard&) = delete;
    ConversionGuard& operator=(const ConversionGuard&) = delete;

    Sequence conversion;

private:
    const CameraHandle m_camera;
};

/// The camera's latest frame: the dialog may be slower than the camera.
struct LatestFrame {
    std::mutex mutex;
    Common::FrameHandle frame;

    Common::FrameHandle exchange(const Common::FrameHandle& next) {
        const std::lock_guard lock(mutex);
        return std::exchange(frame, next);
    }
};

} // namespace

void calibrateSensor(const CameraHandle& camera, QWidget* parent) {
    ConversionGuard guard(camera);
    Sequence others;
    Step correction("nuccvt");
    for (const Step& step : guard.conversion)
        if (Bastra::DataConversionWrapper::isSameFilter(step.name, "nuccvt"))
            correction = step;
        else
            others.push_back(step);
    // What is measured must not be corrected.
    camera->setConversion(others);

    CommonQt::NUCWidget dialog(fileOf(correction, "Gain"), fileOf(correction, "Offset"),
                               fileOf(correction, "Sensor Defect"), parent);
    const auto latest = std::make_shared<LatestFrame>();
    Connections frames;
    // In the camera's thread.
    frames += QObject::connect(camera.get(), &Camera::sigFrame,
                               [latest](const Common::FrameHandle& frame) { latest->exchange(frame); });
    DisplayConversion conversion(camera);
    QTimer timer;
    QObject::connect(&timer, &QTimer::timeout, &dialog, [&] {
        if (const Common::FrameHandle frame = latest->exchange({}))
            if (const Common::FrameHandle converted = conversion.convert(frame, frame->getTimestamp()))
                dialog.onFrame(converted);
    });
    timer.start(5);
    if (dialog.exec() != QDialog::Accepted)
        return;

    const auto setFile = [&](const char* setting, const QString& path) {
        correction.settings[setting] = Bastra::String(path.toStdString());
    };
    setFile("Gain", dialog.gainFile());
    setFile("Offset", dialog.offsetFile());
    setFile("Sensor Defect", dialog.defectFile());
    others.push_back(correction);
    guard.conversion = others;
}

} // namespace Ostrel
