/*
 * Checks that moving event marker times into a recording's time range keeps their order and count,
 * and that a second pass changes nothing.
 */
#include "interfaces/event_markers.h"

#include "tests/print_qt.h"

#include <gtest/gtest.h>

#include <iterator>

namespace {

using Markers = Lumetra::ExportFilter::EventMarkers;

TEST(EventMarkers, KeepTheirOrderWhenClampedToTheRecording) {
    // Times 2, 3 and 11 become 10, 11 and 12; from the end, 30, 22 and 20 become 20, 19 and 18.
    const Markers markers{{2, "a"}, {3, "b"}, {11, "c"}, {15, "d"}, {20, "e"}, {22, "f"}, {30, "g"}};
    const Markers within{{10, "a"}, {11, "b"}, {12, "c"}, {15, "d"}, {18, "e"}, {19, "f"}, {20, "g"}};
    EXPECT_EQ(Lumetra::clampToRecording(markers, 10, 20), within);
    EXPECT_EQ(Lumetra::clampToRecording(within, 10, 20), within);
    // A recording with a single picture.
    EXPECT_EQ(Lumetra::clampToRecording(markers, 15, 15).size(), markers.size());
    // A damaged recording.
    EXPECT_EQ(Lumetra::clampToRecording(markers, 20, 10), markers);
}

} // namespace
