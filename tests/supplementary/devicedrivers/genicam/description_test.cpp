/*
 * Tests how the description of a camera is found, downloaded and cached. A `MemoryPort` plays the
 * camera: the tests write URLs or a manifest and the description file into its memory, then load
 * the description and look for the feature whose name tells which file was used. The cache is a
 * real folder, so its content carries over from one load to the next within a test.
 */
#include "common/system/system.h"
#include "supplementary/devicedrivers/genicam/camera_description.h"
#include "supplementary/devicedrivers/genicam/genicam_url.h"
#include "tests/supplementary/devicedrivers/genapi/memory_port.h"

#include <gmock/gmock.h>

#include <QDir>
#include <QFile>
#include <QStandardPaths>
#include <QtEndian>

#include <cstring>

using namespace testing;

namespace {

// The minimum that loading a description needs from its host: settings that a test can change, and
// a fixed device number.
class Services : public CameraServices {
public:
    void logToHost(Severity, const QString&, const QString&) override {}
    void logVerbose(const QString&) override {}
    const GenicamSettings& settings() const override { return userSettings; }
    std::uint64_t hostTime() override { return 0; }
    bool hasMemoryForFrames() override { return true; }
    bool isDriverOpenFinished() const override { return true; }
    // The test of the user's own description file relies on this number: it is in the list "3,5"
    // but not in "3,4".
    int streamingDeviceId() const override { return 5; }
    GenicamConfigBlock& config() override { return block; }
    bool notifyConfigChanged(bool) override { return true; }
    GenICamOptionsWidget* optionsWidget() const override { return nullptr; }

    GenicamSettings userSettings;
    GenicamConfigBlock block;
};

/// Returns a description with one feature, whose name shows which description was loaded.
QByteArray description(const char* feature) {
    return QByteArray("<RegisterDescription><Integer Name=\"") + feature +
           "\"><Value>1</Value></Integer></RegisterDescription>";
}

class CameraDescriptionTest : public Test {
protected:
    // Files from an earlier test or run would be used instead of a download.
    CameraDescriptionTest() { QDir(cache).removeRecursively(); }

    void write(std::uint64_t address, const QByteArray& bytes) {
        // Adds no terminating zero. Texts end correctly only because the memory after them is
        // zero, or because the caller appends one.
        for (int i = 0; i < bytes.size(); ++i)
            port->set(address + i, bytes[i]);
    }
    void writeUrl(std::uint64_t address, const QString& file, const QByteArray& content) {
        // Address and length are hexadecimal without a prefix. `Cam.xml` with the 91 bytes of
        // `description("First")` gives "Local:Cam.xml;a000;5b". The zero at the end cuts off the
        // rest of a longer URL that was there before.
        write(address, QString("Local:%1;%2;%3")
                               .arg(file)
                               .arg(fileAddress, 0, 16)
                               .arg(content.size(), 0, 16)
                               .toLatin1() +
                           '\0');
        // All URLs lead to the same address, so each call replaces the previous file.
        write(fileAddress, content);
    }
    static QByteArray read(const QString& path) {
        QFile file(path);
        // A missing file gives an empty array, which differs from every description.
        return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
    }
    static void store(const QString& path, const QByteArray& content) {
        // The constructor has removed the cache folder, so it may not exist yet.
        QDir().mkpath(QFileInfo(path).path());
        QFile file(path);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(content);
    }
    bool gigeCameraHas(const char* feature) {
        // Loads the description anew each time, so only the port, the settings and the stored
        // files influence the result.
        return CameraDescription::loadGige(port, services)->GetNode(feature) != nullptr;
    }

    static constexpr std::uint64_t firstUrl = 0x0200, secondUrl = 0x0400, fileAddress = 0xA000;
    const QString cache =
        QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation) + "/GenICam/xml/cache/";
    // The memory is zero at first, so a URL register that a test doesn't write is empty.
    const std::shared_ptr<MemoryPort> port = std::make_shared<MemoryPort>(0xC000);
    Services services;
};

