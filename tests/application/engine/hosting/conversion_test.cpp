/*
 * Runs conversion filters loaded from modules on a tiny frame, alone through a wrapper or chained
 * in a Sequence, and compares pixels, step lists, data types and log lines with what is expected.
 * A step names a filter and carries its settings, and the "Mode" setting selects special behavior
 * such as failing. Processing takes a frame handle by reference and may point it to another frame.
 * The fixture therefore keeps the source in `input` and passes `frame`, so that a test can tell a
 * new frame from a modified one. Taking the log empties it, so each check sees just the lines
 * since the previous one.
 */
#include "application/engine/hosting/data_conversion_sequence.h"
#include "application/engine/hosting/module_library.h"
#include "common/data/video_data_type.h"
#include "tests/log_lines.h"
#include "tests/raised_text.h"

#include <gmock/gmock.h>

#include <QCoreApplication>
#include <QFile>
#include <QTemporaryDir>

#include <numeric>
#include <thread>

using namespace Common;
using Bastra::DataConversionWrapper;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

using Sequence = DataConversionWrapper::Sequence;

Conversion::Step step(const char* name, std::initializer_list<Setting::Values::value_type> settings = {},
                      bool applyClient = false) {
    Setting::Values values;
    for (const auto& setting : settings)
        values.insert(setting);
    return {name, values, applyClient};
}

Conversion::Step mode(const char* filter, const char* name) {
    return step(filter, {{"Mode", Bastra::String(name)}});
}

Conversion::Sequence steps(std::initializer_list<Conversion::Step> list) {
    Conversion::Sequence result;
    for (const Conversion::Step& element : list)
        result.push_back(element);
    return result;
}

// Copies the whole buffer, so the result stays valid after the frame handle is pointed to another
// frame.
std::vector<int> bytes(const FrameHandle& frame) {
    const std::uint8_t* data = frame->getBuffer()->getData();
    return {data, data + frame->getBuffer()->getSize()};
}

class ConversionTest : public testing::Test {
protected:
    DataConversionWrapper wrapper(const Conversion::Step& step) { return {step, folder, host, nullptr}; }
    Sequence sequence(std::initializer_list<Conversion::Step> list) {
        return {steps(list), folder, host, nullptr};
    }

    const QString folder = QCoreApplication::applicationDirPath() + "/ConversionFilters";
    // Stays null, so the filters in these tests run without a host.
    const boost::shared_ptr<GenericConversionFilter> host;
    /// A frame of 4 x 2 pixels with the values 0 to 7. It has already gone through one conversion step.
    const FrameHandle input = [] {
        // With a stride of 4 bytes and 2 rows, the 8 bytes fill the frame exactly, without
        // padding. Row 0 holds 0 to 3 and row 1 holds 4 to 7.
        const auto buffer = Buffer::create(8);
        std::iota(buffer->getData(), buffer->getData() + 8, std::uint8_t(0));
        const auto frame =
            Frame::create(VideoDataType::create(8, 4, 4, 2, VideoFormat::Monochrome), buffer, Timestamp(), 5);
        frame->getConversionSteps().push_back(step("Earlier"));
        return frame;
    }();
    // Shares the frame with `input` at first. Processing must not write into it while both handles
    // refer to it.
    FrameHandle frame = input;
    LogLines log;
};

// Each pixel is multiplied by Factor, then Amount is added. The last pixel becomes 7 * 2 + 0 = 14
// and then 14 * 1 + 3 = 17; in the opposite order it would be (7 + 3) * 2 = 20. The new steps are
// appended to those the frame already lists, while the source frame keeps its pixels and its list.
TEST_F(ConversionTest, RunsStepsInOrderAndListsThemInTheFrame) {
    const auto first = step("test filter", {{"Factor", 2}, {"Amount", 0}}, true);
    const auto second = step("test filter", {{"Factor", 1}, {"Amount", 3}});
    sequence({first, second}).process(frame);

    EXPECT_THAT(bytes(frame), ElementsAre(3, 5, 7, 9, 11, 13, 15, 17));
    EXPECT_EQ(frame->getFrameNumber(), 5);
    EXPECT_EQ(frame->getConversionSteps(), steps({step("Earlier"), first, second}));
    EXPECT_EQ(bytes(input)[7], 7);
    EXPECT_EQ(input->getConversionSteps(), steps({step("Earlier")}));
}

