#pragma once

#include "supplementary/devicedrivers/genapi/node_map/element.h"

#include <QByteArray>

#include <vector>

namespace GenApi {

/// The nodes of an XML file, or of a ZIP file with one. Raises `LogicalErrorException` for a file
/// that isn't whole.
std::vector<NodeDescription> readDescription(const QByteArray& file);

} // namespace GenApi