TEST(GenicamUrl, ParsesOnlyLocalDescriptionUrls) {
    const struct {
        const char* text;
        // 112 is expected for XML files and 113 for ZIP files, while 0 means that the URL must be
        // rejected.
        int type;
        const char* name = "";
        // The URLs contain these numbers in hexadecimal: "8000" is 0x8000.
        std::uint32_t address = 0, length = 0;
    } cases[] = {
        {"Local:Cam_v1.zip;8000;1A2B", 113, "Cam_v1.zip", 0x8000, 0x1A2B},
        {"local:a.xml;0;10", 112, "a.xml", 0, 0x10},
        {"Local:Cam.zip;8001000;395C?SchemaVersion=1.1.0", 113, "Cam.zip", 0x8001000, 0x395C},
        {"LOCAL:A.XML;0;10", 112, "A.XML", 0, 0x10},
        {"Local:../../.bashrc/a.xml;0;10", 112, "a.xml", 0, 0x10},
        {"Local:C:\\a.xml;0;10", 0},
        {"Local:a\\b.xml;0;10", 112, "b.xml", 0, 0x10},
        {"Local:a.txt;0;10", 0},
        {"Local:a.xml;0;0", 0},
        {"Local:..;0;10", 0},
        {"Local:xml;0;10", 0},
        {"file:a.xml;0;10", 0},
        {"Local", 0},
        {"", 0},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.text);
        GenicamUrl url;
        EXPECT_EQ(GenicamUrl::parse(url, each.text), each.type != 0);
        EXPECT_EQ(url.fileType(), each.type);
        // A rejected URL has no name, address or length to compare.
        if (each.type == 0)
            continue;
        EXPECT_EQ(url.fileName().toStdString(), each.name);
        EXPECT_EQ(url.address(), each.address);
        EXPECT_EQ(url.length(), each.length);
    }
}

TEST_F(CameraDescriptionTest, CachesTheDescriptionOfAGigeCamera) {
    // The path in the URL must not lead out of the cache folder: only `Cam.xml` is used as the
    // name.
    writeUrl(firstUrl, "../Cam.xml", description("First"));
    EXPECT_TRUE(gigeCameraHas("First"));
    EXPECT_EQ(read(cache + "Cam.xml"), description("First"));
    // If the file has the same length, it isn't downloaded again.
    write(fileAddress, description("Other"));
    // "First" and "Other" both give 91 bytes, so the stored file still seems to be current.
    EXPECT_TRUE(gigeCameraHas("First"));
    // If the stored file is damaged or has a different length, it is downloaded again.
    store(cache + "Cam.xml", QByteArray(description("First").size(), 0));
    // The zeros have the right length, so the length alone must not decide whether the stored file
    // is used.
    EXPECT_TRUE(gigeCameraHas("Other"));
    // This description has 92 bytes, one more than the stored one.
    writeUrl(firstUrl, "Cam.xml", description("Longer"));
    EXPECT_TRUE(gigeCameraHas("Longer"));
    EXPECT_EQ(read(cache + "Cam.xml"), description("Longer"));
}

TEST_F(CameraDescriptionTest, ResumesAnInterruptedDownload) {
    writeUrl(firstUrl, "Slow.xml", description("Slow"));
    store(cache + "Slow.xml.part", description("Slow").left(30));
    // Destroys the part that is already stored. Only a download that continues at byte 30 gives a
    // valid description, while one from the beginning would start with 30 times "x".
    write(fileAddress, QByteArray(30, 'x'));
    EXPECT_TRUE(gigeCameraHas("Slow"));
    // The partial file must not remain, or a later download would continue from it.
    EXPECT_FALSE(QFile::exists(cache + "Slow.xml.part"));
}

