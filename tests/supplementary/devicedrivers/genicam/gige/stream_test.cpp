/*
 * Sends made-up GVSP packets to a stream over the loopback network and checks which images come
 * out, how many count as lost and which messages appear. A StreamBlock describes one image,
 * packetsOf() cuts it into leader, data packets and trailer, and the helpers here leave out,
 * repeat or reorder them. The expected content is made from the number of the image, so a mix-up
 * shows. The total of lost images is reported when the stream stops, so tests that check it call
 * stop() first. One test feeds an ImageAssembler directly, without a network.
 */
#include "tests/supplementary/devicedrivers/genicam/gige/stream_test.h"
#include "supplementary/devicedrivers/genicam/gige/image_assembler.h"
#include "tests/wait_for.h"

#include <algorithm>
#include <random>

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

namespace {

// An image of 3116 bytes has the leader, data packets of 1408, 1408 and 300 bytes, and the
// trailer. The packet numbers in the journeys rely on this.
constexpr int payload = 1408;
/// Three packets, the last of them short.
constexpr int imageSize = 2 * payload + 300;

/// What can happen to the packets of three images.
struct Journey {
    const char* name;
    // Builds the packets when the test runs, not while the table is set up.
    std::function<Packets()> packets;
    // The numbers of the expected images, in the order of delivery.
    std::vector<std::uint64_t> arriving;
    // How many images the stream must report as lost. With 0 it must not report anything.
    int lost;
};

// GoogleTest finds this function by its name, and prints the journey with it instead of its raw
// bytes.
void PrintTo(const Journey& journey, std::ostream* out) {
    *out << journey.name;
}

// The camera's time is 1000 plus the number, so block(2) has 1002 ticks and can be recognized by
// them.
StreamBlock block(std::uint64_t id, bool isExtended = false) {
    return {id, testImage(imageSize, id), payload, isExtended, 1000 + id};
}

Packets blocks(std::initializer_list<StreamBlock> list) {
    Packets all;
    for (const StreamBlock& each : list)
        for (const QByteArray& packet : packetsOf(each))
            all.push_back(packet);
    return all;
}

/// Returns the packets of an image in this order. 0 is the leader, and 4 is the trailer.
Packets picked(const StreamBlock& from, std::initializer_list<std::size_t> order) {
    const Packets packets = packetsOf(from);
    Packets result;
    // The indices aren't checked, so they must fit the number of packets that the image is cut
    // into.
    for (const std::size_t index : order)
        result.push_back(packets[index]);
    return result;
}

Packets joined(std::initializer_list<Packets> lists) {
    Packets all;
    for (const Packets& each : lists)
        all.insert(all.end(), each.begin(), each.end());
    return all;
}

/// Returns the first image in packets with a different size than announced.
Packets inPackets(int size) {
    // The 3116 bytes then come as 1000, 1000, 1000 and 116, or as 2000 and 1116. The usual size
    // times the packet number doesn't give the right position for them.
    StreamBlock other = block(1);
    other.payload = size;
    return packetsOf(other);
}

Packets withChunkData() {
    // These 2816 bytes come after the image and need packets beyond its last one. They must not
    // become part of the picture.
    StreamBlock longer = block(1);
    longer.image += QByteArray(2 * payload, 'x');
    return packetsOf(longer);
}

Packets withNonsense() {
    const Packets good = packetsOf(block(1));
    // The leader comes first, so the nonsense meets an image that is under way.
    Packets all{good[0], {}, "short", good[1].left(8), QByteArray(8, char(0xFF)), QByteArray(60, 0)};
    QByteArray numberless = good[1], beyond = good[1];
    // Bytes 5 to 7 are the packet number, highest byte first. Packet 1 becomes number 0 here, and
    // 16777215 below, far behind the end of the image.
    numberless[7] = 0;
    beyond[5] = beyond[6] = beyond[7] = char(0xFF);
    all.insert(all.end(), {numberless, beyond});
    // The good packets must still complete the image.
    all.insert(all.end(), good.begin() + 1, good.end());
    return all;
}

const Journey journeys[] = {
    {"InOrder",
     [] {
         return blocks({block(1), block(2), block(3)});
     },
     {1, 2, 3},
     0},
    {"ExtendedIds",
     [] {
         return blocks({block(70000, true), block(70001, true)});
     },
     {70000, 70001},
     0},
    {"ShortLastFirstAllTwice",
     [] {
         // Packet 3 has only 300 bytes. It is the first data packet to arrive, so the size of the
         // others can't be taken from it.
         return picked(block(1), {0, 0, 3, 3, 1, 1, 2, 2, 4, 4});
     },
     {1},
     0},
    {"TwiceAsAWhole",
     [] {
         // The copy has the same number and the same camera time, so it is neither delivered again
         // nor counted as lost.
         return blocks({block(1), block(1), block(2)});
     },
     {1, 2},
     0},
    {"BackToFront",
     [] {
         return joined({packetsOf(block(1)), picked(block(2), {4, 3, 2, 1, 0})});
     },
     {1, 2},
     0},
    {"OneLostOneRepeated",
     [] {
         // Packets 1, 1 and 3 are three data packets, as many as the image needs. Just counting
         // them would hide that 2 is missing.
         return joined({picked(block(1), {0, 1, 1, 3, 4}), packetsOf(block(2))});
     },
     {2},
     1},
    {"NoTrailer",
     [] {
         // All the data is there, but without its trailer the image counts as lost once the next
         // one follows.
         return joined({picked(block(1), {0, 1, 2, 3}), packetsOf(block(2))});
     },
     {2},
     1},
    {"NoLeader",
     [] {
         return joined({packetsOf(block(1)), picked(block(2), {1, 2, 3, 4}), packetsOf(block(3))});
     },
     {1, 3},
     1},
    {"LastOneIncomplete",
     [] {
         return joined({packetsOf(block(1)), picked(block(2), {0, 1, 3, 4})});
     },
     {1},
     1},
    {"CutOffByTheEnd",
     [] {
         // Neither packet 3 nor the trailer has come when the stream stops. An image that is still
         // under way then isn't counted as lost, unlike the one above.
         return joined({packetsOf(block(1)), picked(block(2), {0, 1, 2})});
     },
     {1},
     0},
    {"BlocksMissing",
     [] {
         // Nothing arrives of images 6 and 7, so the gap in the numbers has to reveal them: 8 - 5
         // - 1 = 2.
         return blocks({block(5), block(8)});
     },
     {5, 8},
     2},
    {"CountingFromOneAgain",
     [] {
         // Numbers that aren't extended have 16 bits and skip 0, so 1 follows 65535 without a gap.
         return blocks({block(65535), block(1)});
     },
     {65535, 1},
     0},
    {"OneLostAsCountingBeginsAgain",
     [] {
         // Image 65535 lacks a data packet and image 2 its leader. The step from 65535 to 1 must
         // not add to these two.
         return joined({packetsOf(block(65534)), picked(block(65535), {0, 1, 3, 4}), packetsOf(block(1)),
                        picked(block(2), {1, 2, 3, 4}), packetsOf(block(3))});
     },
     {65534, 1, 3},
     2},
    {"ALeaderRepeatedLate",
     [] {
         // The old leader must not end image 2, because the rest of that image is still to come.
         return joined({packetsOf(block(1)), picked(block(2), {0, 1}), picked(block(1), {0}),
                        picked(block(2), {2, 3, 4}), packetsOf(block(3))});
     },
     {1, 2, 3},
     0},
    {"AWrongNumber",
     [] {
         // Image 2 is lost because a leader with a wrong number comes in place of its own. Image 3
         // must still arrive, and the jump must not count as billions of lost images.
         return joined({packetsOf(block(1, true)), picked(block(4000000000, true), {0}),
                        picked(block(2, true), {1, 2, 3, 4}), packetsOf(block(3, true))});
     },
     {1, 3},
     1},
    {"AnImpossibleGap",
     [] {
         // The numbers leave out 3999999998 images. Such a gap counts as a single lost one.
         return blocks({block(1, true), block(4000000000, true)});
     },
     {1, 4000000000},
     1},
    {"StartedAnew",
     [] {
         // The number is repeated, but the camera's time is 5000 instead of 1001. This makes it a
         // new image, not a repetition as in TwiceAsAWhole.
         return blocks({block(1), {1, testImage(imageSize, 1), payload, false, 5000}});
     },
     {1, 1},
     0},
    {"SmallerPacketsThanAnnounced", [] { return inPackets(1000); }, {1}, 0},
    {"LargerPacketsThanAnnounced", [] { return inPackets(2000); }, {1}, 0},
    {"MoreThanTheImage", withChunkData, {1}, 0},
    {"Nonsense", withNonsense, {1}, 0},
};

// WithParamInterface adds just the parameter, because the fixture already brings testing::Test
// with it.
class PacketSequenceTest : public GigeStreamTest, public testing::WithParamInterface<Journey> {};

} // namespace

