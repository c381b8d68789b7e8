#pragma once

class GenicamCamera;

/// The camera's exposure time, whatever it calls that. Without such a feature nothing happens.
namespace Exposure {

void set(const GenicamCamera& camera, double value);
/// Each may be null.
void get(const GenicamCamera& camera, double* value, double* minimum, double* maximum);

} // namespace Exposure
