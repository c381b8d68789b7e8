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
/// everything that real cameras do and other simulated ones don't: forget who controls it, reject commands,
/// reply late, change its address, and store user sets. Its features are defined in
/// camera_peer_description.h.
///
/// While it is started, it sends the same image again and again through a `PacketSender`. Each byte of the
/// image is the lowest byte of its own position.
class CameraPeer {
public:
    struct Setup {
        /// Its hardware address, and its serial number.
        std::uint64_t key = 0x001b210a0b0d;
        /// On loopback one such as 127.0.0.2 is there already.
        QHostAddress address{"10.78.0.3"};
        const char* model = "Peer";
        bool isZipped = false;
        /// Its description is found through its list of descriptions alone.
        bool hasManifest = false;
        /// So its description says; over the network its registers are numbers all the same.
        bool isLittleEndian = false;
        /// Its images follow each other without a pause.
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
    /// Each command that came, since the last call.
    std::vector<QByteArray> takeCommands();

    /// Another program takes control, with the privilege that it writes there; 0: lets go.
    void setForeignControl(std::uint32_t privilege);

    // Faults of the next answer; each counts once

    std::atomic<std::uint16_t> nextErrorStatus = 0;
    std::atomic<std::chrono::milliseconds> nextDelay{};
    /// Says before that it needs so long.
    std::atomic<bool> sendsPendingAcknowledge = false;
    std::atomic<bool> isUnresponsive = false;

    // Habits

    /// To each command.
    std::atomic<std::chrono::milliseconds> acknowledgeDelay{};
    /// So that not all cameras answer at once, the standard gives each up to a second.
    std::atomic<std::chrono::milliseconds> discoveryDelay{};
    /// Whatever address it is given.
    std::atomic<bool> keepsItsAddress = false;
    /// To each search, every 50 ms.
    std::atomic<int> discoveryAcknowledges = 1;

    /// It starts or stops to send. In its own thread; instead of what it does otherwise.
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
    // Guarded by `m_mutex`.
    QByteArray m_memory;
    std::vector<QByteArray> m_commands;
    std::map<std::uint32_t, QByteArray> m_userSets;
    Caller m_controller;
    std::chrono::steady_clock::time_point m_lastCommand;
    bool m_isAcquiring = false;
    std::function<void(bool isStarted)> m_onAcquisition = [this](bool isStarted) {
        isStarted ? startStream() : stopStream();
    };

    // The camera's own thread's
    bool m_notifiedAcquisition = false;
    std::atomic<bool> m_isStreamEnding = false;
    std::thread m_stream;
    std::atomic<bool> m_isEnding = false;
    std::thread m_thread;
};