TEST_P(PacketSequenceTest, DeliversCompleteFramesAndCountsLostOnes) {
    start(imageSize);
    camera().send(GetParam().packets());
    for (const std::uint64_t id : GetParam().arriving)
        EXPECT_EQ(takeImage(), testImage(imageSize, id)) << id;
    // Gives a surplus image the time to turn up before the queue is checked.
    std::this_thread::sleep_for(10ms);
    EXPECT_TRUE(stream->handedOverEmpty());
    stop();
    const QStringList messages = services.takeMessages();
    if (GetParam().lost == 0) {
        EXPECT_THAT(messages, IsEmpty());
    } else {
        // One message comes at the first loss and one with the total at the end, no matter how
        // many images are lost.
        ASSERT_EQ(messages.size(), 2);
        EXPECT_EQ(messages[0],
                  "Frame dropped during acquisition.|At least one frame was dropped during "
                  "acquisition.  The total frame drops will be logged at the end of acquisition.");
        EXPECT_EQ(messages[1],
                  QString("Frame drops during acquisition.|Dropped %1 frames. Their packets were "
                          "lost on the network.")
                      .arg(GetParam().lost));
    }
}

// The journey's name becomes part of the test's name, so it must be unique and consist of letters,
// digits and underscores.
INSTANTIATE_TEST_SUITE_P(, PacketSequenceTest, testing::ValuesIn(journeys),
                         [](const auto& test) { return std::string(test.param.name); });

