#pragma once

#include <chrono>
#include <optional>

class GenicamCamera;

/// How long the camera has had power, by its own clock. Empty: it has none.
std::optional<std::chrono::duration<double>> cameraUptime(const GenicamCamera& camera);
