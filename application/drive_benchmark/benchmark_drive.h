#pragma once

#include <QObject>

#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <thread>

namespace Ostrel {

/// Measures how fast a drive writes continuously, by filling it with a test file. Each object is used for one
/// run, which ends when it is stopped or the drive is full. On the system's own drive, some space is left for
/// other programs.
///
/// The test file has no name, so other programs don't see it, and nothing of it remains even if this program
/// crashes. A thread of its own writes the file and then frees its space, which takes seconds if the file is
/// large. The destructor waits for this thread. So the main thread destroys the object with
/// `destroyInBackground`.
///
/// Speeds are in MB/s of 2^20 bytes. The position is how full the drive is, in percent.
class BenchmarkDrive : public QObject {
    Q_OBJECT

public:
    /// In bytes. `available` is the space that the user may fill.
    struct Space {
        std::uint64_t capacity = 0;
        std::uint64_t available = 0;
        /// The part of `available` that the run leaves free for other programs.
        std::uint64_t minFreeSpace = 0;
    };
    /// Returns the space on the drive that contains `folder`. Throws with a message for the user.
    static Space space(const QString& folder);

    explicit BenchmarkDrive(std::uint64_t blockSize, std::function<Space(const QString&)> querySpace = space);
    /// Stops the run, and waits until the current block is written and the test file's space is free again.
    ~BenchmarkDrive() override;

    /// Starts writing into `folder`. Throws with a message for the user.
    void start(const QString& folder, std::chrono::milliseconds reportInterval);
    /// Ends the run after the current block. Returns immediately, because writing the block can take several
    /// seconds on a busy drive.
    void stop();

signals:
    // Emitted on the writing thread.
    void sigBenchmarkProgress(double curSpeedMB, double minSpeedMB, double maxSpeedMB, double avgSpeedMB,
                              double percentComplete);
    /// Emitted once for each run that has started. The minimum and maximum are 0 if there was no progress
    /// report before.
    void sigBenchmarkComplete(double minSpeedMB, double maxSpeedMB, double avgSpeedMB,
                              double percentComplete);
    void sigBenchmarkError(double percentComplete, QString errorText);
    /// Emitted after `sigBenchmarkComplete`, when the drive has freed the test file's space. This takes
    /// seconds if the file is large.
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
