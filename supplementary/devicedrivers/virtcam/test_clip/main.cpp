// Creates the test clip, which new virtual cameras play.

#include "clip_layout.h"
#include "clip_writer.h"
#include "drawing.h"

#include <QImage>

#include <cstdio>
#include <exception>

using namespace TestClip;

namespace {

// Draws the fox over the landscape and the panel last. The panel counts pictures, while the others
// get the time as a fraction.
QImage picture(int number) {
    QImage image(width, height, QImage::Format_RGB32);
    QPainter painter(&image);
    painter.setRenderHint(QPainter::Antialiasing);
    // Stays below 1, because a picture at time 1 would repeat the first one when the clip loops.
    const double time = double(number) / pictureCount;
    drawLandscape(painter, time);
    painter.save();
    painter.translate(318, 306);
    drawFox(painter, time);
    // The panel needs the original coordinates again.
    painter.restore();
    drawPanel(painter, number);
    return image;
}

} // namespace

int main(int argc, char** argv) {
    if (argc != 2) {
        std::fputs("usage: make_test_clip <file.avi>\n", stderr);
        return 2;
    }
    try {
        ClipWriter clip(argv[1]);
        for (int number = 0; number < pictureCount; ++number)
            clip.write(picture(number));
        clip.finish();
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s: %s\n", argv[1], error.what());
        // Don't leave an incomplete clip behind. The writer is already destroyed here, as it
        // belongs to the `try` block.
        std::remove(argv[1]);
        return 1;
    }
    return 0;
}
