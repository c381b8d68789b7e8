#pragma once

#include <chrono>

/// How long to wait for a camera's replies. The limits are the same for all transports.
namespace CameraTimeout {

/// For one acknowledge. Cameras that need longer say so in a register.
constexpr std::chrono::milliseconds acknowledge{500};
/// A whole command, however often the camera asks for more time: the main thread may wait for it.
constexpr std::chrono::milliseconds command{5000};
/// A camera's description, which takes thousands of commands. A slow camera goes on with the next attempt.
constexpr std::chrono::milliseconds description{10000};

} // namespace CameraTimeout
