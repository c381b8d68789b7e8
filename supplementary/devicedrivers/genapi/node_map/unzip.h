#pragma once

#include <QByteArray>

#include <cstddef>

namespace GenApi {

/// Larger than the description of any camera. A file that exceeds this size must be broken or malicious.
constexpr std::size_t maxDescriptionSize = 64 << 20;

bool isZip(const QByteArray& file);
/// Returns the first XML file in the ZIP file. Throws `LogicalErrorException` if that isn't possible.
QByteArray unzipDescription(const QByteArray& file);

} // namespace GenApi
