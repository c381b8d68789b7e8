/*
 * Runs the example modules through the classes that the program uses for them: a driver through a
 * streaming device, a filter through the conversion wrapper and a file format through a file sink.
 * Each test gets a new global application from the fixture, which also provides a small frame as
 * input for the filter and the format. The expected bytes are those that the examples produce, so
 * a change to an example can require a change here.
 */
#include "application/engine/application.h"
#include "application/engine/hosting/data_conversion_wrapper.h"
#include "application/engine/hosting/generic_conversion_filter_impl.h"
#include "application/engine/hosting/streaming_device.h"
#include "application/engine/recording/file_sink.h"
#include "common/data/video_data_type.h"

#include <boost/make_shared.hpp>
#include <gmock/gmock.h>

#include <QDirIterator>
#include <QFile>
#include <QTemporaryDir>

using namespace Ostrel;
using namespace Common;

namespace {

/// Loads the modules that are built from the examples in docs/modules.md, as the program does.
class ModuleExamples : public testing::Test {
protected:
    ModuleExamples() { theApplication = boost::make_shared<Application>(); }
    ~ModuleExamples() override { theApplication.reset(); }

    /// Two pixels in one row with padding.
    const DataTypeHandle type = VideoDataType::create(8, 2, 4, 1, VideoFormat::Monochrome);
    // The size has to be given, as the zeros of the padding would otherwise end the string.
    const FrameHandle frame = Frame::create(type, Buffer::create("\x10\xFF\0\0", 4), Timestamp(1), 0);
};

TEST_F(ModuleExamples, DriverDeliversFrames) {
    EXPECT_EQ(Application::driverName("flicker.dll"), "Flicker");
    StreamingDevice camera("Camera", "flicker.dll", nullptr, 0, "Flickering wall", nullptr, true, nullptr, 0);
    ASSERT_TRUE(camera.prepareRecord(false));
    const FrameHandle first = camera.recordFrame(false), second = camera.recordFrame(false);
    ASSERT_TRUE(first && second);
    EXPECT_EQ(first->getDataType()->toString(), "Monochrome 8-bit 640x480");
    // The brightness differs between the two frames, so a driver that delivered the same picture
    // twice would fail.
    EXPECT_EQ(first->getBuffer()->getData()[0], 16);
    EXPECT_EQ(second->getBuffer()->getData()[0], 32);
}

TEST_F(ModuleExamples, FilterInvertsBrightness) {
    Bastra::DataConversionWrapper filter(Conversion::Step("negative"),
                                         Application::moduleFolder(Application::ConversionFilter),
                                         boost::make_shared<GenericConversionFilterImpl>(nullptr), nullptr);
    FrameHandle converted = frame;
    filter.process(converted);
    // Only the two pixels are compared, not the padding: 0xFF - 0x10 is 0xEF.
    EXPECT_THAT(std::vector(converted->getBuffer()->getData(), converted->getBuffer()->getData(2)),
                testing::ElementsAre(0xEF, 0x00));
    // The filter has to put its result into another buffer, since the caller's frame still refers
    // to this one.
    EXPECT_EQ(frame->getBuffer()->getData()[0], 0x10);
}

TEST_F(ModuleExamples, FormatWritesPictures) {
    const QTemporaryDir folder;
    FileSink sink({"pixmap", folder.path(), 0, false, true}, Operation::Record);
    CameraDescriptions cameras;
    cameras[1].name = "Camera";
    cameras[1].dataType = type;
    sink.start(cameras, Timestamp(1));
    EXPECT_TRUE(sink.writeFrame(boost::make_shared<CameraFrame>(CameraFrame::Live, frame, 1)));
    sink.stop();
    // The search includes subfolders, so the test doesn't depend on the path that the sink
    // chooses.
    QFile file(QDirIterator(folder.path(), {"*.ppm"}, QDir::Files, QDirIterator::Subdirectories).next());
    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    // Each gray value appears three times, for red, green and blue, and the two bytes of padding
    // are left out.
    EXPECT_EQ(file.readAll().toStdString(), "P6 2 1 255\n\x10\x10\x10\xFF\xFF\xFF");
}

} // namespace
