#pragma once

#include <QByteArray>
#include <QHostAddress>

#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <thread>
#include <vector>

/// A simulated GigE Vision camera at the cameras' end of the `CameraNetwork`, or on loopback. It can do
/// several things that real cameras do and other simulated ones don't: forget who controls it, reject
/// commands, reply late, change its address, and store user sets. Its features are defined in
/// camera_peer_description.h.
///
/// While it is started, it sends the same image again and again through a `PacketSender`. Each byte of the
/// image is the lowest byte of its own position.
class CameraPeer {
public:
    struct Setup {
        /// The MAC address, which is also the serial number.
        std::uint64_t key = 0x001b210a0b0d;
        /// Addresses on loopback, such as 127.0.0.2, already exist.
        QHostAddress address{"10.78.0.3"};
        const char* model = "Peer";
        bool isZipped = false;
        /// If true, the description can be found only through the manifest table.
        bool hasManifest = false;
        /// If true, the camera is little-endian according to its description. Its registers are transferred
        /// as numbers nevertheless.
        bool isLittleEndian = false;
        /// The images follow each other without a pause.
        double gigabitsPerSecond = 0.02;
    };
    enum Address : std::uint32_t {
        CurrentAddress = 0x0024,
        TickFrequency = 0x0940,
        Width = 0xA000,
        Height = 0xA004,
        PixelFormat = 0xA008,
        AcquisitionStart = 0xA00C,
        AcquisitionStop = 0xA010,
        TransportLocked = 0xA014,
        Exposure = 0xA018,
        UserSetSelector = 0xA01C,
        UserSetLoad = 0xA020,
        UserSetSave = 0xA024,
        AcquisitionMode = 0xA028,
        Text = 0xA040,
        Description = 0x10000,
    };

    explicit CameraPeer(const Setup& setup);
    ~CameraPeer();

    std::uint32_t get(std::uint32_t address) const;
    void set(std::uint32_t address, std::uint32_t value);
    QByteArray memory(std::uint32_t address, int length) const;
    /// Returns all commands received since the last call.
    std::vector<QByteArray> takeCommands();

    /// Another program takes control of the camera with this privilege, or releases it if `privilege` is 0.
    void setForeignControl(std::uint32_t privilege);

    // Faults in the next reply. All except `isUnresponsive` happen only once

    std::atomic<std::uint16_t> nextErrorStatus = 0;
    std::atomic<std::chrono::milliseconds> nextDelay{};
    /// If true, a pending acknowledge first announces the delay.
    std::atomic<bool> sendsPendingAcknowledge = false;
    std::atomic<bool> isUnresponsive = false;

    // Habits

    /// Delay of the replies to all commands.
    std::atomic<std::chrono::milliseconds> acknowledgeDelay{};
    /// Delay of the reply to a search. The standard allows up to a second, so that not all cameras reply at
    /// the same time.
    std::atomic<std::chrono::milliseconds> discoveryDelay{};
    /// If true, the camera ignores requests to change its address.
    std::atomic<bool> keepsItsAddress = false;
    /// Number of replies to each search. There are 50 ms between them.
    std::atomic<int> discoveryAcknowledges = 1;

    /// Sets a function that is called when the camera starts or stops sending, instead of what it normally
    /// does. Called on the camera's thread.
    void onAcquisition(std::function<void(bool isStarted)> action);

private:
    struct Caller {
        std::uint32_t address = 0;
        std::uint16_t port = 0;
        bool operator==(const Caller&) const = default;
    };

    void processCommands();
    void receiveCommand(int socket);
    QByteArray execute(std::uint16_t command, const QByteArray& payload, const Caller& caller,
                       std::uint16_t& status);
    std::uint16_t checkAccess(std::uint16_t command, std::uint32_t address, std::uint32_t length,
                              const Caller& caller) const;
    void takeEffect(std::uint32_t address, const Caller& caller);
    void releaseUnresponsiveController();
    void end(std::uint32_t privilege);
    void notifyAcquisition();
    void startStream();
    void stopStream();
    void takeAddress(const QHostAddress& address);
    std::uint32_t number(std::uint32_t address) const;
    void store(std::uint32_t address, std::uint32_t value);

    const Setup m_setup;
    QHostAddress m_address;
    int m_broadcasts = -1;
    int m_socket = -1;

    mutable std::mutex m_mutex;
    // Protected by `m_mutex`.
    QByteArray m_memory;
    std::vector<QByteArray> m_commands;
    std::map<std::uint32_t, QByteArray> m_userSets;
    Caller m_controller;
    std::chrono::steady_clock::time_point m_lastCommand;
    bool m_isAcquiring = false;
    std::function<void(bool isStarted)> m_onAcquisition = [this](bool isStarted) {
        isStarted ? startStream() : stopStream();
    };

    // Camera thread only
    bool m_notifiedAcquisition = false;
    std::atomic<bool> m_isStreamEnding = false;
    std::thread m_stream;
    std::atomic<bool> m_isEnding = false;
    std::thread m_thread;
};
