#pragma once

class GenicamCamera;

/// The camera's exposure time, for which cameras use different feature names. These functions do nothing if
/// the camera has no such feature.
namespace Exposure {

void set(const GenicamCamera& camera, double value);
/// Each of the pointers may be null.
void get(const GenicamCamera& camera, double* value, double* minimum, double* maximum);

} // namespace Exposure
