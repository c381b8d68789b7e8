/*
 * Runs one operation on several bands of rows at the same time. The calling thread clones the
 * processor and assigns all bands before the pool starts, while a single band is processed
 * directly without the pool.
 */
#include "common/video_processor/processor.h"

#include "common/system/system.h"
#include "common/video_processor/worker_pool.h"

#include <exception>
#include <utility>
#include <vector>

namespace Common::VideoProcessor {

Processor::Processor(FrameHandle input, FrameHandle output)
    : m_input(std::move(input)), m_output(std::move(output)) {}

void runProcessor(boost::shared_ptr<Processor> processor, const Rect& region, unsigned threadCount) {
    const unsigned count = threadCount != 0 ? threadCount : static_cast<unsigned>(System::processorCount());
    if (count == 1) {
        processor->process(region);
        return;
    }

    struct Band {
        boost::shared_ptr<Processor> processor;
        Rect rows;
        std::exception_ptr error;
    };
    std::vector<Band> bands(count);
    const std::uint32_t height = region.height / count;
    for (unsigned i = 0; i < count; ++i) {
        bands[i].processor = i == 0 ? processor : processor->clone();
        bands[i].rows = {region.x, region.y + i * height, region.width, height};
    }
    // The last band takes the remainder: 10 rows in 4 bands give heights of 2, 2, 2 and 4.
    bands.back().rows.height += region.height % count;

    workerPool.run(count, [&](unsigned i) {
        try {
            bands[i].processor->process(bands[i].rows);
        } catch (...) {
            // Each band stores its exception in its own element, so no lock is needed.
            bands[i].error = std::current_exception();
        }
    });
    for (const Band& band : bands)
        if (band.error)
            std::rethrow_exception(band.error);
}

} // namespace Common::VideoProcessor
