// Sends a live stream of pictures, and receives and decodes it in the same process. Alternates with `ffmpeg`,
// which encodes the same frames and does nothing else.
//     benchmark_misb_stream [pairs]

#include "benchmarks/raw_frames.h"
#include "common/misb/qvmisb.h"
#include "tests/common/misb/loopback_receiver.h"

#include <QTemporaryDir>

#include <atomic>
#include <chrono>
#include <cstdio>
#include <thread>

namespace {

constexpr int usualPairs = 5, frameCount = 60;
constexpr int streamId = 101, kbps = 10'000;

/// Gets the pictures from the library's own receiver.
class Receiver {
public:
    Receiver() {
        // The decoder listens on the port chosen by the member below, which is initialised before
        // this body runs.
        if (!m_decoder->start("127.0.0.1", port, "127.0.0.1", 0, true))
            Common::raise(m_decoder->errorText().c_str());
        m_decoder->setDecoding(streamId, true);
        // Started last, when all the members that the thread uses have been initialised.
        m_thread = std::thread([this] { run(); });
    }
    ~Receiver() { stop(); }
    // Ends the polling and returns the number of pictures. The thread is joined before the count
    // is read, so `m_pictures` needs no lock. A second call, such as the one by the destructor,
    // finds nothing to join and returns the same count.
    int stop() {
        m_isOver = true;
        if (m_thread.joinable())
            m_thread.join();
        return m_pictures;
    }

    const int port = LoopbackReceiver().port(); // the port is free again

private:
    void run() {
        std::vector<std::uint8_t> picture(std::size_t(RawFrames::width) * RawFrames::height * 3);
        // Asks for one picture per round and sleeps for 1 ms between rounds, so the polling takes
        // little processor time from the encoder that is measured beside it.
        for (; !m_isOver; std::this_thread::sleep_for(std::chrono::milliseconds(1))) {
            int width, height, colourCode, size = int(picture.size());
            std::uint64_t timestamp;
            bool isFirst;
            m_pictures += m_decoder->getFrame(streamId, width, height, colourCode, picture.data(), size,
                                              timestamp, isFirst);
        }
    }

    const boost::shared_ptr<iMISBDecoder> m_decoder = qvCreateMISBDecoder();
    int m_pictures = 0;
    // Written by the thread that calls `stop` and read by the polling thread.
    std::atomic<bool> m_isOver = false;
    std::thread m_thread;
};

// Expects that exactly `frameCount` frames were handled since the start: 60 frames in 0.5 s give
// 120.
double framesPerSecond(std::chrono::steady_clock::time_point start) {
    return frameCount / std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// Adds the number of received pictures to `decoded` instead of replacing it, so that the caller
// can sum over all pairs. The receiver must exist first, because the encoder sends to its port.
double stream(const RawFrames& frames, int& decoded) {
    Receiver receiver;
    const auto encoder = qvCreateMISBEncoder();
    encoder->addStream(streamId, 0x1B, true, RawFrames::width, RawFrames::height);
    encoder->open("127.0.0.1", 0, "127.0.0.1", receiver.port);
    // Receivers wait for the tables, which are sent every 100 ms.
    std::this_thread::sleep_for(std::chrono::milliseconds(110));

    // The clock starts after the wait for the tables, but covers reading the frames from the file.
    const auto start = std::chrono::steady_clock::now();
    QFile file(frames.path);
    file.open(QIODevice::ReadOnly | QIODevice::Unbuffered);
    std::vector<std::uint8_t> frame(frames.frameSize());
    for (int number = 0; number < frameCount; ++number) {
        file.read(reinterpret_cast<char*>(frame.data()), qint64(frame.size()));
        // The time stamps grow by 333'333 per frame, so frame 3 gets 999'999. The suffix `ull`
        // makes this a 64-bit product.
        if (encoder->sendFrame(streamId, true, frame.data(), int(frame.size()), 333'333ull * unsigned(number),
                               23, 30, false, kbps) == 0)
            Common::raise("A frame was not sent.");
    }
    // Taken before the wait below, which would otherwise lower the rate.
    const double rate = framesPerSecond(start);
    std::this_thread::sleep_for(std::chrono::milliseconds(200)); // for the last pictures
    decoded += receiver.stop();
    return rate;
}

/// Uses key frames at the same distance as our encoder, and no others, because key frames take only half the
/// time.
double encodeWithFfmpeg(const RawFrames& frames) {
    // Gives "10000k", the same bit rate that `stream` passes to our encoder.
    const QString rate = QString("%1k").arg(kbps);
    const auto start = std::chrono::steady_clock::now();
    runFfmpeg(frames.ffmpegInput() +
              QStringList{"-c:v",     "libx264", "-preset",       "medium", "-tune",    "zerolatency",
                          "-g",       "30",      "-sc_threshold", "0",      "-b:v",     rate,
                          "-maxrate", rate,      "-bufsize",      "1440k",  "-pix_fmt", "yuv420p",
                          "-f",       "mpegts",  "/dev/null"});
    return framesPerSecond(start);
}

} // namespace

int main(int argc, char** argv) {
    // Must be at least 1, because the medians need a value.
    const int pairs = argc > 1 ? std::atoi(argv[1]) : usualPairs;
    const QTemporaryDir folder("/dev/shm/misb_stream-XXXXXX");
    // These frames are in shared memory, so the speed of a disk doesn't influence either side.
    const RawFrames frames{folder.filePath("frames"), "rgb24", 3};
    frames.write(frameCount);
    std::vector<double> ourRates, theirRates, ratios;
    int decoded = 0;
    for (int pair = 0; pair < pairs; ++pair) {
        ourRates.push_back(stream(frames, decoded));
        theirRates.push_back(encodeWithFfmpeg(frames));
        // Each ratio compares two neighbouring runs, so a change in the computer's load between
        // pairs affects it less. The median of these ratios can differ from the ratio of the two
        // medians.
        ratios.push_back(ourRates.back() / theirRates.back());
    }
    std::printf("Frames a second, medians of %d pairs: %.1f sent, %.1f encoded by ffmpeg, ratio %.2f (at "
                "least 0.80)\n"
                "%d of %d frames were received and decoded beside it\n",
                pairs, median(ourRates), median(theirRates), median(ratios), decoded, pairs * frameCount);
}
