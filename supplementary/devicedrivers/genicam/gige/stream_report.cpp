/*
 * Turns events of a camera's stream into messages for the user, and picks the likeliest cause from
 * the socket's count of lost packets, the packet size and the limit of the network interface.
 * `begin` clears the counters and flags in `m_run` and stores the settings, so it has to come
 * before the events of a run. The events then add to `m_run`, and `end` sums up the losses. The
 * flags for the firewall and the filter lie outside `m_run` and last as long as the object, while
 * the one for the small buffer is shared by the whole process. The socket must still be open in
 * `end`, because its count is read there.
 */
#include "supplementary/devicedrivers/genicam/gige/stream_report.h"

#include "supplementary/devicedrivers/common/lost_frames.h"

#include <QCoreApplication>
#include <QNetworkInterface>

#include <map>
#include <utility>

/// The buffer size is the same for all cameras, so report it only once.
inline __attribute__((visibility("default"))) std::atomic<bool> hasReportedSmallBuffer = false;

namespace {

/// Returns the command that gives cameras larger buffers, and lets their packets through a firewall.
QString setupCommand() {
    return "sudo \"" + QCoreApplication::applicationDirPath() + "/FilterDriver/netfiltersetup\" /Install";
}

/// Returns the name of a payload type that can't be shown here, or null for all other types.
const char* foreignPayload(std::uint16_t type) {
    static const std::map<std::uint16_t, const char*> kinds{
        {3, "file"}, {6, "JPEG"}, {7, "JPEG 2000"}, {8, "H.264"}, {10, "multi-part"}, {11, "GenDC"}};
    // The upper two bits are not part of the lookup, so 0x4006 is found as 6, which is "JPEG".
    constexpr std::uint16_t typeBits = 0x3FFF;
    const auto found = kinds.find(type & typeBits);
    return found == kinds.end() ? nullptr : found->second;
}

} // namespace

// The connection is copied, but the socket and the packet size are references, so a message shows
// their values at the time it is written.
StreamReport::StreamReport(const GigeConnection& connection, const std::optional<StreamSocket>& socket,
                           const std::atomic<std::size_t>& packetSize, CameraServices& services)
    : m_connection(connection), m_socket(socket), m_packetSize(packetSize), m_services(services) {}

void StreamReport::reportProblem(const QString& title, const QString& text) {
    m_services.logToHost(CameraServices::Warning, title, text);
}

void StreamReport::reportProblem(const DeviceDriver::Problem& problem) {
    reportProblem(QString::fromStdString(problem.title), QString::fromStdString(problem.text));
}

// Asks the system at each call, so a limit that was changed while the stream runs is noticed.
int StreamReport::maxPacketSize() const {
    return QNetworkInterface::interfaceFromName(m_connection.interfaceName).maximumTransmissionUnit();
}

// The number is the socket's own count, which `begin` doesn't reset. The socket must be open.
QString StreamReport::busyComputer() const {
    const std::uint32_t packets = m_socket->lostPackets();
    return packets == 0 ? QString()
                        : QString("This computer was too busy to take %1 packets. Close other programs, or "
                                  "lower the frame rate.")
                              .arg(packets);
}

void StreamReport::begin(const GigeConfig& settings, const QString& cameraName) {
    // Also clears the flags of the reports, so each reason can be shown again in the next run.
    m_run = {};
    m_settings = settings;
    m_cameraName = cameraName;
    const int granted = m_socket->grantedBuffer();
    // The flag is touched only if the buffer is too small. `exchange` lets exactly one caller see
    // false, even if several cameras start at the same time on different threads.
    if (granted < StreamSocket::wantedBuffer && !hasReportedSmallBuffer.exchange(true))
        reportProblem(
            "Camera pictures may get lost while the computer is busy.",
            QString("The system keeps only %1 bytes until Ostrel has time for them. An administrator can "
                    "raise this with: %2")
                .arg(granted)
                .arg(setupCommand()));
}

void StreamReport::end() {
    if (m_run.lostImages == 0 || !m_settings.logFrameDrops)
        return;
    QStringList reasons;
    // Discarded images are also part of `lostImages`, therefore "of them".
    if (m_run.discardedImages != 0)
        reasons += QString("There was no memory left for %1 of them.").arg(m_run.discardedImages);
    // The network is blamed only if this computer dropped no packets and memory doesn't explain
    // all losses. With 5 lost and 5 discarded images, only the memory is named. With 5 lost and 2
    // discarded, both sentences appear.
    if (const QString reason = busyComputer(); !reason.isEmpty())
        reasons += reason;
    else if (m_run.discardedImages < m_run.lostImages)
        reasons += "Their packets were lost on the network.";
    reportProblem(DeviceDriver::totalFramesLostProblem(m_run.lostImages, reasons.join(' ').toStdString()));
}

// Images

