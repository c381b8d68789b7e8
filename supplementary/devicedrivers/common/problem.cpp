#include "supplementary/devicedrivers/common/problem.h"

#include "common/system/raise.h"

namespace DeviceDriver {

Problem currentProblem() {
    try {
        throw;
    } catch (const Problem& problem) {
        return problem;
    } catch (...) {
        return {Common::currentExceptionText()};
    }
}

} // namespace DeviceDriver
