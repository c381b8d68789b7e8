#pragma once

#include <chrono>

/// How long to wait for a camera's replies. The limits are the same for all transports.
namespace CameraTimeout {

/// For one acknowledge. Cameras that need longer specify this in a register.
constexpr std::chrono::milliseconds acknowledge{500};
/// For a whole command, even if the camera repeatedly requests more time. The main thread may be waiting for
/// it.
constexpr std::chrono::milliseconds command{5000};
/// For downloading a camera's description, which takes thousands of commands. If a slow camera needs longer,
/// the next attempt continues the download.
constexpr std::chrono::milliseconds description{10000};

} // namespace CameraTimeout
