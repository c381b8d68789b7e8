/*
 * Checks that camera settings and camera groups survive being written to a text archive and read
 * back, and that damaged archives are rejected with an exception. Most tests fill an object,
 * convert it to text, optionally edit that text, and compare what is read from it. A last test
 * covers which changes to a group emit its signal.
 */
#include "application/engine/cameras/camera_settings.h"

#include "application/engine/cameras/camera_group.h"
#include "tests/print_qt.h"

#include <gmock/gmock.h>

#include <boost/make_shared.hpp>

#include <numeric>

using namespace Ostrel;
using namespace testing;

namespace {

// Replaces the first occurrence. If there is none, the expectation names the text that wasn't
// found, and std::string::replace then throws, so a test can't continue with an unedited archive.
std::string replaced(std::string text, const std::string& from, const std::string& to) {
    const std::size_t position = text.find(from);
    EXPECT_NE(position, std::string::npos) << from;
    return text.replace(position, from.size(), to);
}

TEST(CameraSettings, CanBeRestoredFromTheirArchive) {
    Camera::Settings settings;
    settings.Name = "Cam 1";
    settings.DriverModule = "virtual.dll";
    settings.DriverModel = QString::fromUtf8("Größe 5");
    std::iota(settings.DriverSettings.begin(), settings.DriverSettings.end(), std::uint8_t(0));
    settings.DeviceInfo.width = 640;
    Common::Setting::Values values;
    values["Gain"] = 0.5;
    values["Text"] = Bastra::String("a b");
    settings.Conversion.push_back({"debayer", values, true});
    settings.Conversion.push_back({"flip"});
    settings.ExportConversion.push_back({"text", values});
    settings.CompressionFilterModule = "codec.dll";
    // The last byte is set so that an array cut short on the way would be noticed.
    settings.CompressionFilterSettings.back() = 255;
    settings.FrameSkip = 2;

    const std::string text = settings.toArchive();
    EXPECT_THAT(text, StartsWith("22 serialization::archive 18 0 0 0 0\n\nQ2FtIDEA"));
    const Camera::Settings read = Camera::Settings::fromArchive(text);
    EXPECT_EQ(read.Name, settings.Name);
    // Not set above: the default has to survive the round trip too, as does the size of
    // DeviceInfo.
    EXPECT_EQ(read.MaxDisplayFrameRate, 30u);
    EXPECT_EQ(read.DriverModule, settings.DriverModule);
    EXPECT_EQ(read.DriverModel, settings.DriverModel);
    EXPECT_EQ(read.DriverSettings, settings.DriverSettings);
    EXPECT_EQ(read.DeviceInfo.size, 0xB000u);
    EXPECT_EQ(read.DeviceInfo.width, 640u);
    EXPECT_TRUE(read.Conversion == settings.Conversion);
    EXPECT_TRUE(read.ExportConversion == settings.ExportConversion);
    EXPECT_EQ(read.CompressionFilterModule, settings.CompressionFilterModule);
    EXPECT_EQ(read.CompressionFilterSettings, settings.CompressionFilterSettings);
    EXPECT_EQ(read.FrameSkip, 2);

    EXPECT_THROW(Camera::Settings::fromArchive(replaced(text, "\n4096 ", "\n4097 ")), std::exception);
    EXPECT_THROW(Camera::Settings::fromArchive(text.substr(0, text.size() / 2)), std::exception);
    EXPECT_THROW(Camera::Settings::fromArchive(""), std::exception);
}

TEST(CameraSettings, TruncateLongStringsAtACharacterBoundary) {
    // Each name is paired with the number of characters expected to remain. The limit is 4095
    // bytes of UTF-8: U+00E4 takes two bytes, so 2047 of them fill 4094, and one more would need
    // 4096.
    const std::pair<QString, int> cases[] = {
        {QString(4095, 'x'), 4095}, {QString(5000, 'x'), 4095}, {QString(3000, QChar(0xE4)), 2047}, {"", 0}};
    for (const auto& [name, length] : cases) {
        Camera::Settings settings;
        settings.Name = name;
        EXPECT_EQ(Camera::Settings::fromArchive(settings.toArchive()).Name, name.left(length));
    }
}

TEST(CameraSettings, CanBeReadWithLatin1Strings) {
    Camera::Settings settings;
    settings.Name = "Kam"; // replaced by "Käm" below, in which "ä" is the single byte E4
    const std::string text = replaced(settings.toArchive(), "\n\nS2Ft", "\n\nS+Rt");
    // In UTF-8, E4 must be followed by continuation bytes, which "m" is not. The text is therefore
    // invalid as UTF-8 and has to be read as Latin-1.
    EXPECT_EQ(Camera::Settings::fromArchive(text).Name, QString::fromUtf8("Käm"));
}

TEST(CameraGroups, CanBeRestoredFromTheirArchive) {
    const auto group = boost::make_shared<CameraGroup>("Left");
    group->addCameras({5, 3});
    const CameraGroups read =
        cameraGroupsFromArchive(toArchive({{7, group}, {9, boost::make_shared<CameraGroup>()}}));
    ASSERT_THAT(read, SizeIs(2));
    EXPECT_EQ(read.at(7)->name(), "Left");
    EXPECT_THAT(read.at(7)->cameraKeys(), ElementsAre(3, 5));
    EXPECT_EQ(read.at(9)->name(), "");
    EXPECT_THROW(cameraGroupsFromArchive("22 serialization::archive 18 0 0 1 0"), std::exception);
}

TEST(CameraGroups, EmitASignalOnlyWhenTheyChange) {
    const auto group = boost::make_shared<CameraGroup>("Left");
    int changes = 0;
    QObject::connect(group.get(), &CameraGroup::sigChanged, [&] { ++changes; });
    EXPECT_TRUE(group->setName("Left"));
    EXPECT_EQ(group->addCameras({}), 0);
    // The second argument suppresses the signal but not the change: camera 1 is a member
    // afterwards, so adding it again returns false.
    EXPECT_TRUE(group->addCamera(1, true));
    EXPECT_FALSE(group->addCamera(1, false));
    EXPECT_FALSE(group->removeCamera(2, false));
    EXPECT_EQ(changes, 0);
    EXPECT_TRUE(group->setName("Right"));
    // Camera 1 is already a member, so two are added, with one signal for the whole call.
    EXPECT_EQ(group->addCameras({1, 2, 3}), 2);
    EXPECT_TRUE(group->removeCamera(1, false));
    // Returns false because camera 1 is already gone, yet camera 2 is removed and signalled. The
    // four signals are the new name, the added cameras and these two removals.
    EXPECT_FALSE(group->removeCameras({1, 2}, false));
    EXPECT_EQ(changes, 4);
    EXPECT_THAT(group->cameraKeys(), ElementsAre(3));
}

} // namespace
