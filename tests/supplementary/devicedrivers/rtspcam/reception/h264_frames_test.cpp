#include "sent_packets.h"

#include <gmock/gmock.h>

namespace {

using Rtp::Depacketizer;
using Rtp::Frame;
using testing::ElementsAre;

const QByteArray startCode("\0\0\0\1", 4);
/// The first byte of a slice contains its type. The rest stands for its data.
const QByteArray keySlice = "\x65key", slice = "\x41picture", otherSlice = "\x41more";
const QByteArray sequenceSet = "\x67"
                               "A",
                 pictureSet = QByteArray::fromHex("68cb8cb2");
const Rtp::StreamDescription described{96, "c2V0IEE=", "c2V0IEI="};

/// Returns a packet that contains several small units.
QByteArray aggregate(std::initializer_list<QByteArray> units) {
    QByteArray result = "\x78";
    for (const QByteArray& unit : units)
        result += SentPackets::bytes({unit.size() >> 8, unit.size()}) + unit;
    return result;
}

/// Returns a packet with a fragment of a unit. The unit's first byte, which contains its type, is part of the
/// packet's header.
QByteArray fragment(const QByteArray& unit, int from, int length) {
    const bool isFirst = from == 0, isLast = from + length >= unit.size();
    return SentPackets::bytes({(unit[0] & 0xe0) | 28, isFirst << 7 | isLast << 6 | (unit[0] & 0x1f)}) +
           (isFirst ? unit.mid(1, length - 1) : unit.mid(from, length));
}

std::vector<QByteArray> payloads(const std::vector<Frame>& frames) {
    std::vector<QByteArray> result;
    for (const Frame& frame : frames)
        result.push_back(frame.payload);
    return result;
}

/// Sends a key frame, so that other frames can follow.
std::vector<Frame> begin(Depacketizer& depacketizer, SentPackets& camera) {
    std::vector<Frame> frames = framesOf(depacketizer, {camera.packet(keySlice, true)});
    camera.timestamp += 3600;
    return frames;
}

TEST(H264Depacketizer, AssemblesFramesFromAllPacketTypes) {
    const QByteArray picture = startCode + slice + startCode + otherSlice;
    const std::vector<std::vector<QByteArray>> packings = {
        {slice, otherSlice},
        {fragment(slice, 0, 3), fragment(slice, 3, 2), fragment(slice, 5, 9), otherSlice},
        {aggregate({slice, otherSlice})},
        {"\x09\xf0", aggregate({"\x06info", slice}), fragment(otherSlice, 0, 2), fragment(otherSlice, 2, 9)}};
    for (const auto& packing : packings)
        for (const bool markerIsLost : {false, true}) {
            Depacketizer depacketizer(described);
            SentPackets camera;
            begin(depacketizer, camera);
            std::vector<QByteArray> packets;
            for (const QByteArray& payload : packing)
                packets.push_back(camera.packet(payload, !markerIsLost && &payload == &packing.back()));
            if (markerIsLost) {
                camera.timestamp += 3600;
                packets.push_back(camera.packet(slice));
            }
            EXPECT_THAT(payloads(framesOf(depacketizer, packets)), ElementsAre(picture));
        }
}

/// Some servers do this. That a picture continues can only be noticed when the next slice arrives.
TEST(H264Depacketizer, AssemblesFramesWithAMarkerBitOnEverySlice) {
    constexpr bool marked = true, lost = true;
    struct Sent {
        QByteArray payload;
        bool marker = false, isLost = false;
    };
    const QByteArray key = "\x65\x88 key", moreOfKey = "\x65\x4f more";
    const QByteArray first = "\x41\x9a first", second = "\x41\x5a second", third = "\x41\x3a third";
    const QByteArray wholeKey = startCode + key + startCode + moreOfKey,
                     picture = startCode + first + startCode + second;
    const struct {
        const char* name;
        std::vector<std::vector<Sent>> pictures;
        std::vector<QByteArray> frames;
    } cases[] = {
        {"from the first picture on",
         {{{key, marked}, {moreOfKey, marked}}, {{first, marked}, {second, marked}}, {{first, marked}}},
         {startCode + key, wholeKey, picture, startCode + first}},
        {"from a later picture on",
         {{{key, marked}}, {{first, marked}}, {{first, marked}, {second, marked}, {third, marked}}},
         {startCode + key, startCode + first, startCode + first, picture + startCode + third}},
        {"in fragments, behind parameter sets",
         {{{aggregate({sequenceSet, pictureSet})},
           {fragment(key, 0, 3)},
           {fragment(key, 3, 9), marked},
           {fragment(moreOfKey, 0, 2)},
           {fragment(moreOfKey, 2, 9), marked}}},
         {startCode + key, wholeKey}},
        {"in units with start codes",
         {{{sequenceSet + startCode + pictureSet + startCode + key, marked},
           {startCode + moreOfKey, marked}}},
         {startCode + key, wholeKey}},
        {"before the stream begins",
         {{{first, marked}, {second, marked}}, {{key, marked}, {moreOfKey, marked}}},
         {wholeKey}},
        {"a slice is lost",
         {{{key, marked}, {moreOfKey, marked}},
          {{first, marked}, {second, marked, lost}, {third, marked}},
          {{first, marked}, {second, marked}}},
         {startCode + key, wholeKey, startCode + first + startCode + third, picture}},
        {"a slice is lost before it shows",
         {{{key, marked}}, {{first, marked}, {second, marked, lost}, {third, marked}}, {{first, marked}}},
         {startCode + key, startCode + first, startCode + third, startCode + first}},
        {"every packet is",
         {{{sequenceSet, marked},
           {pictureSet, marked},
           {fragment(key, 0, 3), marked},
           {fragment(key, 3, 2), marked},
           {fragment(key, 5, 9), marked}},
          {{fragment(first, 0, 3), marked},
           {fragment(first, 3, 9), marked},
           {fragment(second, 0, 3), marked},
           {fragment(second, 3, 9), marked}}},
         {startCode + key, startCode + first, picture}},
        {"fragments have no end bit, and two pictures have the same time",
         {{{fragment(key + 'x', 0, 3)}, {fragment(key + 'x', 3, 3), marked}},
          {{fragment(first + 'x', 0, 8), marked}, {fragment(first + 'x', 0, 8), marked}}},
         {startCode + key, startCode + first, startCode + first}},
        {"fragments have no end bit, and all pictures have the same time",
         {{{fragment(key + 'x', 0, 3)},
           {fragment(key + 'x', 3, 3), marked},
           {fragment(first + 'x', 0, 8), marked},
           {fragment(first + 'x', 0, 3)},
           {fragment(first + 'x', 3, 5), marked}}},
         {startCode + key, startCode + first, startCode + first}},
        {"only the last one is, and two pictures have the same time",
         {{{key}, {moreOfKey, marked}, {first}, {second, marked}}, {{first}, {second, marked}}},
         {wholeKey, picture, picture}},
    };
    for (const auto& c : cases) {
        Depacketizer depacketizer(described);
        SentPackets camera;
        std::vector<QByteArray> packets;
        for (const auto& sent : c.pictures) {
            for (const auto& [payload, marker, isLost] : sent)
                if (const QByteArray packet = camera.packet(payload, marker); !isLost)
                    packets.push_back(packet);
            camera.timestamp += 3600;
        }
        packets.push_back(camera.packet("\x09\xf0"));
        const std::vector<Frame> frames = framesOf(depacketizer, packets);
        EXPECT_EQ(payloads(frames), c.frames) << c.name;
        for (const Frame& frame : frames)
            EXPECT_EQ(frame.isKeyFrame, frame.payload.startsWith(startCode + key)) << c.name;
    }
}

TEST(H264Depacketizer, StartsWithADecodableKeyFrame) {
    SentPackets camera;
    const auto send = [&](const QByteArray& payload) {
        camera.timestamp += 3600;
        return camera.packet(payload, true);
    };
    Depacketizer withSets(described);
    const auto frames = framesOf(withSets, {send(slice), send(keySlice), send(slice)});
    ASSERT_THAT(payloads(frames), ElementsAre(startCode + keySlice, startCode + slice));
    EXPECT_TRUE(frames[0].isKeyFrame && !frames[1].isKeyFrame);
    EXPECT_EQ(frames[0].sequenceParameters + frames[0].pictureParameters,
              described.sequenceParameters + described.pictureParameters);
    EXPECT_EQ(frames[1].sequenceParameters + frames[1].pictureParameters, "");

    Depacketizer withoutSets({96});
    EXPECT_THAT(payloads(framesOf(withoutSets, {send(keySlice), send(pictureSet), send(sequenceSet),
                                                send(slice), send(keySlice)})),
                ElementsAre(startCode + keySlice));

    Depacketizer allKeyFrames({96, described.sequenceParameters, described.pictureParameters, true});
    EXPECT_TRUE(framesOf(allKeyFrames, {send(slice)}).at(0).isKeyFrame);
}

TEST(H264Depacketizer, PrefersParameterSetsFromTheStreamOnceComplete) {
    Depacketizer depacketizer(described);
    SentPackets camera;
    const auto keyFrameAfter = [&](const QByteArray& payload) {
        camera.timestamp += 3600;
        return framesOf(depacketizer, {camera.packet(payload), camera.packet(keySlice, true)}).at(0);
    };
    EXPECT_EQ(keyFrameAfter(pictureSet).pictureParameters, described.pictureParameters);
    const Frame frame = keyFrameAfter(aggregate({sequenceSet}));
    EXPECT_EQ(frame.payload, startCode + keySlice);
    EXPECT_EQ(QByteArray::fromBase64(frame.sequenceParameters), startCode + sequenceSet + startCode);
    EXPECT_EQ(frame.pictureParameters, "AAAAAWjLjLIAAAAB");
}

TEST(H264Depacketizer, KeepsTheLatestPictureParameterSetOfEachId) {
    Depacketizer depacketizer(described);
    SentPackets camera;
    const QByteArray another = QByteArray::fromHex("6848e3c8"), newer = QByteArray::fromHex("68cb8cb3");
    const auto frames =
        framesOf(depacketizer, {camera.packet(sequenceSet), camera.packet(pictureSet), camera.packet(another),
                                camera.packet(newer), camera.packet(keySlice, true)});
    ASSERT_EQ(frames.size(), 1u);
    EXPECT_EQ(QByteArray::fromBase64(frames[0].pictureParameters),
              startCode + newer + startCode + another + startCode);
}

/// The unit contains start codes. It is sent in one packet or in several.
TEST(H264Depacketizer, SplitsAUnitOfParameterSetsAndAKeyFrame) {
    const QByteArray shortCode = startCode.mid(1);
    for (const QByteArray& unit : {sequenceSet + startCode + pictureSet + startCode + keySlice,
                                   startCode + sequenceSet + startCode + pictureSet + startCode + keySlice,
                                   shortCode + sequenceSet + shortCode + pictureSet + shortCode + keySlice})
        for (const bool isFragmented : {false, true}) {
            SCOPED_TRACE(testing::Message() << unit.toHex().data() << isFragmented);
            Depacketizer depacketizer({96});
            SentPackets camera;
            const auto frames =
                framesOf(depacketizer, isFragmented ? std::vector{camera.packet(fragment(unit, 0, 6)),
                                                                  camera.packet(fragment(unit, 6, 3)),
                                                                  camera.packet(fragment(unit, 9, 99), true)}
                                                    : std::vector{camera.packet(unit, true)});
            ASSERT_THAT(payloads(frames), ElementsAre(startCode + keySlice));
            EXPECT_TRUE(frames[0].isKeyFrame);
            EXPECT_EQ(QByteArray::fromBase64(frames[0].sequenceParameters),
                      startCode + sequenceSet + startCode);
            EXPECT_EQ(QByteArray::fromBase64(frames[0].pictureParameters),
                      startCode + pictureSet + startCode);
        }
}

TEST(H264Depacketizer, SkipsFragmentsAfterALostPacket) {
    Depacketizer depacketizer(described);
    SentPackets camera;
    begin(depacketizer, camera);
    EXPECT_FALSE(depacketizer.takeLoss());
    const QByteArray unit = "\x41"
                            "123456";
    std::vector<QByteArray> packets = {camera.packet(slice), camera.packet(fragment(unit, 0, 3)),
                                       camera.packet(fragment(unit, 3, 2)),
                                       camera.packet(fragment(unit, 5, 2)), camera.packet(otherSlice, true)};
    auto withoutMiddle = packets, withoutStart = packets;
    withoutMiddle.erase(withoutMiddle.begin() + 2);
    EXPECT_THAT(payloads(framesOf(depacketizer, withoutMiddle)), ElementsAre(startCode + slice + startCode +
                                                                             "\x41"
                                                                             "12" +
                                                                             startCode + otherSlice));
    EXPECT_TRUE(depacketizer.takeLoss());
    withoutStart.erase(withoutStart.begin() + 1);
    EXPECT_THAT(payloads(framesOf(depacketizer, withoutStart)),
                ElementsAre(startCode + slice + startCode + otherSlice));
}

TEST(H264Depacketizer, IgnoresPacketsThatAreNotPartOfTheStream) {
    Depacketizer depacketizer(described);
    SentPackets camera{.nextSequenceNumber = 65534}, sound{.payloadType = 97};
    begin(depacketizer, camera);
    const QByteArray report = QByteArray::fromHex("80c800060102030400000000000000000000000000000000");
    const QByteArray first = camera.packet(fragment(slice, 0, 4));
    QByteArray last = camera.packet(fragment(slice, 4, 9), true);
    EXPECT_THAT(payloads(framesOf(depacketizer,
                                  {first, report, first, sound.packet(otherSlice, true), "no packet", last})),
                ElementsAre(startCode + slice));
    EXPECT_FALSE(depacketizer.takeLoss()) << "after 65535 comes 0";
}

TEST(H264Depacketizer, ReadsRtpHeadersOfAnyLength) {
    Depacketizer depacketizer(described);
    SentPackets camera;
    QByteArray packet = camera.packet(keySlice, true);
    packet[0] = char(0x80 | 0x20 | 0x10 | 2); // padding, extension, two sources
    packet.insert(12, QByteArray(8, 's') + SentPackets::bytes({0xab, 0xac, 0, 3}) + QByteArray(12, 'e'));
    packet += SentPackets::bytes({0, 0, 3});
    EXPECT_THAT(payloads(framesOf(depacketizer, {packet})), ElementsAre(startCode + keySlice));
}

TEST(H264Depacketizer, ResumesAtAKeyFrameAfterAnOversizedFrame) {
    Depacketizer depacketizer(described);
    SentPackets camera;
    begin(depacketizer, camera);
    std::vector<QByteArray> packets;
    for (int n = 0; n < 90; ++n)
        packets.push_back(camera.packet("\x41" + QByteArray(60'000, 'x'), n == 89));
    for (const QByteArray& picture : {slice, keySlice, slice}) {
        camera.timestamp += 3600;
        packets.push_back(camera.packet(picture, true));
    }
    EXPECT_THAT(payloads(framesOf(depacketizer, packets)),
                ElementsAre(startCode + keySlice, startCode + slice));
}

TEST(H264Depacketizer, StartsAtARecoveryPoint) {
    // A recovery point after other information, which is 260 bytes long.
    const QByteArray information = "\x06" + SentPackets::bytes({5, 255, 5}) + QByteArray(260, 'x');
    const QByteArray recovery = information + SentPackets::bytes({6, 1, 0xC4, 0x80});
    Depacketizer depacketizer(described);
    SentPackets camera;
    EXPECT_EQ(framesOf(depacketizer, {camera.packet(information), camera.packet(slice, true)}).size(), 0u);
    for (const bool isEveryPacketMarked : {false, true}) {
        camera.timestamp += 3600;
        const auto frames = framesOf(
            depacketizer, {camera.packet(recovery, isEveryPacketMarked), camera.packet(slice, true)});
        ASSERT_EQ(frames.size(), 1u);
        EXPECT_TRUE(frames[0].isKeyFrame);
        EXPECT_EQ(frames[0].payload, startCode + recovery + startCode + slice);
        EXPECT_FALSE(frames[0].sequenceParameters.isEmpty());
    }
    camera.timestamp += 3600;
    EXPECT_FALSE(framesOf(depacketizer, {camera.packet(slice, true)}).at(0).isKeyFrame);
}

TEST(H264Depacketizer, ReportsMissingKeyFrames) {
    Depacketizer depacketizer(described);
    SentPackets camera;
    for (int second = 0; second <= 3; ++second) {
        EXPECT_EQ(depacketizer.problem(), nullptr) << second;
        EXPECT_EQ(framesOf(depacketizer, {camera.packet(slice, true)}).size(), 0u);
        camera.timestamp += 90'000;
    }
    EXPECT_THAT(depacketizer.problem(), testing::HasSubstr("key frame"));
    framesOf(depacketizer, {camera.packet(keySlice, true)});
    EXPECT_EQ(depacketizer.problem(), nullptr);
}

} // namespace
