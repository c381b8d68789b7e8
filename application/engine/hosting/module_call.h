#pragma once

#include <QString>

#include <type_traits>

namespace Ostrel {

/// Shows the user the exception that is being handled, as an error of `module`.
void reportModuleException(const QString& module);

/// Calls a function of a module that shouldn't throw. If it throws anyway, the user sees an error message,
/// and the result is 0, null or empty. The program uses this for every call into a module whose exceptions
/// aren't caught elsewhere, so that no exception from a module can end it.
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
