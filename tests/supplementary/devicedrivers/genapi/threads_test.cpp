/*
 * Lets several threads use one node map at once: three use every feature, one delivers events,
 * invalidates nodes and reconnects the port, and the test's own thread writes values and checks
 * one of them.
 */
#include "every_kind.h"
#include "use_everything.h"

#include <thread>

using namespace GenApi;

TEST_F(NodeMapTest, IsThreadSafe) {
    port->set(0x108, std::uint32_t(0x01000000));
    port->set(0x10C, std::uint32_t(0x01000801));
    std::atomic<bool> isOver = false;
    std::vector<std::thread> threads;
    for (int i = 0; i < 3; ++i)
        threads.emplace_back([this] {
            for (int round = 0; round < 50; ++round)
                useEverything(map);
        });
    std::thread events([&] {
        while (!isOver) {
            map.deliverEvent(0x9C40, QByteArray(12, 1));
            map.InvalidateNodes();
            map.connectPort(port);
        }
    });
    const auto width = feature<IInteger>("Width"), sensorWidth = feature<IInteger>("SensorWidth");
    for (std::int64_t value = 16; value <= 1024; value += 16) {
        width->SetValue(value);
        // No other thread changes this feature.
        sensorWidth->SetValue(4096 + value);
        EXPECT_EQ(sensorWidth->GetValue(), 4096 + value);
    }
    for (std::thread& thread : threads)
        thread.join();
    // Set only after the workers have ended, so that events and invalidations disturb them the
    // whole time.
    isOver = true;
    events.join();
    // All bytes of the event are 1, so the byte order doesn't matter.
    EXPECT_EQ(integer("EventExposureEndFrame"), 0x01010101);
    width->SetValue(48);
    map.InvalidateNodes();
    EXPECT_EQ(integer("WidthReg"), 48);
}
