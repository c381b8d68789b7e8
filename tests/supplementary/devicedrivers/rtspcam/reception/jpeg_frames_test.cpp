/*
 * Checks that a `Depacketizer` turns RTP packets with JPEG scan data back into complete JPEG
 * pictures, although the packets have a few properties in place of the JPEG headers. A `Picture`
 * contains these properties and is split into three packets, which `framesOf` feeds to the
 * depacketizer; `payloadOf` then reduces the frames to one payload or "none". Most checks look at
 * header bytes or sizes, while one compares decoded pixels with those of a picture that libjpeg
 * compressed.
 */
#include "sent_packets.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cstdio>

#include <jpeglib.h>

namespace {

using Rtp::Depacketizer;
using Rtp::Frame;

/// The properties of a picture that each of its packets contains.
struct Picture {
    int type = 1, quality = 50, width = 640, height = 480, restartInterval = 0;
    QByteArray tables = {}; ///< with their header

    QByteArray payload(int offset, const QByteArray& data) const {
        // Sizes are sent in units of 8 pixels, and `bytes` keeps the low 8 bits of each value. A
        // width of 640 becomes 80, but 2560 becomes 320 and arrives as 64.
        QByteArray result =
            SentPackets::bytes({0, offset >> 16, offset >> 8, offset, type, quality, width / 8, height / 8});
        // Types from 64 on have this second header in each packet, not just in the first. Its last
        // two bytes, with all bits set, tell the receiver to collect the whole frame before
        // decoding.
        if (type >= 64)
            result += SentPackets::bytes({restartInterval >> 8, restartInterval, 0xff, 0xff});
        return offset == 0 ? result + tables + data : result + data;
    }

