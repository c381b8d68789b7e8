/*
 * Saves and loads a sink's settings as a bare sequence of values, so both operators must handle
 * the same fields in the same order and widths.
 */
#include "application/engine/recording/file_sink.h"

namespace Ostrel {

QDataStream& operator<<(QDataStream& stream, const FileSink::Settings& settings) {
    return stream << settings.format << settings.destination << qint32(settings.sizeLimit)
                  << settings.applyConversion << settings.oneFramePerFile;
}

QDataStream& operator>>(QDataStream& stream, FileSink::Settings& settings) {
    return stream >> settings.format >> settings.destination >> settings.sizeLimit >>
           settings.applyConversion >> settings.oneFramePerFile;
}

} // namespace Ostrel