/// Many packets are received at once, each at its expected position. Packets that arrive at the wrong
/// position must be moved, without damaging the others.
TEST_F(GigeStreamTest, AssemblesFramesFromReorderedPackets) {
    // 100000 bytes make 72 data packets, the last with 32 bytes. With leader and trailer an image
    // has 74 packets.
    constexpr int images = 61, size = 100'000, reach = 9;
    std::mt19937 random(7);
    start(size);
    PacketSender camera = this->camera();
    for (int number = 1; number <= images; ++number) {
        // Images 10, 20 and so on up to 60 lose data packet 30. These are the 6 dropped frames in
        // the message at the end.
        const bool isLosing = number % 10 == 0;
        Packets packets = packetsOf({std::uint64_t(number), testImage(size, std::uint64_t(number)), payload,
                                     number > images / 2, std::uint64_t(number)});
        if (isLosing)
            packets.erase(packets.begin() + 30);
        // Keep the order of the first image, because only its leader shows where images begin.
        for (int i = 0; i < 20 && number > 1; ++i) {
            // The 9 packets from here end before the last one, so the trailer stays at the end,
            // while the leader may move.
            const auto at = packets.begin() + long(random() % (packets.size() - reach));
            std::shuffle(at, at + reach, random);
            // Repeats a packet near its first copy. Inserting can invalidate iterators, so the
            // position is chosen anew in each round.
            packets.insert(at + long(random() % reach), *at);
        }
        camera.send(packets);
        // A complete image is awaited before the next one is sent. An incomplete one never comes,
        // so nothing waits for it.
        if (!isLosing) {
            ASSERT_EQ(takeImage(), testImage(size, std::uint64_t(number))) << number;
        }
    }
    stop();
    EXPECT_THAT(services.takeMessages().last().toStdString(),
                StartsWith("Frame drops during acquisition.|Dropped 6 frames."));
}

TEST_F(GigeStreamTest, SetsTheStreamDestinationAndIgnoresOtherSenders) {
    settings.packetSize = 1400;
    start(imageSize);
    EXPECT_EQ(get(GigeRegister::StreamDestination), 0x7F000004u);
    EXPECT_EQ(get(GigeRegister::StreamPacketSize), 1400u);
    const std::uint32_t port = get(GigeRegister::StreamPort);

    const auto otherStream = std::make_shared<GigeStream>(registers, connection, services);
    otherStream->setDataType(stream->dataType());
    GenicamGrabberThread other(otherStream);
    ASSERT_TRUE(other.begin());
    ASSERT_TRUE(otherStream->startStreaming());
    // The first stream still occupies its port, so the second one has to take the next.
    EXPECT_EQ(get(GigeRegister::StreamPort), port + 1);
    camera("127.0.0.3").send(packetsOf(block(1)));
    camera().send(packetsOf(block(2)));
    const auto received = otherStream->takeFrame();
    ASSERT_TRUE(received.frame);
    // Image 1 came from a different address than the camera's. Had it been accepted, there would
    // be 1001 ticks here.
    EXPECT_EQ(received.cameraTicks, 1002u);

    other.requestStop();
    // Checked before wait(), so the port must be cleared by the time requestStop() returns.
    EXPECT_EQ(get(GigeRegister::StreamPort), 0u);
    other.wait();
}

