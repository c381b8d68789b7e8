/*
 * Tests the filter that decodes compressed camera frames. recordsOf() sends an encoded H.264
 * stream through the driver's depacketizer, frameOf() puts a record into a frame, and shown()
 * reduces the decoded picture to a text such as "320 x 240: 90". The H.264 pictures are plain gray
 * with changing lumas, so this text reveals which one was decoded. Camera takes the place of the
 * services from which the filter gets further frames. It is installed globally by the fixture, and
 * counts as live while its recording is empty.
 */
#include "application/engine/hosting/camera_services.h"
#include "common/data/video_data_type.h"
#include "common/system/raise.h"
#include "interfaces/compressed_frame.h"
#include "supplementary/devicedrivers/rtspcam/reception/depacketizer.h"
#include "tests/h264_stream.h"
#include "tests/software/conversion_filters/filter_step.h"

#include <gmock/gmock.h>

#include <cstdlib>
#include <random>

using namespace Common;

namespace {

using Record = std::vector<std::uint8_t>;

// None of the test streams has this size, so a result of 199 x 199 would reveal that the filter
// kept the declared type.
constexpr std::uint32_t declaredSide = 199;
const DataTypeHandle declaredType =
    VideoDataType::create(24, declaredSide, 3 * declaredSide, declaredSide, VideoFormat::Bgr24);

/// Returns the records that the driver creates from a stream. It receives a packet for each NAL unit.
std::vector<Record> recordsOf(const H264Stream& stream) {
    Rtp::Depacketizer depacketizer({96});
    std::vector<Record> records;
    std::uint16_t number = 0;
    std::uint8_t time = 0;
    for (const AccessUnit& unit : stream.units()) {
        // This wraps after 255 units, but neighboring pictures still get different timestamps.
        ++time;
        const std::uint8_t startCode[] = {0, 0, 1};
        // Finds the next start code, or the unit's end. A start code with four bytes is found at
        // its second byte, so its first zero stays at the end of the previous packet.
        const auto next = [&](auto from) {
            return std::search(from, unit.end(), std::begin(startCode), std::end(startCode));
        };
        for (auto begin = next(unit.begin()); begin != unit.end();) {
            begin += std::size(startCode);
            const auto end = next(begin);
            ++number;
            // An RTP header of 12 bytes: version 2, the payload type 96 that the depacketizer was
            // given, sequence number, timestamp and a source of zero. The unit's last packet has
            // 0xe0 instead of 0x60, which sets the marker bit and so tells the receiver that the
            // picture is complete.
            Record packet{0x80,
                          std::uint8_t(end == unit.end() ? 0xe0 : 0x60),
                          std::uint8_t(number >> 8),
                          std::uint8_t(number),
                          0,
                          0,
                          0,
                          time,
                          0,
                          0,
                          0,
                          0};
            packet.insert(packet.end(), begin, end);
            // Only the frames that the depacketizer returns become records, so a picture split
            // into several packets doesn't give a record for each of them.
            for (const Rtp::Frame& frame : depacketizer.add(depacketizer.read(packet).value())) {
                const auto bytes = [](const QByteArray& text) {
                    return std::span(reinterpret_cast<const std::uint8_t*>(text.data()), text.size());
                };
                // The counter is taken before the record is added, so it equals the record's index
                // and runs from 0 without gaps. The spans point into the depacketizer's frame,
                // which lasts until the record is written.
                const CompressedFrame compressed{.isKeyFrame = frame.isKeyFrame,
                                                 .counter = records.size(),
                                                 .picture = bytes(frame.payload),
                                                 .sequenceParameters = bytes(frame.sequenceParameters),
                                                 .pictureParameters = bytes(frame.pictureParameters)};
                compressed.write(records.emplace_back(compressed.recordSize()).data());
            }
            begin = end;
        }
    }
    return records;
}

/// Returns a black picture with a white lower half, as the driver restores it: without its end marker.
Record jpegRecord(int width, int height, int upper = 0) {
    const AVCodec* const codec = avcodec_find_encoder(AV_CODEC_ID_MJPEG);
    const AvPointer<AVCodecContext> encoder(checkAllocated(avcodec_alloc_context3(codec)));
    const AvPointer<AVFrame> picture(checkAllocated(av_frame_alloc()));
    encoder->width = picture->width = width;
    encoder->height = picture->height = height;
    encoder->time_base = {1, 25};
    // This format has the full range, in which 0 is black and 255 is white.
    encoder->pix_fmt = AV_PIX_FMT_YUVJ420P;
    picture->format = encoder->pix_fmt;
    av_frame_get_buffer(picture.get(), 0);
    // Chroma has half the height in 4:2:0, so only even rows also fill the two chroma planes: row
    // 10 fills chroma row 5. The value 128 is neutral and keeps the picture gray.
    for (int y = 0; y < height; ++y)
        for (int plane = 0; plane < (y % 2 ? 1 : 3); ++plane)
            std::memset(picture->data[plane] + picture->linesize[plane] * (plane ? y / 2 : y),
                        plane            ? 128
                        : y < height / 2 ? upper
                                         : 255,
                        plane ? width / 2 : width);
    const AvPointer<AVPacket> file(checkAllocated(av_packet_alloc()));
    avcodec_open2(encoder.get(), codec, nullptr);
    avcodec_send_frame(encoder.get(), picture.get());
    avcodec_receive_packet(encoder.get(), file.get());
    const CompressedFrame compressed{.codec = CompressedFrame::Codec::Jpeg,
                                     .isKeyFrame = true,
                                     .picture = {file->data, std::size_t(file->size - 2)},
                                     .sequenceParameters = {},
                                     .pictureParameters = {}};
    Record record(compressed.recordSize());
    compressed.write(record.data());
    return record;
}

Record recount(Record record, std::uint64_t counter) {
    // The counter is at byte 24 of a record. Camera::generalControl() compares the same eight
    // bytes, so both places depend on this layout.
    std::memcpy(&record[24], &counter, sizeof counter);
    return record;
}

/// Returns a frame with the record at its start. Its buffer is large enough for a decoded picture.
FrameHandle frameOf(const Record& record, std::uint64_t number = 0, DataTypeHandle type = declaredType) {
    const BufferHandle buffer = Buffer::create(std::max<std::size_t>(type->getSize(true), record.size()));
    // The bytes after the record have a defined value, whatever the memory contained before.
    buffer->zeroFrom(0);
    std::copy(record.begin(), record.end(), buffer->getData());
    return Frame::create(type, buffer, Timestamp(1000 * (number + 1)), number);
}

/// Returns "width x height: luma" of a gray picture. The luma is rounded to tens, as it was sent.
std::string shown(const FrameHandle& frame) {
    const DataTypeHandle type = frame->getDataType();
    const std::uint8_t* const pixels = frame->getBuffer()->getData();
    const auto [minValue, maxValue] = std::minmax_element(pixels, pixels + type->getSize(true));
    const std::string size = text(getWidth(type), " x ", getHeight(type), ": ");
    if (*maxValue == 0)
        return size + "black";
    // Reverses the expansion of luma 16 to 235 to the full range: a byte of 86 gives 16 + 73 = 89,
    // which is rounded to 90. Bytes that differ by more than 3 count as noise, because a plain
    // gray picture has nearly equal ones.
    const int luma = 16 + *minValue * 219 / 255;
    return size + (*maxValue - *minValue > 3 ? "noise" : std::to_string((luma + 5) / 10 * 10));
}

/// Represents the program that reviews a camera's recording, or the driver of a live camera.
struct Camera : Ostrel::CameraServices {
    // The index is the frame number. A null entry is a frame that can't be read.
    std::vector<FrameHandle> recording;
    // The records that generalControl() can return, found by their counter.
    std::vector<Record> keptByDriver;
    // Counts the calls of readFrame(), including those that return nothing, so that tests can
    // limit the filter's effort.
    int reads = 0;

