/*
 * Reads the clip number from a QImage after converting it to one brightness byte per pixel.
 */
#pragma once

#include "tests/clip_number.h"

#include <QImage>

inline int clipNumber(const QImage& picture) {
    const QImage gray = picture.convertToFormat(QImage::Format_Grayscale8);
    return clipNumber(gray.constBits(), gray.width(), gray.height(), std::size_t(gray.bytesPerLine()), 1);
}
