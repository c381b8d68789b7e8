/*
 * Checks how runProcessor divides a region into bands, works on them in parallel and reports
 * errors, and that the worker pool exists once per process. TestProcessor passes each band to a
 * callback, and its copies share one counter that shows how often it was cloned. Callbacks can run
 * on several threads at once, so they use a lock, an atomic or separate elements.
 */
#include "common/video_processor/processor.h"

#include "common/system/raise.h"
#include "common/video_processor/worker_pool.h"
#include "tests/raised_text.h"

#include <boost/make_shared.hpp>
#include <gtest/gtest.h>

#include <dlfcn.h>

#include <atomic>
#include <functional>
#include <mutex>
#include <set>
#include <thread>
#include <utility>
#include <vector>

namespace Common::VideoProcessor {
namespace {

/// Calls a function for each band and counts its copies.
class TestProcessor final : public Processor {
public:
    using Work = std::function<void(const Rect&)>;

    TestProcessor(Work work, int& clones) : Processor({}, {}), m_work(std::move(work)), m_clones(clones) {}

    // The copy refers to the same counter. The counter has no lock, so the clones must not be made
    // on several threads at once.
    boost::shared_ptr<Processor> clone() override {
        ++m_clones;
        return boost::make_shared<TestProcessor>(*this);
    }
    void process(const Rect& band) override { m_work(band); }

private:
    Work m_work;
    int& m_clones;
};

/// Returns how often the processor was cloned.
int run(const Rect& region, unsigned bands, TestProcessor::Work work) {
    int clones = 0;
    runProcessor(boost::make_shared<TestProcessor>(std::move(work), clones), region, bands);
    return clones;
}

} // namespace

TEST(RunProcessor, SplitsTheRegionIntoBands) {
    using Rows = std::pair<unsigned, unsigned>; // first row and height
    // 100 / 8 is 12, and the last band takes the remaining 4 rows as well. With fewer rows than
    // bands, all but the last are empty. A multiset is used because bands finish in any order and
    // empty ones are equal.
    const struct {
        unsigned height, bands;
        std::multiset<Rows> rows;
    } cases[] = {
        {100, 8, {{7, 12}, {19, 12}, {31, 12}, {43, 12}, {55, 12}, {67, 12}, {79, 12}, {91, 16}}},
        {3, 4, {{7, 0}, {7, 0}, {7, 0}, {7, 3}}},
        {5, 1, {{7, 5}}},
    };
    for (const auto& [height, bands, expected] : cases) {
        std::mutex mutex;
        std::multiset<Rows> rows;
        const int clones = run({5, 7, 20, height}, bands, [&](const Rect& band) {
            std::lock_guard lock(mutex);
            rows.insert({band.y, band.height});
            EXPECT_EQ(band.x, 5U);
            EXPECT_EQ(band.width, 20U);
        });
        EXPECT_EQ(rows, expected);
        // The original processor takes one band, so one clone less than the number of bands is
        // needed.
        EXPECT_EQ(clones, static_cast<int>(bands) - 1);
    }
}

TEST(RunProcessor, ProcessesAllBandsBeforeThrowingTheFirstError) {
    std::vector<int> rows(8);
    int clones = 0;
    const auto processor = boost::make_shared<TestProcessor>(
        [&](const Rect& band) {
            // Bands start at rows 0, 2, 4 and 6. The error from row 2 must win over the one from
            // row 6, whichever is thrown earlier.
            if (band.y == 2)
                raise("broken band");
            if (band.y == 6)
                throw std::runtime_error("a later one");
            // Lets the good bands finish after the errors, so returning too soon would leave zeros
            // in their rows.
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
            rows[band.y] = rows[band.y + 1] = 1;
        },
        clones);
    EXPECT_EQ(raisedText([&] { runProcessor(processor, {0, 0, 1, 8}, 4); }), "broken band");
    EXPECT_EQ(rows, (std::vector<int>{1, 1, 0, 0, 1, 1, 0, 0}));
    EXPECT_EQ(clones, 3);
    EXPECT_EQ(raisedText([&] {
                  run({0, 0, 1, 8}, 1, [](const Rect&) { raise("the only band"); });
              }),
              "the only band");
}

TEST(RunProcessor, AllowsNestedCallsFromSeveralThreads) {
    std::atomic<unsigned> rows = 0;
    std::vector<std::thread> cameras;
    for (int camera = 0; camera < 6; ++camera)
        cameras.emplace_back([&] {
            // Each band of 4 rows is split again into 4 bands from within a worker's callback.
            // This must not deadlock, even if other threads keep the pool busy.
            for (int frame = 0; frame < 50; ++frame)
                run({0, 0, 1, 32}, 8,
                    [&](const Rect& band) { run(band, 4, [&](const Rect& part) { rows += part.height; }); });
        });
    for (std::thread& camera : cameras)
        camera.join();
    EXPECT_EQ(rows, 6U * 50 * 32);
}

TEST(WorkerPool, IsSharedByTheProgramAndItsModules) {
    void* module = dlopen(POOL_MODULE, RTLD_NOW | RTLD_LOCAL);
    ASSERT_TRUE(module) << dlerror();
    const auto modulesPool = reinterpret_cast<WorkerPool* (*)()>(dlsym(module, "modulesPool"));
    ASSERT_TRUE(modulesPool);
    // The module returns null if its own run on the pool doesn't finish all four calls, so this
    // checks that as well.
    EXPECT_EQ(modulesPool(), &workerPool);
}

} // namespace Common::VideoProcessor
