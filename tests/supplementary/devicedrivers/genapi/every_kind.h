/*
 * Provides the fixture for tests of the node map: it loads a description from the test folder,
 * connects it to 4096 bytes of memory and offers short ways to read features by name.
 */
#pragma once

#include "memory_port.h"
#include "supplementary/devicedrivers/genapi/node_map.h"

#include <QFile>

#include <gtest/gtest.h>

inline QByteArray everyKind() {
    QFile file(TEST_FOLDER "/every_kind.xml");
    EXPECT_TRUE(file.open(QIODevice::ReadOnly));
    return file.readAll();
}

/// A camera with every kind of feature, and its memory.
struct NodeMapTest : testing::Test {
    NodeMapTest() { map.connectPort(port); }

    template <typename Interface>
    GenApi::CPointer<Interface> feature(const char* name) const {
        // Null if the node doesn't have this interface. The expectation then names the feature but
        // doesn't stop the test.
        const GenApi::CPointer<Interface> feature = map.GetNode(name);
        EXPECT_TRUE(feature) << name;
        return feature;
    }
    GenApi::EAccessMode access(const char* name) const { return map.GetNode(name)->GetAccessMode(); }
    std::int64_t integer(const char* name) const { return feature<GenApi::IInteger>(name)->GetValue(); }
    double real(const char* name) const { return feature<GenApi::IFloat>(name)->GetValue(); }

    GenApi::NodeMap map{everyKind()};
    const std::shared_ptr<MemoryPort> port = std::make_shared<MemoryPort>(4096);
};
