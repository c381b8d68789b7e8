#pragma once

#include "supplementary/devicedrivers/genicam/camera_services.h"

/// Reads the user's genicam.ini. The program never writes this file.
GenicamSettings readGenicamSettings();
