#include "every_kind.h"

#include <QtEndian>

#include <array>

using namespace GenApi;

TEST_F(EveryKind, FeaturesStandInTheCamerasMemory) {
    port->set(0x100, qToBigEndian(640u));
    port->set(0x104, std::uint16_t(480));
    port->set(0x108, qToBigEndian(0xA2u));
    port->set(0x10C, qToBigEndian(0x01100005u));
    port->set(0x110, 0x8000FE05u);
    port->set(0x200, 10'000u);
    port->set(0x210, std::int64_t(-7));
    port->set(0x240, qToBigEndian(0x3FC00000u));
    port->set(0x248, -0.125);

    EXPECT_EQ(integer("Width"), 640);
    EXPECT_EQ(integer("Height"), 480);
    EXPECT_EQ(integer("BinningHorizontal"), 2);
    EXPECT_EQ(feature<IEnumeration>("PixelFormat")->GetIntValue(), 0x01100005);
    EXPECT_EQ(integer("PayloadSize"), 640 * 480 * 2);
    EXPECT_TRUE(feature<IBoolean>("ReverseX")->GetValue());
    EXPECT_EQ(integer("BlackLevel"), -2);
    EXPECT_EQ(integer("IsColour"), 1);
    EXPECT_EQ(real("ExposureTime"), 2500);
    EXPECT_EQ(real("FrameRate"), 400);
    EXPECT_EQ(integer("GainRaw"), -7);
    EXPECT_EQ(integer("Gain"), -4);
    EXPECT_EQ(real("Gamma"), 1.5);
    EXPECT_EQ(real("Offset"), -0.125);
    EXPECT_EQ(integer("MagicNumber"), 0xC0FFEE);
}

TEST_F(EveryKind, WhatIsSetArrivesInTheCamera) {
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
    feature<IEnumeration>("GainSelector")->SetIntValue(2);
    feature<IInteger>("Gain")->SetValue(100);
    feature<IFloat>("Gamma")->SetValue(1.5);
    feature<IFloat>("Offset")->SetValue(0.1);
    feature<IString>("DeviceUserID")->SetValue("left");
    feature<ICommand>("Start")->Execute();

    EXPECT_EQ(port->get<std::uint32_t>(0x100), qToBigEndian(1024u));
    EXPECT_EQ(port->get<std::uint32_t>(0x104), 769u);
    EXPECT_EQ(port->get<std::uint32_t>(0x108), qToBigEndian(0xA2u));
    EXPECT_EQ(port->get<std::uint32_t>(0x10C), qToBigEndian(0x01080001u));
    EXPECT_EQ(port->get<std::uint32_t>(0x110), 0x8000FD05u);
    EXPECT_EQ(port->get<std::uint32_t>(0x200), 50u);
    EXPECT_EQ(port->get<std::int64_t>(0x210), -199);
    EXPECT_EQ(port->get<std::int64_t>(0x220), 201);
    EXPECT_EQ(port->get<std::uint32_t>(0x240), qToBigEndian(0x3FC00000u));
    EXPECT_EQ(port->get<double>(0x248), 0.1);
    EXPECT_STREQ((port->get<std::array<char, 16>>(0x320).data()), "left");
    EXPECT_EQ(port->get<std::uint32_t>(0x404), 3u);
}