void StreamReport::onLostImages(std::uint64_t count, std::uint16_t payloadType) {
    // Must come before the count is added, since a count of zero is what marks the first loss of a
    // run.
    if (m_run.lostImages == 0 && m_settings.logFrameDrops)
        reportProblem(DeviceDriver::firstFrameLostProblem());
    m_run.lostImages += count;
    // Keeps the time of the first loss since the last complete image. `onCompleteImage` resets it,
    // so a stream that loses only some of its pictures keeps starting anew.
    if (!m_run.incompleteSince)
        m_run.incompleteSince = Clock::now();
    // The order matters: the flag is set only after the time has passed, otherwise the first short
    // gap would use up the single report. Losses after 0 and 1.9 seconds stay silent, one after 2
    // seconds is reported.
    if (Clock::now() - *m_run.incompleteSince < pictureTimeout ||
        std::exchange(m_run.hasReportedIncompleteImages, true))
        return;
    // The largest packet that all Ethernet devices forward.
    constexpr std::size_t standardLimit = 1500;
    // A foreign payload type or a packet size above the interface's limit replaces this reason,
    // because such pictures fail even on an idle computer. The remaining guesses apply only if it
    // is empty. For example, packets of 8150 bytes are blamed on an interface that takes 1500, but
    // on the switches if the interface takes 9000 and no packets were dropped here.
    QString reason = busyComputer();
    if (const char* const kind = foreignPayload(payloadType))
        reason =
            QString("They come as %1 data, which can't be shown here. Have the camera send plain images: "
                    "its features are on the page \"Advanced\".")
                .arg(kind);
    else if (const int maxSize = maxPacketSize(); std::size_t(maxSize) < m_packetSize)
        reason =
            QString("Its packets have %1 bytes, \"%2\" takes up to %3: choose a smaller \"Packet Size\".")
                .arg(m_packetSize.load())
                .arg(m_connection.interfaceName)
                .arg(maxSize);
    else if (reason.isEmpty() && m_packetSize > standardLimit)
        reason =
            QString("Its packets have %1 bytes, but many switches pass on no more than %2: choose a smaller "
                    "\"Packet Size\", or enable jumbo frames on the switch.")
                .arg(m_packetSize.load())
                .arg(standardLimit);
    else if (reason.isEmpty())
        reason = "Packets get lost on the network: a cable, a switch or a camera that sends too fast may be "
                 "at fault.";
    reportProblem("None of the camera's pictures is complete.", reason);
}

// Counts the image in both totals, which keeps `discardedImages` from exceeding `lostImages`. The
// payload type stays 0, so no format is blamed.
void StreamReport::onDiscardedImage() {
    ++m_run.discardedImages;
    onLostImages(1);
}

// Shown once per run, even if the logging of frame drops is off.
void StreamReport::onSlowHost() {
    if (!std::exchange(m_run.hasReportedSlowHost, true))
        reportProblem(
            "Possible frame drop detected",
            "It looks like the camera cannot keep up. This could be because of disk drives that are too "
            "slow, or because the data rate of the camera is too fast.");
}

// Missing packets

void StreamReport::onNoPackets(bool isFilterMissing) {
    const char title[] = "The camera sends no pictures.";
    if (std::exchange(m_run.hasReportedNoPackets, true))
        return;
    // Checked first, because here the access mode explains the silence, and the hints about
    // triggers and packet sizes would mislead.
    if (m_settings.accessMode == GigeConfig::ReadOnly && !m_settings.multicastEnabled)
        return reportProblem(title,
                             "With \"Read Only\" this computer can't start it, and gets its pictures only by "
                             "multicast. Choose \"Control\" if no other computer uses the camera. Otherwise "
                             "switch \"Multicast\" on at both computers, with the same address and port.");
    // Without any packet there is nothing to tell the causes apart, so the text lists them with
    // the numbers that the user has to compare.
    QString text =
        QString("It may be waiting for a trigger, or exposing for a long time. If not, its packets may be "
                "too large for the network, or a firewall holds them back. They have %1 bytes, \"%2\" takes "
                "up to %3, and they should come to port %4.")
            .arg(m_packetSize.load())
            .arg(m_connection.interfaceName)
            .arg(maxPacketSize())
            .arg(m_socket->port());
    if (isFilterMissing)
        text += " An administrator gets them through a firewall with: " + setupCommand();
    reportProblem(title, text);
}

// The packet filter

void StreamReport::onFilterReceived() {
    // Shown once per object, not once per run. The name and the address are inserted by a single
    // call of `arg`, so that a "%3" within the camera's name isn't taken for a placeholder.
    if (!std::exchange(m_hasReportedFirewall, true))
        reportProblem(
            "A firewall holds back the camera's pictures.",
            QString("They come through the packet filter, which takes twice the processor time, until the "
                    "firewall lets in UDP port %1 from \"%2\" (%3).")
                .arg(m_socket->port())
                .arg(m_cameraName, m_connection.camera.toString()));
}

void StreamReport::onFilterUnresponsive() {
    if (!std::exchange(m_hasReportedUnresponsiveFilter, true))
        reportProblem(
            "The packet filter doesn't answer.",
            "Pictures that a firewall holds back are lost. An administrator restarts the filter with: sudo "
            "systemctl restart ostrel-netfilter");
}

// Needs an earlier `onFilterRequested`, which sets the start time. A megabyte is 1 << 20 bytes
// here: 10485760 bytes in 4 seconds are logged as 10.00 MB and 2.50 MB/s.
void StreamReport::onFilterEnd(std::uint64_t receivedBytes) {
    const double megabytes = double(receivedBytes) / (1 << 20);
    const double seconds = std::chrono::duration<double>(Clock::now() - m_filterSince).count();
    m_services.logVerbose(QString("Camera has read %1 MB in %2 seconds for a data rate of %3 MB/s")
                              .arg(megabytes, 0, 'f', 2)
                              .arg(seconds, 0, 'f', 2)
                              .arg(megabytes / seconds, 0, 'f', 2));
}