    bool isLive() override { return recording.empty(); }
    FrameHandle readFrame(Ostrel::CameraKey, std::uint64_t number) override {
        ++reads;
        return number < recording.size() ? recording[number] : nullptr;
    }
    int generalControl(Ostrel::CameraKey, std::uint16_t question, int request,
                       const std::array<std::intptr_t, 7>& arguments) override {
        // Only a nonzero question with request 1542 looks for a record. Everything else is
        // answered with whether there are records at all.
        if (request != 1542 || question == 0)
            return !keptByDriver.empty();
        // The first argument is the wanted counter itself. Arguments 3 and 4 are the addresses for
        // the record and its size, and the caller has to provide enough room for the whole record.
        for (const Record& record : keptByDriver)
            if (std::memcmp(&record[24], &arguments[0], 8) == 0) {
                std::copy(record.begin(), record.end(), reinterpret_cast<std::uint8_t*>(arguments[3]));
                *reinterpret_cast<std::uint64_t*>(arguments[4]) = record.size();
                return 1;
            }
        return 0;
    }
};

class H264cvt : public testing::Test {
protected:
    H264cvt() : camera(*new Camera) {
        // The services take ownership, so the reference is meant for use only until the destructor
        // installs null.
        Ostrel::CameraServices::install(std::unique_ptr<Ostrel::CameraServices>(&camera));
    }
    ~H264cvt() override { Ostrel::CameraServices::install(nullptr); }