TEST_F(GigeStreamTest, SendsAPacketToTheCameraToOpenFirewalls) {
    PacketSender camera(connection.camera, connection.interfaceAddress, 57979);
    // The registers hold numbers with the highest byte first. The port must be set before start(),
    // because the stream needs it to address its packet.
    registers->set(GigeRegister::StreamSourcePort, qToBigEndian(std::uint32_t(camera.port())));
    start(imageSize);
    EXPECT_TRUE(waitFor([&] { return camera.takeGreetings() == 1; }));
}

TEST_F(GigeStreamTest, ReceivesMulticastFrames) {
    settings.multicastEnabled = true;
    setConfigText(settings.multicastAddress, "239.1.2.3");
    settings.multicastPort = 60007;
    start(imageSize);
    // This is 239.1.2.3. The port below is the one from the settings, not one that the stream
    // chose itself.
    EXPECT_EQ(get(GigeRegister::StreamDestination), 0xEF010203u);
    EXPECT_EQ(get(GigeRegister::StreamPort), 60007u);
    camera().send(packetsOf(block(1)));
    EXPECT_EQ(takeImage(), testImage(imageSize, 1));
}

/// The time is correct even if the computer processes the packets late.
TEST_F(GigeStreamTest, TimestampsFramesWhenTheirTrailerArrives) {
    start(imageSize);
    // Handling image 1 now takes long, so image 2 has to wait. Its time must still lie between the
    // two clock readings around its sending, with 1 ms of tolerance.
    services.responseTime = 50ms;
    camera().send(packetsOf(block(1)));
    const auto before = Common::Timestamp::now();
    camera().send(packetsOf(block(2)));
    const auto after = Common::Timestamp::now();
    ASSERT_EQ(takeImage(), testImage(imageSize, 1));
    const auto received = stream->takeFrame();
    ASSERT_TRUE(received.frame);
    constexpr std::int64_t onItsWay = Common::Timestamp::ticksPerSecond / 1000;
    EXPECT_GE(received.frame->getTimestamp(), before - onItsWay);
    EXPECT_LE(received.frame->getTimestamp(), after + onItsWay);
}

/// The live picture and stepping back depend on these times.
TEST_F(GigeStreamTest, KeepsTimestampsIncreasingIfTheClockIsSetBack) {
    start(imageSize);
    Common::Timestamp last;
    for (const std::uint64_t id : {1, 2, 3}) {
        camera().send(packetsOf(block(id)));
        const auto received = stream->takeFrame();
        ASSERT_TRUE(received.frame);
        EXPECT_GT(received.frame->getTimestamp(), last) << id;
        last = received.frame->getTimestamp();
        // From the second image on, the clock is half a second behind. The times of images 2 and 3
        // would both be earlier than that of image 1 if they were used as they are.
        services.setBackBy = Common::Timestamp::ticksPerSecond / 2;
    }
}

TEST_F(GigeStreamTest, KeepsOnlyTheLatestFramesIfTheQueueIsLimited) {
    // Of 12 images only 10 may wait, so 1 and 2 are dropped, and 3 to 12 remain.
    stream->setHandOverOptions({.maxWaitingFrames = 10});
    start(imageSize);
    PacketSender camera = this->camera();
    for (std::uint64_t id = 1; id <= 12; ++id)
        camera.send(packetsOf(block(id)));
    std::uint64_t lost = 0;
    // Each call may return only a part of the losses, so the results are added up.
    ASSERT_TRUE(waitFor([&] { return (lost += stream->takeLostFrames()) == 2; }));
    for (std::uint64_t number = 3; number <= 12; ++number)
        EXPECT_EQ(takeImage(), testImage(imageSize, number)) << number;
    EXPECT_TRUE(stream->handedOverEmpty());
}

