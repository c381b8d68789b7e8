/*
 * Provides a GStreamer source element for pictures that another program hands over in shared
 * memory. The class names the shared objects and interprets the start of the info block, while
 * `SharedSource` does the rest. `readFormat` chooses the frame rate, rejects impossible numbers
 * with an exception and derives the caps and the layout of the rows. The description at the end
 * links the element's name to the function that creates it, and `initialize` registers it.
 */
#include "supplementary/filefilt/source_element.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <sstream>
#include <stdexcept>

namespace {

/// Describes the pictures. The info block begins with this struct.
struct PictureNumbers {
    // The height comes first. The order and types of these members are the layout of the shared
    // block, so they can't be rearranged.
    std::uint32_t height, width;
    /// 1 for gray, 3 for blue, green and red.
    std::uint32_t bytesPerPixel;
    /// Pictures per second, as an integer. If both rates are 0, there are 30.
    std::int32_t wholeRate;
    /// Pictures per second. If not 0, this is used instead of `wholeRate`.
    double exactRate;
};

class CQVAvi : public SharedSource {
public:
    explicit CQVAvi(GstBaseSrc* element)
        : SharedSource(
              element,
              {"pictures", "DSAVIFFInfoBlock", "DSAVIFFSampleBlock", "AVIReadyEvent", "AVICompleteEvent"},
              sizeof(PictureNumbers)) {}

private:
    Format readFormat(const char* bytes) const override {
        PictureNumbers numbers;
        std::memcpy(&numbers, bytes, sizeof numbers);
        const auto [height, width, bytesPerPixel, wholeRate, exactRate] = numbers;
        // A negative or otherwise unusable rate isn't replaced by 30, but rejected below.
        const double rate = exactRate != 0 ? exactRate : wholeRate != 0 ? wholeRate : 30;

        // Stays at 0 pictures if the rate isn't a positive, finite number, which the check below
        // then rejects. NaN and infinity must not reach the conversion.
        int pictures = 0, seconds = 1;
        if (std::isfinite(rate) && rate > 0)
            gst_util_double_to_fraction(rate, &pictures, &seconds);
        const auto [smaller, larger] = std::minmax(width, height);
        // The lower limit of 4 pixels matches the caps in the description. Both must change
        // together.
        if (smaller <= 3 || larger > G_MAXINT || (bytesPerPixel != 1 && bytesPerPixel != 3) ||
            pictures <= 0) {
            std::ostringstream text;
            text << "No pictures are like this: " << width << " x " << height << " pixels of "
                 << bytesPerPixel << " bytes, " << rate << " a second.";
            throw std::runtime_error(text.str());
        }

        Format format;
        format.caps.reset(gst_caps_new_simple(
            "video/x-raw", "format", G_TYPE_STRING, bytesPerPixel == 1 ? "GRAY8" : "BGR", "width", G_TYPE_INT,
            width, "height", G_TYPE_INT, height, "framerate", GST_TYPE_FRACTION, pictures, seconds,
            "pixel-aspect-ratio", GST_TYPE_FRACTION, 1, 1, nullptr));
        format.rows = height;
        // Calculated with 64 bits, as three times a permitted width can exceed 32 bits.
        format.rowSize = std::uint64_t(width) * bytesPerPixel;
        // Rows begin at multiples of 4 bytes. Five BGR pixels take 15 bytes, so the next row
        // begins after 16; four take 12 and need no padding.
        format.stride = (format.rowSize + 3) / 4 * 4;
        // The duration of one picture is the inverse of the rate. A rate of 12.5 is 25 pictures in
        // 2 seconds, so each lasts 2/25 s.
        format.durationNumerator = seconds;
        format.durationDenominator = pictures;
        return format;
    }
};

constexpr SourceDescription description{
    "CQVAvi",
    "dsvideosrc",
    "Ventrock AVI Source (64-bit)",
    "Source/Video",
    "Shows the pictures that another program hands over in shared memory",
    "video/x-raw, format = { GRAY8, BGR }, width = [ 4, max ], height = [ 4, max ], framerate = (fraction) [ "
    "0, max ]",
    [](GstBaseSrc* element) -> SharedSource* { return new CQVAvi(element); }};

gboolean initialize(GstPlugin* plugin) {
    return registerSource(plugin, description);
}

} // namespace

GST_PLUGIN_DEFINE(GST_VERSION_MAJOR, GST_VERSION_MINOR, dsvideo, description.purpose, initialize, "1.0",
                  GST_LICENSE_UNKNOWN, "Ostrel", "Ventrock")
