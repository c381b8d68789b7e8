#pragma once

#include <QByteArray>

#include <cstddef>

namespace GenApi {

/// More than any camera's description: whatever is larger is broken or malicious.
constexpr std::size_t maxDescriptionSize = 64 << 20;

bool isZip(const QByteArray& file);
/// The first XML file in it. Raises `LogicalErrorException`.
QByteArray unzipDescription(const QByteArray& file);

} // namespace GenApi
