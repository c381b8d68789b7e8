/*
 * Decodes the first image of a TIFF file to RGBA with libtiff; a file that doesn't open or has no
 * size gives a null image.
 */
#pragma once

#include <QImage>
#include <QString>

#include <cstdint>
#include <memory>

#include <tiffio.h>

/// Reads a TIFF file, because Qt doesn't support this format.
inline QImage readTiff(const QString& path) {
    TIFFSetWarningHandler(nullptr);
    const std::unique_ptr<TIFF, decltype(&TIFFClose)> file(TIFFOpen(path.toLocal8Bit(), "r"), &TIFFClose);
    std::uint32_t width = 0, height = 0;
    if (!file || !TIFFGetField(file.get(), TIFFTAG_IMAGEWIDTH, &width) ||
        !TIFFGetField(file.get(), TIFFTAG_IMAGELENGTH, &height))
        return {};
    // Four bytes per pixel leave no padding between rows, which matches libtiff's contiguous
    // raster.
    QImage image(int(width), int(height), QImage::Format_RGBA8888);
    TIFFReadRGBAImageOriented(file.get(), width, height, reinterpret_cast<std::uint32_t*>(image.bits()),
                              ORIENTATION_TOPLEFT, true);
    return image;
}
