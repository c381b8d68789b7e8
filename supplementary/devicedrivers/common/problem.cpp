/*
 * Sorts the current exception by rethrowing it, which works only inside a handler: elsewhere,
 * `throw` ends the process.
 */
#include "supplementary/devicedrivers/common/problem.h"

#include "common/system/raise.h"

namespace DeviceDriver {

Problem problemFromException() {
    try {
        throw;
    } catch (const Problem& problem) {
        return problem;
    } catch (...) {
        return {Common::currentExceptionText()};
    }
}

} // namespace DeviceDriver
