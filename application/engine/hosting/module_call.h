#pragma once

#include <QString>

#include <type_traits>

namespace Ostrel {

/// Tells the user of the exception being handled, which a module has let out.
void reportModuleException(const QString& module);

/// Runs a call into a module where nothing may be thrown. What the module throws all the same
/// is told to the user, and the answer is a null one.
template <typename Call>
auto callModule(const QString& module, const Call& call) -> std::invoke_result_t<Call> {
    try {
        return call();
    } catch (...) {
        reportModuleException(module);
        return std::invoke_result_t<Call>();
    }
}

} // namespace Ostrel
