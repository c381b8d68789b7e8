#pragma once

#include "common/data/video_data_type.h"
#include "supplementary/devicedrivers/genicam/genicam_grabber_thread.h"
#include "supplementary/devicedrivers/genicam/gige/gige_registers.h"
#include "supplementary/devicedrivers/genicam/gige/gige_stream.h"
#include "tests/supplementary/devicedrivers/genapi/memory_port.h"
#include "tests/supplementary/devicedrivers/genicam/gige/packet_sender.h"
#include "tests/supplementary/devicedrivers/genicam/gige/test_services.h"

#include <gmock/gmock.h>

#include <thread>

/// A stream between two addresses of this computer, and the registers of its camera.
class GigeStreamTest : public testing::Test {
protected:
    class Services : public TestServices {
    public:
        std::uint64_t hostTime() override {
            return std::uint64_t(Common::Timestamp::now().ticks()) - setBackBy;
        }
        /// Called on the receiving thread for each image.
        bool hasMemoryForFrames() override {
            std::this_thread::sleep_for(responseTime.load());
            return hasMemory;
        }

        void logToHost(Severity severity, const QString& title, const QString& text) override {
            // This is reported once if the user isn't an administrator.
            if (title.startsWith("Camera pictures may get lost"))
                return;
            TestServices::logToHost(severity, title, text);
            ++messageCount;
        }

        std::atomic<bool> hasMemory = true;
        std::atomic<std::chrono::milliseconds> responseTime{};
        std::atomic<std::uint64_t> setBackBy = 0;
        std::atomic<int> messageCount = 0;
    };

    const std::shared_ptr<MemoryPort> registers = std::make_shared<MemoryPort>(0x1000);
    Services services;
    GigeConfig& settings = services.config().gige;
    /// The system would choose another address of "lo", 127.0.0.1.
    const GigeConnection connection{QHostAddress("127.0.0.2"), QHostAddress("127.0.0.4"), "lo",
                                    "00:1B:21:0A:0B:0C"};
    const std::shared_ptr<GigeStream> stream = std::make_shared<GigeStream>(registers, connection, services);
    std::unique_ptr<GenicamGrabberThread> grabber;

    GigeStreamTest() { settings.logFrameDrops = true; }
    ~GigeStreamTest() override { stop(); }

    std::uint32_t get(GigeRegister::Address address) const {
        return qFromBigEndian(registers->get<std::uint32_t>(address));
    }

    /// Starts the stream for images with this number of bytes.
    void start(int imageSize) {
        stream->setDataType(Common::VideoDataType::create(
            8, std::uint32_t(imageSize), std::uint32_t(imageSize), 1, Common::VideoFormat::Monochrome));
        startGrabber();
    }
    void startGrabber() {
        stream->reset();
        grabber = std::make_unique<GenicamGrabberThread>(stream);
        ASSERT_TRUE(grabber->begin());
        ASSERT_TRUE(stream->startStreaming());
        stream->expectPictures();
    }
    void stop() {
        if (!grabber)
            return;
        grabber->requestStop();
        grabber->wait();
        grabber.reset();
    }

    PacketSender camera(const char* address = "127.0.0.2") const {
        return PacketSender(QHostAddress(address), QHostAddress(get(GigeRegister::StreamDestination)),
                            std::uint16_t(get(GigeRegister::StreamPort)));
    }
    /// Returns an empty array if no image arrives in time.
    QByteArray takeImage() {
        const auto received = stream->takeFrame();
        if (!received.frame)
            return {};
        const auto buffer = received.frame->getBuffer();
        return QByteArray(reinterpret_cast<const char*>(buffer->getData()), int(buffer->getSize()));
    }
};

/// Returns an image whose bytes depend on their position and on the image's number.
inline QByteArray testImage(int size, std::uint64_t number = 1) {
    QByteArray image(size, Qt::Uninitialized);
    for (int i = 0; i < size; ++i)
        image[i] = char((i * 31 + i / 251) ^ int(number * 17));
    return image;
}
