/*
 * Loads the native format's module and drives its filter directly: it creates the recording,
 * writes each frame, closes the recording and flushes the file. Loading and settings are not
 * timed, but creating and closing are. A refusal at one of these steps, or a message from the
 * module, becomes an exception, so a returned time stands for a recording that took all its
 * frames.
 */
#include "benchmarks/recording/module_recording.h"

#include "application/engine/hosting/module_library.h"
#include "common/data/video_data_type.h"
#include "common/system/raise.h"
#include "common/system/stopwatch.h"
#include "interfaces/export_filter.h"

#include <fcntl.h>
#include <unistd.h>

namespace {

class Host : public Lumetra::GenericFilter {
public:
    void reportMessage(const int&, QString text, QString) override { Common::raise(text.toStdString()); }
    std::uint64_t currentTime() override { return std::uint64_t(Common::Timestamp::now().ticks()); }
};

} // namespace

double recordThroughModule(const RandomData& data, const std::string& folder, const Video& video) {
    const std::string path = folder + "/recording";
    // Both are static, so that they outlive the filter and stay for the next measurement. The host
    // is made first and therefore destroyed last.
    static Host host;
    static Ostrel::ModuleLibrary module;
    if (!module.load(REELFILE))
        Common::raise(module.errorString().toStdString());
    const auto filter = module.resolve<Lumetra::OpenExportFilter>("qvOpenExportFilter")(&host, {});
    const auto type = Common::VideoDataType::create(8, video.width, video.width, video.height,
                                                    Common::VideoFormat::Monochrome);
    const std::uint64_t frameSize = type->getSize(true);
    filter->setSetting(cacheSizeName, cacheSize);

    const auto start = std::chrono::steady_clock::now();
    if (!filter->createInstances(QString::fromStdString(path), {type}, {{}}, {"Camera"}, {}))
        Common::raise("The recording did not start.");
    for (std::uint64_t number = 0; number < video.frames; ++number) {
        // The times are one tick apart, which keeps them distinct and ascending.
        const Common::Timestamp time(std::int64_t(Common::Timestamp::unixEpoch + number));
        if (!filter->writeFrame({}, Common::Frame::create(type, data.frame(number, frameSize), time, number),
                                0))
            Common::raise("A frame was refused.");
    }
    // Closing comes before the flush, so that whatever it still writes is included.
    if (!filter->clearInstances())
        Common::raise("The recording was not closed.");
    const int file = open(path.c_str(), O_RDWR);
    fdatasync(file);
    close(file);
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}
