#pragma once

#include "supplementary/devicedrivers/genicam/camera_services.h"

/// What stands in the user's genicam.ini, which is never written.
GenicamSettings readGenicamSettings();