    /// Returns the picture in three packets.
    std::vector<QByteArray> packets(SentPackets& camera, const QByteArray& scan = "scan data") const {
        camera.timestamp += 3600;
        const int third = scan.size() / 3;
        // The 9 bytes of "scan data" are sent as 3 bytes each at the offsets 0, 3 and 6; a
        // remainder would go into the last packet. Tables don't count towards the offsets. The
        // braces evaluate the calls from left to right, which keeps the sequence numbers in order.
        return {camera.packet(payload(0, scan.left(third))),
                camera.packet(payload(third, scan.mid(third, third))),
                camera.packet(payload(2 * third, scan.mid(2 * third)), true)};
    }
};

QByteArray tablesHeader(int length) {
    return SentPackets::bytes({0, 0, length >> 8, length});
}

// Anything but a single key frame gives "none", so a surplus frame fails a comparison just like a
// dropped one.
QByteArray payloadOf(const std::vector<Frame>& frames) {
    return frames.size() == 1 && frames[0].isKeyFrame ? frames[0].payload : "none";
}

/// Returns the pixels of a picture that has content in each corner.
std::vector<JSAMPLE> colors(int width, int height) {
    std::vector<JSAMPLE> result;
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            for (int value : {x * 3, y * 5, (x * y) % 251})
                result.push_back(JSAMPLE(value));
    return result;
}

QByteArray compressed(int width, int height, int quality, int restartInterval, int columnSampling) {
    jpeg_compress_struct jpeg;
    jpeg_error_mgr errors;
    jpeg.err = jpeg_std_error(&errors);
    jpeg_create_compress(&jpeg);
    unsigned char* bytes = nullptr;
    unsigned long size = 0;
    // libjpeg allocates this buffer and sets the final `bytes` and `size` when the compression is
    // finished. It has to be freed here, after the result was copied.
    jpeg_mem_dest(&jpeg, &bytes, &size);
    jpeg.image_width = width;
    jpeg.image_height = height;
    jpeg.input_components = 3;
    jpeg.in_color_space = JCS_RGB;
    jpeg_set_defaults(&jpeg);
    // This and the next two settings must follow `jpeg_set_defaults`, which would overwrite them.
    // TRUE limits the table values to 255; at quality 7, some would otherwise be too large for 8
    // bits.
    jpeg_set_quality(&jpeg, quality, TRUE);
    jpeg.restart_interval = restartInterval;
    // A factor of 1 gives the sampling of type 0 (4:2:2), and 2 gives that of type 1 (4:2:0).
    jpeg.comp_info[0].v_samp_factor = columnSampling;
    jpeg_start_compress(&jpeg, TRUE);
    const std::vector<JSAMPLE> pixels = colors(width, height);
    for (int y = 0; y < height; ++y) {
        JSAMPROW row = const_cast<JSAMPROW>(&pixels[3 * width * y]);
        jpeg_write_scanlines(&jpeg, &row, 1);
    }
    jpeg_finish_compress(&jpeg);
    jpeg_destroy_compress(&jpeg);
    const QByteArray result(reinterpret_cast<char*>(bytes), int(size));
    std::free(bytes);
    return result;
}

std::vector<JSAMPLE> decoded(const QByteArray& bytes) {
    jpeg_decompress_struct jpeg;
    jpeg_error_mgr errors;
    jpeg.err = jpeg_std_error(&errors);
    jpeg_create_decompress(&jpeg);
    jpeg_mem_src(&jpeg, reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size());
    jpeg_read_header(&jpeg, TRUE);
    jpeg_start_decompress(&jpeg);
    std::vector<JSAMPLE> pixels(3 * jpeg.output_width * jpeg.output_height);
    while (jpeg.output_scanline < jpeg.output_height) {
        JSAMPROW row = &pixels[3 * jpeg.output_width * jpeg.output_scanline];
        jpeg_read_scanlines(&jpeg, &row, 1);
    }
    jpeg_finish_decompress(&jpeg);
    jpeg_destroy_decompress(&jpeg);
    return pixels;
}

TEST(JpegDepacketizer, RestoresJpegHeaders) {
    // `headers` is the size of everything before the scan data. A restart interval adds a segment
    // of 6 bytes, so 623 becomes 629. `sizeAndSampling` has the height 480 (01e0), the width 640
    // (0280), 3 components, and the number and sampling factors of the first. Quality 50 uses the
    // standard table, which begins with 16 (10), and quality 10 multiplies it by 5, which gives 80
    // (50).
    struct {
        Picture picture;
        int headers;
        QByteArray sizeAndSampling, firstTable;
    } const cases[] = {{{.type = 0},
                        623,
                        "01e002800301"
                        "21",
                        "100b0c0e"},
                       {{.type = 64, .restartInterval = 4},
                        629,
                        "01e002800301"
                        "21",
                        "100b0c0e"},
                       {{.type = 65, .quality = 10, .restartInterval = 4},
                        629,
                        "01e002800301"
                        "22",
                        "50373c46"}};
    for (const auto& expected : cases) {
        Depacketizer depacketizer({Rtp::jpegPayloadType});
        SentPackets camera{Rtp::jpegPayloadType};
        const QByteArray payload = payloadOf(framesOf(depacketizer, expected.picture.packets(camera)));
        EXPECT_EQ(payload.mid(expected.headers), "scan data");
        EXPECT_EQ(payload.mid(payload.indexOf("\xff\xc0") + 5, 7).toHex(), expected.sizeAndSampling);
        EXPECT_EQ(payload.mid(payload.indexOf("\xff\xdb") + 5, 4).toHex(), expected.firstTable);
    }
}

/// If a size doesn't fit into a byte, some cameras send only its last 8 bits.
TEST(JpegDepacketizer, RestoresFrameSizesThatWereTruncatedToOneByte) {
    // 2560 x 1440 arrives as 64 and 180 units, which could also mean 512 x 1440. The last case
    // arrives as 64 and 192 and really is 512 wide, so the width can't be restored without regard
    // to the height. For 3840 x 2160, both sizes are truncated: 480 becomes 224, and 270 becomes
    // 14.
    const struct {
        int width, height;
        const char* inHeaders;
    } cases[] = {{2560, 1440, "05a00a00"},
                 {2560, 1920, "07800a00"},
                 {2304, 1296, "05100900"},
                 {3840, 2160, "08700f00"},
                 {512, 1536, "06000200"}};
    for (const auto& [width, height, inHeaders] : cases) {
        Depacketizer depacketizer({Rtp::jpegPayloadType});
        SentPackets camera{Rtp::jpegPayloadType};
        const Picture picture{.width = width, .height = height};
        const QByteArray payload = payloadOf(framesOf(depacketizer, picture.packets(camera)));
        EXPECT_EQ(payload.mid(payload.indexOf("\xff\xc0") + 5, 4).toHex(), inHeaders);
    }
}

TEST(JpegDepacketizer, RestoresAnImageWithTheSamePixels) {
    for (const int quality : {7, 50, 90})
        for (const int columnSampling : {1, 2}) {
            const int width = 72, height = 40, restartInterval = quality == 50 ? 3 : 0;
            const QByteArray sent = compressed(width, height, quality, restartInterval, columnSampling);
            // The scan data follows the start-of-scan segment, which has 2 bytes for the marker
            // and 12 for the description of three components.
            const int scan = sent.indexOf("\xff\xda") + 14;
            Depacketizer depacketizer({Rtp::jpegPayloadType});
            SentPackets camera{Rtp::jpegPayloadType};
            const Picture picture{(restartInterval ? 64 : 0) + columnSampling - 1, quality, width, height,
                                  restartInterval};
            const QByteArray payload =
                payloadOf(framesOf(depacketizer, picture.packets(camera, sent.mid(scan))));
            EXPECT_EQ(decoded(payload), decoded(sent)) << quality << " " << columnSampling;
        }
}

TEST(JpegDepacketizer, DropsOnlyFramesWithMissingPackets) {
    Depacketizer depacketizer({Rtp::jpegPayloadType});
    SentPackets camera{Rtp::jpegPayloadType};
    for (int missing = 0; missing < 3; ++missing) {
        // The removed packet leaves a gap in the sequence numbers. The complete picture after it
        // must still arrive as a single frame, even if the missing packet was the one with the
        // marker.
        auto packets = Picture().packets(camera);
        packets.erase(packets.begin() + missing);
        EXPECT_EQ(payloadOf(framesOf(depacketizer, packets)), "none");
        EXPECT_EQ(payloadOf(framesOf(depacketizer, Picture().packets(camera))).size(), 623 + 9);
    }
}

TEST(JpegDepacketizer, ReusesQuantizationTablesOfTheSameQuality) {
    const QByteArray tables(128, '\7');
    const QByteArray sent = tablesHeader(128) + tables, none = tablesHeader(0);
    Depacketizer depacketizer({Rtp::jpegPayloadType});
    SentPackets camera{Rtp::jpegPayloadType};
    const auto hasTables = [&](const Picture& picture) {
        return payloadOf(framesOf(depacketizer, picture.packets(camera))).contains(tables.left(64));
    };
    // The order matters, as tables are remembered by quality: 130 fails until its tables were
    // sent, and 131 can't use those of 130. With quality 255, tables may change from picture to
    // picture, so they must not be reused.
    EXPECT_FALSE(hasTables({.quality = 130, .tables = none}));
    EXPECT_TRUE(hasTables({.quality = 130, .tables = sent}));
    EXPECT_TRUE(hasTables({.quality = 130, .tables = none}));
    EXPECT_FALSE(hasTables({.quality = 131, .tables = none}));
    EXPECT_TRUE(hasTables({.quality = 255, .tables = sent}));
    EXPECT_FALSE(hasTables({.quality = 255, .tables = none}));
}

TEST(JpegDepacketizer, DropsFramesWithInvalidSizes) {
    Depacketizer depacketizer({Rtp::jpegPayloadType});
    SentPackets camera{Rtp::jpegPayloadType};
    // The first tables are too short for two of 64 bytes, and the second are shorter than their
    // header says. The last picture lacks that header, so its first packet has 3 bytes where 4 are
    // needed.
    for (const Picture& picture :
         {Picture{.width = 0}, Picture{.height = 0},
          Picture{.quality = 255, .tables = tablesHeader(64) + QByteArray(64, 1)},
          Picture{.quality = 255, .tables = tablesHeader(128) + QByteArray(20, 1)}, Picture{.quality = 255}})
        EXPECT_EQ(payloadOf(framesOf(depacketizer, picture.packets(camera))), "none");
}

} // namespace
