#pragma once

#include <QByteArray>
#include <QtEndian>

#include <vector>

/// Creates a small AVI file with uncompressed pictures.
struct AviFile {
    int width = 4;
    int height = 2;
    int bitsPerPixel = 24;
    QByteArray compression = QByteArray(4, '\0');
    /// The frame rate is `rate` / `scale` pictures per second.
    int rate = 1'000'000;
    int scale = 1;
    /// Four bytes for each color: blue, green, red and an unused one.
    QByteArray palette = {};
    QByteArray streamType = "vids";
    /// The rows of each picture, from bottom to top. Each row is padded to a multiple of four bytes.
    std::vector<QByteArray> pictures;

    int stride() const { return (width * bitsPerPixel / 8 + 3) / 4 * 4; }

    void addPicture(const QByteArray& pixel) {
        const QByteArray row = pixel.repeated(width) + QByteArray(stride() - width * pixel.size(), '\0');
        pictures.push_back(row.repeated(height));
    }

    QByteArray bytes() const {
        const QByteArray mainHeader =
            chunk("avih", numbers({0, 0, 0, 0, int(pictures.size()), 0, 1, 0, width, height, 0, 0, 0, 0}));
        const QByteArray streamHeader =
            chunk("strh", streamType + compression +
                              numbers({0, 0, 0, scale, rate, 0, int(pictures.size()), 0, 0, 0, 0, 0}));
        const QByteArray format =
            chunk("strf", numbers({40, width, height, 1 | bitsPerPixel << 16}) + compression +
                              numbers({0, 0, 0, palette.size() / 4, 0}) + palette);
        QByteArray movie, index;
        for (const QByteArray& picture : pictures) {
            index += "00db" + numbers({0x10, movie.size() + 4, picture.size()});
            movie += chunk("00db", picture);
        }
        return chunk("RIFF", "AVI " + list("hdrl", mainHeader + list("strl", streamHeader + format)) +
                                 list("movi", movie) + chunk("idx1", index));
    }

private:
    static QByteArray numbers(const std::vector<int>& values) {
        QByteArray bytes(4 * int(values.size()), '\0');
        for (std::size_t i = 0; i < values.size(); ++i)
            qToLittleEndian<qint32>(values[i], bytes.data() + 4 * i);
        return bytes;
    }
    static QByteArray chunk(const QByteArray& name, const QByteArray& content) {
        return name + numbers({content.size()}) + content + QByteArray(content.size() % 2, '\0');
    }
    static QByteArray list(const QByteArray& name, const QByteArray& content) {
        return chunk("LIST", name + content);
    }
};