// The filter hands back the frame it was given, so the pixel buffer can be shared, but the list of
// steps can't. The result needs a frame object of its own, or the new step would also show up in
// `input`.
TEST_F(ConversionTest, DoesNotChangeASharedFrameThatAFilterReturns) {
    sequence({mode("test filter", "Same frame")}).process(frame);
    EXPECT_EQ(frame->getBuffer(), input->getBuffer());
    EXPECT_EQ(frame->getConversionSteps(), steps({step("Earlier"), mode("test filter", "Same frame")}));
    EXPECT_EQ(input->getConversionSteps(), steps({step("Earlier")}));
}

TEST_F(ConversionTest, DoesNotChangeFramesWithoutActiveSteps) {
    FrameHandle none;
    sequence({step("test filter")}).process(none);
    EXPECT_FALSE(none);

    sequence({}).process(frame);
    // A filter that reports nothing to do leaves the handle as it is, and its step isn't listed,
    // because the frame is still the very same object.
    sequence({mode("test filter", "Nothing to do")}).process(frame);
    sequence({step("test filter", {{"Visibility", false}})}).process(frame);
    EXPECT_EQ(frame, input);
    // Only the boolean false hides a step. The integer 0 doesn't count as false here, so the
    // filter runs and replaces the frame.
    sequence({step("test filter", {{"Visibility", 0}})}).process(frame);
    EXPECT_NE(frame, input);

    EXPECT_EQ(sequence({}).outputDataType(input->getDataType()), input->getDataType());
    EXPECT_THAT(log.take(), IsEmpty());
}

// A failing step sits between two that work. With default settings each of those adds 1, so the
// first pixel tells how many have run: 1 when the exception ends the first call, 2 in later calls
// that pass over the failing step.
TEST_F(ConversionTest, ThrowsOnceForAFailingStepAndSkipsItAfterwards) {
    const char* const unsupported = "Video format \"Monochrome 8-bit 4x2\" not supported.";
    const std::tuple<const char*, const char*, std::string> cases[] = {
        {"test filter", "Refuse", unsupported},
        {"test filter", "Raise", "This is on purpose."},
        {"test filter", "Throw", "Anything can happen."},
        {"legacy filter", "Refuse the format", unsupported},
        {"legacy filter", "Fail at the pixels", unsupported},
        {"legacy filter", "Raise", "This is on purpose."},
    };
    for (const auto& [filter, failure, message] : cases) {
        auto failing = sequence({step("test filter"), mode(filter, failure), step("test filter")});
        const std::string text = std::string(filter) + ": " + message;
        // The handle has to be set back before each run, because the previous run left a converted
        // frame in it.
        frame = input;
        EXPECT_EQ(raisedText([&] { failing.process(frame); }), text);
        EXPECT_EQ(bytes(frame)[0], 1) << "as the step before left it";
        EXPECT_THAT(log.take(), ElementsAre("ERR " + text));

        // Two more runs show that the step stays disabled for good. It raises nothing, logs
        // nothing and is missing from the list of steps.
        for (int later = 0; later < 2; ++later) {
            frame = input;
            failing.process(frame);
            EXPECT_EQ(bytes(frame)[0], 2);
            EXPECT_EQ(frame->getConversionSteps(),
                      steps({step("Earlier"), step("test filter"), step("test filter")}));
        }
        EXPECT_THAT(log.take(), IsEmpty());

        // This failure shows up only once pixels are processed, so asking for the output type
        // isn't expected to raise it. For the others the question keeps raising the same text,
        // even though processing now skips the step, but it adds nothing to the log. The
        // conversion to std::string makes this compare characters, not pointers.
        if (std::string(failure) != "Fail at the pixels") {
            EXPECT_EQ(raisedText([&] { failing.outputDataType(input->getDataType()); }), text);
            EXPECT_THAT(log.take(), IsEmpty());
        }
    }
}

