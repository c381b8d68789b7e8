// A live stream of pictures, received and decoded in the same process, and by turns `ffmpeg`
// encoding the same frames and doing nothing else.
//     benchmark_misb_stream [pairs]

#include "benchmarks/raw_frames.h"
#include "common/ffmpeg/h264_decoder.h"
#include "common/misb/qvmisb.h"
#include "common/misb/transport_stream.h"
#include "tests/common/misb/loopback_receiver.h"

#include <QTemporaryDir>

#include <atomic>
#include <chrono>
#include <cstdio>
#include <thread>

namespace {

constexpr int usualPairs = 5, frameCount = 60;
constexpr int streamId = 101, kbps = 10'000;

/// Decodes the stream in a thread of its own.
class Receiver {
public:
    ~Receiver() { stop(); }
    int port() const { return m_socket.port(); }
    int stop() {
        m_isOver = true;
        if (m_thread.joinable())
            m_thread.join();
        return m_pictures;
    }

private:
    void run() {
        for (bool isLast = false; !isLast; std::this_thread::sleep_for(std::chrono::milliseconds(1))) {
            isLast = m_isOver;
            for (const LoopbackReceiver::Packet& packet : m_socket.packets())
                if (packet.pid == streamId) {
                    if (packet.isFirst)
                        decode();
                    m_pes.append(packet.content);
                }
        }
        decode();
    }
    void decode() {
        constexpr std::size_t header = 36;
        if (m_pes.size() > header && m_decoder.decode(m_pes.data() + header, m_pes.size() - header))
            ++m_pictures;
        m_pes.clear();
    }

    LoopbackReceiver m_socket;
    Common::H264Decoder m_decoder{0};
    Common::ByteArray m_pes;
    int m_pictures = 0;
    std::atomic<bool> m_isOver = false;
    std::thread m_thread{[this] { run(); }};
};

double framesPerSecond(std::chrono::steady_clock::time_point start) {
    return frameCount / std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

double stream(const RawFrames& frames, int& decoded) {
    Receiver receiver;
    const auto encoder = qvCreateMISBEncoder();
    encoder->addStream(streamId, 0x1B, true, RawFrames::width, RawFrames::height);
    encoder->open("127.0.0.1", 0, "127.0.0.1", receiver.port());

    const auto start = std::chrono::steady_clock::now();
    QFile file(frames.path);
    file.open(QIODevice::ReadOnly | QIODevice::Unbuffered);
    std::vector<std::uint8_t> frame(frames.frameSize());
    for (int number = 0; number < frameCount; ++number) {
        file.read(reinterpret_cast<char*>(frame.data()), qint64(frame.size()));
        if (encoder->sendFrame(streamId, true, frame.data(), int(frame.size()), 333'333ull * unsigned(number),
                               23, 30, false, kbps) == 0)
            Common::raise("A frame was not sent.");
    }
    const double rate = framesPerSecond(start);
    decoded += receiver.stop();
    return rate;
}

/// With key frames at the same distance, and none in between: those take half the time.
double encodeWithFfmpeg(const RawFrames& frames) {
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
    const int pairs = argc > 1 ? std::atoi(argv[1]) : usualPairs;
    const QTemporaryDir folder("/dev/shm/misb_stream-XXXXXX");
    const RawFrames frames{folder.filePath("frames"), "rgb24", 3};
    frames.write(frameCount);
    std::vector<double> ourRates, theirRates, ratios;
    int decoded = 0;
    for (int pair = 0; pair < pairs; ++pair) {
        ourRates.push_back(stream(frames, decoded));
        theirRates.push_back(encodeWithFfmpeg(frames));
        ratios.push_back(ourRates.back() / theirRates.back());
    }
    std::printf("Frames a second, medians of %d pairs: %.1f sent, %.1f encoded by ffmpeg, ratio %.2f (at "
                "least 0.80)\n"
                "%d of %d frames were received and decoded beside it\n",
                pairs, median(ourRates), median(theirRates), median(ratios), decoded, pairs * frameCount);
}
