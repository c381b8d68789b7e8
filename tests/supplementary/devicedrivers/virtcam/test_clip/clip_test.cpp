#include "tests/clip_image.h"

#include <QBuffer>
#include <QFile>
#include <QImage>
#include <QtEndian>
#include <gtest/gtest.h>

#include <cstring>
#include <vector>

namespace {

/// Returns the pictures as stored in the file. Each is a JPEG in its own chunk.
std::vector<QByteArray> clipPictures() {
    QFile file(FOX_CLIP);
    if (!file.open(QIODevice::ReadOnly))
        return {};
    const QByteArray bytes = file.readAll();
    std::vector<QByteArray> pictures;
    int position = bytes.indexOf("movi") + 4;
    while (position + 8 <= bytes.size() && bytes.mid(position, 4) == "00dc") {
        const int size = qFromLittleEndian<qint32>(bytes.constData() + position + 4);
        pictures.push_back(bytes.mid(position + 8, size));
        position += 8 + size + size % 2;
    }
    return pictures;
}

QImage compressed(const QImage& picture, int quality) {
    QBuffer jpeg;
    jpeg.open(QIODevice::ReadWrite);
    picture.save(&jpeg, "JPEG", quality);
    return QImage::fromData(jpeg.data());
}

} // namespace

TEST(ClipNumber, IdentifiesEveryFrameOfTheTestClip) {
    const std::vector<QByteArray> pictures = clipPictures();
    ASSERT_EQ(pictures.size(), 300u);
    for (int i = 0; i < 300; ++i) {
        const QImage picture = QImage::fromData(pictures[i]);
        ASSERT_EQ(picture.size(), QSize(640, 480));
        ASSERT_EQ(clipNumber(picture), i);
        if (i % 20 == 7) {
            EXPECT_EQ(clipNumber(compressed(picture, 2)), i);
            EXPECT_EQ(clipNumber(compressed(picture.scaled(213, 160), 30)), i);
        }
    }
}

TEST(ClipNumber, IsReadableInEveryPixelFormat) {
    const QImage picture = QImage::fromData(clipPictures().at(173)).convertToFormat(QImage::Format_RGB888);
    const struct {
        Common::VideoFormat format;
        unsigned bitDepth, bytesPerPixel;
    } cases[] = {{Common::VideoFormat::Monochrome, 8, 1},    {Common::VideoFormat::Monochrome, 12, 2},
                 {Common::VideoFormat::BayerGbrg, 8, 1},     {Common::VideoFormat::Bgr24, 24, 3},
                 {Common::VideoFormat::CbYCr422Bt601, 8, 2}, {Common::VideoFormat::Rgb48, 48, 6}};
    for (const auto& [format, bitDepth, bytesPerPixel] : cases) {
        SCOPED_TRACE(testing::Message() << "format " << int(format) << ", " << bitDepth << " bits");
        const unsigned stride = 640 * bytesPerPixel + 4;
        const auto frame =
            Common::Frame::create(Common::VideoDataType::create(bitDepth, 640, stride, 480, format),
                                  Common::Buffer::create(stride * 480), {}, 0);
        for (int y = 0; y < 480; ++y) {
            for (int x = 0; x < 640; ++x) {
                // Use a different color in each pixel, as in a mosaic.
                const unsigned value = picture.constScanLine(y)[3 * x + (x + y) % 3];
                std::uint8_t* const pixel = frame->getBuffer()->getData(y * stride + x * bytesPerPixel);
                std::memset(pixel, 128, bytesPerPixel);
                if (bitDepth == 12)
                    qToLittleEndian<quint16>(value << 4, pixel);
                else
                    pixel[bytesPerPixel % 2 ? 0 : 1] = value;
            }
        }
        EXPECT_EQ(clipNumber(*frame), 173);
    }
}

TEST(ClipNumber, IsNotFoundInOtherImages) {
    const QImage picture = QImage::fromData(clipPictures().at(0));
    EXPECT_EQ(clipNumber(picture.mirrored(true, false)), -1);
    EXPECT_EQ(clipNumber(picture.mirrored(false, true)), -1);
    for (const Qt::GlobalColor color : {Qt::black, Qt::gray, Qt::white}) {
        QImage plain(picture.size(), QImage::Format_RGB32);
        plain.fill(color);
        EXPECT_EQ(clipNumber(plain), -1);
    }
}
