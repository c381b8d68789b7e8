/*
 * Provides a GStreamer source element for sound that another program hands over in shared memory.
 * The class only supplies the names of the shared objects and interprets the numbers at the start
 * of the info block; the rest is left to `SharedSource`. `readFormat` checks these numbers and
 * turns them into caps, sizes and a duration, or throws if they make no sense. The description at
 * the end carries the function that creates the element, and `initialize` registers it with the
 * plugin.
 */
#include "supplementary/filefilt/source_element.h"

#include <gst/audio/audio.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <sstream>
#include <stdexcept>

namespace {

/// Describes the sound. The info block begins with this struct.
struct SoundNumbers {
    /// In Hz.
    std::uint32_t frequency;
    std::uint32_t channels;
    /// Size of a sample of one channel.
    std::uint32_t bytesPerSample;
    /// Duration of the sound that is handed over at a time, in milliseconds.
    std::uint32_t duration;
};

class CQVSound : public SharedSource {
public:
    // The names are an agreement with the other program, so both sides must change them together.
    explicit CQVSound(GstBaseSrc* element)
        : SharedSource(element,
                       {"sound", "DSSoundFFInfoBlock", "DSSoundFFSampleBlock", "SoundReadyEvent",
                        "SoundCompleteEvent"},
                       sizeof(SoundNumbers)) {}

private:
    Format readFormat(const char* bytes) const override {
        SoundNumbers numbers;
        // Copied, because the bytes needn't be aligned for the struct.
        std::memcpy(&numbers, bytes, sizeof numbers);
        const auto [frequency, channels, bytesPerSample, duration] = numbers;

        // Only complete samples of all channels are handed over.
        const std::uint64_t count = std::uint64_t(frequency) * duration / 1000;
        // Ordered by size: a sample of n bytes has the format at index n - 1.
        constexpr std::array formats{"U8", "S16LE", "S24LE", "S32LE"};
        // The count is 0 if the frequency or duration is 0, but also if the time is too short for
        // one sample, as with 50 Hz and 10 ms. The caps store frequency and channels as signed
        // integers, hence the upper limit.
        if (count == 0 || std::max(frequency, channels) > G_MAXINT || channels == 0 || bytesPerSample == 0 ||
            bytesPerSample > formats.size()) {
            std::ostringstream text;
            text << "No sound is like this: " << frequency << " Hz, " << channels << " channels of "
                 << bytesPerSample << " bytes, " << duration << " ms at a time.";
            throw std::runtime_error(text.str());
        }

        Format format;
        format.caps.reset(gst_caps_new_simple(
            "audio/x-raw", "format", G_TYPE_STRING, formats[bytesPerSample - 1], "layout", G_TYPE_STRING,
            "interleaved", "rate", G_TYPE_INT, frequency, "channels", G_TYPE_INT, channels, nullptr));
        // GStreamer requires a channel mask for more than two channels. The fallback mask is its
        // guess for a given number of channels.
        if (channels > 2)
            gst_caps_set_simple(format.caps.get(), "channel-mask", GST_TYPE_BITMASK,
                                gst_audio_channel_get_fallback_mask(channels), nullptr);
        // A row is one sample of all channels, without padding between rows.
        format.rows = count;
        format.rowSize = format.stride = std::uint64_t(channels) * bytesPerSample;
        // The exact duration of the rounded count, in seconds. At 11025 Hz and 10 ms, 110 samples
        // are handed over, which last 110/11025 s, slightly less than 10 ms. Using the
        // milliseconds would let the timestamps drift from the sound.
        format.durationNumerator = count;
        format.durationDenominator = frequency;
        return format;
    }
};

constexpr SourceDescription description{
    "CQVSound",
    "dsaudiosrc",
    "Ventrock Sound Source",
    "Source/Audio",
    "Plays the sound that another program hands over in shared memory",
    "audio/x-raw, format = { U8, S16LE, S24LE, S32LE }, layout = interleaved, rate = [ 1, max ], "
    "channels = [ 1, max ]",
    [](GstBaseSrc* element) -> SharedSource* { return new CQVSound(element); }};

gboolean initialize(GstPlugin* plugin) {
    return registerSource(plugin, description);
}

} // namespace

GST_PLUGIN_DEFINE(GST_VERSION_MAJOR, GST_VERSION_MINOR, dsaudio, description.purpose, initialize, "1.0",
                  GST_LICENSE_UNKNOWN, "Ostrel", "Ventrock")
