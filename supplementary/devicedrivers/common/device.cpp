/*
 * Implements the state that all cameras share, and the exported functions through which the host
 * opens, configures, notifies and closes them. sdOpen hands the host a Device pointer, which the
 * other calls receive back and sdClose deletes. Most calls go through callDevice, so that an
 * exception ends in reportException instead of reaching the host. That keeps the error text for
 * qvGetErrorString and, depending on the style, also logs it or shows a dialog. The mutex protects
 * the texts, because the main and acquisition threads both use them.
 */
#include "supplementary/devicedrivers/common/device.h"

#include "common/system/text.h"
#include "supplementary/devicedrivers/common/call_device.h"
#include "supplementary/devicedrivers/common/screen.h"

#include <QApplication>

#include <utility>

namespace DeviceDriver {

Device::~Device() noexcept(false) = default;

void Device::restoreConfig(const void* block) noexcept {
    try {
        setConfig(block);
        // Reached only if the settings were accepted; otherwise the error text stays available to
        // the host.
        clearProblem();
    } catch (...) {
        // Don't show a message box: when the program starts, there may be many such cameras, and no window
        // yet.
        reportException(ReportStyle::LogMessage);
    }
}

std::string Device::errorText() const {
    // The text is copied under the lock, since another thread may replace it at any time.
    const std::lock_guard lock(m_mutex);
    return m_error;
}

void Device::setError(const std::string& text) {
    const std::lock_guard lock(m_mutex);
    m_error = text;
}

void Device::clearProblem() {
    const std::lock_guard lock(m_mutex);
    m_error.clear();
    m_reportedProblem.clear();
}

void Device::beginPreparing() {
    clearProblem();
    // Must happen before the camera prepares itself. Resetting the flag later could erase a stop
    // requested in the meantime.
    m_isStopped = false;
}

void Device::requestStop() {
    // Set before stop() wakes the waiting thread. In the other order, that thread could still see
    // false and start to wait again.
    m_isStopped = true;
    stop();
}

// Call this only inside a catch block, because the problem is taken from the current exception.
void Device::reportException(ReportStyle style) noexcept {
    try {
        const Problem problem = problemFromException();
        setError(problem.text);
        // Leaves m_reportedProblem alone, so the same problem can still be logged or shown later.
        if (style == ReportStyle::ErrorText)
            return;
        {
            const std::lock_guard lock(m_mutex);
            // Only the latest text is compared: A, A, B, A is reported as A, B, A. This keeps a
            // camera that fails on each frame from flooding the log. The lock ends before the host
            // is called, as the host may ask for the error text, which needs the same mutex.
            if (std::exchange(m_reportedProblem, problem.text) == problem.text)
                return;
        }
        if (style == ReportStyle::Dialog)
            m_host.showProblem(problem);
        else
            m_host.reportProblem(problem);
    } catch (...) {
        // Out of memory while building the message: nothing more can be reported.
    }
}

} // namespace DeviceDriver

// The functions that every driver exports.

using namespace DeviceDriver;

namespace {

/// Size of the host's buffers for texts, in characters.
constexpr std::size_t textCapacity = 256;

} // namespace

extern "C" {

Q_DECL_EXPORT void qvGetFilterType(char16_t* type) {
    Common::toWide("STREAMING_DEVICE", type, textCapacity);
}
Q_DECL_EXPORT void qvGetFilterLabel(char16_t* text) {
    Common::toWide(label, text, textCapacity);
}
Q_DECL_EXPORT void qvGetErrorString(void* driver, char16_t* text) {
    callDevice<Device>(driver, ReportStyle::ErrorText, [&](Device& device) {
        return Common::toWide(device.errorText().c_str(), text, textCapacity);
    });
}

Q_DECL_EXPORT void* sdOpen(HostHandle hostHandle, int newDevice, StreamingDeviceInfo* info,
                           const void* config, void* parentWindow, HostCallback callback, int* created,
                           const char16_t* deviceIdentifier, char16_t*, char16_t* text2, char16_t* text3) {
    // Created outside the try block, because errors must be reported even if there is no device
    // yet.
    const Host host(hostHandle, callback);
    try {
        // Qt needs an application object before any widget is created.
        ensureApplication();
        std::unique_ptr<Device> device =
            openDevice(host, {.model = deviceIdentifier ? Common::toUtf8(deviceIdentifier) : std::string(),
                              .config = newDevice ? nullptr : config,
                              .parent = static_cast<QWidget*>(parentWindow),
                              .info = *info,
                              .legacyConversionSettings = {text2, text3}});
        if (device && newDevice && created)
            *created = 1;
        // The host owns the device from here until sdClose. The pointer must be a Device*, not one
        // to a derived class, because the other functions cast it back from void*. A cancelled
        // dialog gives null too, but without a message.
        return device.release();
    } catch (...) {
        host.showProblem(problemFromException());
        return nullptr;
    }
}
Q_DECL_EXPORT int sdClose(void* driver) {
    const auto* device = static_cast<Device*>(driver);
    // Copied first, because the device's own host is gone once the destructor has run, even if
    // that throws.
    const Host host = device->host();
    try {
        delete device;
        return 1;
    } catch (...) {
        host.reportProblem(problemFromException());
        return 0;
    }
}

Q_DECL_EXPORT int sdGetConfig(void* driver, void* block) {
    return callDevice<Device>(driver, ReportStyle::LogMessage, [&](Device& device) {
        device.getConfig(block);
        return 1;
    });
}
Q_DECL_EXPORT int sdSetConfig(void* driver, const void* block) {
    // The host gets 1 even for rejected settings; restoreConfig reports the problem itself.
    static_cast<Device*>(driver)->restoreConfig(block);
    return 1;
}

Q_DECL_EXPORT int sdShowDialog(void* driver, void* parentWindow, StreamingDeviceInfo* info) {
    return callDevice<Device>(driver, ReportStyle::Dialog, [&](Device& device) {
        // Lets the same error appear again each time the user opens the dialog.
        device.clearProblem();
        // Without a parent window, the dialog could appear behind the windows of the host.
        QWidget* const parent =
            parentWindow ? static_cast<QWidget*>(parentWindow) : QApplication::activeWindow();
        return device.showDialog(parent, *info);
    });
}
Q_DECL_EXPORT int sdShowSceneSettingsDialog(void* driver, void* parentWindow) {
    return callDevice<Device>(driver, ReportStyle::Dialog, [&](Device& device) {
        device.clearProblem();
        return device.showSceneSettingsDialog(static_cast<QWidget*>(parentWindow));
    });
}

Q_DECL_EXPORT int sdGetFlags(void* driver) {
    return callDevice<Device>(driver, ReportStyle::LogMessage, [](Device& device) { return device.flags(); });
}
Q_DECL_EXPORT void sdSetFlags(void*, int) {}

Q_DECL_EXPORT int sdEndRecord(void* driver) {
    return callDevice<Device>(driver, ReportStyle::LogMessage, [](Device& device) {
        device.endRecord();
        return 1;
    });
}
Q_DECL_EXPORT int sdNotify(void* driver, int code, Argument, Argument, Argument, Argument, Argument, Argument,
                           Argument, Argument) {
    return callDevice<Device>(driver, ReportStyle::LogMessage, [&](Device& device) {
        // A stop must also set the flag, so it goes through requestStop and never reaches notify.
        if (code == Stop)
            device.requestStop();
        else
            device.notify(static_cast<Notification>(code));
        return 1;
    });
}

} // extern "C"
