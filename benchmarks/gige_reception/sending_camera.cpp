#include "benchmarks/gige_reception/sending_camera.h"

#include "supplementary/devicedrivers/genicam/gige/gige_registers.h"
#include "supplementary/devicedrivers/genicam/gige/gvsp_header.h"
#include "tests/supplementary/devicedrivers/genicam/gige/camera_network.h"
#include "tests/supplementary/devicedrivers/genicam/gige/packet_sender.h"

#include <QFile>

#include <chrono>

using namespace std::chrono_literals;

namespace {

/// A register that Aravis reads.
constexpr std::uint32_t numberOfStreams = 0x0904;

/// Returns true if the packet filter is listening in the computer's network, which is that of the main
/// thread. The file has a heading and a line for each packet socket.
bool isFilterListening() {
    QFile sockets("/proc/self/net/packet");
    return sockets.open(QIODevice::ReadOnly) && sockets.readAll().count('\n') > 1;
}

} // namespace

SendingCamera::SendingCamera(int number)
    : m_address(Transmission::address(number)),
      m_peer({.key = Transmission::key(number), .address = m_address}) {
    m_peer.set(CameraPeer::Width, Transmission::width);
    m_peer.set(CameraPeer::Height, Transmission::height);
    m_peer.set(numberOfStreams, 1);
    m_peer.onAcquisition([this](bool isStarted) { isStarted ? start() : end(); });
}

SendingCamera::~SendingCamera() {
    end();
}

void SendingCamera::setUp(std::uint64_t images, double gigabitsPerSecond) {
    m_images = images;
    m_gigabitsPerSecond = gigabitsPerSecond;
    m_sentImages = 0;
}

void SendingCamera::start() {
    end();
    m_isEnding = false;
    m_thread = std::thread([this] { send(); });
}

void SendingCamera::end() {
    m_isEnding = true;
    if (m_thread.joinable())
        m_thread.join();
}

void SendingCamera::send() {
    constexpr std::uint32_t sizeBits = 0xFFFF;
    CameraNetwork::instance()->enterCameraSide();
    PacketSender sender(m_address, QHostAddress(m_peer.get(GigeRegister::StreamDestination)),
                        std::uint16_t(m_peer.get(GigeRegister::StreamPort)));
    StreamBlock block;
    block.image = QByteArray(Transmission::width * Transmission::height, 'x');
    block.payload = int((m_peer.get(GigeRegister::StreamPacketSize) & sizeBits) - GvspHeader::networkHeaders -
                        GvspHeader::plainSize);
    if (m_waitsForFilter) {
        while (!m_isEnding && !isFilterListening())
            std::this_thread::sleep_for(10ms);
        // Give the filter time to listen for each camera.
        std::this_thread::sleep_for(300ms);
    }
    m_sentImages += sender.stream(block, m_gigabitsPerSecond, m_images, m_isEnding);
}
