#include "application/engine/application.h"

#include "application/engine/application_impl.h"
#include "application/engine/hosting/export_filter_manager.h"

#include <boost/make_shared.hpp>

namespace Ostrel {

boost::shared_ptr<Application> theApplication;

Application::Application() : m_impl(new Impl) {
    qRegisterMetaType<Status>("Application::Status");
}

Application::~Application() = default;

boost::shared_ptr<ExportFilterManager> Application::exportFilterManager() {
    if (!m_impl->exportFilterManager)
        m_impl->exportFilterManager = boost::make_shared<ExportFilterManager>();
    return m_impl->exportFilterManager;
}

} // namespace Ostrel
