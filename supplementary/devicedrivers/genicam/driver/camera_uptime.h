#pragma once

#include <chrono>
#include <optional>

class GenicamCamera;

/// Returns how long the camera has had power, according to its own clock. Returns nothing if it doesn't have
/// one.
std::optional<std::chrono::duration<double>> cameraUptime(const GenicamCamera& camera);
