#include "supplementary/devicedrivers/rtspcam/reception/reception_statistics.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

TEST(ReceptionStatistics, ReportsLostPackets) {
    const struct {
        std::vector<int> numbers;
        /// The share of lost packets since the previous report (1 byte), the number of all lost packets (3
        /// bytes), and the highest packet number (4 bytes).
        const char* report;
        std::uint32_t source = 0x2A;
    } steps[] = {
        {{65533, 65534}, "000000000000fffe"},
        {{0, 1}, "5500000100010001"},
        // The first packet was overtaken by the second.
        {{3, 2}, "0000000100010003"},
        {{7, 7}, "8000000300010007"},
        {{500}, "00000000000001f4", 0x2B},
    };
    const auto hex = [](std::uint32_t value) { return QByteArray::number(value, 16).rightJustified(8, '0'); };
    Rtp::ReceptionStatistics statistics;
    for (const auto& step : steps) {
        for (const int number : step.numbers)
            statistics.add({96, std::uint16_t(number), 0, step.source, false, {}});
        const QByteArray receiver = hex(step.source + 1);
        EXPECT_EQ(statistics.makeReport().toHex(), "81c90007" + receiver + hex(step.source) + step.report +
                                                       hex(0) + hex(0) + hex(0) + "81ca0004" + receiver +
                                                       "0108" + QByteArray("Ventrock").toHex() + "0000");
    }
}

} // namespace
