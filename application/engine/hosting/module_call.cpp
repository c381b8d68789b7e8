#include "application/engine/hosting/module_call.h"

#include "application/engine/announce.h"

namespace Ostrel {

void announceFailure(const QString& module) {
    announce(Common::Log::Error,
             Common::text("Module \"", module.toStdString(), "\" failed. ", Common::currentExceptionText()));
}

} // namespace Ostrel