    // Takes its own handle, so the caller's still refers to the compressed frame and can be shown
    // again.
    static std::string show(Bastra::DataConversionWrapper& filter, FrameHandle frame) {
        filter.process(frame);
        return shown(frame);
    }

    Camera& camera;
};

/// The lumas repeat after 19 pictures.
int manyLumas(int picture) {
    // The steps of ten match the rounding in shown(): picture 18 has 220, and picture 19 has 40
    // again.
    return 40 + 10 * (picture % 19);
}
std::string shownAs(int luma, const char* size = "320 x 240") {
    return text(size, ": ", luma);
}
const std::string black = "320 x 240: black";

TEST_F(H264cvt, ShowsBlackAfterAMissingFrameUntilTheNextKeyFrame) {
    const std::vector<Record> records = recordsOf({.pictures = 10, .keyFrames = 5});
    auto filter = filterStep("h264cvt");
    EXPECT_TRUE(filter.outputDataType(declaredType)->equals(declaredType)) << "nobody knows the size yet";
    const auto picture = [&](int number, int counter) {
        return show(filter, frameOf(recount(records[number], counter)));
    };
    EXPECT_EQ(picture(0, 0), shownAs(40));
    EXPECT_EQ(picture(1, 1), shownAs(50));
    EXPECT_EQ(picture(1, 1), shownAs(50)) << "asked for once more";
    // A frame is missing, so the pictures after it would be smeared.
    EXPECT_EQ(picture(3, 3), black);
    // This frame follows its predecessor directly but still depends on the missing one. Only frame
    // 5, a key frame, starts afresh.
    EXPECT_EQ(picture(4, 4), black);
    EXPECT_EQ(picture(5, 5), shownAs(90));
    EXPECT_EQ(picture(6, 6), shownAs(100));
    // The camera has been armed again.
    EXPECT_EQ(picture(0, 0), shownAs(40));
    EXPECT_EQ(picture(1, 1), shownAs(50));
    EXPECT_EQ(getWidth(filter.outputDataType(declaredType)), 320u);
}

TEST_F(H264cvt, ShowsReorderedLivePicturesWithADelay) {
    const std::vector<Record> records = recordsOf({.pictures = 8, .bPictures = 2});
    auto filter = filterStep("h264cvt");
    std::vector<std::string> pictures;
    const auto add = [&](const Record& record) {
        FrameHandle frame = frameOf(record);
        filter.process(frame);
        // If the result can still be read as a compressed frame, the filter hasn't put a picture
        // into it yet.
        pictures.push_back(CompressedFrame::read(*frame) ? "later" : shown(frame));
    };
    for (const Record& record : records)
        add(record);
    EXPECT_EQ(getWidth(filter.outputDataType(declaredType)), 320u);
    // If the last frames are requested again, they return the last pictures.
    add(records[6]);
    add(records[7]);
    // Two B pictures delay the output by two frames. The 8 records and 2 repeats give 10 results:
    // "later" twice, then the 8 pictures in display order.
    std::vector<std::string> expected{"later", "later"};
    for (int picture = 0; picture < 8; ++picture)
        expected.push_back(shownAs(40 + 10 * picture));
    EXPECT_EQ(pictures, expected);
}

TEST_F(H264cvt, RequestsMissingFramesFromTheDriver) {
    const std::vector<Record> records = recordsOf({});
    // Records 2 and 3 never reach the filter as frames. Record 4 shows its luma of 80 only if the
    // filter fetches both by their counters.
    camera.keptByDriver = {records[2], records[3]};
    auto filter = filterStep("h264cvt");
    EXPECT_EQ(show(filter, frameOf(records[0])), shownAs(40));
    EXPECT_EQ(show(filter, frameOf(records[1])), shownAs(50));
    EXPECT_EQ(show(filter, frameOf(records[4])), shownAs(80));
}

TEST_F(H264cvt, HandlesCamerasThatChangeTheirFrameSize) {
    auto filter = filterStep("h264cvt");
    // The second size isn't a multiple of 16, the block size of H.264, so the decoder has to crop
    // its picture.
    for (const auto& [width, height] : {std::pair(320, 240), std::pair(642, 362), std::pair(64, 48)}) {
        const std::string size = text(width, " x ", height);
        for (const Record& record : recordsOf({.width = width, .height = height, .pictures = 2}))
            EXPECT_THAT(show(filter, frameOf(record)), testing::StartsWith(size));
        // Three bytes are too short for a record. The filter still has to deliver a picture, in
        // the last size that it knows.
        EXPECT_EQ(show(filter, frameOf({1, 2, 3})), size + ": black") << "damaged";
    }
}

TEST_F(H264cvt, ExpandsToFullRangeInEachPixelFormat) {
    // These are the limits of video luma, which have to become 0 and 255.
    const auto luma = [](int picture) { return picture == 0 ? 16 : 235; };
    const std::vector<Record> records = recordsOf({.pictures = 2, .luma = luma});
    for (const auto& [format, depth] : {std::pair(VideoFormat::Bgr24, 24), std::pair(VideoFormat::Rgb24, 24),
                                        std::pair(VideoFormat::Monochrome, 8)}) {
        const DataTypeHandle type = VideoDataType::create(depth, 99, 99 * depth / 8, 99, format);
        auto filter = filterStep("h264cvt");
        EXPECT_EQ(show(filter, frameOf(records[0], 0, type)), black);
        FrameHandle white = frameOf(records[1], 0, type);
        filter.process(white);
        // Allows for small losses by the compression and the conversion.
        EXPECT_GE(white->getBuffer()->getData()[100], 253);
    }
}

TEST_F(H264cvt, ShowsJpegInItsOriginalSizeAndFlipsItOnRequest) {
    const Record record = jpegRecord(642, 362);
    for (const bool isFlipped : {false, true}) {
        FrameHandle frame = convertedBy("h264cvt", {{"Flip Images", isFlipped}}, frameOf(record));
        ASSERT_THAT(shown(frame), testing::StartsWith("642 x 362"));
        const std::uint8_t* const pixels = frame->getBuffer()->getData();
        // The upper half is black and the lower half white, so the first and the last byte are
        // enough to tell which way up the picture is.
        EXPECT_EQ(pixels[0], isFlipped ? 255 : 0);
        EXPECT_EQ(pixels[642 * 3 * 362 - 1], isFlipped ? 0 : 255);
    }
}

TEST_F(H264cvt, DoesNotApplyTheColorRangeOfThePreviousJpeg) {
    // The upper half is gray because black would become 0 with either color range and so couldn't
    // show a difference.
    const Record record = jpegRecord(64, 48, 100);
    Record odd = record;
    // A JPEG comment segment: the marker, then a length of 12 that counts its own 2 bytes, 9
    // characters and the final zero. The literal is split because the C of "CS" would otherwise be
    // read as another digit of \x0C.
    const char comment[] = "\xFF\xFE\0\x0C"
                           "CS=ITU601";
    // Goes behind the record's header and the two bytes of the JPEG start marker, which has to
    // stay first.
    odd.insert(odd.begin() + CompressedFrame::headerSize + 2, comment, std::end(comment));
    // The picture has grown by 14 bytes, so its header has to be written again. The span points
    // into the record itself, which mustn't be resized before that.
    const CompressedFrame frame{.codec = CompressedFrame::Codec::Jpeg,
                                .isKeyFrame = true,
                                .picture = std::span(odd).subspan(CompressedFrame::headerSize),
                                .sequenceParameters = {},
                                .pictureParameters = {}};
    frame.write(odd.data());
    auto filter = filterStep("h264cvt");
    std::vector<int> lumas;
    for (const Record& next : {record, odd, record}) {
        FrameHandle picture = frameOf(next);
        filter.process(picture);
        lumas.push_back(picture->getBuffer()->getData()[0]);
    }
    EXPECT_NE(lumas[0], lumas[1]);
    // The same filter decodes all three, so a range kept from the second picture would change the
    // third.
    EXPECT_EQ(lumas[0], lumas[2]);
}

class H264cvtInReview : public H264cvt {
protected:
    // Frames are numbered by their position, so a further call continues the numbers. The counters
    // inside the records stay as they are.
    void record(const std::vector<Record>& records) {
        for (const Record& record : records)
            camera.recording.push_back(frameOf(record, camera.recording.size()));
    }
    // Accepts temporary filters. The named parameter is an lvalue, so the call goes to the other
    // overload instead of recursing.
    std::string picture(Bastra::DataConversionWrapper&& filter, int number) {
        return picture(filter, number);
    }
    std::string picture(Bastra::DataConversionWrapper& filter, int number) {
        return show(filter, camera.recording[number]);
    }
};

TEST_F(H264cvtInReview, StepsBackwardThroughAllFramesEfficiently) {
    constexpr int count = 600;
    record(recordsOf({.width = 640, .height = 480, .pictures = count, .keyFrames = 250, .luma = manyLumas}));
    auto filter = filterStep("h264cvt");
    // With key frames 250 apart, decoding from the key frame for each step would take about 31000
    // reads for one full group alone. The limit below is 3600 for all 600 frames.
    for (int number = count - 1; number >= 0; --number)
        ASSERT_EQ(picture(filter, number), shownAs(manyLumas(number), "640 x 480")) << number;
    // The frames after each key frame are read a few times, but not again for each step.
    EXPECT_LT(camera.reads, 6 * count);
    // These jumps go to the next frame, a few frames ahead, back, and across key frames in both
    // directions.
    for (const int number : {300, 301, 310, 299, 599, 0})
        EXPECT_EQ(picture(filter, number), shownAs(manyLumas(number), "640 x 480")) << number;
}

TEST_F(H264cvtInReview, ReportsTheFrameSizeBeforeTheFirstPicture) {
    std::vector<Record> records = recordsOf({.pictures = 7, .keyFrames = 5});
    // A recording from memory can begin between two key frames.
    records.erase(records.begin(), records.begin() + 3);
    record(records);
    auto filter = filterStep("h264cvt");
    // No frame has been processed yet, so the filter has to find the size in the recording by
    // itself.
    const DataTypeHandle type = filter.outputDataType(declaredType);
    EXPECT_EQ(getWidth(type), 320u);
    EXPECT_EQ(getStride(type), 960u);
    EXPECT_EQ(getHeight(type), 240u);
    EXPECT_EQ(picture(filter, 0), black);
    // Frame 2 is the former picture 5, the first key frame that is left.
    EXPECT_EQ(picture(filter, 2), shownAs(90));
}

TEST_F(H264cvtInReview, ShowsBlackIfFramesSinceTheLastKeyFrameAreMissing) {
    const std::vector<Record> first = recordsOf({.pictures = 60, .luma = manyLumas});
    std::vector<Record> afterPause(first.begin() + 20, first.end());
    record({first.begin(), first.begin() + 10});
    // Frames 0 to 9 have the counters 0 to 9, but frames 10 to 49 have 20 to 59. The frame numbers
    // have no gap, so only the counters reveal the pause.
    record(afterPause);
    auto filter = filterStep("h264cvt");
    EXPECT_EQ(picture(filter, 9), shownAs(manyLumas(9)));
    EXPECT_EQ(picture(filter, 10), black);
    EXPECT_EQ(picture(filter, 40), black);
    camera.reads = 0;
    EXPECT_EQ(picture(filter, 41), black);
    EXPECT_LT(camera.reads, 3) << "nothing new to look for";

    // Here, a frame can't be read at all. Frame 7 depends on it, while frame 4 comes before it and
    // is still shown.
    camera.recording[5] = nullptr;
    auto other = filterStep("h264cvt");
    EXPECT_EQ(picture(other, 7), black);
    EXPECT_EQ(picture(other, 4), shownAs(manyLumas(4)));
}

TEST_F(H264cvtInReview, ShowsThePictureOfEachFrameDespiteReordering) {
    constexpr int count = 50;
    // Open groups let B pictures refer across a key frame. Intra refresh spreads the intra blocks
    // over several pictures instead of sending complete key frames.
    for (const char* options : {"", ":open-gop=1", ":bframes=0:intra-refresh=1"}) {
        SCOPED_TRACE(options);
        // The camera is shared by all passes, and frame numbers have to start from 0 again.
        camera.recording.clear();
        record(recordsOf(
            {.pictures = count, .keyFrames = 20, .bPictures = 2, .luma = manyLumas, .options = options}));
        // The checks below use the frame number as the picture number, which needs exactly one
        // record per picture.
        ASSERT_EQ(camera.recording.size(), std::size_t(count));
        auto filter = filterStep("h264cvt");
        for (int number = 0; number < count; ++number)
            EXPECT_EQ(picture(filter, number), shownAs(manyLumas(number))) << number;
        for (int number = count - 1; number >= 0; --number)
            EXPECT_EQ(picture(filter, number), shownAs(manyLumas(number))) << number;
        // Each number gets a new filter, so nothing decoded earlier can help. Several of them are
        // close to 20, where a new group begins.
        for (const int number : {30, 31, 29, 49, 0, 45, 22, 21, 20, 19, 18})
            EXPECT_EQ(picture(filterStep("h264cvt"), number), shownAs(manyLumas(number))) << number;
    }
}

TEST_F(H264cvt, SurvivesDamagedRecords) {
    std::vector<Record> records = recordsOf({.width = 64, .height = 48, .keyFrames = 2});
    records.push_back(jpegRecord(64, 48));
    auto filter = filterStep("h264cvt");
    // The fixed seed repeats the same damage in each run, so a failure can be reproduced.
    std::mt19937 random(1);
    for (int trial = 0; trial < 3000; ++trial) {
        Record damaged = records[trial % records.size()];
        // Every third trial changes only the first 40 bytes, which include the counter. The others
        // change bytes anywhere in the record.
        for (int change = 0; change < 3; ++change)
            damaged[random() % (trial % 3 ? damaged.size() : 40)] = std::uint8_t(random());
        // About a third of the records are also cut to a random length, which can be zero.
        damaged.resize(random() % 3 ? damaged.size() : random() % damaged.size());
        // The buffer has exactly the size of the record, so that reading beyond it is detected.
        FrameHandle frame =
            Frame::create(declaredType, Buffer::create(damaged.data(), damaged.size()), {}, trial);
        // An error raised here would fail the test: damaged data has to be handled without one.
        filter.process(frame);
        // The filter may report that the picture of this frame comes later.
        if (!CompressedFrame::read(*frame))
            frame->validate(DataType::Type::Video);
    }
    // The filter that received all the damaged records still has to decode an intact key frame.
    EXPECT_EQ(show(filter, frameOf(records[0])), shownAs(40, "64 x 48"));
}

} // namespace