TEST_F(CameraDescriptionTest, FindsTheUrlInTheSecondRegisterOrTheManifest) {
    writeUrl(secondUrl, "Second.xml", description("Second"));
    EXPECT_TRUE(gigeCameraHas("Second"));

    // From here on the camera has a manifest too. The second URL is still there, so the manifest
    // must take precedence over it.
    port->set(0x0934, qToBigEndian(0x08000000u));
    // The number of entries is in the upper six bits, here 3.
    port->set(0x9000, qToBigEndian(3u << 26));
    // Entries have 8 bytes and begin at 0x9008. This is the lower half of the third one, at
    // 0x901C, and the first two stay zero.
    port->set(0x9008 + 2 * 8 + 4, qToBigEndian(0x0800u));
    writeUrl(0x0800, "Listed.xml", description("Listed"));
    EXPECT_TRUE(gigeCameraHas("Listed"));
}

TEST_F(CameraDescriptionTest, UsesTheUsersOwnDescriptionFileIfConfigured) {
    writeUrl(firstUrl, "Cam.xml", description("Downloaded"));
    const QString folder = QString(Common::System::userFolder().c_str()) + "/Ventrock/GenICam/Config/";
    store(folder + "gige.xml", description("Own"));
    // Without downloads the user's file is loaded, though the camera offers a valid URL.
    services.userSettings.downloadXml = false;
    EXPECT_TRUE(gigeCameraHas("Own"));
    services.userSettings.localXmlDeviceIds = "3,5";
    EXPECT_TRUE(gigeCameraHas("Own"));
    // The device has the number 5, so the user's file doesn't apply to it and the description is
    // downloaded in spite of the setting.
    services.userSettings.localXmlDeviceIds = "3,4";
    EXPECT_TRUE(gigeCameraHas("Downloaded"));
}

TEST_F(CameraDescriptionTest, QueriesAnUnresponsiveCameraOnlyOnce) {
    port->behavior = MemoryPort::Unresponsive;
    EXPECT_THROW(CameraDescription::loadGige(port, services), GenICam_3_1::NoResponseException);
    // Each further attempt would cost another timeout, so the first failure must end the search
    // instead of leading to the second URL.
    EXPECT_EQ(port->reads, 1);
    EXPECT_FALSE(QFileInfo::exists(cache));
}

TEST_F(CameraDescriptionTest, CachesUsb3DescriptionsByModelAndSerialNumber) {
    constexpr std::uint64_t manifest = 0x1000;
    // The model name, and in the next line the serial number. Both contain characters that don't
    // belong in a file name.
    write(0x0044, "Cam-5 (Mono)");
    write(0x0144, "AB/12");
    port->set(0x01D0, manifest);
    // The manifest begins with the number of entries in 8 bytes. In the entry after it, the file's
    // address is at offset 8 and its size at offset 16.
    port->set(manifest, std::uint64_t(1));
    port->set(manifest + 8 + 8, fileAddress);
    port->set(manifest + 8 + 16, std::uint64_t(description("Usb").size()));
    write(fileAddress, description("Usb"));
    EXPECT_TRUE(CameraDescription::loadUsb3(port, services)->GetNode("Usb"));
    // The space becomes an underscore, while the hyphen, parentheses and slash are dropped. The
    // remaining hyphen separates the model from the serial number.
    EXPECT_EQ(read(cache + "Cam5_Mono-AB12.xml"), description("Usb"));

    // Invalid sizes must not cost memory or time.
    port->set(manifest + 8 + 16, std::uint64_t(1) << 40);
    // A size of 2^40 bytes must be refused before memory is allocated for it.
    EXPECT_THROW(CameraDescription::loadUsb3(port, services), GenICam_3_1::LogicalErrorException);
    // This size is plausible, but the file would end at 0xA000 + 0x4000 = 0xE000, beyond the
    // memory's end at 0xC000. So the port itself rejects the access.
    port->set(manifest + 8 + 16, std::uint64_t(0x4000));
    EXPECT_THROW(CameraDescription::loadUsb3(port, services), GenICam_3_1::RequestRejectedException);
}

} // namespace
