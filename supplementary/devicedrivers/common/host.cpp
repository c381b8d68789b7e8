/*
 * Wraps the host's single callback in typed queries and messages. Each method goes through
 * sendRequest, directly or by way of another one, and answers come back through pointers to local
 * variables that already hold the default. Problems go to the log or, if dialogs are possible, to
 * a message box.
 */
#include "supplementary/devicedrivers/common/host.h"

#include "common/system/text.h"
#include "supplementary/devicedrivers/common/screen.h"

#include <QApplication>
#include <QMessageBox>

namespace DeviceDriver {

namespace {

/// Size of buffers for texts from the host, in characters. The host's longest texts are paths.
constexpr std::size_t textCapacity = 260;
/// Version of the host's interface that allows drivers to change a camera's source.
constexpr int sourceChangeVersion = 4;

} // namespace

int Host::sendRequest(HostRequest request, void* p1, void* p2, void* p3, int value, std::int64_t flag) const {
    // Without a callback, each request gives 0, so names are empty and the time is 0.
    return m_callback ? m_callback(request, m_handle, value, 0, 0, flag, p1, p2, p3, 0) : 0;
}

std::string Host::cameraName() const {
    char16_t text[textCapacity]{};
    return sendRequest(CameraName, text) ? Common::toUtf8(text) : std::string();
}

int Host::cameraNumber() const {
    char16_t text[textCapacity]{};
    // Stays -1 if the host doesn't write a number.
    int number = -1;
    sendRequest(CameraName, text, &number);
    return number;
}

std::string Host::programFolder() const {
    char16_t text[textCapacity]{};
    return sendRequest(ProgramFolder, text) ? Common::toUtf8(text) : std::string();
}

bool Host::allowsSourceChange() const {
    int state = 0;
    sendRequest(InterfaceVersion, &state);
    return state == sourceChangeVersion;
}

bool Host::hasMemoryForFrames() const {
    return sendRequest(MemoryAvailable);
}

std::uint64_t Host::currentTime() const {
    std::uint64_t ticks = 0;
    sendRequest(CurrentTime, &ticks);
    return ticks;
}

bool Host::needsConversionEntries() const {
    // The callback is checked separately, because the 0 from a missing one would be negated to
    // true.
    return m_callback && !sendRequest(NeedsNoConversionEntries);
}

void Host::logMessage(Common::Log::Level level, const std::string& title, const std::string& text) const {
    // Local copies, since the callback takes pointers to non-const data.
    std::u16string wideTitle = Common::toUtf16(title), wideText = Common::toUtf16(text);
    sendRequest(ShowMessage, nullptr, wideTitle.data(), wideText.data(), level);
}

void Host::reportProblem(const Problem& problem) const {
    const std::string name = cameraName();
    logMessage(Common::Log::Error, (name.empty() ? problem.title : name) + ':', problem.text);
}

void Host::showProblem(const Problem& problem, QWidget* parent) const {
    if (!canShowDialogs())
        return reportProblem(problem);
    QMessageBox box(QMessageBox::Critical, QString::fromStdString(problem.title),
                    QString::fromStdString(problem.text), QMessageBox::Ok,
                    parent ? parent : QApplication::activeWindow());
    // File names may look like HTML.
    box.setTextFormat(Qt::PlainText);
    // Blocks until the user closes the box.
    box.exec();
}

} // namespace DeviceDriver
