#include "application/cameras/calibrate_sensor.h"

#include "application/cameras/display_conversion.h"
#include "common/common_qt/nuc_widget.h"

#include <QTimer>

#include <memory>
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

/// The camera's latest frame. Older ones are dropped, because the dialog may be slower than the camera.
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
    Sequence others;
    Step correction("nuccvt");
    for (const Step& step : camera->conversion())
        if (Bastra::DataConversionWrapper::isSameFilter(step.name, "nuccvt"))
            correction = step;
        else
            others.push_back(step);

    CommonQt::NUCWidget dialog(fileOf(correction, "Gain"), fileOf(correction, "Offset"),
                               fileOf(correction, "Sensor Defect"), parent);
    const auto latest = std::make_shared<LatestFrame>();
    // Called on the acquisition thread. Qt can't safely remove a connection while another thread is calling
    // it. So this one is never removed, and does nothing once the dialog is closed.
    QObject::connect(camera.get(), &Camera::sigFrame,
                     [latest = std::weak_ptr(latest)](const Common::FrameHandle& frame) {
                         if (const auto wanted = latest.lock())
                             wanted->exchange(frame);
                     });
    // The calibration needs frames without the current correction. The camera itself keeps its correction
    // until the user accepts the dialog, because the program could end suddenly.
    DisplayConversion conversion(camera);
    conversion.refresh(others);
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
    camera->setConversion(others);
}

} // namespace Ostrel