// A step with Visibility false is skipped when frames are processed, yet it still takes part in
// working out the output type. Without it the result would be the 4x2 of the input.
TEST_F(ConversionTest, IncludesHiddenStepsInTheOutputDataType) {
    auto hidden = sequence({step(
        "legacy filter", {{"Mode", Bastra::String("Leave the output record")}, {"Visibility", false}})});
    EXPECT_STREQ(hidden.outputDataType(input->getDataType())->toString().c_str(), "Monochrome 8-bit 640x480");
}

// When the filter leaves the output format unset, the result is 8-bit monochrome with 640x480
// pixels, whatever the size of the input. That gives a stride of 640 and 640 * 480 = 307200 bytes.
// The frame rate is still taken over from the input type.
TEST_F(ConversionTest, UsesDefaultsIfALegacyFilterSetsNoOutputFormat) {
    const auto type = VideoDataType::create(24, 1920, 5760, 1080, VideoFormat::Rgb24);
    type->getMutableAttribute(DataType::Attribute::FrameRate) = 30.0;
    frame = Frame::create(type, Buffer::create(5760 * 1080), Timestamp(), 0);
    // With a source of zeros, the 7 found at the end of the output can't be a copied pixel.
    frame->getBuffer()->zeroFrom(0);

    auto filter = wrapper(mode("legacy filter", "Leave the output record"));
    EXPECT_STREQ(filter.outputDataType(type)->toString().c_str(), "Monochrome 8-bit 640x480 30.00 fps");
    filter.process(frame);
    EXPECT_STREQ(frame->getDataType()->toString().c_str(), "Monochrome 8-bit 640x480 30.00 fps");
    EXPECT_EQ(getStride(frame->getDataType()), 640);
    EXPECT_EQ(frame->getBuffer()->getSize(), 307200);
    EXPECT_EQ(bytes(frame).back(), 7);
}

// The filter mirrors each row, so 0 1 2 3 becomes 3 2 1 0. A 4x2 frame needs 8 bytes; with only 7
// the wrapper has to raise an error. The wording of that error is left open.
TEST_F(ConversionTest, RejectsIncompleteFramesForLegacyFilters) {
    auto filter = wrapper(step("legacy filter"));
    filter.process(frame);
    EXPECT_THAT(bytes(frame), ElementsAre(3, 2, 1, 0, 7, 6, 5, 4));

    frame = Frame::create(input->getDataType(), Buffer::create(7), Timestamp(), 0);
    EXPECT_NE(raisedText([&] { filter.process(frame); }), "");
}

TEST_F(ConversionTest, PassesTheContextToAFilterAndReturnsItsSettings) {
    int camera = 0;
    DataConversionWrapper filter(mode("test filter", "Context"), folder, host, &camera);
    filter.process(frame);
    // The filter stores the context pointer in the first bytes of its output. The 8-byte buffer
    // has just enough room for one 64-bit pointer.
    EXPECT_EQ(*reinterpret_cast<void**>(frame->getBuffer()->getData()), &camera);

    EXPECT_STREQ(filter.name().c_str(), "test filter");
    const Setting::DisplayOrder order(filter.settingsInfo());
    std::vector<std::string> names;
    for (const auto& [name, description] : order.list())
        names.push_back(name.c_str());
    EXPECT_THAT(names, ElementsAre("Mode", "Factor", "Amount"));
    EXPECT_EQ(wrapper(step("legacy filter")).settingsInfo().size(), 0);
}

TEST_F(ConversionTest, ClosesFiltersWhenDestroyed) {
    // The test loads the module itself, so that the counting function can still be called after
    // the sequence has closed its filters.
    Ostrel::ModuleLibrary library;
    ASSERT_TRUE(library.load(folder + "/test_filter.so"));
    const auto openFilters = library.resolve<int (*)()>("testFiltersOpen");
    {
        auto two = sequence({step("test filter"), step("test filter")});
        EXPECT_EQ(openFilters(), 2);
    }
    EXPECT_EQ(openFilters(), 0);
}

