/*
 * Turns the exception being handled into a message that names the module, so call it inside a
 * `catch` block.
 */
#include "application/engine/hosting/module_call.h"

#include "application/engine/status_messages.h"

namespace Ostrel {

void reportModuleException(const QString& module) {
    showMessage(Common::Log::Error, Common::text("Module \"", module.toStdString(), "\" failed. ",
                                                 Common::currentExceptionText()));
}

} // namespace Ostrel
