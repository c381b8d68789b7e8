#pragma once

#include <QObject>

#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <thread>

namespace Ostrel {

/// How fast a drive takes data that never end. It fills the drive with a file that nobody else
/// can see, and that is gone with this program, until no room is left, or little on the system's own drive.
/// For one run. Speeds are in MB/s of 2^20 bytes; the position is how full the drive is, in percent.
class BenchmarkDrive : public QObject {
    Q_OBJECT

public:
    /// In bytes; available is what the user may fill.
    struct Space {
        std::uint64_t capacity = 0;
        std::uint64_t available = 0;
        /// Of that, what the run leaves to all other programs.
        std::uint64_t minFreeSpace = 0;
    };
    /// Of the drive that has the folder. Raises what the user is to read.
    static Space space(const QString& folder);

    explicit BenchmarkDrive(std::uint64_t blockSize, std::function<Space(const QString&)> querySpace = space);
    /// Ends the run, and waits for the block that is being written.
    ~BenchmarkDrive() override;

    /// Writes into the folder. Raises what the user is to read.
    void start(const QString& folder, std::chrono::milliseconds reportInterval);
    /// The block that is being written is the last one. Doesn't wait for it: a busy drive may take
    /// its time.
    void stop();

signals:
    // Emitted by the thread that writes.
    void sigBenchmarkProgress(double curSpeedMB, double minSpeedMB, double maxSpeedMB, double avgSpeedMB,
                              double percentComplete);
    /// Once for each run that has started. Without any report before, minimum and maximum are 0.
    void sigBenchmarkComplete(double minSpeedMB, double maxSpeedMB, double avgSpeedMB,
                              double percentComplete);
    void sigBenchmarkError(double percentComplete, QString errorText);
    /// After the completion: the drive has its room back. A large file takes seconds.
    void sigDriveCleared();

private:
    class TestFile;

    void run(TestFile& file, const QString& folder, Space space, std::chrono::milliseconds reportInterval);

    const std::uint64_t m_blockSize;
    const std::function<Space(const QString&)> m_querySpace;
    std::atomic<bool> m_isStopping = false;
    std::thread m_thread;
};

} // namespace Ostrel
