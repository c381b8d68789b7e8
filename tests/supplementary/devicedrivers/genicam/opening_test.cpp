#include "tests/planned_dialogs.h"
#include "tests/supplementary/devicedrivers/genicam/driver_test.h"
#include "tests/wait_for.h"

#include <QApplication>
#include <QDialog>
#include <QDir>
#include <QMessageBox>
#include <QPushButton>
#include <QTemporaryDir>
#include <QTimer>

using namespace testing;

namespace {

constexpr char cannotFind[] =
    "Unable to initialize camera Cannot find the camera.  Check the camera connection.";

class GenicamOpeningTest : public DriverTest {};

TEST_F(GenicamOpeningTest, ReportsAMissingCameraAndUsesADefaultFormat) {
    GenicamConfigBlock stored;
    std::memset(static_cast<void*>(&stored), 0, sizeof stored);
    *stored.cameraIdentifier = '7';
    open(stored);
    ASSERT_TRUE(driver);

    const GenicamConfigBlock given = config();
    std::map<std::size_t, int> changed;
    for (std::size_t i = 0; i < sizeof given; ++i)
        if (const int byte = reinterpret_cast<const std::uint8_t*>(&given)[i])
            changed[i] = byte;
    EXPECT_THAT(changed, ElementsAre(Pair(0, '7'), Pair(1348, 0x20), Pair(1368, 0x02)));
    EXPECT_EQ(info.frameSize, 307'200u);
    EXPECT_EQ(info.width, 640u);
    EXPECT_EQ(info.height, 480u);
    EXPECT_FALSE(arm());
    EXPECT_FALSE(arm());
    EXPECT_EQ(error(), "Cannot find the camera.  Check the camera connection.");
    EXPECT_THAT(messages, ElementsAre(cannotFind));
}

TEST_F(GenicamOpeningTest, ShowsNoMessageIfNoCameraIsSelected) {
    open(configFor(""));
    EXPECT_FALSE(arm());
    EXPECT_EQ(error(), "No camera is selected.");
    EXPECT_THAT(messages, IsEmpty());
}

TEST_F(GenicamOpeningTest, ReportsWhyACameraCannotBeConnected) {
    stubNetwork.devices["1"]->rejectsConnections = true;
    open(configFor("1"));
    EXPECT_FALSE(arm());
    EXPECT_EQ(error(), "Another program uses the camera.");
    EXPECT_THAT(messages, ElementsAre("Failed to connect to camera Another program uses the camera."));
    stubNetwork.devices["1"]->rejectsConnections = false;
    EXPECT_TRUE(waitFor([this] { return arm(); })) << error();
}

TEST_F(GenicamOpeningTest, ReconnectsOnceIfTheCameraReportsNoFrameSize) {
    const auto camera = stubNetwork.devices["1"] = std::make_shared<StubDevice>(0, 48);
    open(configFor("1"));
    EXPECT_EQ(camera->connections, 2);
    EXPECT_EQ(info.width, 640u);
}

TEST_F(GenicamOpeningTest, ResetsTheTransferLimitOfUnknownSettingsVersions) {
    for (const std::uint64_t revision : {0, 1, 2, 3}) {
        SCOPED_TRACE(revision);
        GenicamConfigBlock stored = configFor("1");
        stored.revision = revision;
        stored.usb3.maxQueuedTransfersEnabled = 1;
        stored.usb3.maxQueuedTransfers = 7;
        stored.gige.packetSize = 9000;
        open(stored);
        const GenicamConfigBlock given = config();
        const bool isKnown = revision == 1 || revision == 2;
        EXPECT_EQ(given.usb3.maxQueuedTransfers, isKnown ? 7 : 32);
        EXPECT_EQ(given.usb3.maxQueuedTransfersEnabled, isKnown);
        EXPECT_EQ(given.revision, 2u);
        EXPECT_EQ(given.gige.packetSize, 9000u);
        close();
    }
}

struct Format {
    const char* name;
    std::uint32_t code, width;
    // Expected
    std::uint32_t frameSize, videoFormat, packType, bytesPerPixel;
    const char* problem = "";
};
const Format formats[] = {
    {"Mono8", 0x01080001, 1000, 1'000'000, 0, 0, 1},
    {"Mono12", 0x01100005, 1000, 2'000'000, 0, 0, 2},
    {"Mono10p", 0x010A0046, 1000, 1'250'000, 0, 1, 10},
    {"Mono10Packed", 0x010C0004, 1000, 1'500'000, 0, 5, 10},
    {"Mono12Packed", 0x010C0006, 1000, 1'500'000, 0, 4, 12},
    {"BayerRG8", 0x01080009, 1000, 1'000'000, 3, 0, 1},
    {"RGB8Packed", 0x02180014, 1000, 3'000'000, 5, 0, 3},
    {"YUV422Packed", 0x0210001F, 1000, 2'000'000, 10, 0, 2},
    {"Mono12pOdd", 0x010C0047, 1001, 1'501'500, 0, 1, 12,
     "In order to use the selected packed format, the image width must be a multiple of 2."},
    {"Mono10pUneven", 0x010A0046, 1002, 1'252'500, 0, 1, 10,
     "In order to use the selected packed format, the image width must be a multiple of 4."},
    {"Unknown", 0x01234567, 1000, 307'200, 0, 0, 1,
     "The camera cannot start streaming because it has an invalid pixel format."},
};

class GenicamFormatTest : public GenicamOpeningTest, public WithParamInterface<Format> {};

TEST_P(GenicamFormatTest, DescribesTheFormatToTheHost) {
    const Format& format = GetParam();
    stubNetwork.devices["1"] = std::make_shared<StubDevice>(format.width, 1000, format.code);
    open(configFor("1"));
    EXPECT_EQ(info.frameSize, format.frameSize);
    EXPECT_EQ(info.videoFormat, format.videoFormat);
    EXPECT_EQ(info.packType, format.packType);
    EXPECT_EQ(info.bytesPerPixel, format.bytesPerPixel);
    EXPECT_EQ(info.dataKind, format.packType ? StreamingDeviceInfo::PackedVideo : StreamingDeviceInfo::Video);
    if (!*format.problem) {
        EXPECT_EQ(dataTypeFromInfo(info)->getSize(true), format.frameSize);
    }
    EXPECT_EQ(arm(), !*format.problem);
    EXPECT_EQ(error(), format.problem);
}

INSTANTIATE_TEST_SUITE_P(Of, GenicamFormatTest, ValuesIn(formats),
                         [](const auto& format) { return std::string(format.param.name); });

TEST_F(GenicamOpeningTest, LoadsTheConfiguredStartupUserSet) {
    const auto& memory = *stubNetwork.devices["1"]->port;
    GenicamConfigBlock stored = configFor("1");
    open(stored);
    EXPECT_EQ(memory.get<std::uint32_t>(StubDevice::UserSetLoad), 0u);
    close();
    stored.startupUserSet = 1;
    open(stored);
    EXPECT_EQ(memory.get<std::uint32_t>(StubDevice::UserSetSelector), 1u);
    EXPECT_EQ(memory.get<std::uint32_t>(StubDevice::UserSetLoad), 1u);
    close();
    stored.startupUserSet = 77;
    open(stored);
    EXPECT_TRUE(driver);
    EXPECT_THAT(messages,
                ElementsAre("Failed to load user set Unable to load the selected startup user set."));
}

/// Calls `handle` for the message box or dialog that opens next.
void handleNextDialog(std::function<void(QDialog&)> handle) {
    QTimer::singleShot(0, qApp, [=] { handle(*qobject_cast<QDialog*>(QApplication::activeModalWidget())); });
}

TEST_F(GenicamOpeningTest, OpensTheCameraSelectedInTheDialog) {
    handleNextDialog([](QDialog& dialog) { dialog.findChild<QPushButton*>("ok")->click(); });
    openNew();
    ASSERT_TRUE(driver);
    EXPECT_STREQ(config().cameraIdentifier, "1");
    EXPECT_EQ(info.frameSize, 64u * 48);
    EXPECT_TRUE(arm()) << error();
    EXPECT_THAT(messages, IsEmpty());
}

TEST_F(GenicamOpeningTest, CreatesNoCameraIfTheDialogIsCanceled) {
    int boxes = 0;
    handleNextDialog([&](QDialog& dialog) {
        ++boxes;
        dialog.reject();
    });
    openNew();
    EXPECT_FALSE(driver);
    EXPECT_EQ(boxes, 1);
    EXPECT_THAT(messages, IsEmpty());
}

TEST_F(GenicamOpeningTest, ReportsThatNoCamerasAreAvailable) {
    stubNetwork.devices.clear();
    QString title, text;
    handleNextDialog([&](QDialog& dialog) {
        title = dialog.windowTitle();
        text = dynamic_cast<QMessageBox&>(dialog).text();
        dialog.reject();
    });
    openNew();
    EXPECT_FALSE(driver);
    EXPECT_EQ(title.toStdString(), "No Cameras Available");
    EXPECT_THAT(text.toStdString(), HasSubstr("No cameras plugged in or detected."));
}

TEST_F(GenicamOpeningTest, OffersToRunTheUsb3SetupIfNoCameraIsFound) {
    stubNetwork.devices.clear();
    stubNetwork.maxTransferSize = 1;
    const QTemporaryDir installation;
    QDir(installation.path()).mkdir("usb3");
    QFile program(installation.filePath("usb3/u3vsetup"));
    ASSERT_TRUE(program.open(QFile::WriteOnly));
    program.write("#!/bin/sh\ntouch \"$0.started\"\n");
    program.setPermissions(QFile::ReadOwner | QFile::ExeOwner);
    program.close();
    qputenv("GENICAM_PATH", installation.path().toLocal8Bit());
    PlannedDialogs dialogs;
    const char question[] = "Would you like to run the Ventrock USB3 Vision driver installer?";
    dialogs.planMessage(question, QMessageBox::No);
    openNew();
    EXPECT_FALSE(driver);
    dialogs.planMessage(question, QMessageBox::Yes);
    dialogs.planMessage("No cameras plugged in or detected.");
    openNew();
    EXPECT_FALSE(driver);
    EXPECT_TRUE(QFile::exists(program.fileName() + ".started"));
    qunsetenv("GENICAM_PATH");
}

TEST_F(GenicamOpeningTest, ProvidesConversionSettingsForOlderHosts) {
    isLegacyHost = true;
    stubNetwork.devices["1"] = std::make_shared<StubDevice>(64, 48, 0x010A0058); // BayerRG10p
    handleNextDialog([](QDialog& dialog) { dialog.accept(); });
    openNew();
    EXPECT_EQ(Common::toUtf8(info.entry1Module), "/program/ConversionFilters/unpackx.dll");
    EXPECT_EQ(Common::toUtf8(texts[0].data()), "LSB");
    EXPECT_EQ(Common::toUtf8(info.entry2Module), "/program/ConversionFilters/MosaicFilter.dll");
    EXPECT_EQ(Common::toUtf8(texts[1].data()), "RGGB");
}

TEST_F(GenicamOpeningTest, LetsTheHostReadAndSetTheExposure) {
    open(configFor("1"));
    const auto control = [&](int operation, int code, double* value, double* minimum, double* maximum) {
        using DeviceDriver::Argument;
        return sdGeneralControl(driver, operation, code, 0, 0, 0, Argument(value), Argument(minimum),
                                Argument(maximum), 0);
    };
    EXPECT_EQ(control(0, 1000, nullptr, nullptr, nullptr), 1);
    EXPECT_EQ(control(0, 1002, nullptr, nullptr, nullptr), 0);
    double value = 20'000, minimum = 0, maximum = 0;
    EXPECT_EQ(control(1, 1000, &value, nullptr, nullptr), 1);
    value = 0;
    EXPECT_EQ(control(1, 1001, &value, &minimum, &maximum), 1);
    EXPECT_EQ(value, 20'000);
    EXPECT_EQ(minimum, 10);
    EXPECT_EQ(maximum, 1'000'000);
}

} // namespace
