// Measures the time from a camera's description to its first value, alternating with Aravis.

#include "benchmarks/median.h"
#include "supplementary/devicedrivers/genapi/node_map.h"
#include "tests/supplementary/devicedrivers/genapi/aravis_map.h"
#include "tests/supplementary/devicedrivers/genapi/many_features.h"
#include "tests/supplementary/devicedrivers/genapi/memory_port.h"

#include <algorithm>
#include <chrono>
#include <cstdio>

namespace {

template <typename Work>
double milliseconds(Work work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

} // namespace

int main() {
    const auto port = std::make_shared<MemoryPort>(64);
    // This byte counts 256 times in the register, so 2 gives the width of 512 that both sides must
    // read.
    port->set<std::uint8_t>(widthAddress + 2, 2);

    std::printf("Loading a description and reading \"Width\", in ms\n"
                "%8s %8s %8s %8s %8s\n",
                "nodes", "KiB", "Ostrel", "Aravis", "ratio");
    for (const int nodes : {50, 500, 5000}) {
        const QByteArray description = manyFeatures(nodes);
        std::vector<double> ours, theirs;
        // The sides alternate, so that other activity on the computer affects both, and the
        // medians ignore single outliers.
        for (int i = 0; i < 25; ++i) {
            ours.push_back(milliseconds([&] {
                // The map is local to the timed work, so its destruction counts too, as does that
                // of the temporary `AravisMap`.
                GenApi::NodeMap map(description);
                map.connectPort(port);
                // Checks that the timed work really ends with the right value. A wrong one prints
                // a message, but the measurement goes on.
                if (GenApi::CIntegerPtr(map.GetNode("Width"))->GetValue() != 512)
                    std::puts("Ostrel reads a wrong width.");
            }));
            theirs.push_back(milliseconds([&] {
                if (AravisMap(description, port).integer("Width") != 512)
                    std::puts("Aravis reads a wrong width.");
            }));
        }
        std::printf("%8d %8d %8.2f %8.2f %8.2f\n", nodes, description.size() / 1024, median(ours),
                    median(theirs), median(ours) / median(theirs));
    }
}