TEST_F(GigeStreamTest, FillsHostBuffersInTurn) {
    constexpr int count = 10, written = 8;
    // The copies share their bytes until data() detaches them, which gives each buffer its own
    // memory.
    std::vector<QByteArray> storage(count, QByteArray(imageSize, 0));
    std::vector<void*> buffers;
    for (QByteArray& buffer : storage)
        buffers.push_back(buffer.data());
    stream->setHostBuffers(buffers.data(), count, imageSize, imageSize);
    startGrabber();
    PacketSender camera = this->camera();
    // The host is slower. This is reported only once.
    for (std::uint64_t id = 1; id <= written + 2; ++id)
        camera.send(packetsOf(block(id)));
    std::this_thread::sleep_for(20ms);
    for (int i = 0; i < written + 2; ++i) {
        std::uint64_t time = 0;
        const int index = stream->takeFilledBuffer(&time);
        // Eight of the ten buffers are used in turn. Images 9 and 10 must not overwrite 1 and 2
        // before the host takes these. They come last, in buffers 8 % 8 = 0 and 9 % 8 = 1.
        ASSERT_EQ(index, i % written);
        EXPECT_EQ(storage[std::size_t(index)], testImage(imageSize, std::uint64_t(i + 1)));
    }
    stop();
    EXPECT_THAT(services.takeMessages(),
                ElementsAre(QString(
                    "Possible frame drop detected|It looks like the camera cannot keep up. This could be "
                    "because of disk "
                    "drives that are too slow, or because the data rate of the camera is too fast.")));
}

/// The program's pictures have no padding.
TEST_F(GigeStreamTest, RemovesRowPadding) {
    constexpr int rows = 50, row = 60, padding = 4;
    const QByteArray image = testImage(rows * row);
    QByteArray padded;
    // The 50 rows of 60 + 4 bytes make 3200 bytes on the network, of which 3000 must remain.
    for (int i = 0; i < rows; ++i)
        padded += image.mid(i * row, row) + QByteArray(padding, 'x');
    const Packets packets =
        packetsOf({.image = padded, .cameraTicks = 1, .rows = rows, .rowPadding = padding});
    start(rows * row);
    camera().send(packets);
    EXPECT_EQ(takeImage(), image);
    stop();

    QByteArray buffers[3]{image, image, image};
    void* hostBuffers[3]{buffers[0].data(), buffers[1].data(), buffers[2].data()};
    // The buffer already contained the expected image. Clearing it makes sure that the content
    // compared below comes from the stream.
    buffers[0].fill(0);
    stream->setHostBuffers(hostBuffers, 3, rows * row, rows * row);
    startGrabber();
    camera().send(packets);
    std::uint64_t time = 0;
    EXPECT_EQ(stream->takeFilledBuffer(&time), 0);
    EXPECT_EQ(buffers[0], image);
}

