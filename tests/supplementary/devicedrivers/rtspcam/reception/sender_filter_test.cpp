/*
 * Checks which of two streams to the same receiver a `SenderFilter` accepts. A sender is a stream
 * number with a port, which is judged by the announced number, the agreed port and the numbers
 * heard before. The times are passed in, so no test has to wait.
 */
#include "supplementary/devicedrivers/rtspcam/reception/sender_filter.h"

#include <gtest/gtest.h>

using Rtp::SenderFilter;
using namespace std::chrono_literals;

namespace {

constexpr int agreed = 5000, other = 6000;
constexpr std::uint32_t ours = 1, older = 2;

TEST(SenderFilter, RejectsAnOlderStreamToTheSamePort) {
    // The cases show the precedence: an announced number outweighs the port, and so does the
    // knowledge that the other stream was heard before.
    const struct {
        const char* what;
        std::optional<std::uint32_t> named;
        std::set<std::uint32_t> previousSsrcs;
        SenderFilter::Sender oursSender, olderSender;
    } cases[] = {
        {"by its number", ours, {}, {ours, agreed}, {older, agreed}},
        {"by its number, from another port", ours, {older}, {ours, other}, {older, agreed}},
        {"by its port", {}, {}, {ours, agreed}, {older, other}},
        {"as the other was heard before", {}, {older}, {ours, agreed}, {older, agreed}},
        {"as the other was heard before, from another port", {}, {older}, {ours, other}, {older, agreed}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        SenderFilter choice(c.named, agreed, c.previousSsrcs);
        const auto now = SenderFilter::Clock::now();
        choice.accepts(c.olderSender, now); // no better sender is known yet
        // This covers almost 4 s, more than the 2 s after which another sender can replace a
        // missing one. As ours keeps sending, the older one stays rejected.
        for (int i = 0; i < 100; ++i) {
            EXPECT_TRUE(choice.accepts(c.oursSender, now + i * 40ms));
            EXPECT_FALSE(choice.accepts(c.olderSender, now + i * 40ms));
        }
    }
}

TEST(SenderFilter, AcceptsAnotherSenderIfTheAnnouncedOneIsMissing) {
    SenderFilter choice(ours, agreed, {older});
    const auto now = SenderFilter::Clock::now();
    EXPECT_FALSE(choice.accepts({older, other}, now));
    EXPECT_TRUE(choice.accepts({older, other}, now + 2s));
    EXPECT_TRUE(choice.accepts({older, other}, now + 2s));
    EXPECT_TRUE(choice.accepts({ours, agreed}, now + 2s));
    EXPECT_FALSE(choice.accepts({older, other}, now + 2s));
}

} // namespace
