// Compares the program's own drive benchmark with fio and dd. They take turns to write the same amount to the
// same drive: as much as our benchmark has written in three seconds.
//     benchmark_drive [folder on the drive]

#include "application/drive_benchmark/benchmark_drive.h"
#include "benchmarks/median.h"
#include "common/system/raise.h"
#include "common/system/stopwatch.h"

#include <QFile>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QProcess>
#include <QTemporaryDir>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <vector>

namespace {

// The same size as "1M" for fio and dd.
constexpr std::uint64_t megabyte = 1 << 20;
constexpr std::uint64_t maxWritten = 4096 * megabyte;
constexpr int rounds = 7;

// Waits without a time limit, because a slow drive may take long. A program that can't be started
// also ends in the exception, because `waitForFinished` then returns false.
QByteArray run(const QString& program, const QStringList& arguments) {
    QProcess process;
    process.start(program, arguments);
    if (!process.waitForFinished(-1) || process.exitCode() != 0)
        Common::raise(program.toStdString() + " failed: " + process.readAllStandardError().toStdString());
    return process.readAllStandardOutput();
}

// The speeds are in MB/s.

double measureOurs(const QString& folder, std::uint64_t& written) {
    using Ostrel::BenchmarkDrive;
    // Also tells the loop below that the benchmark is complete. `written` is therefore set before
    // it.
    std::atomic<double> speed = 0;
    {
        // Pretend that the drive has this size, because the reported position then shows how much was
        // written.
        constexpr std::uint64_t size = maxWritten;
        BenchmarkDrive drive(megabyte, [](const QString&) { return BenchmarkDrive::Space{size, size}; });
        // Ends the benchmark at its first progress report. The connections are direct, because
        // queued calls would need an event loop in this thread, which only sleeps.
        QObject::connect(&drive, &BenchmarkDrive::sigBenchmarkProgress, &drive, &BenchmarkDrive::stop,
                         Qt::DirectConnection);
        QObject::connect(
            &drive, &BenchmarkDrive::sigBenchmarkComplete, &drive,
            [&](double, double, double average, double position) {
                // Turns the percentage into whole megabytes, because dd counts in blocks of that
                // size. A position of 37.51 is 1536.4 of 4096 MB and becomes 1536 MB.
                written = std::uint64_t(position / 100 * size / megabyte + 0.5) * megabyte;
                speed = average;
            },
            Qt::DirectConnection);
        drive.start(folder, std::chrono::seconds(3));
        while (speed == 0)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    return speed;
}

double measureFio(const QString& folder, std::uint64_t size) {
    // Direct writing bypasses the system's cache, and the final fsync counts towards the time, so
    // that the speed is that of the drive. dd gets equivalent options below.
    const QByteArray report =
        run("fio", {"--name=drive", "--filename=" + folder + "/fio", QString("--size=%1").arg(size),
                    "--rw=write", "--bs=1M", "--direct=1", "--ioengine=psync", "--end_fsync=1", "--unlink=1",
                    "--output-format=json"});
    const QJsonObject job = QJsonDocument::fromJson(report)["jobs"][0].toObject();
    // fio reports bytes per second.
    return job["write"]["bw_bytes"].toDouble() / megabyte;
}

double measureDd(const QString& folder, std::uint64_t size) {
    const QString path = folder + "/dd";
    // Measures dd from outside, so the time includes the start of the process and the final flush.
    const Common::Stopwatch stopwatch(true);
    run("dd", {"if=/dev/zero", "of=" + path, "bs=1M", QString("count=%1").arg(size / megabyte),
               "oflag=direct", "conv=fdatasync"});
    const double seconds = stopwatch.elapsedSeconds();
    // Happens after the time has been taken, so deleting the file doesn't count.
    QFile::remove(path);
    return double(size / megabyte) / seconds;
}

} // namespace

int main(int argc, char** argv) {
    try {
        // Lies on the drive to be measured, by default in the current folder. It is inside the
        // `try` block, so it is also deleted when a measurement throws.
        const QTemporaryDir folder(QString(argc > 1 ? argv[1] : ".") + "/benchmark_XXXXXX");
        std::vector<double> toFio, toDd;
        std::printf("MB/s      ours       fio        dd\n");
        for (int round = 0; round < rounds; ++round) {
            std::uint64_t written = 0;
            const double ours = measureOurs(folder.path(), written);
            const double fio = measureFio(folder.path(), written);
            const double dd = measureDd(folder.path(), written);
            std::printf("%14.0f%10.0f%10.0f\n", ours, fio, dd);
            // Compares within a round, because the drive's speed may change from one round to the
            // next.
            toFio.push_back(ours / fio);
            toDd.push_back(ours / dd);
        }
        std::printf("Median of ours to fio: %.2f (0.9 to 1.1), to dd: %.2f\n", median(toFio), median(toDd));
    } catch (...) {
        std::fprintf(stderr, "%s\n", Common::currentExceptionText().c_str());
        return 1;
    }
}