TEST_F(GigeStreamTest, DeliversFramesThatTheCameraEndsEarly) {
    constexpr int rows = 50, row = 60;
    for (const int padding : {0, 4}) {
        SCOPED_TRACE(padding);
        /// An image of which the camera sends only the first `sentRows` rows.
        const auto block = [&](std::uint64_t id, int sentRows) {
            QByteArray sent;
            for (int i = 0; i < sentRows; ++i)
                sent += testImage(rows * row, id).mid(i * row, row) + QByteArray(padding, 'x');
            // The image is announced with all 50 rows, and `sentRows` tells how many of them
            // really come.
            return StreamBlock{.id = id,
                               .image = sent,
                               .cameraTicks = id,
                               .rows = rows,
                               .rowPadding = std::uint16_t(padding),
                               .sentRows = std::uint32_t(sentRows)};
        };
        const auto blackBelow = [&](std::uint64_t id, int sentRows) {
            // Rows that weren't sent must be 0, not what an earlier image left in the buffer.
            return testImage(rows * row, id).left(sentRows * row) + QByteArray((rows - sentRows) * row, 0);
        };
        start(rows * row);
        // The first image loses a packet, and its buffer is used again for the second one.
        camera().send(
            joined({picked(block(1, rows), {0, 1, 3, 4}), picked(block(2, 30), {0, 1, 3, 2}),
                    packetsOf(block(3, 10)), picked(block(4, 30), {0, 1, 3}), packetsOf(block(5, rows))}));
        // With 30 rows there are two data packets, and 3 is the trailer. In image 2 it overtakes
        // packet 2, which must still be waited for. Image 4 never gets its packet 2 and is lost,
        // like image 1.
        EXPECT_EQ(takeImage(), blackBelow(2, 30));
        EXPECT_EQ(takeImage(), blackBelow(3, 10));
        EXPECT_EQ(takeImage(), testImage(rows * row, 5));

        // A whole image, but the trailer has the number of the last row, counted from 0.
        const auto countedFromZero = [&](std::uint64_t id) {
            StreamBlock whole = block(id, rows);
            // Each packet holds one row, so packets 1 to 50 are the rows and 51 is the trailer.
            whole.payload = row + padding;
            whole.sentRows = rows - 1;
            return packetsOf(whole);
        };
        const auto withChunkData = [&](std::uint64_t id, int size) {
            StreamBlock early = block(id, 30);
            early.payload = row + padding;
            early.image += QByteArray(size, 'x');
            Packets packets = packetsOf(early);
            constexpr int payloadTypeAt = GvspHeader::plainSize + 2;
            constexpr char chunkDataBit = 0x40;
            // The payload type has two bytes, and this is the higher one. The bit tells that other
            // data follows the rows, which must not appear in the picture below them.
            packets[0][payloadTypeAt] = chunkDataBit;
            return packets;
        };
        Packets withoutARow = countedFromZero(6), trailerBeforeLastRow = countedFromZero(7),
                cameraOverflow = packetsOf(block(8, 30)),
                chunkDataWithoutARow = withChunkData(10, row + padding);
        // 49 rows arrive, and the trailer speaks of 49 too. Comparing these counts would accept
        // the image, so the gap itself must be noticed.
        withoutARow.erase(withoutARow.begin() + 20);
        // When this trailer arrives, the 49 rows it speaks of are there. The last row must still
        // get into the picture.
        std::swap(trailerBeforeLastRow[rows], trailerBeforeLastRow[rows + 1]);
        // An error in the status of the trailer makes image 8 a lost one, although all its packets
        // arrive.
        cameraOverflow.back()[0] = char(0x80);
        // This leaves 29 rows and one packet of chunk data, together 30 packets, as many as the 30
        // rows need. The image must be lost all the same.
        chunkDataWithoutARow.erase(chunkDataWithoutARow.begin() + 20);
        camera().send(joined({withoutARow, trailerBeforeLastRow, cameraOverflow, withChunkData(9, 100),
                              chunkDataWithoutARow, packetsOf(block(11, rows))}));
        EXPECT_EQ(takeImage(), testImage(rows * row, 7));
        EXPECT_EQ(takeImage(), blackBelow(9, 30));
        EXPECT_EQ(takeImage(), testImage(rows * row, 11));
        stop();
        // These are the images 1, 4, 6, 8 and 10.
        EXPECT_THAT(services.takeMessages().last().toStdString(), HasSubstr("Dropped 5 frames."));
    }
}

/// The padding may change between two pictures. Clearing missing data of the first one must not go beyond its
/// end.
TEST(ImageAssembler, ClearsMissingDataOnlyWithinTheImage) {
    struct BufferReceiver : ImageAssembler::Receiver {
        QByteArray bytes = QByteArray(2 * imageSize, 'x');
        // Both images get the same memory, and nothing is cleared here, so the bytes show exactly
        // what the assembler wrote.
        std::uint8_t* beginImage(const RowPadding&) override {
            return reinterpret_cast<std::uint8_t*>(bytes.data());
        }
        void endImage(ImageAssembler::Time, std::uint64_t, bool) override {}
        void loseImages(std::uint64_t) override {}
    } receiver;
    const std::atomic<std::size_t> packetSize = 0;
    ImageAssembler images(receiver, imageSize, packetSize, true);
    const auto take = [&](const StreamBlock& block, std::size_t count) {
        const Packets packets = packetsOf(block);
        for (std::size_t i = 0; i < count; ++i) {
            const auto* const bytes = reinterpret_cast<const std::uint8_t*>(packets[i].constData());
            const auto header = GvspHeader::read(bytes, std::size_t(packets[i].size()));
            images.take(*header, bytes + header->size(), std::size_t(packets[i].size()) - header->size(), {});
        }
    };
    // The leader and two data packets bring 2816 of 3116 bytes. The next leader ends this image,
    // and the missing 300 bytes must become 0.
    take({.id = 1, .image = testImage(imageSize), .cameraTicks = 1}, 3);
    // The padding of 4 x 50 bytes belongs to this image only. If it were used for the previous
    // one, the clearing could reach the 'x' bytes behind it.
    take({.id = 2, .image = testImage(imageSize), .cameraTicks = 2, .rows = 4, .rowPadding = 50}, 1);
    EXPECT_EQ(receiver.bytes,
              testImage(imageSize).left(2 * payload) + QByteArray(300, 0) + QByteArray(imageSize, 'x'));
}