// The filter writes a running count into each output frame. If calls from different threads
// overlapped inside it, a number could appear twice or be missing. After sorting, the 4 * 500
// results must be exactly 0 to 1999.
TEST_F(ConversionTest, CanBeSharedBetweenThreads) {
    auto filter = wrapper(mode("test filter", "Count"));
    constexpr int threadCount = 4, framesEach = 500;
    std::vector<std::uint32_t> calls(threadCount * framesEach);
    std::vector<std::thread> threads;
    for (int thread = 0; thread < threadCount; ++thread)
        threads.emplace_back([&, thread] {
            for (int i = 0; i < framesEach; ++i) {
                FrameHandle own = input;
                filter.process(own);
                // Each thread fills its own range, for example 1000 to 1499 for thread 2, so the
                // vector needs no lock.
                calls[thread * framesEach + i] =
                    *reinterpret_cast<std::uint32_t*>(own->getBuffer()->getData());
                // Asking for the type while other threads process frames must neither disturb them
                // nor advance the count.
                filter.outputDataType(input->getDataType());
            }
        });
    for (std::thread& thread : threads)
        thread.join();
    std::sort(calls.begin(), calls.end());
    for (std::uint32_t i = 0; i < calls.size(); ++i)
        ASSERT_EQ(calls[i], i);
}

TEST_F(ConversionTest, WarnsAboutAndSkipsFiltersThatCannotBeLoaded) {
    const QTemporaryDir modules;
    // The assertion leaves just this lambda, not the test. The file is closed at the end of each
    // call, so its content is complete before a filter is loaded.
    const auto write = [&](const char* name, const QByteArray& content) {
        QFile file(modules.filePath(name));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(content);
    };
    QFile whole(folder + "/test_filter.so");
    ASSERT_TRUE(whole.open(QIODevice::ReadOnly));
    write("a_text.so", "I am a text\n");
    // The beginning of a real module, which fails later in loading than a plain text does.
    write("cut_off.so", whole.read(8192));
    ASSERT_TRUE(QFile::copy(folder + "/no_filter.so", modules.filePath("no_filter.so")));
    ASSERT_TRUE(QFile::copy(folder + "/test_filter.so", modules.filePath("test_filter.so")));
    // A usable module exists at this path, but a step must not reach it, since filters are looked
    // up by name in the given folder.
    const Bastra::String outside((folder + "/test_filter").toStdString());

    const std::pair<Conversion::Step, const char*> cases[] = {
        {step("missing"), "Conversion filter not found."},
        {step(""), "Conversion filter not found."},
        {step(outside.c_str()), "Conversion filter not found."},
        {step("../test_filter"), "Conversion filter not found."},
        {step("a text"), "a_text.so"},
        {step("cut off"), "cut_off.so"},
        {step("no filter"), "The \"open\" function is missing."},
        {mode("test filter", "Stay closed"), "The filter can't be opened."},
    };
    for (const auto& [bad, message] : cases) {
        // The second step shows that a bad filter doesn't stop the rest, and that upper and lower
        // case don't matter in filter names. Loading happens in the constructor, so both log lines
        // are there before any frame is processed.
        Sequence rest(steps({bad, step("Test Filter")}), modules.path(), host, nullptr);
        EXPECT_THAT(log.take(), ElementsAre(HasSubstr(message),
                                            testing::AllOf(testing::StartsWith("WRN Conversion filter \"" +
                                                                               std::string(bad.name.c_str()) +
                                                                               "\" failed to load. "),
                                                           HasSubstr(message))));
        frame = input;
        rest.process(frame);
        EXPECT_EQ(bytes(frame)[0], 1);
    }
}

// The label ends at the first dot and has spaces for underscores, so "a.b_c.so" is listed as "a".
// The files are empty, which shows that listing doesn't need to load them. A folder that doesn't
// exist gives an empty list.
TEST(ConversionFilters, AreListedByDisplayName) {
    const QTemporaryDir modules;
    for (const char* name : {"A_B.so", "a.b_c.so", "readme.txt"})
        ASSERT_TRUE(QFile(modules.filePath(name)).open(QIODevice::WriteOnly));
    std::vector<std::string> names;
    for (const Bastra::String& name : DataConversionWrapper::listFilters(modules.path()))
        names.push_back(name.c_str());
    EXPECT_THAT(names, ElementsAre("A B", "a"));
    EXPECT_EQ(DataConversionWrapper::listFilters(modules.filePath("missing")).size(), 0);
}

} // namespace
