#pragma once

#include "supplementary/devicedrivers/genapi/nodes.h"

#include <QPair>
#include <QString>
#include <QVector>

#include <cstdint>

namespace GenApi {

/// Pairs of the text to show and the symbolic name of an entry.
using EnumerationEntries = QVector<QPair<QString, QString>>;

/// Returns the entries that are available now. If `supported` isn't empty, the texts of all entries with
/// other values say that they aren't supported. Propagates exceptions from the camera.
EnumerationEntries listEntries(const IEnumeration& enumeration, const QVector<std::int64_t>& supported);

} // namespace GenApi
