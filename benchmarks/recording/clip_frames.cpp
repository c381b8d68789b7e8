/*
 * Prepares pictures for the codec, and times compressing them without the engine or a file.
 */
#include "benchmarks/recording/clip_frames.h"

#include "benchmarks/wavelet/clip_pictures.h"
#include "common/system/stopwatch.h"
#include "software/compression_filters/waveletcodec/codec/wavelet_codec.h"

// The first call makes the pictures in the size of its video, and later calls return the same
// ones. All videos in one run therefore need the same size.
const std::vector<Common::BufferHandle>& clipFrames(const Video& video) {
    static const std::vector<Common::BufferHandle> frames = [&] {
        std::vector<Common::BufferHandle> copies;
        for (const auto& picture : clipPictures(int(video.width), int(video.height), 10))
            copies.push_back(Common::Buffer::create(picture.data(), picture.size()));
        return copies;
    }();
    return frames;
}

double compressAlone(const RandomData&, const std::string&, const Video& video) {
    // Fetched before the clock starts, so that making the pictures is not measured.
    const std::vector<Common::BufferHandle>& frames = clipFrames(video);
    Wavelet::WaveletCodec codec({Wavelet::WaveletCodecType::Samples8, video.width, video.height, 1, 8});
    std::vector<std::uint8_t> stored(std::size_t{video.width} * video.height);
    const Common::Stopwatch stopwatch(true);
    // The pictures repeat in a cycle, and each result overwrites the one before.
    for (std::uint64_t i = 0; i < video.frames; ++i)
        codec.compress(frames[i % frames.size()]->getData(), stored.data(), 0, Wavelet::BayerLayout::None);
    return stopwatch.elapsedSeconds();
}
