/*
 * Builds an XML camera description of a chosen size, for tests that need many nodes. Four
 * templates take turns, and each filled-in template adds its nodes to `features` and its name to
 * `category`, which becomes the content of `Root`. The fixed nodes at the end provide what the
 * templates refer to, such as `Locked` and the port `Device`.
 */
#pragma once

#include <QByteArray>
#include <QString>

/// Address of `Width`, which is big-endian.
constexpr std::uint32_t widthAddress = 0x10;
/// The feature with the number n begins at the address `firstFeature + n * featureSize`.
constexpr std::uint32_t featureSize = 16, firstFeature = 0x20;

/// Returns the description of a camera with `Width` and about `nodes` nodes. The texts and registers are like
/// those of real cameras. The features are called `Integer0`, `Float1`, `Enumeration2`, `Boolean3`,
/// `Integer4` and so on.
inline QByteArray manyFeatures(int nodes) {
    // `%1` stands for the number of the feature in all templates, so that the names of its nodes
    // are unique and its references match.
    const QString texts =
        "    <ToolTip>Sets the value of this feature.</ToolTip>\n"
        "    <Description>Sets the value of this feature, which every camera of this series has. "
        "Its range depends on the other features.</Description>\n"
        "    <DisplayName>Feature %1</DisplayName>\n"
        "    <Visibility>Expert</Visibility>\n";
    // `%2` is the address. For `WidthReg`, which has no number, it is the only placeholder, so a
    // single `arg` fills it.
    const QString reg = "    <Address>%2</Address>\n    <Length>4</Length>\n    <AccessMode>RW</AccessMode>\n"
                        "    <pPort>Device</pPort>\n    <Cachable>WriteThrough</Cachable>\n";
    // The order must match the names in the description above, because `i % 4` selects the
    // template.
    const QString kinds[] = {
        "<Integer Name=\"Integer%1\">\n" + texts +
            "    <pIsLocked>Locked</pIsLocked>\n    <pValue>Register%1</pValue>\n    <Min>0</Min>\n"
            "    <Max>1000000</Max>\n</Integer>\n"
            "<IntReg Name=\"Register%1\">\n" +
            reg + "    <Sign>Unsigned</Sign>\n    <Endianess>BigEndian</Endianess>\n</IntReg>\n",
        "<Float Name=\"Float%1\">\n" + texts +
            "    <pValue>Converter%1</pValue>\n    <Unit>us</Unit>\n</Float>\n"
            "<Converter Name=\"Converter%1\">\n    <FormulaTo>FROM * 8</FormulaTo>\n"
            "    <FormulaFrom>TO / 8</FormulaFrom>\n    <pValue>Register%1</pValue>\n"
            "    <Slope>Increasing</Slope>\n</Converter>\n"
            "<IntReg Name=\"Register%1\">\n" +
            reg + "    <Sign>Signed</Sign>\n    <Endianess>LittleEndian</Endianess>\n</IntReg>\n",
        "<Enumeration Name=\"Enumeration%1\">\n" + texts +
            "    <EnumEntry Name=\"Off\">\n        <Value>0</Value>\n    </EnumEntry>\n"
            "    <EnumEntry Name=\"Once\">\n        <Value>1</Value>\n    </EnumEntry>\n"
            "    <EnumEntry Name=\"Continuous\">\n        <Value>2</Value>\n    </EnumEntry>\n"
            "    <pValue>Register%1</pValue>\n</Enumeration>\n"
            "<IntReg Name=\"Register%1\">\n" +
            reg + "    <Sign>Unsigned</Sign>\n    <Endianess>BigEndian</Endianess>\n</IntReg>\n",
        "<Boolean Name=\"Boolean%1\">\n" + texts +
            "    <pValue>Register%1</pValue>\n</Boolean>\n"
            "<MaskedIntReg Name=\"Register%1\">\n" +
            reg +
            "    <Bit>7</Bit>\n    <Sign>Unsigned</Sign>\n    "
            "<Endianess>LittleEndian</Endianess>\n</MaskedIntReg>\n"};

    QString features, category;
    // The five fixed nodes: `Root`, `Width`, `WidthReg`, `Locked` and `Device`.
    int made = 5;
    for (int i = 0; made < nodes; ++i) {
        // The first `arg` replaces each `%1`, the second one `%2`. Feature 2, for example, gets
        // the decimal address 32 + 2 * 16 = 64. The registers have 4 bytes, so they don't overlap.
        const QString feature = kinds[i % 4].arg(i).arg(firstFeature + featureSize * std::uint32_t(i));
        // Entries of enumerations count as nodes too, so the four kinds add 2, 3, 5 and 2. For 11
        // nodes the sum goes 5, 7, 10, 15, so the result can have up to four nodes more than
        // requested.
        made += feature.count(" Name=\"");
        // The text between the first two quotation marks is the name of the feature itself. Its
        // register and converter are reachable only through it.
        category += "    <pFeature>" + feature.section('"', 1, 1) + "</pFeature>\n";
        features += feature;
    }
    return ("<?xml version=\"1.0\" encoding=\"utf-8\"?>\n"
            "<RegisterDescription ModelName=\"Many\" VendorName=\"Ostrel\" SchemaMajorVersion=\"1\""
            " SchemaMinorVersion=\"1\" SchemaSubMinorVersion=\"0\" "
            "xmlns=\"http://www.genicam.org/GenApi/Version_1_1\">\n"
            "<Category Name=\"Root\">\n    <pFeature>Width</pFeature>\n" +
            category + "</Category>\n" + features +
            "<Integer Name=\"Width\">\n    <pValue>WidthReg</pValue>\n    <Max>4096</Max>\n</Integer>\n"
            "<IntReg Name=\"WidthReg\">\n" +
            reg.arg(widthAddress) +
            "    <Endianess>BigEndian</Endianess>\n</IntReg>\n"
            "<Integer Name=\"Locked\">\n    <Value>0</Value>\n</Integer>\n"
            "<Port Name=\"Device\"/>\n</RegisterDescription>\n")
        .toUtf8();
}
