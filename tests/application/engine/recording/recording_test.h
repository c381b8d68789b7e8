/*
 * Lets tests run an `Ostrel::FileSink` without real cameras or a real file format. A test opens a
 * sink for the fake export filter, passes it frames built by the fixture, and reads back from the
 * global `fakeExportFilter` what was written. That filter and `Ostrel::theApplication` are shared
 * by the whole process, so the fixture renews both before each test.
 */
#pragma once

#include "application/engine/application.h"
#include "application/engine/questions.h"
#include "application/engine/recording/record.h"
#include "application/engine/settings.h"
#include "common/data/video_data_type.h"
#include "tests/application/engine/stored_setting.h"
#include "tests/modules/fake_export_filter.h"
#include "tests/wait_for.h"

#include <boost/make_shared.hpp>
#include <gmock/gmock.h>

#include <QCoreApplication>
#include <QDir>
#include <QFile>
#include <QTemporaryDir>

#include <functional>
#include <set>

/// A fake camera for recordings.
struct FakeRecordedCamera : Ostrel::RecordedCamera {
    explicit FakeRecordedCamera(const QString& name) { data.name = name; }

    Lumetra::ExportFilter::CameraData description() const override { return data; }
    std::unique_ptr<CompressionFilter> openCompressor(const Common::DataTypeHandle&) const override {
        return nullptr;
    }

    Lumetra::ExportFilter::CameraData data;
};

/// Delivers the frames that the test passes to it.
struct FakeFrameSource : Ostrel::FrameSource {
    // The set doesn't own the receivers: each must be removed before it is destroyed. One that is
    // added twice is still notified once.
    void addFrameListener(Ostrel::NotifyCameraFrame* receiver) override { receivers.insert(receiver); }
    void removeFrameListener(Ostrel::NotifyCameraFrame* receiver) override { receivers.erase(receiver); }
    void deliver(const Ostrel::CameraFrame::Handle& frame) {
        // A receiver must not remove itself in `notifyFrame`, because erasing the current element
        // would invalidate the iterator of this loop.
        for (Ostrel::NotifyCameraFrame* receiver : receivers)
            receiver->notifyFrame(frame);
    }

    std::set<Ostrel::NotifyCameraFrame*> receivers;
};

/// For recordings of two cameras, with the keys 3 and 5, in the fake format.
class RecordingTest : public testing::Test {
protected:
    void SetUp() override {
        // Makes local times that are derived from `startTime` independent of the computer's time
        // zone.
        qputenv("TZ", "UTC");
        fakeExportFilter.reset();
        removeConfiguration();
        Ostrel::theApplication = boost::make_shared<Ostrel::Application>();
    }
    void TearDown() override {
        // Released first, so that a handler installed by the test is still in place while the
        // application shuts down.
        Ostrel::theApplication.reset();
        Ostrel::Questions::install(nullptr);
    }

    // The two flags are in the opposite order to the last two fields of `Settings`, so
    // `openSink(true)` sets the last field.
    boost::shared_ptr<Ostrel::FileSink> openSink(bool oneFramePerFile = false, bool applyConversion = false) {
        return boost::make_shared<Ostrel::FileSink>(
            Ostrel::FileSink::Settings{"fake export filter", folder.path(), 0, applyConversion,
                                       oneFramePerFile},
            Ostrel::Operation::Record);
    }
    static void changeSettings(const std::function<void(Ostrel::Application::RecordSettings&)>& change) {
        Ostrel::Application::RecordSettings settings = Ostrel::theApplication->recordSettings();
        change(settings);
        Ostrel::theApplication->setRecordSettings(settings);
    }
    /// Returns a frame of `size` bytes.
    static Ostrel::CameraFrame::Handle frame(Ostrel::CameraKey camera, std::uint64_t number,
                                             std::int64_t time = 0, unsigned size = 8) {
        // By default, the type gets 4, 4 and 2 for a buffer of 8 bytes. `size` should be even,
        // since 9 would also give 4 and 4, but with 9 bytes.
        return boost::make_shared<Ostrel::CameraFrame>(
            Ostrel::CameraFrame::Live,
            Common::Frame::create(
                Common::VideoDataType::create(8, size / 2, size / 2, 2, Common::VideoFormat::Monochrome),
                Common::Buffer::create(size), Common::Timestamp(time), number),
            camera);
    }
    static QString shownMessage() {
        QString text;
        Ostrel::theApplication->status(&text);
        return text;
    }
    /// Returns the numbers of a camera's frames, in the order in which they were written.
    static std::vector<std::uint64_t> writtenNumbers(int instance) {
        // The numbers are copied under the lock, so the caller can compare them without holding
        // it.
        std::lock_guard lock(fakeExportFilter.mutex);
        std::vector<std::uint64_t> numbers;
        for (const Common::FrameHandle& frame : fakeExportFilter.frames[instance])
            numbers.push_back(frame->getFrameNumber());
        return numbers;
    }

    /// 2025-01-02 09:05:03
    static constexpr Common::Timestamp startTime{133802823030000000};
    const QTemporaryDir folder;
    // Neither key equals the number in its camera's name, so a test notices if the two are mixed
    // up.
    const Ostrel::RecordedCameras cameras{{5, boost::make_shared<FakeRecordedCamera>("Cam 2")},
                                          {3, boost::make_shared<FakeRecordedCamera>("Cam 1")}};
};
