#include "common/video_processor/worker_pool.h"

#include <boost/config.hpp>

/// Returns the pool that this module's own copy of the common code uses.
extern "C" BOOST_SYMBOL_EXPORT Common::VideoProcessor::WorkerPool* modulesPool() {
    std::atomic<int> done = 0;
    Common::VideoProcessor::workerPool.run(4, [&](unsigned) { ++done; });
    return done == 4 ? &Common::VideoProcessor::workerPool : nullptr;
}
