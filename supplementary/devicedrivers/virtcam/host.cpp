#include "supplementary/devicedrivers/virtcam/host.h"

#include "common/system/log.h"
#include "common/system/text.h"

#include <QApplication>
#include <QMessageBox>
#include <QThread>

namespace VirtualCamera {

namespace {

/// As long as the longest path that the host gives.
constexpr std::size_t textCapacity = 260;
/// Version of the interface from which on the source may be changed.
constexpr int changeableSource = 4;

} // namespace

bool hasScreen() {
    const auto* application = qobject_cast<QApplication*>(QCoreApplication::instance());
    return application && application->thread() == QThread::currentThread();
}

int Host::ask(int request, void* p1, void* p2, void* p3, int value) const {
    return m_callback ? m_callback(request, m_handle, value, 0, 0, 0, p1, p2, p3, 0) : 0;
}

std::string Host::cameraName() const {
    char16_t text[textCapacity]{};
    return ask(DeviceDriver::CameraName, text) ? Common::toUtf8(text) : std::string();
}

std::string Host::programFolder() const {
    char16_t text[textCapacity]{};
    return ask(DeviceDriver::ProgramFolder, text) ? Common::toUtf8(text) : std::string();
}

bool Host::allowsSourceChange() const {
    int state = 0;
    ask(DeviceDriver::InterfaceVersion, &state);
    return state == changeableSource;
}

bool Host::tellChange(void* config, StreamingDeviceInfo* info) const {
    return ask(DeviceDriver::ConfigurationChanged, config, info, nullptr, 1);
}

void Host::showProblem(const Problem& problem, QWidget* parent) const {
    if (hasScreen()) {
        QMessageBox box(QMessageBox::Critical, QString::fromStdString(problem.title),
                        QString::fromStdString(problem.text), QMessageBox::Ok,
                        parent ? parent : QApplication::activeWindow());
        // File names may look like markup.
        box.setTextFormat(Qt::PlainText);
        box.exec();
        return;
    }
    const std::string name = cameraName();
    std::u16string title = Common::toUtf16((name.empty() ? "Virtual Frame Grabber" : name) + ':');
    std::u16string text = Common::toUtf16(problem.text);
    ask(DeviceDriver::ShowMessage, nullptr, title.data(), text.data(), Common::Log::Error);
}

} // namespace VirtualCamera
