/*
 * Sets up the application object and gives access to its log, startup state and managers, which
 * are held in `m_impl`. The accessors for single managers return plain pointers without ownership,
 * except for the export filter manager, which is shared and created when it is first asked for.
 * `startLog` connects the log to this object, and the destructor disconnects it.
 */
#include "application/engine/application.h"

#include "application/engine/application_impl.h"
#include "application/engine/configuration_file.h"
#include "application/engine/hosting/export_filter_manager.h"
#include "application/engine/meta_types.h"
#include "application/engine/questions.h"
#include "common/system/log_debug_output.h"
#include "common/system/log_file.h"

#include <boost/make_shared.hpp>

#include <QThread>

namespace Ostrel {

boost::shared_ptr<Application> theApplication;

Application::Application() : m_impl(new Impl) {
    registerMetaTypes();
    ConfigurationFile::reload();
}

Application::~Application() {
    // The listener holds `this`, while the log is shared and may live longer than this object.
    if (m_impl->log)
        m_impl->log->setListener({});
}

void Application::startLog() {
    constexpr int sizeCap = 10 * 1024 * 1024;
    m_impl->log = boost::make_shared<Common::Log>("");
    m_impl->log->addOutput(
        boost::make_shared<Common::LogFile>(logFilePath().toStdString(), sizeCap, false, false));
    m_impl->log->addOutput(boost::make_shared<Common::LogDebugOutput>(true));
    m_impl->log->setListener([this](const Common::Log::Item& item) { onLogItem(item); });
    // Comes last, so that the log already has its outputs and its listener when the process starts
    // to use it.
    Common::Log::setInstance(m_impl->log);
}

void Application::setInitialized() {
    // Set before the signals, so that their receivers already see the startup as finished.
    m_impl->isInitialized = true;
    emit sigStateChanged();
    if (isReviewPerspective())
        emit sigPerspectiveChanged(false);
}

bool Application::isInitialized() const {
    return m_impl->isInitialized;
}

void Application::showSplashMessage(const QString& text, int minimumSeconds) {
    Questions::instance().showSplashMessage(text, minimumSeconds);
}

void Application::yieldCurrentThread() {
    struct Yield {
        bool byScheduler;
        unsigned milliseconds;
    };
    // Read once, at the first call from any thread, so later changes to the file have no effect
    // until the next start. If `UseYieldCurrentThread` is off, the thread sleeps instead, for 1 ms
    // unless the file says otherwise.
    static const Yield yield = [] {
        const ConfigurationFile file("Application");
        return Yield{file.value("UseYieldCurrentThread", true).toBool(),
                     file.value("YieldCurrentThreadTimeMs", 1).toUInt()};
    }();
    if (yield.byScheduler)
        QThread::yieldCurrentThread();
    else
        QThread::msleep(yield.milliseconds);
}

Application::Managers& Application::managers() {
    return m_impl->managers;
}
CameraManager* Application::cameraManager() const {
    return m_impl->managers.camera.get();
}
OperationManager* Application::operationManager() const {
    return m_impl->managers.operation.get();
}
WindowManager* Application::windowManager() const {
    return m_impl->managers.window.get();
}
RecordingsManager* Application::recordingsManager() const {
    return m_impl->managers.recordings.get();
}

boost::shared_ptr<ExportFilterManager> Application::exportFilterManager() {
    if (!m_impl->exportFilterManager)
        m_impl->exportFilterManager = boost::make_shared<ExportFilterManager>();
    return m_impl->exportFilterManager;
}

} // namespace Ostrel
