#pragma once

#include "supplementary/devicedrivers/genapi/node_map/element.h"

#include <QByteArray>

#include <vector>

namespace GenApi {

/// Returns the nodes in an XML file, or in a ZIP file that contains one. Throws `LogicalErrorException` if
/// the file is incomplete or invalid.
std::vector<NodeDescription> readDescription(const QByteArray& file);

} // namespace GenApi
