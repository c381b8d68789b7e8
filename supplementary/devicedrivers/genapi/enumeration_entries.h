#pragma once

#include "supplementary/devicedrivers/genapi/nodes.h"

#include <QPair>
#include <QString>
#include <QVector>

#include <cstdint>

namespace GenApi {

/// Text to show, symbolic name.
using EnumerationEntries = QVector<QPair<QString, QString>>;

/// The available ones. Where supported values are given, the others' texts say so. Raises what the
/// camera does.
EnumerationEntries listEntries(const IEnumeration& enumeration, const QVector<std::int64_t>& supported);

} // namespace GenApi
