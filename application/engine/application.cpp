#include "application/engine/application.h"

#include "application/engine/application_impl.h"

namespace Ostrel {

boost::shared_ptr<Application> theApplication;

Application::Application() : m_impl(new Impl) {
    qRegisterMetaType<Status>("Application::Status");
}

Application::~Application() = default;

} // namespace Ostrel