TEST_F(GigeStreamTest, ExplainsWhyNoFrameIsComplete) {
    // The lower byte of the payload type in the leader.
    constexpr int payloadTypeAt = GvspHeader::plainSize + 3;
    constexpr char image = 1, multiPart = 10;
    for (const auto& [payloadType, reason] : {std::pair(image, "Packets get lost on the network"),
                                              std::pair(multiPart, "They come as multi-part data")}) {
        start(imageSize);
        PacketSender camera = this->camera();
        services.messageCount = 0;
        // The first message reports a dropped frame, and the second gives the reason. Without it,
        // the loop gives up after 399 images, or about 4 s.
        for (std::uint64_t id = 1; id < 400 && services.messageCount < 2; ++id) {
            Packets packets = picked(block(id), {0, 1, 3, 4});
            packets[0][payloadTypeAt] = payloadType;
            camera.send(packets);
            std::this_thread::sleep_for(10ms);
        }
        // Read before stop(), which would add the total of lost frames as the last message.
        EXPECT_THAT(services.takeMessages().last().toStdString(),
                    StartsWith(std::string("None of the camera's pictures is complete.|") + reason));
        stop();
    }
}

TEST_F(GigeStreamTest, DropsTheOldestFramesWhenMemoryRunsOut) {
    start(imageSize);
    services.hasMemory = false;
    PacketSender camera = this->camera();
    for (std::uint64_t id = 1; id <= 7; ++id)
        camera.send(packetsOf(block(id)));
    ASSERT_TRUE(waitFor([&] { return services.messageCount > 0; }));
    // The message comes with the first loss, so the others get some time to follow.
    std::this_thread::sleep_for(20ms);
    // The 3 oldest of 7 images are given up, so number 4 is the first one left.
    EXPECT_EQ(takeImage(), testImage(imageSize, 4));
    stop();
    EXPECT_EQ(services.takeMessages().last(),
              "Frame drops during acquisition.|Dropped 3 frames. There was no "
              "memory left for 3 of them.");
}

TEST_F(GigeStreamTest, ReportsMissingFramesOnceAndStopsQuickly) {
    start(imageSize);
    EXPECT_TRUE(takeImage().isEmpty());
    ASSERT_TRUE(waitFor([&] { return services.messageCount == 1; }));
    const QString message = services.takeMessages().first();
    // The 1444 bytes are 1408 of image data and the headers: 8 for GVSP, 8 for UDP and 20 for IP.
    EXPECT_THAT(
        message.toStdString(),
        StartsWith(
            "The camera sends no pictures.|It may be waiting for a trigger, or exposing for a "
            "long time. If not, its packets may be too large for the network, or a firewall "
            "holds them back. They have 1444 bytes, \"lo\" takes up to 65536, and they should come to port " +
            std::to_string(get(GigeRegister::StreamPort)) +
            ". An administrator gets them through a firewall with: sudo "));
    EXPECT_TRUE(message.endsWith("/FilterDriver/netfiltersetup\" /Install"));

    const auto begin = std::chrono::steady_clock::now();
    // This request waits in its own thread, so that abort() can wake it from here. The 10 ms let
    // it begin to wait.
    std::thread host([this] { EXPECT_TRUE(takeImage().isEmpty()); });
    std::this_thread::sleep_for(10ms);
    stream->abort();
    host.join();
    stop();
    EXPECT_LT(std::chrono::steady_clock::now() - begin, 1s);
}

TEST_F(GigeStreamTest, StopsEvenIfTheCameraIsUnresponsive) {
    start(imageSize);
    // No register can be reached from here on. Stopping has to manage without the camera, but a
    // new start needs it and must throw.
    registers->behavior = MemoryPort::Unresponsive;
    stop();
    EXPECT_THROW(stream->startStreaming(), GenICam_3_1::NoResponseException);
}
