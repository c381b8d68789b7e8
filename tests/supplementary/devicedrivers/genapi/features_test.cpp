/*
 * Tests the node map against a camera in memory, from both sides: through the features' interfaces
 * and through the raw bytes at their addresses. Writing with `port->set` changes the memory
 * without the map's knowledge, so a test decides when a cached value is out of date. The port's
 * counters show whether the map really went to the camera, and its behavior can be changed to make
 * requests fail. The last test builds a small description of its own to check the byte order of
 * network cameras.
 */
#include "every_kind.h"

#include <QtEndian>

#include <array>

using namespace GenApi;

TEST_F(NodeMapTest, ReadsFeaturesFromCameraMemory) {
    port->set(0x100, qToBigEndian(640u));
    port->set(0x104, std::uint16_t(480));
    port->set(0x108, qToBigEndian(0xA2u));
    port->set(0x10C, qToBigEndian(0x01100005u));
    // Three features share this register: bit 31 is `IsColour`, the byte FE is the signed
    // `BlackLevel` of -2, and the 5 in the lowest bits means that `ReverseX` is on.
    port->set(0x110, 0x8000FE05u);
    port->set(0x200, 10'000u);
    port->set(0x210, std::int64_t(-7));
    port->set(0x240, qToBigEndian(0x3FC00000u));
    port->set(0x248, -0.125);

    EXPECT_EQ(integer("Width"), 640);
    // The width starts at 16 and goes in steps of 16: (640 - 16) / 16 = 39.
    EXPECT_EQ(integer("WidthSteps"), 39) << "calculated with the limits of another feature";
    EXPECT_EQ(integer("Height"), 480);
    EXPECT_EQ(integer("BinningHorizontal"), 2);
    EXPECT_EQ(feature<IEnumeration>("PixelFormat")->GetIntValue(), 0x01100005);
    EXPECT_EQ(integer("PayloadSize"), 640 * 480 * 2);
    EXPECT_TRUE(feature<IBoolean>("ReverseX")->GetValue());
    EXPECT_EQ(integer("BlackLevel"), -2);
    EXPECT_EQ(integer("IsColour"), 1);
    // The register counts quarters of a microsecond, so 10000 is 2500 µs. The frame rate follows
    // from it: 1000000 / 2500 = 400.
    EXPECT_EQ(real("ExposureTime"), 2500);
    EXPECT_EQ(real("FrameRate"), 400);
    EXPECT_EQ(integer("GainRaw"), -7);
    // The raw value is twice the gain plus 1: (-7 - 1) / 2 = -4.
    EXPECT_EQ(integer("Gain"), -4);
    EXPECT_EQ(real("Gamma"), 1.5);
    EXPECT_EQ(real("Offset"), -0.125);
    EXPECT_EQ(integer("MagicNumber"), 0xC0FFEE);
}

TEST_F(NodeMapTest, WritesFeaturesToCameraMemory) {
    // The registers start with bits that belong to other features, to show that writing a part of
    // a register keeps the rest.
    port->set(0x108, qToBigEndian(0xA1u));
    port->set(0x110, 0x80000100u);

    feature<IInteger>("Width")->SetValue(1024);
    feature<IInteger>("Height")->SetValue(769);
    feature<IInteger>("BinningHorizontal")->SetValue(2);
    feature<IEnumeration>("PixelFormat")->SetIntValue(0x01080001);
    feature<IBoolean>("ReverseX")->SetValue(true);
    feature<IInteger>("BlackLevel")->SetValue(-3);
    feature<IFloat>("ExposureTime")->SetValue(12.5);
    feature<IInteger>("Gain")->SetValue(-100);
    // Moves the gain to another address: each selector value has its own 8 bytes from 0x210, so 2
    // leads to 0x220. The two gains written must not overwrite each other.
    feature<IEnumeration>("GainSelector")->SetIntValue(2);
    feature<IInteger>("Gain")->SetValue(100);
    feature<IFloat>("Gamma")->SetValue(1.5);
    feature<IFloat>("Offset")->SetValue(0.1);
    feature<IString>("DeviceUserID")->SetValue("left");
    feature<ICommand>("Start")->Execute();

    EXPECT_EQ(port->get<std::uint32_t>(0x100), qToBigEndian(1024u));
    // Reads 4 bytes although the height has 2, so a write that spilled into the next bytes would
    // show.
    EXPECT_EQ(port->get<std::uint32_t>(0x104), 769u);
    EXPECT_EQ(port->get<std::uint32_t>(0x108), qToBigEndian(0xA2u));
    EXPECT_EQ(port->get<std::uint32_t>(0x10C), qToBigEndian(0x01080001u));
    // The black level changed from 01 to FD, which is -3, and `ReverseX` put 5 into the lowest
    // bits. Bit 31 is still set.
    EXPECT_EQ(port->get<std::uint32_t>(0x110), 0x8000FD05u);
    EXPECT_EQ(port->get<std::uint32_t>(0x200), 50u);
    // -100 * 2 + 1 = -199, and for the other selector value 100 * 2 + 1 = 201.
    EXPECT_EQ(port->get<std::int64_t>(0x210), -199);
    EXPECT_EQ(port->get<std::int64_t>(0x220), 201);
    EXPECT_EQ(port->get<std::uint32_t>(0x240), qToBigEndian(0x3FC00000u));
    EXPECT_EQ(port->get<double>(0x248), 0.1);
    EXPECT_STREQ((port->get<std::array<char, 16>>(0x320).data()), "left");
    EXPECT_EQ(port->get<std::uint32_t>(0x404), 3u);
}

TEST_F(NodeMapTest, ProvidesTextsAndCategoriesWithoutTheCamera) {
    // Any access to the camera would now fail, and the count at the end shows that none was tried.
    port->behavior = MemoryPort::Unresponsive;

    const INode* const width = map.GetNode("Width");
    EXPECT_EQ(width->GetDisplayName(), "Image Width");
    EXPECT_EQ(width->GetToolTip(), "Columns of the picture");
    EXPECT_EQ(width->GetDescription(), "How many columns the camera sends.");
    EXPECT_EQ(map.GetNode("Height")->GetDisplayName(), "Height");
    EXPECT_EQ(map.GetNode("BinningHorizontal")->GetVisibility(), Expert);
    EXPECT_EQ(feature<IInteger>("MagicNumber")->GetRepresentation(), HexNumber);
    EXPECT_EQ(feature<IFloat>("ExposureTime")->GetUnit(), "µs");
    EXPECT_EQ(feature<IFloat>("ExposureTime")->GetDisplayPrecision(), 1);

    std::vector<std::string> names;
    // The children of the root are categories, and the features are one level below them.
    for (const INode* child : map.GetNode("Root")->GetChildren())
        for (const INode* feature : child->GetChildren())
            names.push_back(feature->GetName());
    EXPECT_EQ(names.size(), 22u);
    EXPECT_EQ(names.front(), "Width");

    const auto format = feature<IEnumeration>("PixelFormat");
    EXPECT_EQ(format->GetEntries().size(), 3u);
    EXPECT_EQ(format->GetEntries()[0]->GetDisplayName(), "Monochrome 8-bit");
    EXPECT_EQ(format->GetEntries()[1]->GetDisplayName(), "Mono12");
    EXPECT_EQ(format->GetEntryByName("Mono12")->GetValue(), 0x01100005);
    EXPECT_EQ(format->GetEntry(0x01080001)->GetSymbolic(), "Mono8");
    // An unknown value gives a null pointer and not an exception.
    EXPECT_FALSE(format->GetEntry(5));
    EXPECT_EQ(port->reads, 0);
}

TEST_F(NodeMapTest, DerivesAccessModesFromTheCamerasState) {
    // Lists just the entries that are available at the moment. The description has a third one,
    // which needs a colour camera.
    const auto symbolics = [this] { return feature<IEnumeration>("PixelFormat")->GetSymbolics(); };
    EXPECT_EQ(access("Width"), RW);
    EXPECT_EQ(access("Streaming"), RO);
    EXPECT_EQ(access("MagicNumber"), RO);
    EXPECT_EQ(access("PayloadSize"), RO);
    EXPECT_EQ(access("ExposureTime"), RW);
    EXPECT_EQ(symbolics(), (std::vector<std::string>{"Mono8", "Mono12"}));

    // Locks the width, as while streaming. The next line sets the bit of `IsColour`, which makes
    // `BayerRG8` available.
    port->set(0x400, 1u);
    port->set(0x110, 0x80000000u);
    // The map can't see changes made directly in memory, so the cached state must be dropped
    // first.
    map.InvalidateNodes();
    EXPECT_EQ(access("Width"), RO);
    EXPECT_EQ(symbolics(), (std::vector<std::string>{"Mono8", "Mono12", "BayerRG8"}));

    // Without a port, whatever needs a register is unavailable, including features calculated from
    // registers.
    map.connectPort(nullptr);
    for (const char* name : {"Width", "PayloadSize", "ExposureTime", "Table", "Start"})
        EXPECT_EQ(access(name), NA) << name;
    EXPECT_EQ(access("SensorWidth"), RW) << "lies in the description";
}

TEST_F(NodeMapTest, ExplainsWhyAFeatureCannotBeSetOrRead) {
    port->set(0x108, qToBigEndian(1u));
    // Returns the message of the exception, or "none" if the access succeeds. Exceptions of other
    // types aren't caught and fail the test.
    const auto errorOf = [](const auto& access) -> std::string {
        try {
            access();
            return "none";
        } catch (const GenICam_3_1::OutOfRangeException& error) {
            return error.what();
        } catch (const GenICam_3_1::AccessException& error) {
            return error.what();
        }
    };
    const auto set = [&](const char* name, std::int64_t value) {
        return errorOf([&] { feature<IInteger>(name)->SetValue(value); });
    };
    EXPECT_EQ(set("Width", 4096), R"("Image Width" can't be 4096 px: the largest value is 2048 px.)");
    EXPECT_EQ(set("Width", 0), R"("Image Width" can't be 0 px: the smallest value is 16 px.)");
    // The nearest permitted values are 16 + 5 * 16 = 96 and 112.
    EXPECT_EQ(set("Width", 100), R"("Image Width" can't be 100 px: it goes in steps of 16 from 16 px.)");
    EXPECT_EQ(set("MagicNumber", 1), R"("MagicNumber" can't be changed.)");
    EXPECT_EQ(errorOf([&] { feature<IFloat>("ExposureTime")->SetValue(9.5); }),
              R"("Exposure Time" can't be 9.5 µs: the smallest value is 10 µs.)");
    EXPECT_EQ(errorOf([&] { feature<IEnumeration>("PixelFormat")->SetIntValue(7); }),
              R"("Pixel Format" has no entry with the value 7.)");
    // Unlike 7, this is the value of an existing entry. It is refused because the bit of
    // `IsColour` is clear.
    EXPECT_EQ(errorOf([&] { feature<IEnumeration>("PixelFormat")->SetIntValue(0x01080009); }),
              R"("Pixel Format" can't be "BayerRG8" now.)");
    // The text has 17 characters, one more than the register has bytes.
    EXPECT_EQ(errorOf([&] { feature<IString>("DeviceUserID")->SetValue("seventeen letters"); }),
              R"("DeviceUserID" takes at most 16 characters, not 17.)");
    EXPECT_EQ(errorOf([&] { integer("EventExposureEndFrame"); }),
              R"("EventExposureEndFrame" isn't available now.)");
    port->set(0x400, 1u);
    // 64 = 16 + 3 * 16 would be permitted, so the lock alone is the reason. No invalidation is
    // needed here, since the map reads the streaming state each time.
    EXPECT_EQ(set("Width", 64), R"("Image Width" is locked now.)");
    // Refused values are stopped before they reach the port.
    EXPECT_EQ(port->writes, 0);

    port->behavior = MemoryPort::Unresponsive;
    // The height hasn't been read yet in this test. A cached value would hide the failure.
    EXPECT_THROW(integer("Height"), GenICam_3_1::NoResponseException);
    port->behavior = MemoryPort::Rejecting;
    EXPECT_THROW(integer("Height"), GenICam_3_1::RequestRejectedException);
}

TEST_F(NodeMapTest, CachesValuesUntilTheyAreInvalidated) {
    // Counts how many reads of the port an access causes.
    const auto readsOf = [this](const auto& access) {
        const int before = port->reads;
        access();
        return port->reads - before;
    };
    const auto height = [this] { integer("Height"); };
    EXPECT_EQ(readsOf(height), 1);
    EXPECT_EQ(readsOf(height), 0);
    // The second argument ignores the cache, while the first would ask for verification.
    EXPECT_EQ(readsOf([this] { feature<IInteger>("Height")->GetValue(false, true); }), 1) << "past the cache";
    map.GetNode("Height")->InvalidateNode();
    EXPECT_EQ(readsOf(height), 1) << "the register behind it is read anew";
    map.GetNode("Width")->InvalidateNode();
    EXPECT_EQ(readsOf(height), 0) << "another feature";
    EXPECT_EQ(readsOf([this] { integer("Streaming"), integer("Streaming"); }), 2) << "the camera changes it";

    // The first feature fetches the register, and the other two take their bits from the same
    // bytes.
    EXPECT_EQ(readsOf([this] { integer("BlackLevel"), integer("IsColour"), integer("ReverseXReg"); }), 1)
        << "three features in one register";
    map.GetNode("IsColour")->InvalidateNode();
    // Invalidating one feature leaves the cached values of its neighbours usable, but the
    // invalidated one must not take its bits from their older bytes.
    EXPECT_EQ(readsOf([this] { integer("BlackLevel"); }), 0);
    EXPECT_EQ(readsOf([this] { integer("IsColour"); }), 1) << "what the others know is older";

    // A camera that only has even heights.
    feature<IInteger>("Height")->SetValue(101);
    // Changes the value after the write of 101. The map finds the 100 only if it doesn't keep what
    // it wrote as the camera's value.
    port->set(0x104, std::uint16_t(100));
    EXPECT_EQ(integer("Height"), 100);
}

TEST_F(NodeMapTest, ReadsDependentFeaturesAgainAfterAChange) {
    // Fills the cache. Without these reads, the later ones would go to the camera anyway and prove
    // nothing.
    integer("GainRaw");
    integer("BlackLevel");
    feature<IBoolean>("ReverseX")->GetValue();

    port->set(0x210, std::int64_t(5));
    // Selects another gain and returns, so the same address is read again at the end. The 5
    // appears only if the change of the selector dropped the cached value.
    feature<IEnumeration>("GainSelector")->SetIntValue(1);
    feature<IEnumeration>("GainSelector")->SetIntValue(0);
    EXPECT_EQ(integer("GainRaw"), 5) << "selected by it";

    // Gives the black level the value 5 behind the map's back. Writing `ReverseX` changes the
    // register that both share, so the cached black level must not survive it.
    port->set(0x110, 0x0500u);
    feature<IBoolean>("ReverseX")->SetValue(true);
    EXPECT_EQ(integer("BlackLevel"), 5) << "lies in the same bytes";

    // Caches the old temperature, which executing the command must then discard.
    integer("SensorTemperature");
    port->set(0x600, std::int8_t(33));
    feature<ICommand>("Start")->Execute();
    EXPECT_EQ(integer("SensorTemperature"), 33) << "names it as its invalidator";
}

TEST_F(NodeMapTest, ReportsACommandAsDoneOnceTheCameraFinishesIt) {
    const auto start = feature<ICommand>("Start");
    EXPECT_TRUE(start->IsDone());
    start->Execute();
    EXPECT_FALSE(start->IsDone());
    // Caches the temperature again while the command is running. `Execute` has already dropped the
    // earlier value, so it is `IsDone` that must drop this one when it finds the command finished.
    integer("SensorTemperature");
    port->set(0x404, 0u);
    port->set(0x600, std::int8_t(34));
    EXPECT_TRUE(start->IsDone());
    EXPECT_EQ(integer("SensorTemperature"), 34) << "it may have changed until the end";
}

TEST_F(NodeMapTest, UpdatesFeaturesFromEvents) {
    // An event's message of 12 bytes, with the frame number in the last 4.
    const auto message = [](std::uint32_t frame) {
        QByteArray message(12, 0);
        qToLittleEndian(frame, message.data() + 8);
        return message;
    };
    EXPECT_EQ(access("EventExposureEndFrame"), NA);
    map.deliverEvent(0x9C41, message(1));
    EXPECT_EQ(access("EventExposureEndFrame"), NA) << "another event";
    // Two events in a row show that the second replaces the number cached from the first.
    for (const std::uint32_t frame : {7u, 8u}) {
        map.deliverEvent(0x9C40, message(frame));
        EXPECT_EQ(integer("EventExposureEndFrame"), frame);
    }
    // Leaves 2 of the 4 bytes of the number. The feature becomes unavailable instead of keeping
    // the 8 of the previous event.
    map.deliverEvent(0x9C40, message(9).left(10));
    EXPECT_THROW(integer("EventExposureEndFrame"), GenICam_3_1::AccessException) << "cut off";
    EXPECT_EQ(port->reads, 0);
}

TEST_F(NodeMapTest, ReadsAndWritesRegistersAsBytes) {
    const auto table = feature<IRegister>("Table");
    EXPECT_EQ(table->GetAddress(), 0x500u);
    EXPECT_EQ(table->GetLength(), 64u);
    std::vector<std::uint8_t> bytes(64, 0xAB);
    table->Set(bytes.data(), bytes.size());
    // 0x538 is 0x500 + 56, the last 8 of the 64 bytes, so the whole table was written.
    EXPECT_EQ(port->get<std::uint64_t>(0x538), 0xABABABABABABABABu);
    // The length must match the register exactly; a shorter one isn't taken as a partial access.
    EXPECT_THROW(table->Set(bytes.data(), 63), GenICam_3_1::OutOfRangeException);
    EXPECT_THROW(table->Get(bytes.data(), 65), GenICam_3_1::OutOfRangeException);
    // The address is that of the selected gain, here for the selector value 0.
    EXPECT_EQ(feature<IRegister>("GainRaw")->GetAddress(), 0x210u);
}

/// The bits of the registers are still numbered as in the description.
TEST(NodeMap, UsesNetworkByteOrderForLittleEndianCameras) {
    const auto port = std::make_shared<MemoryPort>(64);
    // Each register declares itself little-endian, which the test then contrasts with the order
    // used on the network.
    const auto reg = [](const char* kind, const char* name, int address, const QByteArray& details) {
        return QByteArray("<") + kind + " Name=\"" + name + "\"><Address>" + QByteArray::number(address) +
               "</Address><AccessMode>RW</AccessMode><pPort>Device</pPort><Endianess>LittleEndian</"
               "Endianess>" +
               details + "</" + kind + ">";
    };
    NodeMap map("<RegisterDescription>" + reg("IntReg", "Width", 0, "<Length>4</Length>") +
                reg("MaskedIntReg", "Mode", 4, "<Length>4</Length><LSB>0</LSB><MSB>3</MSB>") +
                reg("FloatReg", "Gain", 8, "<Length>4</Length>") +
                reg("IntReg", "Ticks", 16, "<Length>8</Length>") +
                "<Port Name=\"Device\"/></RegisterDescription>");
    map.connectPort(port);
    // Set after connecting, so the map has to ask the port for this when it accesses a register.
    port->isNetwork = true;
    port->set(0, qToBigEndian(640u));
    // Bits 0 to 3 are the lowest ones of the number after its bytes have been swapped, so the mode
    // is 5.
    port->set(4, qToBigEndian(0xABCDEF05u));
    port->set(8, qToBigEndian(0x3FC00000u));
    // The swap applies to registers of 4 bytes. One of 8 bytes keeps the order from the
    // description.
    port->set(16, qToLittleEndian(std::uint64_t(7)));
    EXPECT_EQ(CIntegerPtr(map.GetNode("Width"))->GetValue(), 640);
    EXPECT_EQ(CIntegerPtr(map.GetNode("Mode"))->GetValue(), 5);
    EXPECT_EQ(CFloatPtr(map.GetNode("Gain"))->GetValue(), 1.5);
    EXPECT_EQ(CIntegerPtr(map.GetNode("Ticks"))->GetValue(), 7) << "no number to the network";

    CIntegerPtr(map.GetNode("Width"))->SetValue(1024);
    CIntegerPtr(map.GetNode("Mode"))->SetValue(6);
    CFloatPtr(map.GetNode("Gain"))->SetValue(0.5);
    EXPECT_EQ(port->get<std::uint32_t>(0), qToBigEndian(1024u));
    // Changing the mode from 5 to 6 replaces 4 bits and writes the rest back in the same network
    // order.
    EXPECT_EQ(port->get<std::uint32_t>(4), qToBigEndian(0xABCDEF06u));
    EXPECT_EQ(port->get<std::uint32_t>(8), qToBigEndian(0x3F000000u));
}
