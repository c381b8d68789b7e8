#include "common/video_processor/processor.h"

#include "common/system/raise.h"
#include "common/video_processor/worker_pool.h"
#include "tests/raised_text.h"

#include <boost/make_shared.hpp>
#include <gtest/gtest.h>

#include <dlfcn.h>

#include <atomic>
#include <functional>
#include <thread>
#include <vector>

namespace Common::VideoProcessor {
namespace {

/// Calls a function for each band and counts its copies.
class TestProcessor final : public Processor {
public:
    using Work = std::function<void(const Rect&)>;

    TestProcessor(Work work, int& clones) : Processor({}, {}), m_work(std::move(work)), m_clones(clones) {}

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

TEST(RunProcessor, CutsTheRegionIntoBands) {
    const struct {
        unsigned height, bands;
        std::vector<unsigned> heights;
    } cases[] = {
        {100, 8, {12, 12, 12, 12, 12, 12, 12, 16}},
        {3, 4, {0, 0, 0, 3}},
        {7, 1, {7}},
    };
    for (const auto& [height, bands, heights] : cases) {
        std::vector<std::atomic<int>> rows(height);
        std::atomic<unsigned> begun = 0;
        const int clones = run({5, 10, 20, height}, bands, [&](const Rect& band) {
            ++begun;
            EXPECT_EQ(band.x, 5U);
            EXPECT_EQ(band.width, 20U);
            // Band i begins where i bands of the first one's height end.
            const unsigned index = heights[0] ? std::min((band.y - 10) / heights[0], bands - 1) : 0;
            EXPECT_EQ(band.height, heights[0] || band.height == 0 ? heights[index] : height);
            for (unsigned y = 0; y < band.height; ++y)
                ++rows[band.y - 10 + y];
        });
        EXPECT_EQ(begun, bands);
        EXPECT_EQ(clones, static_cast<int>(bands) - 1);
        for (const auto& written : rows)
            EXPECT_EQ(written, 1);
    }
}

TEST(RunProcessor, FinishesAllBandsAndThenReportsTheFirstFailure) {
    std::vector<int> rows(8);
    int clones = 0;
    const auto processor = boost::make_shared<TestProcessor>(
        [&](const Rect& band) {
            if (band.y == 2)
                raise("broken band");
            if (band.y == 6)
                throw std::runtime_error("a later one");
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

TEST(RunProcessor, ServesSeveralCamerasWhoseBandsRunProcessors) {
    std::atomic<unsigned> rows = 0;
    std::vector<std::thread> cameras;
    for (int camera = 0; camera < 6; ++camera)
        cameras.emplace_back([&] {
            for (int frame = 0; frame < 50; ++frame)
                run({0, 0, 1, 32}, 8,
                    [&](const Rect& band) { run(band, 4, [&](const Rect& part) { rows += part.height; }); });
        });
    for (std::thread& camera : cameras)
        camera.join();
    EXPECT_EQ(rows, 6U * 50 * 32);
}

TEST(WorkerPool, IsOneForTheProgramAndItsModules) {
    void* module = dlopen(POOL_MODULE, RTLD_NOW | RTLD_LOCAL);
    ASSERT_TRUE(module) << dlerror();
    const auto modulesPool = reinterpret_cast<WorkerPool* (*)()>(dlsym(module, "modulesPool"));
    ASSERT_TRUE(modulesPool);
    EXPECT_EQ(modulesPool(), &workerPool);
}

} // namespace Common::VideoProcessor
